// What an utterance means in the terms of a table: its rows that match the recognised words.
#pragma once

#include "result/hypothesis.h"

namespace tessal {

class IFMSemResult {
 public:
  virtual ~IFMSemResult() = default;

  // Sets all times from the frames.
  virtual void MapFrames(const IFrameMapper& mapper) = 0;
};

}  // namespace tessal
