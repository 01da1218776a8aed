// The stored form is a stream with a section for each of the parts, then the texts of the words,
// the parameters and the dependencies.
#include "tessal/treectx/words/tree_context.h"

#include <algorithm>
#include <memory_resource>
#include <numeric>
#include <utility>

#include "tessal/context/fst_context.h"
#include "tessal/context/fst_ctx_params.h"
#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/platform/error.h"
#include "tessal/treectx/search_size.h"
#include "tessal/treectx/words/word_path.h"

namespace tessal {
namespace {

using ContextMode = WordTree::ContextMode;
using Path = WordPath;

constexpr std::uint32_t kNoId = TreeContextParts::kNoId;
constexpr std::uint32_t kIdOutOfMap = 0x1f8cc6b0;
// A phrase has as many ways as its words have pronunciations, multiplied.
constexpr std::uint64_t kMaxWays = 1 << 20;

constexpr ParamValue kMostActive = 50000;

struct TreeType {
  std::uint32_t dictionaryFlags;
  ContextMode mode;
};
constexpr TreeType kTreeTypes[] = {
    {0, ContextMode::Full},
    {HMMDICT_FLAG_KEYTABLE, ContextMode::FirstRight},
    {HMMDICT_FLAG_KEYTABLE | HMMDICT_FLAG_CENTREONLY, ContextMode::None},
};

PhoneId FindAnySpeech(const AcMod& model) {
  const TranscriptionUnits units = model.FetchTranscriptionUnits("#...#");
  if (units.size() != 1 || units[0].size() != 1) {
    throw DataError("FetchSpeechUnits returned invalid data");
  }
  return units[0][0];
}

const BlockStreamReader& CheckType(const BlockStreamReader& stream) {
  stream.CheckType(kTreeCtxStream, kTreeCtxVersion, "Wrong Buffer Type");
  return stream;
}

}  // namespace

TreeContextParts MakeEmptyTreeParts(const AcMod& model, std::uint32_t options,
                                    std::uint32_t treeType, std::uint32_t maxWords) {
  if (treeType >= std::size(kTreeTypes)) throw NotSupportedError("unexpected tdTree type");
  const TreeType& type = kTreeTypes[treeType];
  auto dictionary = std::make_unique<HMMDict>(&model, type.dictionaryFlags);
  if ((options & TREECTX_OPT_TRIMSTART) != 0) dictionary->SetTrimAtWordStart();
  if ((options & TREECTX_OPT_TRIMEND) != 0) dictionary->SetTrimAtWordEnd();
  const PhoneId anySpeech = FindAnySpeech(model);
  const PhoneId pause = model.BorrowPhoneticTree().pausePhone;
  const HMMDict::EntryId root = dictionary->GetContextUnitEntry(
      pause, (options & TREECTX_OPT_PLACEHOLDER) != 0 ? anySpeech : pause, pause,
      static_cast<PhonePosition>(0));
  if ((*dictionary)[root].units().empty()) {
    throw DataError("The root of a word tree has no units");
  }
  return {
      std::move(dictionary), WordTree(root, type.mode, maxWords), {}, std::vector<std::uint32_t>()};
}

TreeContext::TreeContext(Ref<AcMod> model, std::uint32_t options, std::uint32_t treeType,
                         std::uint32_t maxWords)
    : Context(model,
              (options & TREECTX_OPT_FLATLIST) != 0 ? WordStrings::FlatList() : WordStrings()),
      parts_(MakeEmptyTreeParts(*model, options, treeType, maxWords)) {
  AddTreeParams((options & TREECTX_OPT_PLACEHOLDER) != 0 ? 1 : 0);
}

TreeContext::TreeContext(Ref<AcMod> model, WordStrings texts, TreeContextParts parts)
    : Context(std::move(model), std::move(texts)), parts_(std::move(parts)) {
  AddTreeParams(0);
  parts_.Align();
}

TreeContext::TreeContext(const CtxFactory::Source& source)
    : Context(source.model, CheckType(source.stream), source.strings),
      parts_(TreeContextParts::Read(source.stream, BorrowAcMod())) {
  AddTreeParams(0);
  if (!parts_.userIds && !HasStrings()) {
    throw DataError(
        "Buffer is missing section BINBLOCKTREECONTEXT_SECTIONID_IDMAP or "
        "BINBLOCKTREECONTEXT_VERSION_STRINGMAP");
  }
  LoadParams(source.stream);
}

void TreeContext::AddTreeParams(ParamValue isForTables) {
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::NBest),
                          IsResultType);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(kTreeKeepsRoot, isForTables, ParameterCheck_Boolean);
  params_.AddPrivateParam(kTreeCollectsWordEnds, isForTables, ParameterCheck_Boolean);
  params_.AddPrivateParam(kTreeAdaptiveShare, 95, ParameterCheck_NoCheck);
  params_.AddPrivateParam(kTreeAdaptiveDivisor, 100000, ParameterCheck_NoCheck);
  params_.AddPrivateParam(kTreeAdaptiveMinStep, static_cast<ParamValue>(-50),
                          ParameterCheck_NoCheck);
  params_.AddPrivateParam(kTreeAdaptiveCeiling, 15000, ParameterCheck_NoCheck);
  params_.AddPrivateParam(kTreeReserved, 0, ParameterCheck_NoCheck);
}

void* TreeContext::QueryInterfaceById(InterfaceId id) {
  if (id == ITreeCtx::kInterfaceId) return static_cast<ITreeCtx*>(this);
  if (id == ITreeCtxAddStrings::kInterfaceId) return static_cast<ITreeCtxAddStrings*>(this);
  if (id == IPatchable::kInterfaceId) return static_cast<IPatchable*>(this);
  if (id == IArchivable::kInterfaceId) return static_cast<IArchivable*>(this);
  return Context::QueryInterfaceById(id);
}

ParamValue TreeContext::ComputeMaxActive() {
  if (GetParam(kTreeCollectsWordEnds) == 1) return GetParam(ZR_CTX_PARAM_MAXACTIVE);
  if (!searchSize_) {
    const bool isFull = parts_.tree.GetContextMode() == ContextMode::Full;
    searchSize_ = EstimateSearchSize(parts_.tree.nodes(), *parts_.dictionary, isFull);
  }
  return std::min(*searchSize_, kMostActive);
}

std::span<const std::uint32_t> TreeContext::BorrowIdMap() const noexcept {
  return parts_.userIds ? std::span<const std::uint32_t>(*parts_.userIds)
                        : std::span<const std::uint32_t>();
}

CtxUserId TreeContext::GetUserId(std::uint32_t word) {
  const std::span<const std::uint32_t> ids = BorrowIdMap();
  if (word >= ids.size() || ids[word] == kNoId) return {};
  return {0, ids[word]};
}

void TreeContext::CheckCanChange() const {
  if (IsLoadedOnRecognizer()) throw StateError(GetState(), "A recogniser has the list");
}

void TreeContext::CheckMode(const WordTree& other) const {
  if (other.GetContextMode() != parts_.tree.GetContextMode()) {
    throw DataError("Incorrect type in compressed tree");
  }
}

template <class Change>
void TreeContext::AllOrNothing(const Change& change) {
  const std::uint32_t nbrWords = GetNbrWords();
  const std::size_t nbrPairs = parts_.tree.pairs().size();
  searchSize_.reset();
  try {
    words_.AllOrNothing(change);
  } catch (...) {
    parts_.tree.Truncate(nbrWords, nbrPairs);
    parts_.pronunciations.Truncate(nbrWords);
    if (parts_.userIds && parts_.userIds->size() > nbrWords) parts_.userIds->resize(nbrWords);
    throw;
  }
}

TranscriptionStatus TreeContext::AddStrings(std::span<const TreeCtxWord> words) {
  CheckCanChange();
  if (BorrowAcMod() == nullptr) throw StateError(GetState(), "The list has no acoustic model");
  if (words.empty()) return {};
  std::vector<PronunciationRecord> records;
  for (const TreeCtxWord& word : words) records.push_back({word.items});
  const TranscriptionExpansion expansion(records, *BorrowAcMod(), std::pmr::new_delete_resource());
  if (!expansion.status().complete) return expansion.status();

  // A word that can't be stored is lost when the host ends.
  if (parts_.dictionary->size() > WordTree::kMaxEntries) throw LimitError("The word list is full");
  parts_.dictionary->SetMaxEntries(WordTree::kMaxEntries);
  // All that can go wrong with a pronunciation does so before the first word is entered.
  WordTree& tree = parts_.tree;
  const PhoneticTree& phones = BorrowAcMod()->BorrowPhoneticTree();
  std::vector<std::vector<Path>> paths(words.size());
  std::uint64_t nbrWays = 1;
  for (std::size_t i = 0; i < words.size(); ++i) {
    for (const TranscriptionItem& item : expansion[i]) {
      paths[i].push_back(MakeWordPath(item, tree.GetContextMode(), phones, *parts_.dictionary));
      if (paths[i].back().empty()) return {false, i, std::nullopt};
    }
    nbrWays *= paths[i].size();
    if (nbrWays > kMaxWays) throw LimitError("Too many pronunciations of a phrase");
  }

  AllOrNothing([&] {
    std::vector<std::uint32_t> numbers(words.size());
    std::iota(numbers.begin(), numbers.end(), GetNbrWords());
    for (std::size_t i = 0; i < words.size(); ++i) {
      if (words_.HasStrings()) words_.AddNext(numbers[i], std::string(words[i].text));
      if (parts_.userIds) parts_.userIds->push_back(words[i].userId);
      parts_.pronunciations.AddWord(expansion[i]);
    }
    const std::uint32_t value = tree.AddValue(numbers);
    ForEachWay(paths, tree.GetEntry(PrefixTree::kRoot),
               [&](const Path& way) { tree.AddWay(way, value); });
  });
  isTaught_ = true;
  return expansion.status();
}

void TreeContext::RemapUserIds(std::span<const std::uint32_t> map) {
  CheckCanChange();
  if (!parts_.userIds || map.empty()) return;
  const auto isUnknown = [&](std::uint32_t id) { return id != kNoId && id >= map.size(); };
  if (std::ranges::any_of(*parts_.userIds, isUnknown)) throw InternalError(kIdOutOfMap);
  for (std::uint32_t& id : *parts_.userIds) {
    if (id != kNoId) id = map[id];
  }
}

// Merging.

void TreeContext::Append(const TreeContextParts& other, std::uint32_t idOffset,
                         std::span<const std::uint32_t> wordMap) {
  const std::uint32_t nbrWords = GetNbrWords();
  const std::vector<HMMDict::EntryId> entryMap = parts_.dictionary->Merge(*other.dictionary);
  parts_.tree.Merge(other.tree, entryMap, nbrWords, wordMap);
  if (parts_.userIds) {
    for (const std::uint32_t id : *other.userIds) {
      parts_.userIds->push_back(id == kNoId ? kNoId : id + idOffset);
    }
  }
  parts_.pronunciations.Append(other.pronunciations);
}

void TreeContext::MergeCtx(TreeContext& other, std::uint32_t idOffset,
                           std::span<const std::uint32_t> wordMap) {
  CheckCanChange();
  if (HasUserIds() != other.HasUserIds()) {
    throw DataError("TreeContext_MergeCtx: one ctx has userIDs the other doesn't");
  }
  if (!HasUserIds()) {
    throw NotSupportedError("Merging of TreeContexts without user IDs currently not supported.");
  }
  if (this == &other) throw ArgError("A word list can't be merged with itself");
  CheckMode(other.parts_.tree);
  if (!other.parts_.tree.pairs().empty()) {
    throw NotSupportedError("Merging of word sequences not supported");
  }
  const auto isTooHigh = [&](std::uint32_t id) { return id != kNoId && id >= kNoId - idOffset; };
  if (std::ranges::any_of(other.BorrowIdMap(), isTooHigh)) throw LimitError("Too many user ids");
  if (GetModelIdentity() != other.GetModelIdentity() ||
      (BorrowAcMod() != nullptr && !other.parts_.pronunciations.Fit(*BorrowAcMod()))) {
    throw DataError("The word list is for another acoustic model");
  }

  // Merged tables are never stored.
  parts_.dictionary->SetMaxEntries(HMMDict::kMaxEntries);
  AllOrNothing([&] {
    for (std::uint32_t word = 0; HasStrings() && word < other.GetNbrWords(); ++word) {
      words_.AddNext(GetNbrWords() + word, other.FetchString(word).value_or(""));
    }
    Append(other.parts_, idOffset, wordMap);
  });
}

void TreeContext::ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) {
  CheckCanChange();
  const BlockStreamReader stream(std::move(update), std::pmr::new_delete_resource());
  if (refusal != nullptr) {
    const bool isList = stream.Type() == kTreeCtxStream;
    const bool isKnown = IsVersionAccepted(stream.Version(), kTreeCtxVersion);
    *refusal = !isList    ? UpdateRefusal::WrongType
               : !isKnown ? UpdateRefusal::WrongVersion
                          : UpdateRefusal::None;
    if (*refusal != UpdateRefusal::None) return;
  }
  CheckType(stream);
  ReadWhole([&] { MergeStream(stream); });
}

void TreeContext::MergeStream(const BlockStreamReader& stream) {
  if (const auto model = GetModelIdentity()) {
    stream.CheckDependency(BINBLOCKACMOD_STREAMTYPE, *model);
  }
  if (HasUserIds() && !stream.HasSection(kTreeIdMapSection)) {
    throw DataError("IDMap section is missing!s");
  }
  const TreeContextParts other = TreeContextParts::Read(stream, BorrowAcMod());
  const bool hasTexts = words_.CanImport(stream);
  if (HasStrings() && !hasTexts && other.pronunciations.GetNbrWords() != 0) {
    throw DataError("StringMap section is missing!");
  }
  CheckMode(other.tree);
  parts_.dictionary->SetMaxEntries(isTaught_ ? WordTree::kMaxEntries : HMMDict::kMaxEntries);
  AllOrNothing([&] {
    if (HasStrings() && hasTexts) words_.ImportNext(GetNbrWords(), stream);
    Append(other, 0, {});
  });
}

// Storing.

void TreeContext::Archive(BlockStreamWriter& writer) {
  if (!IsReadyToArchive()) throw StateError(GetState(), "A recogniser has the list");
  parts_.Write(writer);
  words_.Archive(writer);
  if (parts_.userIds) WriteIdArray(writer, kTreeIdMapSection, *parts_.userIds);
  ArchiveParams(writer);
  ArchiveDependencies(writer);
}

void AddTreeContext(CtxFactory& factory) {
  factory.Add(kTreeCtxStream, [](const CtxFactory::Source& source) -> Ref<ICtx> {
    return ReadWhole([&] { return NewRef<TreeContext>(source); });
  });
}

}  // namespace tessal
