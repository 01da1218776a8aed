/*
 * Turns a host's answers into the network of a second search, and loads and saves the grammar
 * behind it. BuildFst leads: ReadMatches fetches one match after the other, AddMatch enters each
 * into a shared network, and InjectRules fills the gaps left for rules with phrases of the
 * grammar. LabelOf stores the host's words in words_, where FetchString and GetUserId find them
 * again by label. The networks handed out hold answer_, and as long as one does, ResetWords leaves
 * the words alone. While nbrQuestions_ isn't 0, the host can't be exchanged.
 */
#include "tessal/search/matcher/cb_matcher_context.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "tessal/context/word_transcription.h"
#include "tessal/distance/lexicon/transcription_expansion.h"
#include "tessal/fst/views/inject.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/fst/lattice_paths.h"
#include "tessal/search/matcher/held_fst.h"
#include "tessal/search/spelling/segment_score_dp.h"

namespace tessal {
namespace {

constexpr StreamVersion kVersion = 0x20000;
constexpr SectionId kLettersSection = 0x3e074ead;  // n:u16, then n u16
constexpr StreamVersion kLettersVersion = 0x10000;

// Returns the stream so that it can stand in the initialiser list: a wrong type or version is
// refused before the base class is constructed.
const BlockStreamReader& CheckType(const BlockStreamReader& stream) {
  if (stream.Type() != kCbMatcherCtxStream) throw DataError("Wrong Buffer Type");
  if (!IsVersionAccepted(stream.Version(), kVersion)) {
    throw VersionError(kVersion, stream.Version());
  }
  return stream;
}

// Of this failure the host knows.
class HostFailure : public CallbackError {
 public:
  using CallbackError::CallbackError;
};

// Throws the type that BuildFst tells from all other errors, because after it the host must not be
// called again.
void Check(std::uint32_t failure, const char* function) {
  if (failure != 0) throw HostFailure(function);
}

// Accents and the like are phones of their own, whose names begin with an apostrophe.
std::vector<PhoneId> LettersOf(const AcMod& model) {
  // A list in the model goes before the names. Only without one are the word phones sifted by
  // their first character.
  const std::span<const std::uint16_t> listed = model.BorrowLetterPhones();
  if (!listed.empty()) return {listed.begin(), listed.end()};
  const AcModPhonemeSet& phones = model.BorrowPhonemeSet();
  std::vector<PhoneId> letters;
  for (const PhoneId phone : model.BorrowWordPhones()) {
    if (!phones.NameOf(phone).starts_with('\'')) letters.push_back(phone);
  }
  return letters;
}

// Hosts may also give lists of phones, which can be empty.
bool HasPhones(const TranscriptionItem& item) { return !item.phones.empty(); }

// One pronunciation with phones is enough. A word with an empty list and "d e" can be said, and
// AddMatch drops the empty list later; a word with empty lists alone makes the whole match fail.
bool CanBeSaid(const TranscriptionExpansion& words) {
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (std::ranges::none_of(words[i], HasPhones)) return false;
  }
  return words.status().complete;
}

bool IsSaid(const MatchRecord& record) {
  return record.type == MatchRecord::Word || record.type == MatchRecord::Rule;
}

}  // namespace

// Loading and saving.

CbMatcherContext::CbMatcherContext(const CtxFactory::Source& source)
    : FstContext(source.model, CheckType(source.stream), source.strings, CBMATCHER_STATE_READY),
      extInfo_(ExtInfo::CreateFromStream(source.stream)) {
  if (extInfo_ && extInfo_->GetNbrSlots() != 0) {
    throw DataError("Context should not contain slots");
  }
  // Word 0 is none.
  firstWord_ = std::max({FstContext::GetNbrStrings(), FstContext::GetNbrIds(), 1u});
  LoadLetters(source.stream);
  AddParams();
  EnterRules();
}

CbMatcherContext::CbMatcherContext(Ref<AcMod> model, std::vector<PhoneId> letters)
    : FstContext(std::move(model), WordStrings(), CBMATCHER_STATE_READY),
      letters_(std::move(letters)),
      firstWord_(1) {
  AddParams();
}

void CbMatcherContext::LoadLetters(const BlockStreamReader& stream) {
  constexpr const char* kDamaged = "Invalid context file";
  if (const auto section = stream.FetchSection(kLettersSection, 0, kLettersVersion)) {
    ByteReader reader(section->bytes(), kDamaged);
    const std::size_t count = reader.U16();
    // The count takes two bytes and each letter two more, so 3 letters need exactly 8 bytes. Any
    // other size is refused.
    reader.Check(section->size() == 2 * (count + 1));
    reader.ReadArray<PhoneId>(count, letters_.emplace());
  } else if (BorrowAcMod() != nullptr) {
    letters_ = LettersOf(*BorrowAcMod());
  }
  // Without a model there are no phones to compare with. With one, letters_ has been filled by
  // either branch above, so it can be used below without asking.
  if (BorrowAcMod() == nullptr) return;
  const std::size_t nbrPhones = BorrowAcMod()->BorrowPhonemeSet().nbrSymbols;
  if (std::ranges::any_of(*letters_, [&](PhoneId phone) { return phone >= nbrPhones; })) {
    throw DataError(kDamaged);
  }
  std::erase(*letters_, BorrowAcMod()->BorrowPhoneticTree().pausePhone);
}

// Adds only what isn't there yet, so that a value which is already set isn't replaced by the
// default. The result type is set in any case.
void CbMatcherContext::AddParams() {
  if (!params_.HasParam(kNbrPathsToMatch)) {
    params_.AddPublicParam(kNbrPathsToMatch, 5, ParameterCheck_NonNegative);
  }
  if (!params_.HasParam(kNbrMatchedPaths)) {
    params_.AddPublicParam(kNbrMatchedPaths, 1, ParameterCheck_NonNegative);
  }
  if (!params_.HasParam(kLetterPenalty)) {
    params_.AddPrivateParam(kLetterPenalty, 10, ParameterCheck_NoCheck);
  }
  params_.SetFactoryParam(ZR_CTX_PRIVPARAM_RESULTTYPE,
                          static_cast<ParamValue>(ResultType::SpelledLetters));
}

// The grammar information names states of the network that is stored, which may be one of words.
void CbMatcherContext::EnterRules() {
  if (!extInfo_) return;
  ruleStates_.clear();
  Ref<fst::FSTCompiler> compiler;
  if (syntaxFst_) fst_ = compiler = CompileSyntaxFst(syntaxFst_, transcriptions_);
  // The order of the rules is kept, since AddMatch finds a rule's first state by the rule's index.
  // For a network of words the stored state is exchanged for an entry state of the compiler;
  // kNoState stays, so that the indices still fit.
  for (std::uint32_t i = 0; i < extInfo_->GetNbrRules2(); ++i) {
    const fst::StateId state = extInfo_->GetRule2ByIndex(i).state;
    ruleStates_.push_back(compiler && state != fst::kNoState ? compiler->AddEntryState(state)
                                                             : state);
  }
}

// Some parameters have the network compiled anew.
Ref<fst::FST> CbMatcherContext::BuildSearchFst() {
  // Entry states belong to the compiler that gave them. When the network is gone, they have to be
  // made again together with it.
  if (fst_ == nullptr) EnterRules();
  return FstContext::BuildSearchFst();
}

void CbMatcherContext::Archive(BlockStreamWriter& writer) {
  if (!IsReadyToArchive()) throw StateError(GetState(), "There is no grammar");
  // A type that is set already is kept, as ArchiveGuest comes through here too.
  if (!writer.IsTypeSet()) writer.SetStreamType(kCbMatcherCtxStream, kVersion);
  ArchiveGrammar(writer);
  if (extInfo_) extInfo_->Archive(writer);
  ArchiveParams(writer);
  // An empty list is written as well. Without the section LoadLetters would take the letters from
  // the model, and a matcher that had none would come back with some.
  if (letters_) {
    ByteWriter out;
    out.U16(static_cast<std::uint16_t>(letters_->size()));
    out.Array(std::span<const PhoneId>(*letters_));
    writer.WriteSection(kLettersSection, kLettersVersion, out.bytes());
  }
  ArchiveDependencies(writer);
}

void AddCbMatcherContext(CtxFactory& factory) {
  factory.Add(kCbMatcherCtxStream, [](const CtxFactory::Source& source) -> Ref<ICtx> {
    return ReadWhole([&] { return NewRef<CbMatcherContext>(source); });
  });
}

// States.

std::uint32_t CbMatcherContext::GetState() const {
  // Being on a recogniser counts more than being updated, if both are so.
  if (IsUsed(CtxUse::Recognizer)) return CBMATCHER_STATE_LOADED;
  const bool isUpdating = IsUsed(CtxUse::Update) || IsUsed(CtxUse::Guest);
  return isUpdating ? CBMATCHER_STATE_UPDATE : CBMATCHER_STATE_READY;
}

void CbMatcherContext::LoadOnRecognizer() {
  if (IsUsed(CtxUse::Recognizer)) throw StateError(GetState(), "A recogniser has the grammar");
  BeginUse(CtxUse::Recognizer);
}

CtxView CbMatcherContext::DescribeGrammar() const {
  CtxView view = FstContext::DescribeGrammar();
  view.extInfo = extInfo_;
  view.lookup = extInfo_;
  if (extInfo_) view.ruleIdLimit = extInfo_->GetMaxId();
  return view;
}

void* CbMatcherContext::QueryInterfaceById(InterfaceId id) {
  // The cast to the interface must come before the one to void*: the bases lie at different places
  // in the object, and the caller turns the pointer back into the interface it asked for.
  if (id == ICbMatcherCtx::kInterfaceId) return static_cast<ICbMatcherCtx*>(this);
  if (id == ICbMatcherCallbacks::kInterfaceId) return static_cast<ICbMatcherCallbacks*>(this);
  if (id == IArchivable::kInterfaceId) return static_cast<IArchivable*>(this);
  return FstContext::QueryInterfaceById(id);
}

// Words.

std::optional<std::string> CbMatcherContext::FetchString(std::uint32_t word) {
  // firstWord_ is the larger of the grammar's numbers of strings and ids, and at least 1. With 40
  // strings and 55 ids the host's words begin at 55, and label 58 is entry 3 of words_.
  if (word < firstWord_) return FstContext::FetchString(word);
  const MatchWord* const found = words_.Find(word - firstWord_);
  return found != nullptr ? found->text : std::nullopt;
}

CtxUserId CbMatcherContext::GetUserId(std::uint32_t word) {
  const MatchWord* const found = word < firstWord_ ? nullptr : words_.Find(word - firstWord_);
  // A host's word with the user id 0xFFFFFFFF has none, just like the words of the grammar.
  if (found == nullptr || found->userId == 0xFFFFFFFF) return {};
  return {0, found->userId};
}

// Another recogniser may still need them for its result. They go at a later time then.
void CbMatcherContext::ResetWords() {
  // The one reference is the context's own; every further one belongs to a network that BuildFst
  // has made.
  if (answer_->GetRefCount() == 1) words_.Clear();
}

fst::Label CbMatcherContext::LabelOf(const MatchRecord& record,
                                     std::span<const MatchRecord> group) {
  MatchWord word;
  if (HasStrings() && record.text != nullptr) word.text = record.text;
  if (HasUserIds()) word.userId = record.userId;
  for (const MatchRecord& member : group) {
    word.group.emplace_back(member.userId, member.text != nullptr ? member.text : "");
  }
  // Sorted, so that groups of the same words are equal in whatever order the host has named them,
  // and can share a label.
  std::ranges::sort(word.group);
  return firstWord_ + words_.FindOrAdd(std::move(word));
}

// The host.

void CbMatcherContext::SetCallbacks(const CbMatcherCallbacks& callbacks, void* user,
                                    void (*release)(void* user)) {
  // All checks come before the first change, so a refused call leaves the former host in place. An
  // exchange during the questions would release the user pointer that BuildFst is still working
  // with.
  if (nbrQuestions_ != 0) throw StateError(GetState(), "The host is being asked");
  if (callbacks.pfgiveresults == nullptr || callbacks.pfborrowmatcherresult == nullptr ||
      callbacks.pfadvance == nullptr || callbacks.pffinished == nullptr ||
      callbacks.pfhasnextresult == nullptr || callbacks.pfnextresult == nullptr) {
    throw ArgError("A function of CbMatcherCallbacks is null");
  }
  // The assignment releases the former user pointer with its own function. The deleter must be
  // callable even if the host gave none, hence the empty one.
  user_ = {user, release != nullptr ? std::function<void(void*)>(release) : [](void*) {}};
  callbacks_ = callbacks;
}

bool CbMatcherContext::AskHost(std::uint32_t (*function)(void*, std::uint32_t*),
                               const char* name) const {
  // A host that returns success but writes nothing has answered no.
  std::uint32_t answer = 0;
  Check(function(user_.get(), &answer), name);
  return answer != 0;
}

std::span<const MatchRecord> CbMatcherContext::BorrowMatch() const {
  const MatchRecord* records = nullptr;
  std::size_t nbrRecords = 0;
  Check(callbacks_->pfborrowmatcherresult(user_.get(), &records, &nbrRecords),
        "pfborrowmatcherresult");
  // Becomes an empty match, which AddMatch passes over.
  if (records == nullptr) return {};
  return {records, nbrRecords};
}

Ref<fst::FST> CbMatcherContext::BuildFst(const MatchRequest& request) {
  if (!callbacks_ || request.result.GetNbrHypotheses() == 0 || request.path.elements.empty()) {
    return nullptr;
  }
  // Counts down on every way out, by return or by exception; otherwise SetCallbacks would be
  // refused for good.
  struct Question {
    std::uint32_t& nbrOpen;
    ~Question() { --nbrOpen; }
  } const question{++nbrQuestions_};
  void* const user = user_.get();
  MatchNetwork network(BorrowAcMod()->GetHeader().wordPenalty);
  std::vector<RuleUse> rules;
  Log(RECEVENT_CBMATCHER_GIVE_ENTER);
  // Stands before the try block, so that a failure here leaves without pffinished.
  Check(callbacks_->pfgiveresults(user, &request.result, request.letters, &request.path,
                                  &request.group),
        "pfgiveresults");
  bool goesOn = false;
  try {
    Log(RECEVENT_CBMATCHER_GIVE_EXIT);
    Log(RECEVENT_CBMATCHER_BUILD_ENTER);
    goesOn = ReadMatches(request.dictionary, network, rules);
    Log(RECEVENT_CBMATCHER_BUILD_EXIT);
  } catch (const HostFailure&) {
    throw;
  } catch (...) {
    // What this returns is ignored, so that the first error is the one that gets out.
    callbacks_->pffinished(user);
    throw;
  }
  Check(callbacks_->pffinished(user), "pffinished");
  // Giving up also discards the matches that were read before. A host that wants its two matches
  // searched must end with pfhasnextresult, not with pfadvance.
  if (!goesOn) return nullptr;

  Log(RECEVENT_CBMATCHER_BUILD_ENTER);
  SearchFst built(InjectRules(network.Finish(), rules, request.units), answer_);
  Log(RECEVENT_CBMATCHER_BUILD_EXIT);
  return NewRef<HeldFst>(std::move(built));
}

bool CbMatcherContext::ReadMatches(HMMDict& dictionary, MatchNetwork& network,
                                   std::vector<RuleUse>& rules) {
  // Each round begins with pfadvance, even the last. Two matches take three rounds: two that add a
  // match, and one in which pfhasnextresult says 0 and the loop ends with true.
  while (AskHost(callbacks_->pfadvance, "pfadvance")) {
    if (!AskHost(callbacks_->pfhasnextresult, "pfhasnextresult")) return true;
    Check(callbacks_->pfnextresult(user_.get()), "pfnextresult");
    AddMatch(BorrowMatch(), dictionary, network, rules);
  }
  return false;
}

// A match with a word that nobody can pronounce is left out: the others may still be what was said.
void CbMatcherContext::AddMatch(std::span<const MatchRecord> match, HMMDict& dictionary,
                                MatchNetwork& network, std::vector<RuleUse>& rules) {
  // Groups and markers alone make no sound, so they would be a sentence of nothing.
  if (std::ranges::none_of(match, IsSaid)) return;
  std::vector<PronunciationRecord> records;
  for (const MatchRecord& record : match) {
    const bool isWord = record.type == MatchRecord::Word && record.items != nullptr;
    records.push_back({{record.items, isWord ? record.nbrItems : 0}, record.type != 0});
  }
  // The whole match is looked at before the network is touched. One that is left out therefore
  // leaves no half of a path behind.
  const TranscriptionExpansion expansion(records, *BorrowAcMod(), std::pmr::new_delete_resource());
  if (!CanBeSaid(expansion)) {
    if (logger_ != nullptr) logger_->Log("A match has a word without pronunciation.");
    return;
  }

  const PhoneId pause = BorrowAcMod()->BorrowPhoneticTree().pausePhone;
  fst::StateId at = MatchNetwork::kBegin;
  // Counts Word records only, as the expansion is indexed by words. In Group, Word, EndOfGroup,
  // Word the records 1 and 3 have the entries 0 and 1.
  std::size_t nbrWords = 0;
  for (std::size_t i = 0; i < match.size(); ++i) {
    const MatchRecord& record = match[i];
    const std::span<const MatchRecord> rest = match.subspan(i + 1);
    const bool isLast = rest.empty();
    if (record.type == MatchRecord::Word) {
      std::vector<MatchNetwork::Pronunciation> pronunciations;
      for (const TranscriptionItem& item : expansion[nbrWords++]) {
        if (HasPhones(item)) {
          pronunciations.push_back(MakeWordTranscription(item, pause, dictionary));
        }
      }
      at = network.AddWord(at, LabelOf(record, {}), std::move(pronunciations), isLast);
    } else if (record.type == MatchRecord::Rule) {
      const auto rule = extInfo_ && record.text != nullptr ? extInfo_->FindRule2ByName(record.text)
                                                           : std::nullopt;
      // Deliberately the base type and not HostFailure: the function itself has succeeded, so
      // BuildFst still calls pffinished. A rule without a name ends here too, as does any rule
      // when the grammar has none.
      if (!rule) throw CallbackError("pfborrowmatcherresult");
      const auto [to, isNew] = network.AddGap(at, rule->index, isLast);
      // If the gap is already there from an earlier match, its rule has been noted, and must not
      // be injected twice.
      if (isNew) rules.push_back({at, to, ruleStates_[rule->index]});
      at = to;
    } else {
      // A group names the words up to the next record of another type: in Group, Word, Word,
      // EndOfGroup, Word the first two. The loop still enters them as words of their own
      // afterwards.
      const auto end = std::ranges::find_if(
          rest, [](const MatchRecord& next) { return next.type != MatchRecord::Word; });
      const fst::Label label = record.type == MatchRecord::Group
                                   ? LabelOf(record, {rest.begin(), end})
                                   : fst::FST_LABEL_EPSILON;
      at = network.AddMarker(at, label, isLast);
    }
  }
}

Ref<fst::FST> CbMatcherContext::InjectRules(Ref<fst::FST> network,
                                            const std::vector<RuleUse>& rules,
                                            std::span<const fst::Label> units) {
  if (rules.empty()) return network;
  const PhoneId pause = BorrowAcMod()->BorrowPhoneticTree().pausePhone;
  const auto inject =
      NewRef<fst::FSTInject>(std::move(network), static_cast<std::uint32_t>(rules.size()), pause);
  const Ref<fst::FST> grammar = NewRef<HeldFst>(FetchSearchFst());
  // Each gap becomes a group with a single instance between its two states. All groups share one
  // grammar and differ in the state where they enter it, so a rule used in two places is two
  // groups with the same beginning.
  for (std::uint32_t i = 0; i < rules.size(); ++i) {
    inject->InitializeGroup(i, fst::FST_LABEL_EPSILON, fst::FST_LABEL_EPSILON, 1);
    inject->InitializeGroupInstance(i, 0, rules[i].from, rules[i].to, 0);
    inject->SetGroupFst(i, grammar, rules[i].rule, {{units.begin(), units.end()}, 0, 0});
  }
  return inject;
}

}  // namespace tessal
