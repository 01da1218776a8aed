/*
 * Loads a model from a block stream and guards the adaptation data that its users share. The
 * constructor reads the tables, builds parameters and converter on them and, when there are
 * features, a speaker profile and a first adaptation vector. AddUser and RemoveUser keep a count:
 * adaptation and profile can't be archived or loaded while it is above zero, and
 * SetAdaptationVector needs it above zero. Vector, front end state and their flags are exchanged
 * under one mutex, and AddUser tells a new user whether the vector has changed. Conversion of
 * texts has a mutex of its own.
 */
#include "tessal/distance/model/ac_mod.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/distance/model/ac_mod_loader.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/distance/model/ac_mod_stream_info.h"
#include "tessal/distance/model/speaker_profile.h"
#include "tessal/distance/phones/transcription_converter.h"
#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

constexpr StreamVersion kModelVersion = 0x10600;

// Adaptation data: depends on the model; one section with the adaptation vector and, when the front
// end has stored something, one with that, whose version is the front end's.
constexpr StreamType kAdaptationStream = 0x16ad4c8e;
constexpr StreamVersion kAdaptationVersion = 0x10001;
constexpr SectionId kVectorSection = 0x16ad4cd0;
constexpr StreamVersion kVectorVersion = 0x10000;
constexpr SectionId kFrontEndSection = 0x46a92bd0;
constexpr StreamVersion kFrontEndVersion = 0x40200;

constexpr std::uint16_t kTypeFlagBit = 0x8000;

AcModLanguageInfo LoadLanguageInfo(const BlockStreamReader& stream, MemoryResource* resource) {
  AcModLanguageInfo info = ReadLanguageInfo(stream, resource);
  // Replaces whatever ReadLanguageInfo has put there.
  info.versionText = "3.0.0";
  return info;
}

}  // namespace

// The transcription converter reads three of them here. Keeps the type flag up to date, so that
// reading the header writes nothing.
class AcMod::Params final : public ConfigObject {
 public:
  explicit Params(AcMod& model) : ConfigObject(model.resource_), model_(model) {
    const TranscriptionSettings factory;
    // The parameters are bound to the fields of `transcriptions`, so setting one changes the field
    // directly.
    params_.AddPublicParamRef(TRANSCONV_PARAM_CACHESIZE, &transcriptions.cacheSize,
                              factory.cacheSize, ParameterCheck_NonNegative);
    params_.AddPrivateParamRef(TRANSCONV_PARAM_MAXSTRINGSIZE, &transcriptions.maxStringSize,
                               factory.maxStringSize, ParameterCheck_NonNegative);
    params_.AddPrivateParamRef(TRANSCONV_PRIVPARAM_MAXPHONES, &transcriptions.maxPhones,
                               factory.maxPhones, ParameterCheck_NonNegative);
  }

  // Adds those of the model file, and what every model has.
  void Load(const BlockStreamReader& stream);

  void ResetAllParamsToFactorySetting() override {
    params_.ResetAllParamsToFactorySetting();
    model_.converter_->DropCache();
    // The type flag is among the parameters that were reset, so the header word has to follow.
    UpdateTypeFlag();
  }

  TranscriptionSettings transcriptions;

 private:
  void OnParamSet(ParamId id) override {
    // A new size needs a cache built anew, while a full reset only drops its content.
    if (id == TRANSCONV_PARAM_CACHESIZE) model_.converter_->RebuildCache();
    if (id == ACMOD_PRIVPARAM_TYPEFLAG) UpdateTypeFlag();
  }

  void UpdateTypeFlag() {
    std::uint16_t& typeWord = model_.tables_.header.typeWord;
    // Only the low four bits count: 0x10 leaves the flag off, 1 turns it on and makes a type word
    // of 0x0012 into 0x8012.
    const bool set = (params_.GetParam(ACMOD_PRIVPARAM_TYPEFLAG) & 0xF) != 0;
    const std::uint16_t word = (typeWord & ~kTypeFlagBit) | (set ? kTypeFlagBit : 0);
    // Others may be reading it; a parameter that changes nothing must not disturb them.
    if (word != typeWord) typeWord = word;
  }

  AcMod& model_;
};

// Needs the header, for the type flag, and the parameters added by the constructor, against which
// those of the file are checked.
void AcMod::Params::Load(const BlockStreamReader& stream) {
  const std::optional<Buffer> section = stream.FetchSection(ac_mod_sections::kParams, 0, 0x10000);
  if (section) {
    // Read into a database of their own first, so that each id can be checked before it is added.
    ParamDB stored(model_.resource_);
    stored.LoadAllParamsFromBinaryBuffer(section->bytes());
    for (const ParamId id : stored.ListAllParams()) {
      // The file must not redefine a converter parameter.
      if (HasParam(id)) throw DataError("Invalid language file");
      // Factory and current value are kept apart, so that a later reset goes back to the factory
      // value of the file.
      params_.AddPrivateParam(id, stored.GetFactoryParam(id), ParameterCheck_NoCheck);
      params_.SetParam(id, stored.GetParam(id));
    }
  }
  if (!HasParam(ACMOD_PRIVPARAM_TYPEFLAG)) {
    // Without a stored flag the header's own bit decides, and UpdateTypeFlag below then leaves the
    // word as it was.
    const bool flag = (model_.tables_.header.typeWord & kTypeFlagBit) != 0;
    params_.AddPrivateParam(ACMOD_PRIVPARAM_TYPEFLAG, flag ? 1 : 0, ParameterCheck_NoCheck);
  }
  // Depends on the whole section: a file that has one but lacks this parameter doesn't get it
  // here.
  if (!section) params_.AddPrivateParam(ACMOD_PRIVPARAM_58578C88, 0, ParameterCheck_NoCheck);
  UpdateTypeFlag();
}

IConfig& AcMod::Config() const noexcept { return *params_; }

Ref<AcMod> AcMod::FromStream(const StreamCallbacks& callbacks, void* user,
                             MemoryResource* resource) {
  return FromReader(OpenCallbackReader(callbacks, user, resource), resource);
}

Ref<AcMod> AcMod::FromReader(Ref<RandomReader> stream, MemoryResource* resource) {
  return MakeRef<AcMod>(resource, std::move(stream), resource);
}

AcMod::AcMod(Ref<RandomReader> source, MemoryResource* resource)
    : resource_(resource),
      tables_(resource),
      languageInfo_{std::pmr::string(resource), std::pmr::string(resource),
                    std::pmr::string(resource), std::pmr::string(resource)} {
  const BlockStreamReader stream(std::move(source), resource);
  stream.CheckType(BINBLOCKACMOD_STREAMTYPE, kModelVersion, "Wrong Buffer Type");
  languageInfo_ = LoadLanguageInfo(stream, resource);
  fxnnSections_ = FxNNSections::FromStream(stream, resource);
  featureInfo_ = {languageInfo_.infoStrings, fxnnSections_->GetSamplingFrequency(),
                  fxnnSections_->GetFrameShiftMs()};
  // The order matters from here on: the converter is built from the phoneme set in the tables and
  // the settings in the parameters, and Params::Load reads the header.
  tables_ = LoadAcModTables(stream, resource);
  params_ = MakeOwned<Params>(resource, *this);
  converter_ = MakeOwned<TranscriptionConverter>(resource, tables_.phonemeSet,
                                                 params_->transcriptions, resource);
  params_->Load(stream);
  // A model without features gets neither speaker profile nor adaptation vector; the methods below
  // check for that.
  if (tables_.header.featureDim == 0) return;
  CreateSpeakerProfile();
  adaptationVector_ = Buffer(resource, tables_.header.featureDim);
  InitAdaptationVector(adaptationVector_.as<std::uint8_t>());
  // Makes the first AddUser report the initial vector as new.
  adaptationChanged_ = true;
}

AcMod::~AcMod() = default;

void AcMod::CreateSpeakerProfile() {
  SpeakerProfileModel model;
  // The profile gets pointers into the tables and a callback on this object, so it must not
  // outlive the model, which owns it.
  model.header = &tables_.header;
  model.spaClasses = &tables_.spaClasses;
  model.dependency = GetDependencyInfo();
  model.hasExtraOutput = fxnnSections_->BorrowDescriptor().extraOutput == 1;
  model.distance = [this](std::span<const std::uint8_t> features, std::uint32_t stateId,
                          std::span<std::uint8_t> nearest) {
    return ComputeProfileStatistic(features, stateId, nearest);
  };
  speakerProfile_ = MakeOwned<SpeakerProfile>(resource_, std::move(model), resource_);
}

// The features of silence, or whatever else the filler group begins with, are a better start than
// none. The means may end early: the state may have no components.
void AcMod::InitAdaptationVector(std::span<std::uint8_t> vector) const noexcept {
  // Zeros come first because each early return below leaves them in place, as does a short copy:
  // with 3 means left for 8 dimensions, the last 5 stay zero.
  std::ranges::fill(vector, std::uint8_t{0});
  const AcModHeader& header = tables_.header;
  if (header.means.empty() || header.groupTable.empty() || header.stateMeanOffsets.empty()) return;
  const std::uint16_t group = header.GroupsOf(header.silenceState)[0];
  // Members are numbered after the group states: with 10 of those, member 13 is entry 3 of the
  // offsets.
  const std::uint32_t state = header.GroupMembers(group)[0] - header.nbrGroupStates;
  const std::size_t begin =
      std::size_t{header.stateMeanOffsets[state]} + (header.modeWord > 0xFF ? 1 : 0);
  if (begin >= header.means.size()) return;
  const auto means = header.means.subspan(begin);
  std::copy_n(means.begin(), std::min(means.size(), vector.size()), vector.begin());
}

Ref<FxNNSections> AcMod::CreateFxNNSectionsCopy() const {
  return FxNNSections::Copy(*fxnnSections_, resource_);
}

// Users come before references: one user makes the model "in use" however many references there
// are. Without users, a single reference is idle and two or more are shared.
std::uint32_t AcMod::GetState() const noexcept {
  if (userCount_ != 0) return ACMOD_STATE_INUSE;
  return GetRefCount() < 2 ? ACMOD_STATE_IDLE : ACMOD_STATE_SHARED;
}

// Throws when the model is in the given state, and lets the others pass.
void AcMod::Refuse(std::uint32_t state) const {
  if (GetState() != state) return;
  throw StateError(state,
                   state == ACMOD_STATE_INUSE ? "The model is in use" : "Nobody has the model");
}

bool AcMod::AddUser() {
  // The same mutex is held when LoadAdaptation checks the state and swaps the vector, so no user
  // can begin between these two steps.
  const std::lock_guard lock(adaptationMutex_);
  Refuse(ACMOD_STATE_IDLE);
  userCount_++;
  // True when the vector has changed since a user last took it over; asking clears the flag, so
  // only one of several users is told.
  return std::exchange(adaptationChanged_, false);
}

void AcMod::RemoveUser() {
  std::uint32_t count = userCount_;
  do {
    if (count == 0) throw StateError(GetState(), "The model isn't in use");
  } while (!userCount_.compare_exchange_weak(count, count - 1));
}

TranscriptionUnits AcMod::FetchTranscriptionUnits(std::string_view text) const {
  // Searches convert, too, when the host tells them what may have been meant.
  const std::lock_guard lock(converterMutex_);
  return converter_->FetchUnits(text);
}

void AcMod::CopyAdaptationVector(std::span<std::uint8_t> to) const {
  const std::lock_guard lock(adaptationMutex_);
  // `to` must have room for the whole vector.
  std::ranges::copy(BorrowAdaptationVector(), to.begin());
}

void AcMod::SetAdaptationVector(std::span<const std::uint8_t> vector) {
  const std::uint32_t state = GetState();
  if (state != ACMOD_STATE_INUSE) throw StateError(state, "The model isn't in use");
  const std::lock_guard lock(adaptationMutex_);
  // A set flag means a vector that no new user has taken over yet; it must not be overwritten.
  if (adaptationChanged_) throw InternalError(0x7de65040);
  // `vector` must be at least as long as the model's; what goes beyond that is ignored.
  std::ranges::copy(vector.first(adaptationVector_.size()),
                    adaptationVector_.as<std::uint8_t>().begin());
  adaptationChanged_ = true;
}

void AcMod::ArchiveAdaptation(OutputStream& out) {
  // Copies are taken under the lock and written without it, so that slow output doesn't hold up
  // those who need the adaptation data.
  Buffer vector;
  Buffer frontEndState;
  StreamVersion frontEndVersion = 0;
  {
    const std::lock_guard lock(adaptationMutex_);
    Refuse(ACMOD_STATE_INUSE);
    vector = Buffer::CopyOf(resource_, adaptationVector_.bytes());
    frontEndState = Buffer::CopyOf(resource_, frontEndState_.bytes());
    frontEndVersion = frontEndVersion_;
  }
  BlockStreamWriter writer(out, resource_, kAdaptationStream, kAdaptationVersion);
  const Dependency model = GetDependencyInfo();
  writer.WriteDependencies({&model, 1});
  writer.WriteSection(kVectorSection, kVectorVersion, vector.bytes());
  // An absent section stands for an empty state, which is how LoadAdaptation reads it.
  if (!frontEndState.empty()) {
    writer.WriteSection(kFrontEndSection, frontEndVersion, frontEndState.bytes());
  }
  writer.Close();
  const std::lock_guard lock(adaptationMutex_);
  if (userCount_ != 0) return;  // somebody began meanwhile, and has taken over the vector
  // The next user is told to take the vector over, though its content is the same.
  adaptationChanged_ = true;
  frontEndFetched_ = false;
}

// Without a source, goes back to the initial vector and an empty front end state. Everything is
// read into locals first, so an exception on the way leaves the former adaptation untouched.
void AcMod::LoadAdaptation(Ref<RandomReader> source) {
  const std::uint32_t featureDim = tables_.header.featureDim;
  if (featureDim == 0) return;
  Refuse(ACMOD_STATE_INUSE);
  Buffer vector(resource_, featureDim);
  Buffer frontEndState;
  StreamVersion frontEndVersion = 0;
  if (source == nullptr) {
    InitAdaptationVector(vector.as<std::uint8_t>());
  } else {
    const BlockStreamReader stream(std::move(source), resource_);
    stream.CheckType(kAdaptationStream, kAdaptationVersion,
                     "Expected acmod environment adaptation data!");
    stream.CheckDependency(BINBLOCKACMOD_STREAMTYPE, languageInfo_.identity);
    std::optional<Buffer> stored = stream.FetchSection(kVectorSection, 0, kVectorVersion);
    // The vector has one byte for each feature dimension.
    if (!stored || stored->size() != featureDim) throw InternalError(0x7de6503f);
    vector = std::move(*stored);
    if (const auto version = stream.GetSectionVersion(kFrontEndSection, 0)) {
      frontEndState = *stream.FetchSection(kFrontEndSection, 0, kFrontEndVersion);
      // Kept as found, since ArchiveAdaptation writes the state back under this version.
      frontEndVersion = *version;
    }
  }
  const std::lock_guard lock(adaptationMutex_);
  Refuse(ACMOD_STATE_INUSE);  // somebody may have begun meanwhile
  adaptationVector_ = std::move(vector);
  frontEndState_ = std::move(frontEndState);
  frontEndVersion_ = frontEndVersion;
  adaptationChanged_ = true;
}

AcMod::FrontEndState AcMod::FetchFrontEndState() {
  const std::lock_guard lock(adaptationMutex_);
  const std::span<const std::byte> data = std::as_const(frontEndState_).bytes();
  // The last value is true for the first fetch after a store and false for the next ones, until
  // the flag is cleared again.
  return {{data.begin(), data.end()}, frontEndVersion_, !std::exchange(frontEndFetched_, true)};
}

void AcMod::StoreFrontEndState(std::span<const std::byte> data, std::uint32_t version) {
  const std::lock_guard lock(adaptationMutex_);
  frontEndFetched_ = false;  // also when there is no memory, and the former state stays
  frontEndState_ = Buffer::CopyOf(resource_, data);
  frontEndVersion_ = version;
}

std::uint32_t AcMod::GetSpeakerProfileDataSize() const noexcept {
  // The profile's size times the milliseconds of a frame: 200 at a shift of 10 gives 2000.
  return speakerProfile_ ? speakerProfile_->GetSize() * featureInfo_.frameShiftMs : 0;
}

void AcMod::ArchiveSpeakerProfile(OutputStream& out) const {
  Refuse(ACMOD_STATE_INUSE);
  if (!speakerProfile_) throw NotSupportedError("The model has no speaker profile");
  speakerProfile_->Archive(out);
}

void AcMod::LoadSpeakerProfile(Ref<RandomReader> stream) {
  Refuse(ACMOD_STATE_INUSE);
  if (!speakerProfile_) throw NotSupportedError("The model has no speaker profile");
  speakerProfile_->Load(std::move(stream));
}

// Adds up, over the parameter sets, the squared distance between the features and the nearest
// component of the state. `stateId` must not lie below the number of group states. `nearest` may
// be empty; otherwise it receives the means of the chosen components and must be as long as the
// features.
std::uint32_t AcMod::ComputeProfileStatistic(std::span<const std::uint8_t> features,
                                             std::uint32_t stateId,
                                             std::span<std::uint8_t> nearest) const noexcept {
  constexpr std::uint32_t kWeightFactor = 80;
  constexpr std::uint32_t kNoComponents = 1000000;
  const AcModHeader& header = tables_.header;
  const std::uint32_t state = stateId - header.nbrGroupStates;
  const auto meanAt = [&](std::size_t index) {
    // Packed means are stored negated, modulo 256: a packed 3 stands for 253.
    return header.means.empty() ? static_cast<std::uint8_t>(-header.packedMeans[index])
                                : header.means[index];
  };

  std::uint32_t total = 0;
  // Both indices run on through all sets, as the components of a state lie one after the other,
  // each with as many means as its set has dimensions.
  std::size_t mean = header.stateMeanOffsets.empty() ? 0 : header.stateMeanOffsets[state];
  std::size_t component =
      header.stateComponentOffsets.empty() ? 0 : header.stateComponentOffsets[state];
  for (std::uint32_t set = 0; set < header.nbrParamSets; set++) {
    const std::uint32_t begin = header.SetBegin(set);
    const std::uint32_t size = header.SetSize(set);
    const std::uint32_t count =
        header.stateComponentCounts.empty() ? 0 : header.ComponentCount(state, set);
    if (count == 0) {
      // A set without components adds a fixed amount, leaves its part of `nearest` alone and moves
      // neither index.
      total += kNoComponents;
      continue;
    }
    // The weight decides which component is nearest, but isn't part of the distance.
    std::uint64_t best = std::numeric_limits<std::uint64_t>::max();
    std::uint32_t bestDistance = 0;
    std::size_t bestMean = mean;
    for (std::uint32_t i = 0; i < count; i++, component++, mean += size) {
      std::uint32_t distance = 0;
      for (std::uint32_t d = 0; d < size; d++) {
        const std::int32_t difference = features[begin + d] - meanAt(mean + d);
        distance += static_cast<std::uint32_t>(difference * difference);
      }
      const std::uint32_t weight =
          header.componentWeights.empty() ? 0 : header.componentWeights[component];
      // With distance 100 and weight 5 a component scores 500, with 300 and 1 it scores 380: the
      // second one wins, and 300 goes into the total.
      const std::uint64_t weighted = std::uint64_t{distance} + kWeightFactor * weight;
      // Among equal scores the first component stays.
      if (weighted >= best) continue;
      best = weighted;
      bestDistance = distance;
      bestMean = mean;
    }
    total += bestDistance;
    for (std::uint32_t d = 0; !nearest.empty() && d < size; d++) {
      nearest[begin + d] = meanAt(bestMean + d);
    }
  }
  return total;
}

}  // namespace tessal
