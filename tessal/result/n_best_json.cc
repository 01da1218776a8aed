/*
 * Turns an n-best result into a tree of keys and values in which nested objects are made when a
 * reader asks for them by index. MakeNBestTree fills the root at once and gives the hypotheses as
 * a count and a callback. MakeHypothesis does the same for the items, and ItemTree for what stands
 * inside tags. The callbacks hold references into the result, so it has to outlive the tree and
 * keep its hypotheses in place while somebody reads.
 */
#include "tessal/result/n_best_json.h"

#include <algorithm>
#include <memory>

#include "tessal/context/context.h"
#include "tessal/result/tag_pairs.h"

namespace tessal {
namespace {

// The switch has no default, so compilers can warn when an enumerator is added. The empty text is
// for values outside the enumeration.
std::string_view Text(NBestResult::IsSpeech verdict) {
  using enum NBestResult::IsSpeech;
  switch (verdict) {
    case Yes:
      return "yes";
    case No:
      return "no";
    case Timeout:
      return "timeout";
  }
  return "";
}

std::string_view Text(NBestResult::IsInGrammar verdict) {
  using enum NBestResult::IsInGrammar;
  switch (verdict) {
    case Yes:
      return "yes";
    case LowConfidence:
      return "lowConf";
    case No:
      return "no";
    case Timeout:
      return "timeout";
  }
  return "";
}

// Missing and empty texts both leave the key out, so a reader can't tell one from the other.
void AddText(JSONObject& object, std::string_view key, const std::optional<std::string>& text) {
  if (text && !text->empty()) object.strings.push_back({key, *text});
}

// The items of one hypothesis. A tag holds what stands between its markers.
class ItemTree : public std::enable_shared_from_this<ItemTree> {
 public:
  ItemTree(const NBestHypothesis& hypothesis, bool withInternalKeys)
      : items_(hypothesis.items), withInternalKeys_(withInternalKeys), last_(PairTags(items_)) {
    // Entries of closing markers stay as PairTags gave them and point back to the opening one.
    // ItemsBetween must not land on such an entry, since it would go back and never end.
    for (std::size_t i = 0; i < items_.size(); ++i) {
      if (items_[i].kind == ItemKind::Word) {
        last_[i] = i;
      } else if (last_[i] == kNoPartner) {
        last_[i] = items_.size();  // open up to the end
      }
    }
  }

  // Those of items `begin` to `end`, without that, which aren't in a tag among them.
  JSONItems ItemsBetween(std::size_t begin, std::size_t end) const {
    // Each step jumps behind the end of the item. If items 0 and 1 are a closed tag, 2 a tag left
    // open, 3 a word, 4 another open tag and 5 a word, `last_` is {1, 0, 6, 3, 6, 5}. From 0 to 6
    // this collects 0 and 2, and from 3 to 6 it collects 3 and 4.
    std::vector<std::size_t> indexes;
    for (std::size_t i = begin; i < end; i = last_[i] + 1) indexes.push_back(i);
    const std::size_t size = indexes.size();
    // The callback shares ownership of the tree, which therefore lives as long as somebody can
    // still ask for items. This needs an ItemTree owned by a shared_ptr; on any other one
    // shared_from_this throws.
    return {size, [self = shared_from_this(), indexes = std::move(indexes)](std::size_t n) {
              return self->MakeItem(indexes[n]);
            }};
  }

 private:
  JSONObject MakeItem(std::size_t i) const {
    const NBestItem& item = items_[i];
    const bool isTag = item.kind == ItemKind::Tag;
    JSONObject object;
    object.strings.push_back({"_type", isTag ? "tag" : "terminal"});
    AddText(object, isTag ? "_name" : "_orthography", item.text);
    // A tag ends with its closing marker.
    const NBestItem& last = items_[std::min(last_[i], items_.size() - 1)];
    for (const auto& [key, field] : kNBestItemNumbers) {
      // Just the end time comes from the closing marker, the other numbers from the opening one.
      // For a tag left open, `last_` is the number of items, and the minimum above picks the last
      // item instead of reading past the end.
      object.numbers.push_back({key, (field == &NBestItem::endTimeMs ? last : item).*field});
    }
    AddUserId(object, item.userId);
    if (isTag) {
      // The range leaves out both markers. A tag with nothing inside gets no "_items", whereas a
      // hypothesis without items has an empty array.
      JSONItems inside = ItemsBetween(i + 1, last_[i]);
      if (inside.size != 0) object.arrays.push_back({"_items", std::move(inside)});
    } else if (withInternalKeys_) {
      AddNumbers(object, item, kInternalNBestItemNumbers);
      object.arrays.push_back({"__states", Numbers(item.states)});
      object.arrays.push_back({"__units", Numbers(item.units)});
    }
    return object;
  }

  static std::vector<std::uint32_t> Numbers(const std::vector<std::uint16_t>& values) {
    return {values.begin(), values.end()};
  }

  // Declared before `last_`, whose initializer already reads it.
  const std::vector<NBestItem>& items_;
  bool withInternalKeys_;
  // Of a word its own index; of an opening marker that of the closing one, or the number of items.
  std::vector<std::size_t> last_;
};

JSONObject MakeHypothesis(const NBestHypothesis& hypothesis, bool withInternalKeys) {
  JSONObject object;
  AddText(object, "_grammarName", hypothesis.grammarName);
  AddText(object, "_startRule", hypothesis.startRule);
  AddNumbers(object, hypothesis, kNBestHypothesisNumbers);
  if (withInternalKeys) AddNumbers(object, hypothesis, kInternalNBestHypothesisNumbers);
  // Made anew, tags paired again, whenever a reader asks for the hypothesis. The local pointer
  // ends with this call, and the callback in "_items" keeps the tree.
  const auto items = std::make_shared<ItemTree>(hypothesis, withInternalKeys);
  object.arrays.push_back({"_items", items->ItemsBetween(0, hypothesis.items.size())});
  return object;
}

}  // namespace

JSONObject MakeNBestTree(const NBestResult& result, bool withInternalKeys) {
  JSONObject root{.strings = {{"_resultType", "NBest"},
                              {"_isSpeech", Text(result.GetIsSpeech())},
                              {"_isInGrammar", Text(result.GetIsInGrammar())}},
                  .numbers = {},
                  .arrays = {}};
  // The count is fixed now, but a hypothesis is read when the reader gets to it. One that is added
  // later isn't in this tree.
  root.arrays.push_back(
      {"_hypotheses",
       JSONItems{result.GetNbrHypotheses(), [&result, withInternalKeys](std::size_t n) {
                   return MakeHypothesis(result.BorrowHypothesis(n), withInternalKeys);
                 }}});
  // The keys below depend on parameters of the context, so without one they are left out, even if
  // the caller wants internal keys.
  if (result.BorrowCtx() == nullptr) return root;

  const IConfig& config = result.BorrowCtx()->Config();
  // A parameter that the context doesn't have counts as 0, which shows nothing.
  const auto flags = [&](ParamId id) { return config.HasParam(id) ? config.GetParam(id) : 0; };
  const ParamValue resultFlags = flags(ZR_CTX_PRIVPARAM_RESULTFLAGS);
  // Numbers come before arrays in the text, so these stand ahead of "_hypotheses" although that
  // was added first.
  if ((resultFlags & kShowFxFrames) != 0) {
    const IResult::FxFrames frames = result.GetFxFrameIndices();
    root.numbers.push_back({"__FxBOSFrameIndx", frames.beginOfSpeech});
    root.numbers.push_back({"__FxEOSFrameIndx", frames.endOfSpeech});
  }
  if ((resultFlags & kShowContrastMapScale) != 0) {
    root.numbers.push_back({"__contrastMapScale", result.GetContrastMapScale()});
  }
  // The order of the table decides the order in the text, not the order of the flags or that in
  // which the lists were added.
  for (const FrameScoresKeys& keys : kFrameScoresKeys) {
    if ((flags(ZR_CTX_PRIVPARAM_FRAMESCORES) & keys.flag) == 0) continue;
    const NBestResult::FrameScores* const list = result.FindFrameScores(keys.listId);
    // Leaves out both keys, so a start frame doesn't appear without its scores.
    if (list == nullptr || list->scores.empty()) continue;
    root.numbers.push_back({keys.startFrame, list->startFrame});
    root.arrays.push_back({keys.scores, list->scores});
  }
  return root;
}

}  // namespace tessal
