#include "tessal/search/spelling/wrapped_lex_tree_context.h"

#include <algorithm>
#include <memory_resource>
#include <utility>
#include <vector>

#include "tessal/context/fst_ctx_params.h"
#include "tessal/context/result_type.h"
#include "tessal/platform/error.h"
#include "tessal/treectx/lextree/network_walk.h"

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;

constexpr StreamVersion kVersion = 0x20000;
// So many of the best sentences say where letters may lie.
constexpr ParamValue kNbrSentences = 100;
constexpr ParamValue kMaxActive = 1500;
// Marks units that words name themselves, without phones.
constexpr UnitId kNamedUnit = 0x8000;

const BlockStreamReader& CheckType(const BlockStreamReader& stream) {
  stream.CheckType(kWrappedLexTreeCtxStream, kVersion, "Wrong Buffer Type");
  return stream;
}

Ref<LexTreeContext> LoadLetters(const CtxFactory::Source& source) {
  const auto stream = source.stream.OpenSubStream(kLexTreeCtxStream, 0);
  if (!stream) throw DataError("Missing lexical tree in wrapped context");
  return NewRef<LexTreeContext>(
      CtxFactory::Source{*stream, source.model, source.strings, source.loadGuest});
}

// The words with which the first search may begin, whichever start rules have them.
std::vector<NodeId> FindLetters(const WordNetwork& network) {
  const NodeId start = network.GetStartNode();
  if (start >= network.GetNodeLimit() || network.RulesAfter(start).empty()) {
    throw DataError("Missing start rule in wrapped lexical tree");
  }
  std::vector<NodeId> letters;
  NetworkWalk(network).FetchAllFollowers(start, letters);
  // Several rules may lead to the same one.
  std::ranges::sort(letters);
  letters.erase(std::unique(letters.begin(), letters.end()), letters.end());
  return letters;
}

class SingleLetterMaker {
 public:
  SingleLetterMaker(const AcMod& model, const ILexTreeCtx& grammar)
      : header_(model.GetHeader()), tree_(model.BorrowPhoneticTree()), grammar_(grammar) {}

  // pause - letter - pause, where the sound may also end with the letter.
  void Fill(WordPairContext& context) const {
    const std::vector<NodeId> letters = FindLetters(grammar_.GetNetwork());
    const auto end = static_cast<std::uint32_t>(letters.size()) + 1;
    const std::vector<UnitId> pause = UnitsOf(TranscriptionType::Phones, {tree_.pausePhone});

    WordPairContext::Word start{0, WordPairContext::kBeginsUtterance, 0, {pause}, {}};
    for (std::uint32_t word = 1; word != end; ++word) start.followers.push_back(word);
    context.AddWord(std::move(start));
    for (const NodeId letter : letters) {
      // Results take the penalty off again.
      context.AddWord({letter,
                       WordPairContext::kIsShown | WordPairContext::kEndsUtterance,
                       header_.wordPenalty,
                       PronunciationsOf(letter),
                       {end}});
    }
    context.AddWord({end, WordPairContext::kEndsUtterance, 0, {pause}, {}});
  }

 private:
  std::vector<std::vector<UnitId>> PronunciationsOf(NodeId word) const {
    std::vector<std::vector<UnitId>> pronunciations;
    for (const WordNetwork::WordEndId wordEnd : grammar_.GetNetwork().GetWordEnds(word)) {
      std::vector<std::uint16_t> symbols;
      const TranscriptionType type =
          grammar_.GetTree().FetchPronunciation(wordEnd, grammar_.GetHmmDict(), symbols);
      pronunciations.push_back(UnitsOf(type, std::move(symbols)));
    }
    return pronunciations;
  }

  std::vector<UnitId> UnitsOf(TranscriptionType type, std::vector<std::uint16_t> symbols) const {
    if (type == TranscriptionType::Units) {
      for (UnitId& unit : symbols) unit |= kNamedUnit;
      return symbols;
    }
    std::pmr::vector<UnitId> units;
    tree_.MapPhonesToUnitsInContext(symbols, tree_.anyPhone, tree_.anyPhone,
                                    kStartsWord | kEndsWord, units, nullptr);
    // Of phones that have no units, there is nothing to hear.
    if (units.empty()) units.push_back(static_cast<UnitId>(header_.silenceState));
    return {units.begin(), units.end()};
  }

  const AcModHeader& header_;
  const PhoneticTree& tree_;
  const ILexTreeCtx& grammar_;
};

}  // namespace

WrappedLexTreeContext::WrappedLexTreeContext(Ref<LexTreeContext> letters)
    : Context(Ref<AcMod>(letters->BorrowAcMod()), WordStrings()), letters_(std::move(letters)) {
  Wrap();
}

WrappedLexTreeContext::WrappedLexTreeContext(const CtxFactory::Source& source)
    : Context(source.model, CheckType(source.stream), source.strings),
      letters_(LoadLetters(source)) {
  Wrap();
}

void WrappedLexTreeContext::Wrap() {
  if (BorrowAcMod() == nullptr) throw ArgError("acMod : Letters can't be told apart without one");
  SetLetterParams();
  singleLetter_ = NewRef<WordPairContext>(Ref<AcMod>(BorrowAcMod()), ParamValue{1});
  singleLetter_->Config().SetParam(ZR_CTX_PARAM_MAXACTIVE, kMaxActive);
  singleLetter_->SetParentCtx(letters_);
  GetWordPairCtx();
}

WordPairContext& WrappedLexTreeContext::GetWordPairCtx() {
  if (revision_ != letters_->GetRevision()) {
    singleLetter_->Clear();
    SingleLetterMaker(*BorrowAcMod(), *letters_).Fill(*singleLetter_);
    revision_ = letters_->GetRevision();
  }
  return *singleLetter_;
}

void WrappedLexTreeContext::SetLetterParams() {
  ParamDB& params = letters_->Params();
  for (const ParamId id :
       {ZR_LISTCTX_PARAM_WORDPENALTY, ZR_CTX_PARAM_MAXNBEST, ZR_CTX_PARAM_MAXNBEST_SECONDPASS}) {
    if (params.HasParam(id)) params.RemoveParam(id);  // another wrapper may have done so
  }
  params.AddPrivateReadOnlyParam(ZR_LISTCTX_PARAM_WORDPENALTY,
                                 BorrowAcMod()->GetHeader().secondWordPenalty);
  params.AddPublicReadOnlyParam(ZR_CTX_PARAM_MAXNBEST_SECONDPASS, kNbrSentences);
  params.SetFactoryParam(ZR_CTX_PRIVPARAM_RESULTTYPE,
                         static_cast<ParamValue>(ResultType::SpelledLetters));
}

void WrappedLexTreeContext::LoadOnRecognizer() {
  letters_->LoadOnRecognizer();
  try {
    Context::LoadOnRecognizer();
  } catch (...) {
    letters_->UnloadFromRecognizer();
    throw;
  }
}

void WrappedLexTreeContext::UnloadFromRecognizer() {
  letters_->UnloadFromRecognizer();
  Context::UnloadFromRecognizer();
}

void WrappedLexTreeContext::Archive(BlockStreamWriter& writer) {
  if (!IsReadyToArchive()) throw StateError(GetState(), "The grammar is in use");
  if (!writer.IsTypeSet()) writer.SetStreamType(kWrappedLexTreeCtxStream, kVersion);
  letters_->ArchiveAsDependency(writer);
  ArchiveDependencies(writer);
}

void* WrappedLexTreeContext::QueryInterfaceById(InterfaceId id) {
  if (id == kInterfaceId) return this;
  if (id == IArchivable::kInterfaceId) return static_cast<IArchivable*>(this);
  return Context::QueryInterfaceById(id);
}

void AddWrappedLexTreeContext(CtxFactory& factory) {
  factory.Add(kWrappedLexTreeCtxStream, [](const CtxFactory::Source& source) -> Ref<ICtx> {
    return ReadWhole([&] { return NewRef<WrappedLexTreeContext>(source); });
  });
}

}  // namespace tessal
