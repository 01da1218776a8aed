/*
 * Edits, stores, loads and merges a grammar that is held as a pronunciation tree with its
 * dictionary, a word network and the names of its rules. The tree leads from sounds to word ends,
 * the network says which words may follow each other, and the rules name the nodes between which
 * phrases are put. Each edit first makes sure that no search holds the lease, then changes these
 * parts in place and raises the revision. A merge works on a copy instead and swaps it in at the
 * end. Texts live in the string pool of the base class, and nodes refer to them by key.
 */
#include "tessal/treectx/lextree/lex_tree_context.h"

#include <algorithm>
#include <memory_resource>
#include <string_view>
#include <utility>

#include "tessal/context/fst_context.h"
#include "tessal/platform/error.h"
#include "tessal/treectx/lextree/phrase_removal.h"
#include "tessal/treectx/lextree/rule_editing.h"
#include "tessal/treectx/search_size.h"

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;

constexpr StreamVersion kLexTreeVersion = 0x20000;
constexpr const char* kUnknownRule = "ruleDef";

// Hands the stream back so that the check can stand in the initialiser of the base class, and thus
// runs before strings or parts are read from the stream.
const BlockStreamReader& CheckType(const BlockStreamReader& stream) {
  stream.CheckType(kLexTreeCtxStream, kLexTreeVersion, "Wrong Buffer Type");
  return stream;
}

WordStrings MakeTexts(const LexTreeSpec& spec) {
  if (!spec.hasTexts) return WordStrings();
  WordStrings texts = WordStrings::OwnPool();
  texts.UseKeysAsWords();
  return texts;
}

// .START - <start> - entry of the rule - (phrases) - exit of the rule
LexTreeParts MakeEmptyParts(const AcMod& model, const LexTreeSpec& spec, WordStrings& texts) {
  LexTreeParts parts =
      LexTreeParts::MakeEmpty(model, spec.treeType, spec.hasTexts, spec.hasUserIds);
  // The entry at the root of the tree is the silence. It becomes the whole pronunciation of the
  // start node, which is why one without units is refused.
  const LexTreeParts::Path silence{parts.tree.nodes()[PrefixTree::kRoot].entry};
  if ((*parts.dictionary)[silence.front()].units().empty()) {
    throw DataError("The silence between words has no units");
  }
  WordNetwork& network = parts.network;
  const auto addNode = [&](const std::string& text, WordNetwork::Flags flags) {
    // In a grammar without texts the node gets kNoId and nothing goes into the pool.
    return network.AddNode(spec.hasTexts ? texts.Add(text) : WordNetwork::kNoId, WordNetwork::kNoId,
                           flags);
  };
  constexpr WordNetwork::Flags kActiveRule = WordNetwork::kRule | WordNetwork::kActive;
  const NodeId start = addNode(".START", WordNetwork::kActive);
  parts.AddPronunciations(start, std::span(&silence, 1));
  const NodeId startRule = addNode("<start>", kActiveRule);
  const NodeId entry = addNode(spec.rule, WordNetwork::kRule);
  const NodeId exit = addNode(spec.rule, kActiveRule | WordNetwork::kFinal);
  network.SetStartNode(start);
  network.SetStopNode(addNode(".STOP", kActiveRule));
  // Entry and exit are not linked here. Until a phrase is put between them there is no way through
  // the rule, and nothing can be said.
  network.AddFollower(start, startRule);
  network.AddFollower(startRule, entry);
  if (spec.isLoop) network.AddFollower(exit, entry);
  parts.rules.AddGrammar(
      {spec.grammar, {{spec.rule, {{entry, exit}}}}, {{"<start>", {startRule}}}});
  return parts;
}

}  // namespace

// The base class is built before the members, so words_ is there when MakeEmptyParts adds the
// texts of the first nodes to it.
LexTreeContext::LexTreeContext(Ref<AcMod> model, const LexTreeSpec& spec)
    : Context(std::move(model), MakeTexts(spec)),
      parts_(MakeEmptyParts(*BorrowAcMod(), spec, words_)),
      lease_(NewRef<Lease>()) {
  AddLexTreeParams();
}

LexTreeContext::LexTreeContext(Ref<AcMod> model, WordStrings texts, LexTreeParts parts)
    : Context(std::move(model), std::move(texts)),
      parts_(std::move(parts)),
      lease_(NewRef<Lease>()) {
  AddLexTreeParams();
}

LexTreeContext::LexTreeContext(const CtxFactory::Source& source)
    : Context(source.model, CheckType(source.stream), source.strings),
      parts_(LexTreeParts::Read(source.stream, BorrowAcMod())),
      lease_(NewRef<Lease>()) {
  // The strings of the stream and the nodes of the network must agree: strings from a host need
  // nodes with texts, and nodes with texts need strings.
  if (words_.HasHostPool() && !HasStrings()) throw DataError("Missing string hashes in FSM");
  if (HasStrings() && !words_.HasStrings()) {
    throw DataError("Corrupted buffer, internal string pool section is missing!");
  }
  words_.UseKeysAsWords();
  AddLexTreeParams();
  // Comes after the parameters have been added, so that stored values replace the defaults.
  LoadParams(source.stream);
}

void LexTreeContext::AddLexTreeParams() {
  // A grammar may be without a model. Its word penalty is 0 then, and AddWords refuses to work.
  const AcMod* const model = BorrowAcMod();
  params_.AddPrivateReadOnlyParam(ZR_LISTCTX_PARAM_WORDPENALTY,
                                  model != nullptr ? model->GetHeader().wordPenalty : 0);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_ALIGNMENT, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(ZR_CTX_PRIVPARAM_RESULTTYPE, static_cast<ParamValue>(ResultType::NBest),
                          IsResultType);
  constexpr std::pair<ParamId, ParamValue> kSearchParams[] = {
      {kLexTreeFixedQuota, 0},     {kLexTreeEvenShare, 90},       {kLexTreeOddShare, 60},
      {kLexTreeOddMinimum, 150},   {kLexTreeEvenMinimum, 30},     {kLexTreeBucketLimit, 0},
      {kLexTreeInstanceFloor, 0},  {kLexTreeExpandsRulePaths, 1}, {kLexTreeGroupShare, 100},
      {kLexTreeLookaheadDepth, 20}};
  for (const auto& [id, value] : kSearchParams) {
    params_.AddPrivateParam(id, value, ParameterCheck_NoCheck);
  }
}

void* LexTreeContext::QueryInterfaceById(InterfaceId id) {
  if (id == ILexTreeCtx::kInterfaceId) return static_cast<ILexTreeCtx*>(this);
  if (id == IRuleDef::kInterfaceId) return static_cast<IRuleDef*>(this);
  if (id == IArchivable::kInterfaceId) return static_cast<IArchivable*>(this);
  if (id == IPatchable::kInterfaceId) return static_cast<IPatchable*>(this);
  return Context::QueryInterfaceById(id);
}

std::uint32_t LexTreeContext::GetSearchSizeEstimate() const {
  // The types 1 and 2 are estimated in another way than the rest. For an empty grammar the tests
  // expect 137 with type 0 and 205 with type 1.
  const std::uint16_t type = parts_.tree.contexts().type;
  return EstimateSearchSize(parts_.tree.nodes(), *parts_.dictionary, type != 1 && type != 2);
}

ParamValue LexTreeContext::ComputeMaxActive() {
  // An estimate of 137 is taken as it is, one of 60 becomes 100 and one of 70,000 becomes 50,000.
  return std::clamp<ParamValue>(GetSearchSizeEstimate(), 100, 50000);
}

// Editing.

void LexTreeContext::CheckCanChange() const {
  if (IsSearched()) throw StateError(GetState(), "The grammar is being searched");
}

// The reference points into parts_, so it must not be kept beyond a change of the rules.
const RuleNames::Rule& LexTreeContext::FindRule(const RuleDef& ruleDef) const {
  const RuleNames::Rule* const rule = parts_.rules.FindRule(ruleDef);
  if (rule == nullptr) throw ArgError(kUnknownRule);
  return *rule;
}

// Everything that depends on the words alone is settled first: they are all transcribed and
// counted before the tree or the network is touched. A word that cannot be transcribed is told by
// the returned status, a limit that is exceeded by an exception.
TranscriptionStatus LexTreeContext::AddWords(const RuleDef& ruleDef,
                                             std::span<const LexTreeWord> words) {
  CheckCanChange();
  if (BorrowAcMod() == nullptr) throw StateError(GetState(), "The grammar has no acoustic model");
  const RuleNames::Rule& rule = FindRule(ruleDef);
  std::vector<PronunciationRecord> records;
  for (const LexTreeWord& word : words) records.push_back({word.items});
  const TranscriptionExpansion expansion(records, *BorrowAcMod(), std::pmr::new_delete_resource());
  if (!expansion.status().complete) return expansion.status();

  for (std::size_t i = 0; i != words.size(); ++i) {
    if (expansion[i].size() > WordNetwork::kMaxPronunciations) {
      throw LimitError("Maximum number of transcriptions allowed for one terminal is exceeded!");
    }
  }
  try {
    return AddExpanded(rule, words, expansion);
  } catch (const LimitError&) {
    // Below this size the dictionary was not what ran full, and dropping entries could not help.
    // Otherwise there is one more attempt, whose LimitError goes to the caller.
    if (parts_.dictionary->size() < LexicalTree::kMaxEntries) throw;
    // Perhaps it is only full of what was removed.
    parts_.DropUnusedEntries();
    // Counted on its own, because the dictionary has changed even if the second attempt fails.
    ++revision_;
  }
  return AddExpanded(rule, words, expansion);
}

// Works in two passes. The first makes the paths of all words, the second adds texts and phrase;
// so a word without a usable path ends the call while network and texts are still as they were.
TranscriptionStatus LexTreeContext::AddExpanded(const RuleNames::Rule& rule,
                                                std::span<const LexTreeWord> words,
                                                const TranscriptionExpansion& expansion) {
  std::vector<PhraseWord> phrase(words.size());
  for (std::size_t i = 0; i != words.size(); ++i) {
    for (const TranscriptionItem& item : expansion[i]) {
      LexTreeParts::Path path = parts_.tree.MakePath(item, *parts_.dictionary);
      // Transcriptions that give an empty path are left out. The word fails only if none remains,
      // and then the status has its position but no number of a pronunciation.
      if (!path.empty()) phrase[i].pronunciations.push_back(std::move(path));
    }
    if (phrase[i].pronunciations.empty()) return {false, i, std::nullopt};
  }
  // AddPhrase may still throw, for instance when a later place of the rule has no room, and the
  // texts that were added for the phrase must not stay behind then.
  words_.AllOrNothing([&] {
    for (std::size_t i = 0; i != words.size(); ++i) {
      if (HasStrings() && words[i].text) phrase[i].text = words_.Add(std::string(*words[i].text));
      if (HasUserIds()) phrase[i].userId = words[i].userId;
    }
    AddPhrase(parts_, rule, phrase);
  });
  ++revision_;
  return expansion.status();
}

// Turns the words into a pattern of keys and user ids. A text that the pool does not know cannot
// be in any phrase, so the answer is 0 without a search; the same goes for a text that is asked
// for in a grammar without texts.
std::uint64_t LexTreeContext::RemoveWords(const RuleDef& ruleDef,
                                          std::span<const LexTreeWord> words, bool anywhere) {
  CheckCanChange();
  const RuleNames::Rule& rule = FindRule(ruleDef);
  std::vector<WordPattern> pattern;
  for (const LexTreeWord& word : words) {
    std::optional<std::uint32_t> text;
    if (word.text) {
      if (HasStrings()) text = words_.FindKey(std::string(*word.text));
      if (!text) return 0;
    } else if (HasStrings() && !HasUserIds()) {
      // Where user ids exist, a word without a text matches by its id, whatever its text. Without
      // them nothing would be left to compare, so it stands for words that have no text.
      text = WordNetwork::kNoId;
    }
    pattern.push_back({text, word.userId});
  }
  const std::uint64_t nbrRemoved = RemovePhrases(parts_, rule, pattern, anywhere);
  if (nbrRemoved != 0) ++revision_;
  return nbrRemoved;
}

void LexTreeContext::ClearRule(const RuleDef& ruleDef) {
  CheckCanChange();
  // A rule with other rules among its words is refused here with the same error as an unknown one,
  // and the revision stays.
  if (!ClearPhrases(parts_, FindRule(ruleDef))) throw ArgError(kUnknownRule);
  ++revision_;
}

// Looks among the start rules alone, so the name of an ordinary rule is an error here. The
// revision rises even if the rule was in that state already.
void LexTreeContext::SwitchRule(const RuleDef& ruleDef, bool on) {
  CheckCanChange();
  const RuleNames::StartRule* const rule = parts_.rules.FindStartRule(ruleDef);
  if (rule == nullptr) throw ArgError(kUnknownRule);
  for (const NodeId node : rule->nodes) parts_.network.SetFlags(node, WordNetwork::kActive, on);
  ++revision_;
}

void LexTreeContext::SwitchAllRules(bool on) {
  CheckCanChange();
  for (const RuleNames::Grammar& grammar : parts_.rules.grammars()) {
    for (const RuleNames::StartRule& rule : grammar.startRules) {
      for (const NodeId node : rule.nodes) parts_.network.SetFlags(node, WordNetwork::kActive, on);
    }
  }
  ++revision_;
}

// Archiving and merging.

void LexTreeContext::Archive(BlockStreamWriter& writer) {
  if (!IsReadyToArchive()) throw StateError(GetState(), "The grammar is in use");
  // A writer that has a type already keeps it.
  if (!writer.IsTypeSet()) writer.SetStreamType(kLexTreeCtxStream, kLexTreeVersion);
  WriteSections(writer);
}

// Does not ask whether the grammar is in use, unlike Archive. The inner writer must be closed
// before the section ends, as it writes into that section.
void LexTreeContext::ArchiveAsDependency(BlockStreamWriter& writer) {
  OutputStream& out = writer.BeginSubStream(kLexTreeCtxStream, kLexTreeVersion);
  BlockStreamWriter inner(out, std::pmr::new_delete_resource(), kLexTreeCtxStream, kLexTreeVersion);
  WriteSections(inner);
  inner.Close();
  writer.EndSection();
}

void LexTreeContext::WriteSections(BlockStreamWriter& writer) {
  // The same numbers go to the parts and to the rules, so that the stored rules name the nodes by
  // the numbers they have in the stored network.
  const std::vector<NodeId> numbers = parts_.network.NumberForSection();
  // Texts that only removed phrases had must not be found there.
  std::vector<std::uint32_t> texts = parts_.network.FetchTexts();
  // Must come before the parts are written, since `texts` passes through here on its way to them.
  const WordStrings words = words_.KeepOnly(texts);
  parts_.Write(writer, numbers, texts);
  if (HasStrings()) words.Archive(writer);
  parts_.WriteRules(writer, numbers);
  ArchiveParams(writer);
  ArchiveDependencies(writer, words);
}

void LexTreeContext::ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) {
  if (IsLoadedOnRecognizer() || IsSearched()) {
    throw StateError(GetState(), "The grammar is in use");
  }
  const BlockStreamReader stream(std::move(update), std::pmr::new_delete_resource());
  if (refusal != nullptr) {
    *refusal = UpdateRefusal::None;
    // With `refusal` a wrong type or version is reported there and the call returns; without it
    // the check below has to throw. Damage further on is an exception in both cases.
    if (stream.Type() != kLexTreeCtxStream)
      *refusal = UpdateRefusal::WrongType;
    else if (!IsVersionAccepted(stream.Version(), kLexTreeVersion))
      *refusal = UpdateRefusal::WrongVersion;
    if (*refusal != UpdateRefusal::None) return;
  }
  CheckType(stream);
  if (const auto model = GetModelIdentity()) {
    stream.CheckDependency(BINBLOCKACMOD_STREAMTYPE, *model);
  }
  LexTreeParts other = ReadWhole([&] { return LexTreeParts::Read(stream, BorrowAcMod()); });
  // All work goes into the copy, so an exception on the way leaves parts_ and the revision alone.
  LexTreeParts merged = parts_.Copy();
  // Either may be full of what was removed.
  other.DropUnusedEntries();
  merged.DropUnusedEntries();
  words_.AllOrNothing([&] {
    std::vector<std::uint32_t> texts = other.network.FetchTexts();
    // Brings the strings of the update into this pool, so that the merged nodes can have keys that
    // are valid here.
    if (HasStrings() && other.network.HasTexts()) words_.ImportKeys(stream, texts);
    merged.Merge(other, texts);
  });
  parts_ = std::move(merged);
  ++revision_;
}

void AddLexTreeContext(CtxFactory& factory) {
  factory.Add(kLexTreeCtxStream, [](const CtxFactory::Source& source) -> Ref<ICtx> {
    return ReadWhole([&] { return NewRef<LexTreeContext>(source); });
  });
}

}  // namespace tessal
