// The stored form is a stream with the dictionary, the parameters and the words of the list, and
// either its phrases, with their pronunciations, or the packed network that was made of them.
#include "tessal/context/list/list_context.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/stored.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kVersion = 0x10000;
// Written only when phrases have tags; WriteList gives a list without them kVersion.
constexpr StreamVersion kVersionWithTags = 0x10100;

constexpr SectionId kShortIds = 0x3a892af8;
// A stream has exactly one of the two id sections: this one when the user id range is above 32
// bits, kShortIds otherwise. ReadWords refuses both, neither, and one that contradicts the range.
constexpr SectionId kLongIds = 0x4629f686;
constexpr SectionId kPronunciations = BINBLOCKFSTCONTEXT_SECTIONID_TRANSCRIPTIONS;
constexpr SectionId kPhrases = BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX;
constexpr SectionId kNetwork = BINBLOCKFSTCONTEXT_SECTIONID_FST;
constexpr SectionId kCompilerSizes = 0x57ba4208;
// The labels of tags of which phrases may have other user ids, in ascending order.
constexpr SectionId kSharedTags = 0x3a9f61c4;

// Flags of the stored words, beside their ListIds.
constexpr std::uint32_t kHasRemovedPhrases = 0x40000000;

constexpr std::uint32_t kWordOutOfRange = 0x3561810e;

// Hands the stream through so that it can stand in the initializer of the base class: a stream of
// another type or version throws before FstContext reads anything from it.
const BlockStreamReader& CheckType(const BlockStreamReader& stream) {
  if (stream.Type() != kListCtxStream) throw DataError("Wrong Buffer Type");
  if (!IsVersionAccepted(stream.Version(), kVersionWithTags)) {
    throw VersionError(kVersion, stream.Version());
  }
  return stream;
}

}  // namespace

ListContext::ListContext(Ref<AcMod> model, ListIds ids, std::uint32_t userIdRange)
    : FstContext(std::move(model), WordStrings(), LISTCTX_STATE_MODIFIED),
      phrases_(NewRef<fst::FSTIncrementalMinimization>()) {
  AddListParams(userIdRange);
  hasStrings_ = ids == ListIds::Spellings || ids == ListIds::Both;
  hasIdMap_ = ids == ListIds::UserIds || ids == ListIds::Both;
  hmmDict_ = std::make_shared<HMMDict>(BorrowAcMod());
  if (BorrowAcMod() != nullptr) {
    // The pause is the first entry of every dictionary.
    const PhoneticTree& tree = BorrowAcMod()->BorrowPhoneticTree();
    hmmDict_->GetContextUnitEntry(tree.anyPhone, tree.pausePhone, tree.anyPhone,
                                  kStartsWord | kEndsWord);
  }
}

// The order matters. ReadWords compares the form of the ids with the range from the parameters,
// and ReadPhrases ends with a commit, so words, pronunciations and tags must be there by then. A
// stream without pronunciations leaves the empty table from the member's initializer.
ListContext::ListContext(const CtxFactory::Source& source)
    : FstContext(source.model, CheckType(source.stream), nullptr, LISTCTX_STATE_MODIFIED, false) {
  // A range of 0 counts as short, so if the stream brings no range, short ids still pass the check
  // in ReadWords, which then sets 32.
  AddListParams(0);
  LoadParams(source.stream);
  if (source.stream.HasSection(kPronunciations)) {
    const Buffer section = source.stream.FetchFilled(
        kPronunciations, kVersion, "BINBLOCKLISTCONTEXT_SECTIONID_TRANSCRIPTIONS");
    pronunciations_ = NewRef<FstTranscriptionTable>(section.bytes());
  }
  ReadWords(source.stream);
  ReadTags(source.stream);
  ReadPhrases(source.stream);
}

// Replaces parameters that the base class has set up by the list's own, with their own checks. The
// word penalty keeps the value it had, so it must be read before the loop removes it. It becomes
// both the list's own penalty and the internal one.
void ListContext::AddListParams(ParamValue userIdRange) {
  const ParamValue penalty = params_.GetParam(ZR_LISTCTX_PARAM_WORDPENALTY);
  for (const ParamId id :
       {ZR_FSTCTX_PARAM_WORDSCORE_MODE, ZR_LISTCTX_PARAM_WORDPENALTY, kLmFactorBase}) {
    params_.RemoveParam(id);
  }
  for (const auto& [id, value, check] : kListCtxParams) {
    params_.AddPublicParam(id, id == ZR_LISTCTX_PARAM_WORDPENALTY ? penalty : value, check);
  }
  params_.AddPrivateReadOnlyParam(kLmFactorBase, 100);
  params_.AddPublicReadOnlyParam(ZR_LISTCTX_PARAM_USERIDRANGE, userIdRange);
  params_.SetFactoryParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, penalty);
}

// Reading.

void ListContext::ReadWords(const BlockStreamReader& stream) {
  const bool hasShortIds = stream.HasSection(kShortIds);
  const bool hasLongIds = stream.HasSection(kLongIds);
  if (hasShortIds && hasLongIds) {
    throw DataError(
        "Buffer cannot contain both sections BINBLOCKLISTCONTEXT_SECTIONID_IDMAP and "
        "BINBLOCKLISTCONTEXT_SECTIONID_IDMAP64");
  }
  if (!hasShortIds && !hasLongIds) {
    throw DataError(
        "Buffer contains no section BINBLOCKLISTCONTEXT_SECTIONID_IDMAP or "
        "BINBLOCKLISTCONTEXT_SECTIONID_IDMAP64");
  }
  const Buffer words =
      hasShortIds ? stream.FetchFilled(kShortIds, kVersion, "BINBLOCKLISTCONTEXT_SECTIONID_IDMAP")
                  : stream.FetchFilled(kLongIds, kVersion, "BINBLOCKLISTCONTEXT_SECTIONID_IDMAP64");
  // A list that was stored as a network can't get new words.
  const bool hasPhrases = stream.HasSection(kPhrases);
  // The callback is true only for a word without pronunciations in a list that still has its
  // phrases. For a packed network it is false for each word.
  const std::uint32_t flags = table_.Read(words.bytes(), hasLongIds, [&](std::uint32_t word) {
    return hasPhrases && !IsPronounced(word);
  });
  // The bits are those that WriteList puts together: 1 for spellings, 2 for user ids. A list with
  // both from which phrases were removed has 0x40000003.
  hasStrings_ = (flags & 1) != 0;
  hasIdMap_ = (flags & 2) != 0;
  hasRemovedPhrases_ = (flags & kHasRemovedPhrases) != 0;

  const ParamValue range = params_.GetParam(ZR_LISTCTX_PARAM_USERIDRANGE);
  // Long ids with a range of 32 are refused, and so are short ids with a range of 64. Short ids
  // with a smaller range, such as 0, pass and get 32 below.
  if (hasLongIds != (range > 32)) throw DataError("User ids don't fit the user id range");
  if (hasShortIds) params_.SetFactoryParam(ZR_LISTCTX_PARAM_USERIDRANGE, 32);
}

// Takes one of three ways: a packed network is used as it is, an incremental minimization can be
// edited again, and any other FST is kept as the compact phrases. In the first two sections'
// absence or joint presence, the stream is refused.
void ListContext::ReadPhrases(const BlockStreamReader& stream) {
  const Ref<fst::FSTStatePool> pool = fst::FSTStatePool::Create(50);
  if (!stream.HasSection(kPhrases)) {
    if (!stream.HasSection(kNetwork)) {
      throw DataError(
          "Buffer contains neither section BINBLOCKLISTCONTEXT_SECTIONID_FST nor "
          "BINBLOCKLISTCONTEXT_SECTIONID_SYNTAX");
    }
    Buffer section = stream.FetchFilled(kNetwork, kVersion, "BINBLOCKFSTCONTEXT_SECTIONID_FST");
    SetFst(fst::FSTCreateFromRandomReader(fst::MakeBufferReader(std::move(section)), pool));
    // The packed network counts as committed at the stored level, so SetParam refuses a lower one.
    // As phrases_ and compiler_ stay null, the state is LISTCTX_STATE_COMPACT when nobody uses the
    // list.
    committedLevel_ = params_.GetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL);
    isModified_ = false;
    return;
  }
  Buffer section = stream.FetchFilled(kPhrases, kVersion, "BINBLOCKLISTCONTEXT_SECTIONID_SYNTAX");
  if (stream.HasSection(kNetwork)) {
    throw DataError(
        "Buffer contains both sections BINBLOCKFSTCONTEXT_SECTIONID_FST and "
        "BINBLOCKLISTCONTEXT_SECTIONID_SYNTAX");
  }
  const Ref<RandomReader> reader = fst::MakeBufferReader(std::move(section));
  const fst::StoredFST stored(reader);
  const std::uint32_t kind = stored.header().kindId;
  if (kind == fst::FSTKIND_INCREMENTALMINIMIZATION ||
      kind == fst::kKindEarlyIncrementalMinimization) {
    phrases_ = fst::FSTIncrementalMinimization::FromStored(stored, pool);
  } else {
    // phrases_ stays null here, which is what keeps the list from being edited.
    compactPhrases_ = fst::FSTCreateFromRandomReader(reader, pool);
  }
  // The mode may have been changed in the description of the list.
  if (HasBranchPenalties()) params_.SetFactoryParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, 0);
  // Made only now because the word penalty, which may just have become 0, is compiled in. The
  // compiler counts as current, and the stored sizes, if there are any, are loaded before the
  // commit.
  compiler_ = MakeCompiler(Source());
  isCompilerStale_ = false;
  if (const auto sizes = stream.FetchSection(kCompilerSizes, 0, kVersion)) {
    compiler_->LoadSizes(sizes->bytes());
  }
  Commit();
}

// Fills the two maps from the stored tags. Without the section of shared tags, each tag is a
// candidate for sharedTagIds_; with it, only those whose labels it lists. Tags "Ann" with id 1 and
// "Ann" with id 2 and no such section: the second try_emplace fails, and the whole map is cleared
// below.
void ListContext::ReadTags(const BlockStreamReader& stream) {
  tags_ = ExtInfo::CreateFromStream(stream);
  if (!tags_) return;
  const auto shared = stream.FetchSection(kSharedTags, 0, kVersion);
  std::vector<std::uint32_t> labels;
  if (shared) labels = ReadIdArray(shared->bytes());
  bool hasOneTagForEachName = true;
  for (std::uint32_t i = 0; i < tags_->GetNbrTags(); ++i) {
    const IExtInfo::Tag tag = tags_->GetTagByIndex(i);
    if (!tags_->LookupTag({}, tag.label).found) continue;  // a place for another one
    const std::string name(tags_->GetNameById(tag.label).value_or(""));
    tagLabels_.try_emplace(KeyOf(name, tag.userId), tag.label);
    const auto sameName = tags_->FindTagByName(name);
    // The lookup by name gives one tag. If its label isn't this one's, at least two tags have the
    // name.
    hasTagsToJoin_ |= sameName && sameName->label != tag.label;
    if (shared && !std::ranges::binary_search(labels, tag.label)) continue;
    hasOneTagForEachName &= sharedTagIds_.try_emplace(name, tag.userId).second;
  }
  // Whoever stored several of a name told them apart.
  if (!hasOneTagForEachName) sharedTagIds_.clear();
}

// Writing.

bool ListContext::IsReadyToArchive() const {
  const std::uint32_t state = GetState();
  return state == LISTCTX_STATE_EDITABLE || state == LISTCTX_STATE_COMPACT ||
         (state == LISTCTX_STATE_UPDATING && params_.GetParam(kIsArchivable) != 0);
}

// A list that isn't ready has either uncommitted changes, which are reported first, or a user.
void ListContext::Archive(BlockStreamWriter& writer) {
  if (!IsReadyToArchive()) {
    CheckCommitted();
    throw StateError(GetState(), "The list is in use");
  }
  WriteList(writer);
}

void ListContext::CheckCommitted() const {
  if (isModified_) throw StateError(GetState(), "The list has changes to be committed");
}

// Doesn't ask IsReadyToArchive: a guest is in use by the grammar it stands in, so its state is
// never editable or compact then. Only uncommitted changes are in the way.
void ListContext::ArchiveGuest(BlockStreamWriter& writer) {
  CheckCommitted();
  WriteList(writer);
}

// Writes what the reading constructor expects. With phrases these are the pronunciations and the
// compiler's sizes beside them, else the packed network.
void ListContext::WriteList(BlockStreamWriter& writer) {
  const std::shared_ptr<const ExtInfo> tags = FindTagsOnPhrases();
  // A caller that has set the type of the stream already keeps it.
  if (!writer.IsTypeSet()) {
    writer.SetStreamType(kListCtxStream, tags ? kVersionWithTags : kVersion);
  }
  const Ref<fst::FST> phrases = Source();
  std::vector<HMMDict::EntryId> entries;
  if (phrases && hmmDict_ && hasRemovedPhrases_) {
    // The sounds of a name tell it, too. Those of a packed network went when it was made.
    const std::vector<bool> isUsed = FindUsedEntries();
    // The kept entries get new numbers, and the pronunciations below must be written with the same
    // ones, or they would point to other sounds. hmmDict_ itself isn't changed. When the whole
    // dictionary is written, this stays empty.
    entries = HMMDict::NumberKept(isUsed);
    ByteWriter dictionary;
    HMMDict(*hmmDict_, isUsed).WriteBuffer(dictionary);
    writer.WriteSection(BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT, kVersion, dictionary.bytes());
  } else {
    ArchiveHmmDict(writer);
  }
  ArchiveParams(writer);
  const bool hasLongIds = params_.GetParam(ZR_LISTCTX_PARAM_USERIDRANGE) > 32;
  ByteWriter words;
  table_.Write(
      words, hasLongIds,
      (hasStrings_ ? 1 : 0) | (hasIdMap_ ? 2 : 0) | (hasRemovedPhrases_ ? kHasRemovedPhrases : 0),
      FindWordsOnPhrases());
  writer.WriteSection(hasLongIds ? kLongIds : kShortIds, kVersion, words.bytes());
  if (phrases) {
    // The section may be left out, since the reading constructor then starts with an empty table.
    if (pronunciations_->GetNbrInUse() != 0) {
      ByteWriter pronunciations;
      pronunciations_->WriteBuffer(pronunciations, entries);
      writer.WriteSection(kPronunciations, kVersion, pronunciations.bytes());
    }
    writer.WriteSection(kPhrases, kVersion, phrases->FillBuffer());
    writer.WriteSection(kCompilerSizes, kVersion, compiler_->ArchiveSizes());
  } else {
    ArchiveFst(writer);
  }
  if (tags) {
    tags->Archive(writer);
    // Written even if no tag is shared, because ReadTags takes a missing section to mean that all
    // of them may be.
    std::vector<std::uint32_t> labels;
    for (const auto& [name, userId] : sharedTagIds_) {
      labels.push_back(tagLabels_.at(KeyOf(name, userId)));
    }
    // The map has no order of its own, and ReadTags looks the labels up by binary search.
    std::ranges::sort(labels);
    WriteIdArray(writer, kSharedTags, labels);
  }
  ArchiveDependencies(writer);
}

// What others see.

std::uint32_t ListContext::GetState() const {
  if (IsUsed(CtxUse::Recognizer)) return LISTCTX_STATE_INUSE;
  if (IsInUse()) return LISTCTX_STATE_UPDATING;
  if (isModified_) return LISTCTX_STATE_MODIFIED;
  return phrases_ ? LISTCTX_STATE_EDITABLE : LISTCTX_STATE_COMPACT;
}

std::optional<std::string> ListContext::FetchString(std::uint32_t word) {
  if (!hasStrings_) return std::nullopt;
  if (word >= table_.size()) throw InternalError(kWordOutOfRange);
  return table_[word].spelling;
}

// Without user ids and spellings the word is itself the id: word 7 gives {0, 7}. With spellings
// alone there is no id. In a range of up to 32 bits only the low half counts, and 0xFFFFFFFF there
// means that the word has none.
CtxUserId ListContext::GetUserId(std::uint32_t word) {
  const auto shortId = [](std::uint32_t id) {
    return id == 0xFFFFFFFF ? CtxUserId() : CtxUserId{0, id};
  };
  if (!hasIdMap_) return hasStrings_ ? CtxUserId() : shortId(word);
  if (word >= table_.size()) throw InternalError(kWordOutOfRange);
  const CtxUserId& userId = table_[word].userId;
  return params_.GetParam(ZR_LISTCTX_PARAM_USERIDRANGE) > 32 ? userId : shortId(userId.low);
}

CtxView ListContext::DescribeGrammar() const {
  CtxView view = FstContext::DescribeGrammar();
  view.extInfo = tags_;
  view.lookup = tags_;
  view.ruleIdLimit = tags_ ? tags_->GetMaxId() : 0;
  return view;
}

// The casts are needed before the pointer becomes void*, because each base class has its own
// address within the object.
void* ListContext::QueryInterfaceById(InterfaceId id) {
  if (id == IListCtx::kInterfaceId) return static_cast<IListCtx*>(this);
  if (id == IArchivable::kInterfaceId) return static_cast<IArchivable*>(this);
  return FstContext::QueryInterfaceById(id);
}

void ListContext::BeginUse(CtxUse use) {
  // Checked before the base class notes the use, so a refused one leaves no trace. A search may
  // begin on a list with changes.
  if (use != CtxUse::Search) CheckCommitted();
  FstContext::BeginUse(use);
}

// Parameters.

bool ListContext::IsParamValueValid(ParamId id, ParamValue value) const {
  // The same rule as in SetParam, as an answer instead of an exception: after a commit at level 2,
  // level 1 is invalid until the phrases change.
  const bool isLowerLevel = id == ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL && !isModified_ &&
                            !IsInUse() && value < committedLevel_;
  return !isLowerLevel && FstContext::IsParamValueValid(id, value);
}

void ListContext::SetParam(ParamId id, ParamValue value) {
  if (id == ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL) {
    if (IsInUse()) throw StateError(GetState(), "The list is in use");
    if (!isModified_ && value < committedLevel_) {
      throw NotSupportedError(
          "Multiple commit calls with lower optimization levels are not supported!");
    }
    return FstContext::SetParam(id, value);
  }
  const bool isInternal = id == ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY;
  if (!isInternal && id != ZR_LISTCTX_PARAM_WORDPENALTY && id != ZR_FSTCTX_PARAM_WORDSCORE_MODE) {
    return FstContext::SetParam(id, value);
  }
  // These parameters go into the network, so they can be set only while there are uncommitted
  // changes and nobody uses the list.
  if (GetState() != LISTCTX_STATE_MODIFIED) {
    throw StateError(GetState(), "The list has been committed");
  }
  if (id == ZR_FSTCTX_PARAM_WORDSCORE_MODE) return SetWordScoreMode(value);
  if (params_.GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE) != ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY) {
    throw NotSupportedError(
        isInternal
            ? "Setting parameter ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY is only supported in "
              "ZR_FSTCTX_PARAM_WORDSCORE_MODE=ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY!"
            : "Setting parameter ZR_LISTCTX_PARAM_WORDPENALTY is only supported in "
              "ZR_FSTCTX_PARAM_WORDSCORE_MODE=ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY!");
  }
  // Compares what is compiled in rather than the parameter: a new list penalty that only alters
  // the score factor needs no new compiler. An earlier need for one is kept.
  const fst::Weight before = GetCompiledWordPenalty();
  FstContext::SetParam(id, value);
  isCompilerStale_ |= GetCompiledWordPenalty() != before;
}

// Setting the mode that is already there returns early and so keeps an internal penalty that a
// host has chosen. A change replaces it: by the model's penalty, or 100 without a model, in the
// word penalty mode, and by 0 in others.
void ListContext::SetWordScoreMode(ParamValue mode) {
  const ParamValue before = params_.GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE);
  params_.SetFactoryParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, mode);
  if (mode == before) return;
  const ParamValue penalty =
      BorrowAcMod() != nullptr ? BorrowAcMod()->GetHeader().wordPenalty : 100;
  // As the mode itself, it stays when a host resets the parameters.
  params_.SetFactoryParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY,
                          mode == ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY ? penalty : 0);
  isCompilerStale_ = true;
}

// The list's own word penalty is a part of the score factor, over the one that is compiled in.
// Where that is 0 there is nothing to scale.
fst::Weight ListContext::GetCompiledWordPenalty() const {
  // In the word penalty mode, a penalty of 0 from the base class and a list penalty of 50 give 50.
  // With 100 from the base class the result is 100, and in the branch penalty mode 0 stays 0.
  const fst::Weight penalty = FstContext::GetCompiledWordPenalty();
  const bool isInFactor = penalty != 0 || params_.GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE) !=
                                              ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY;
  return isInFactor ? penalty
                    : static_cast<fst::Weight>(params_.GetParam(ZR_LISTCTX_PARAM_WORDPENALTY));
}

// Registers the reading constructor under the stream type that CheckType demands. Each call makes
// a new list.
void AddListContext(CtxFactory& factory) {
  factory.Add(kListCtxStream, [](const CtxFactory::Source& source) -> Ref<ICtx> {
    return NewRef<ListContext>(source);
  });
}

}  // namespace tessal
