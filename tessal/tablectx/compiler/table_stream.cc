// The last steps of compiling a table: what was collected becomes a stream, whose sections are
// listed in table_context.h.
#include <algorithm>

#include "tessal/context/layered_fst_context.h"
#include "tessal/context/list/list_context.h"
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"
#include "tessal/tablectx/table_context.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal {
namespace {

// What the stream depends on is a section, too.
void CopyStream(const BlockStreamReader& from, BlockStreamWriter& to) {
  // The copy keeps the type and version of the source, and below also the id, version and order of
  // its sections. Their bytes are passed on without being interpreted.
  to.SetStreamType(from.Type(), from.Version());
  try {
    for (std::uint32_t i = 0; i < from.NbrSections(); ++i) {
      const Section section = from.OpenSectionAt(i);
      to.WriteSection(from.GetSectionId(i), section.version(), section.bytes());
    }
  } catch (const StreamInterrupted&) {
    // Callers get the same error as for an input that can't be loaded. Sections written before the
    // interruption stay in the output.
    throw DataError("Error reading context input stream.");
  }
}

}  // namespace

// Words of the other grammar that belong to the table end with U+FFFD, behind which anything may
// follow.
void FuzzyMatchCtxCpl::CheckAsrCtxWords() {
  CtxFactory factory;
  AddLayeredFstContext(factory);
  AddListContext(factory);  // for its slots
  // This context serves only the check and is dropped afterwards. WriteSpeechContext copies the
  // input stream itself.
  const Ref<ICtx> context = factory.Create(*input_, model_);
  if (!context) throw DataError("Error reading context input stream.");
  if (!context->HasStrings()) throw DataError("The (SLM) FST context must contain strings");

  // The views point into strings_, which must not change as long as this set is in use.
  std::unordered_set<std::string_view> texts;
  for (std::uint32_t id = 0; id < strings_.GetNbrStrings(); ++id) {
    texts.insert(strings_.GetString(id));
  }
  std::unordered_set<std::string> words;
  const std::uint32_t nbrWords = context->QueryInterface<ICtxUpdate>()->GetNbrStrings();
  for (std::uint32_t i = 0; i < nbrWords; ++i) {
    // A string that can't be fetched counts as empty, has no mark and is skipped.
    const std::string text = context->FetchString(i).value_or("");
    const std::size_t end = text.find("\xEF\xBF\xBD");
    if (end == text.npos) continue;
    const std::string word = text.substr(0, end);
    // This warns for each string, not for each word: two strings that differ only behind the mark
    // bring the same message twice.
    if (!texts.contains(word)) Warn("WARNING: ASR context word \"" + word + "\" not found in DB.");
    words.insert(word);
  }
  for (std::uint32_t id = 0; id < strings_.GetNbrStrings(); ++id) {
    const std::string text(strings_.GetString(id));
    // strings_ also has texts that aren't words, such as names of columns, so only those in the
    // index are compared. The word in emptyColumnWord_ brings no warning.
    if (index_.HasWord(id) && id != emptyColumnWord_ && !words.contains(text)) {
      Warn("WARNING: DB word \"" + text + "\" not found in ASR context.");
    }
  }
}

// Finishing the strings gives them new numbers, so both string tables come first, and then
// whatever holds numbers is adapted: the index, the tree and the sets of rows. The domain set must
// exist before the loop, because it goes through the same CheckColumns.
void FuzzyMatchCtxCpl::FinishTables() {
  strings_.Finish();
  OtherStrings().Finish();
  const std::span<const std::uint32_t> renumberings[] = {strings_.GetRenumbering(),
                                                         OtherStrings().GetRenumbering()};
  // The index has words, which are always in the first table, and numbers of domains.
  index_.Finish(renumberings[0], domainIds_);
  if (tree_) tree_->RemapUserIds(renumberings[0]);
  if (!domainIds_.empty()) MakeDomainSet();
  for (ColumnSetBuilder* const set : {main_.rows.get(), second_.rows.get(), domainSet_.get()}) {
    if (set != nullptr) set->CheckColumns(renumberings);
  }
}

// Writes one row for each domain in the order of domainIds_, so the entry number of a domain is
// its index there. It uses row_ as scratch space and therefore must not run while a row is being
// collected.
void FuzzyMatchCtxCpl::MakeDomainSet() {
  domainSet_ = std::make_unique<ColumnSetBuilder>("domains", false, nullptr);
  domainSet_->SetColumns({{"domain", domainAttributes_}}, {0});
  for (const std::uint32_t id : domainIds_) {
    row_.Reset(1);
    row_.Add(0, 1)[0] = id;
    // These rows are made by the compiler itself, so a refused one is an internal error and no
    // warning to the user.
    if (!domainSet_->AddRow(row_)) throw InternalError(0x79312602);
  }
}

// Each version has something that readers of older ones don't know.
StreamVersion FuzzyMatchCtxCpl::ChooseStreamVersion() const {
  const bool isPacked = params_.GetParam(kIsTablePacked) != 0;
  const bool knowsPositions = index_.GetIndexVersion() == 2;
  // Later conditions overwrite earlier ones and never lower the version, so a new one belongs at
  // its place in ascending order. A packed table with others_, a tree and 40 columns, but no
  // positions, first gets 0x20200 and then 0x20500.
  StreamVersion version = 0x20000;
  if (others_) version = !tree_ ? 0x20400 : isPacked ? 0x20200 : 0x20100;
  if (knowsPositions) version = 0x20400;
  // The larger table decides, not the sum: 20 and 30 columns don't need the newer version.
  if (isPacked && std::max(main_.nbrColumns, second_.nbrColumns) > 32) version = 0x20500;
  if (knowsPositions &&
      params_.GetParam(ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION) >= kFindsEmptyCells) {
    version = 0x20600;
  }
  return version;
}

// WriteParams has to stay the last section, because it removes parameters that the choice of the
// version, the speech part and the column sets still read.
void FuzzyMatchCtxCpl::WriteStream() {
  BlockStreamWriter writer(*out_, std::pmr::new_delete_resource(), BINBLOCKTABLECONTEXT_TYPE,
                           ChooseStreamVersion());
  if (startRuleName_) {
    // The terminating zero is stored, too: "start" takes 6 bytes.
    writer.WriteSection(BINBLOCKTABLECONTEXT_SECTIONID_STARTRULE, 0x10000,
                        AsBytes(startRuleName_->c_str(), startRuleName_->size() + 1));
  } else {
    Warn("Start rule name has not been set.");
  }
  if (model_) {
    const Dependency dependency = model_->GetDependencyInfo();
    writer.WriteDependencies(std::span(&dependency, 1));
  }
  if (params_.GetParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX) != 0) WriteSpeechContext(writer);

  BlockStreamWriter words(
      writer.BeginSubStream(BINBLOCKTABLECONTEXT_SECTIONID_FUZZYSEARCH, 0x10000),
      std::pmr::new_delete_resource());
  index_.Write(words);
  // The inner stream is closed before its section ends, here and in the other sections with a
  // stream inside.
  words.Close();
  writer.EndSection();
  WriteTableData(strings_, others_.get(), writer);
  for (const ColumnSetBuilder* const set :
       {main_.rows.get(), second_.rows.get(), domainSet_.get()}) {
    if (set != nullptr) WriteColumnSet(writer, *set);
  }
  WriteParams(writer);
  writer.Close();
}

// An input grammar goes before a tree. Without input_ there must be a tree_, which is used
// unchecked.
void FuzzyMatchCtxCpl::WriteSpeechContext(BlockStreamWriter& writer) {
  const SectionId id =
      input_ ? BINBLOCKTABLECONTEXT_SECTIONID_ASRCTX : BINBLOCKTABLECONTEXT_SECTIONID_TREECTX;
  OutputStream& out = writer.BeginSubStream(id, input_ ? input_->Version() : 0x20000);
  BlockStreamWriter context(out, std::pmr::new_delete_resource());
  if (input_) {
    CopyStream(*input_, context);
  } else {
    tree_->QueryInterface<IArchivable>()->Archive(context);
  }
  context.Close();
  writer.EndSection();
}

void FuzzyMatchCtxCpl::WriteColumnSet(BlockStreamWriter& writer,
                                      const ColumnSetBuilder& set) const {
  BlockStreamWriter rows(writer.BeginSubStream(BINBLOCKTABLECONTEXT_SECTIONID_COLUMNSET, 0x10100),
                         std::pmr::new_delete_resource());
  set.Write(rows, params_.GetParam(kIsTablePacked) != 0);
  rows.Close();
  writer.EndSection();
}

// The table gets all but what only the compiler needs.
void FuzzyMatchCtxCpl::WriteParams(BlockStreamWriter& writer) {
  // This changes the compiler's own parameters and not a copy, so nothing may ask for these ids
  // afterwards.
  for (const ParamId id :
       {kEntryOffset, ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION,
        ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX, kChecksUniqueness, kKnowsPositions}) {
    params_.RemoveParam(id);
  }
  // How a table is loaded is only stored for packed tables.
  if (params_.GetParam(kIsTablePacked) == 0) {
    params_.RemoveParam(kIsTablePacked);
    params_.RemoveParam(kTableLoading);
  }
  writer.WriteSection(BINBLOCKCTX_SECTIONID_PARAMS, 0x10000, params_.WriteBinaryBuffer().bytes());
}

}  // namespace tessal
