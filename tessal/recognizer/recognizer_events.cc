#include "tessal/recognizer/recognizer_events.h"

#include "tessal/recognizer/recognizer_interface.h"

namespace tessal {

void RecognizerEventNotifier::Enter(std::uint32_t state, bool isSecondPassPending) {
  EventId enter = 0;
  EventId exit = 0;
  switch (state) {
    case RECSTATE_RUNNING:
      enter = isSecondPassPending ? RECEVENT_RUNNING2_ENTER : RECEVENT_RUNNING_ENTER;
      exit = isSecondPassPending ? RECEVENT_RUNNING2_EXIT : RECEVENT_RUNNING_EXIT;
      break;
    case RECSTATE_RESULTREADY:
      enter = RECEVENT_RESULTREADY_ENTER;
      exit = RECEVENT_RESULTREADY_EXIT;
      break;
    case RECSTATE_ADAPTING:
      enter = RECEVENT_ADAPTING_ENTER;
      exit = RECEVENT_ADAPTING_EXIT;
      break;
    case RECSTATE_WAITCONSUMER:
      enter = RECEVENT_WAITCONSUMER_ENTER;
      exit = RECEVENT_WAITCONSUMER_EXIT;
      break;
    default:
      return;
  }
  Log(enter);
  exitEvent_ = exit;
}

void RecognizerEventNotifier::Exit(std::uint32_t state) {
  Log(exitEvent_);
  if (state == RECSTATE_READY) Log(RECEVENT_READY);
}

void RecognizerEventNotifier::Start(std::size_t nbrContexts) { Log(RECEVENT_START, {nbrContexts}); }

void RecognizerEventNotifier::ResultTimes(std::uint32_t index, std::uint32_t beginMs,
                                          std::uint32_t endMs) {
  Log(RECEVENT_RESULTTIMES, {index, beginMs, endMs});
}

void RecognizerEventNotifier::NodeStepBegin(std::uint32_t index, Pass pass) {
  if (pass == Pass::First) Log(RECEVENT_STEP1_BEGIN, {index});
  if (pass == Pass::Second) Log(RECEVENT_STEP2_BEGIN, {index});
}

void RecognizerEventNotifier::NodeStepEnd(std::uint32_t index, Pass pass) {
  if (pass == Pass::First) Log(RECEVENT_STEP1_END, {index});
  if (pass == Pass::Second) Log(RECEVENT_STEP2_END, {index});
}

}  // namespace tessal
