// One sentence that was recognised, with all that is known of its words.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tessal/context/ctx_user_id.h"
#include "tessal/distance/utterance/frame_array.h"

namespace tessal {

inline constexpr std::uint32_t kNoLabel = 0xFFFFFFFF;

enum class ItemKind : std::uint32_t {
  Word = 0,
  // Two markers with equal text and user id enclose the words that belong to a tag; tags nest.
  Tag = 1,
};

// Frames are boundaries: an item covers the frames from beginFrame up to endFrame, without it.
// Confidences go from 0 to 10000; of scores, lower ones are better.
struct NBestItem {
  std::uint32_t label = kNoLabel;   // in the context: a word, or a tag
  std::optional<std::string> text;  // how the word is written, or the tag's name
  std::uint32_t conf = 0;
  std::uint32_t score = 0;
  std::uint32_t beginTimeMs = 0;
  std::uint32_t endTimeMs = 0;
  std::uint32_t beginFrame = 0;
  std::uint32_t endFrame = 0;
  ItemKind kind = ItemKind::Word;
  std::vector<std::uint16_t> states;  // one for each frame, when the item is aligned; else empty
  std::vector<std::uint16_t> units;   // its phones
  std::uint32_t lmScore = 0;
  CtxUserId userId;

  friend bool operator==(const NBestItem&, const NBestItem&) = default;
};

struct NBestHypothesis {
  std::uint32_t conf = 0;
  std::uint32_t score = 0;
  std::uint32_t beginTimeMs = 0;
  std::uint32_t endTimeMs = 0;
  std::uint32_t beginFrame = 0;
  std::uint32_t endFrame = 0;
  std::vector<NBestItem> items;
  std::optional<std::string> grammarName;
  std::optional<std::string> startRule;
  std::uint32_t lmScore = 0;
  std::uint32_t minLongWordConf = 0;  // the lowest confidence among its long words
  std::uint32_t speechCoverage = 0;

  friend bool operator==(const NBestHypothesis&, const NBestHypothesis&) = default;
};

// Completes or converts a hypothesis in place: texts from a grammar, times from frames.
class IHypothesisTransform {
 public:
  virtual ~IHypothesisTransform() = default;
  virtual void Transform(NBestHypothesis& hypothesis) = 0;
};

// From frames of a search to those of the stream, and to milliseconds.
class IFrameMapper {
 public:
  virtual ~IFrameMapper() = default;
  virtual std::uint32_t FrameToMs(std::uint32_t frame) const = 0;
  virtual std::uint32_t MapFrame(std::uint32_t frame) const = 0;
};

}  // namespace tessal
