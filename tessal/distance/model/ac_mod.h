// The acoustic model: one object for each loaded model stream.
//
// Calculators, decoders, grammars and recognisers hold it with a Ref and read its tables; whoever
// scores with it also registers as a user for that time.
//
// Several threads may share one model. Its tables never change; what it learns is behind locks, and
// is the same for all of them. Storing and loading that is refused while somebody uses the model.
// Parameters have no lock: set them while only one thread has the model.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <mutex>
#include <span>
#include <string_view>
#include <vector>

#include "tessal/distance/model/ac_mod_tables.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/block_stream.h"
#include "tessal/platform/config.h"
#include "tessal/platform/ref.h"

namespace tessal {

class FxNNSections;            // fxnn_sections.h
class SpeakerProfile;          // speaker_profile.h
class TranscriptionConverter;  // transcription_converter.h

inline constexpr StreamType BINBLOCKACMOD_STREAMTYPE = 0x10180010;

// The state of a model follows from its counts; nothing stores it.
inline constexpr std::uint32_t ACMOD_STATE_INUSE = 0x33948dc4;   // somebody is registered as a user
inline constexpr std::uint32_t ACMOD_STATE_SHARED = 0x33948d05;  // no user, two references or more
inline constexpr std::uint32_t ACMOD_STATE_IDLE = 0x33948ced;    // no user, one reference

inline constexpr ParamId ACMOD_PRIVPARAM_TYPEFLAG = 0x6c55b6c4;
inline constexpr ParamId ACMOD_PRIVPARAM_58578C88 = 0x58578c88;

// For what features a model was trained, and its texts.
struct AcModFeatureInfo {
  std::string_view infoStrings;
  std::uint32_t samplingFrequency = 0;
  std::uint32_t frameShiftMs = 0;
};

// Texts that describe a model; also read from a stream that isn't loaded (ac_mod_stream_info.h).
struct AcModLanguageInfo {
  std::pmr::string infoStrings;  // joined with "|"
  std::pmr::string identity;     // tells models apart: dependencies on a model name it
  std::pmr::string versionText;
  std::pmr::string phonemeVersionText;
};

class AcMod final : public SharedRefCounted {
 public:
  // Loads a whole model. The file is closed when this returns or throws, exactly once.
  static Ref<AcMod> FromStream(const StreamCallbacks& callbacks, void* user,
                               MemoryResource* resource);
  // The same from memory or another source; `stream` may go afterwards.
  static Ref<AcMod> FromReader(Ref<RandomReader> stream, MemoryResource* resource);

  // Called through the two above.
  AcMod(Ref<RandomReader> stream, MemoryResource* resource);
  ~AcMod() override;

  MemoryResource* resource() const noexcept { return resource_; }

  // --- tables: views that are good as long as the model ---
  const AcModHeader& GetHeader() const noexcept { return tables_.header; }
  const AcModSpaClasses& BorrowSpaClasses() const noexcept { return tables_.spaClasses; }
  std::span<const std::uint16_t> BorrowWordPhones() const noexcept { return tables_.wordPhones; }
  std::span<const std::uint16_t> BorrowLetterPhones() const noexcept {
    return tables_.letterPhones;
  }
  const PhoneticTree& BorrowPhoneticTree() const noexcept { return tables_.tree; }
  const AcModPhonemeSet& BorrowPhonemeSet() const noexcept { return tables_.phonemeSet; }
  const AcModPhoneLoop& BorrowPhoneLoop() const noexcept { return tables_.phoneLoop; }
  std::span<const std::byte> BorrowSection541180c8() const noexcept {
    return tables_.section541180c8;
  }
  FxNNSections& BorrowFxNNSections() const noexcept { return *fxnnSections_; }
  Ref<FxNNSections> CreateFxNNSectionsCopy() const;

  // --- texts ---
  const AcModLanguageInfo& BorrowLanguageInfo() const noexcept { return languageInfo_; }
  AcModFeatureInfo BorrowFeatureInfo() const noexcept { return featureInfo_; }
  std::string_view BorrowInfoStrings() const noexcept { return languageInfo_.infoStrings; }
  std::string_view GetPhoneClassName() const noexcept { return "Broad"; }
  std::string_view GetVersionString() const noexcept { return "3.0.0"; }
  // With this pair streams record, and readers check, that they were made for this model.
  Dependency GetDependencyInfo() const noexcept {
    return {BINBLOCKACMOD_STREAMTYPE, languageInfo_.identity};
  }

  // --- state and users ---
  std::uint32_t GetState() const noexcept;
  bool IsClosable() const noexcept { return GetState() == ACMOD_STATE_IDLE; }
  // Registers a user. True when the adaptation vector is new to users: the caller takes it over.
  // Refused with a StateError in ACMOD_STATE_IDLE: a user holds a reference of its own.
  [[nodiscard]] bool AddUser();
  // Refused with a StateError outside ACMOD_STATE_INUSE.
  void RemoveUser();

  // --- parameters: the model's own and those of transcriptions (transcription_converter.h) ---
  // ACMOD_PRIVPARAM_TYPEFLAG also sets bit 15 of the header's typeWord: whether one of its low four
  // bits is set.
  IConfig& Config() const noexcept;

  // --- transcriptions ---
  // The phone lists of a text transcription; none when the text can't be converted.
  TranscriptionUnits FetchTranscriptionUnits(std::string_view text) const;

  // --- adaptation ---
  // featureDim values; empty when featureDim is 0. While other threads have the model too, one of
  // them may be changing the vector: copy it then.
  std::span<const std::uint8_t> BorrowAdaptationVector() const noexcept {
    return adaptationVector_.as<std::uint8_t>();
  }
  // REQUIRES: room for featureDim values.
  void CopyAdaptationVector(std::span<std::uint8_t> to) const;
  // Hands back what a user adapted. REQUIRES: featureDim values. StateError outside
  // ACMOD_STATE_INUSE; InternalError 0x7de65040 when nobody has taken over the last one.
  void SetAdaptationVector(std::span<const std::uint8_t> vector);

  // Writes the adaptation vector and the front-end state; refused in use.
  void ArchiveAdaptation(OutputStream& out);
  // Reads them back, or, without a stream, starts afresh; refused in use. A stream that can't be
  // read changes nothing, and neither does anything in a model whose featureDim is 0.
  void LoadAdaptation(Ref<RandomReader> stream);

  // A copy of the blob that the front end keeps in the model.
  struct FrontEndState {
    std::vector<std::byte> data;
    std::uint32_t version = 0;
    bool first = false;  // the first fetch since it was stored
  };
  FrontEndState FetchFrontEndState();
  void StoreFrontEndState(std::span<const std::byte> data, std::uint32_t version);

  // --- speaker profile ---
  // Null when featureDim is 0.
  SpeakerProfile* BorrowSpeakerProfile() const noexcept { return speakerProfile_.get(); }
  // Milliseconds of speech from which the profile has learnt.
  std::uint32_t GetSpeakerProfileDataSize() const noexcept;
  // Both refused in use, and by a model without a profile. A stream that can't be read leaves the
  // current profile; no stream empties it.
  void ArchiveSpeakerProfile(OutputStream& out) const;
  void LoadSpeakerProfile(Ref<RandomReader> stream);

  // What calculators make of the tables, for all of them: `make` is called by the first one only,
  // and returns a std::shared_ptr<const T>. The model keeps it, so its memory must come from
  // resource().
  template <class T, class Make>
  std::shared_ptr<const T> ShareScoreTables(Make make) const {
    const std::lock_guard lock(scoreTablesMutex_);
    if (scoreTables_ == nullptr) scoreTables_ = std::shared_ptr<const T>(make());
    return std::static_pointer_cast<const T>(scoreTables_);
  }

  // How far `features` (featureDim values) lie from a direct state's nearest components, one for
  // each parameter set; `nearest`, if not empty, receives their means. `stateId` is a state id.
  std::uint32_t ComputeProfileStatistic(std::span<const std::uint8_t> features,
                                        std::uint32_t stateId,
                                        std::span<std::uint8_t> nearest) const noexcept;

 private:
  class Params;

  void Refuse(std::uint32_t state) const;
  void CreateSpeakerProfile();
  void InitAdaptationVector(std::span<std::uint8_t> vector) const noexcept;

  MemoryResource* resource_;
  AcModTables tables_;
  AcModLanguageInfo languageInfo_;
  AcModFeatureInfo featureInfo_;
  Ref<FxNNSections> fxnnSections_;
  Owned<Params> params_;
  Owned<TranscriptionConverter> converter_;
  Owned<SpeakerProfile> speakerProfile_;

  mutable std::mutex converterMutex_;

  std::atomic<std::uint32_t> userCount_ = 0;
  mutable std::mutex adaptationMutex_;  // for all below, and for the first user to come
  bool adaptationChanged_ = false;      // nobody has taken over the vector yet
  Buffer adaptationVector_;
  Buffer frontEndState_;
  std::uint32_t frontEndVersion_ = 0;
  bool frontEndFetched_ = false;

  mutable std::mutex scoreTablesMutex_;
  mutable std::shared_ptr<const void> scoreTables_;
};

}  // namespace tessal
