// How a recogniser turns what its searches report into results, events and further searches.
#include <algorithm>
#include <cstdio>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/recognizer/recognizer.h"
#include "tessal/result/fm_sem_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/result/user_word_result.h"

namespace tessal {

std::uint32_t Recognizer::CountExtra(SearchNode::Type type) const noexcept {
  return static_cast<std::uint32_t>(std::ranges::count_if(
      extraNodes_, [type](const Ref<SearchNode>& node) { return node->type() == type; }));
}

void Recognizer::CollectReports() {
  areOthersEnded_ = false;
  const std::uint32_t nbrEndsBefore = utterance_.nbrEndReports;
  // Handling a report adds no further ones: only nodes do, when they are stepped. None is handled
  // twice: after a failure the utterance can only be stopped.
  struct ClearAtEnd {
    NodeReports& reports;
    ~ClearAtEnd() { reports.clear(); }
  } const clearAtEnd{network_->reports};
  for (const NodeReport& report : network_->reports) {
    std::visit([&](const auto& what) { Handle(report, what); }, report.what);
  }
  for (auto& [result, index] : std::exchange(utterance_.collected, {})) TakeResult(result, index);

  if (utterance_.nbrEndReports == nbrEndsBefore) return;
  const std::uint32_t nbrContexts = NbrContexts();
  // With an action for the first result, one end of speech is the end for all.
  if (utterance_.nbrEndReports < nbrContexts && firstResultAction_ != kOthersGoOn) {
    if (firstResultAction_ == kOthersAreDropped) nodes_.Broadcast(AllReportedEnd{});
    utterance_.nbrEndReports = nbrContexts;
  }
  if (utterance_.nbrEndReports == nbrContexts) nodes_.Broadcast(StopAtFrame{utterance_.nbrFrames});
}

void Recognizer::OnFirstReport(std::uint32_t frame) {
  if (!std::exchange(utterance_.hasFirstReport, true)) {
    if (firstResultAction_ == kOthersAreDropped) {
      nodes_.Broadcast(EndUtterance{});
      utterance_.nbrFinished = NbrContexts() - 1;  // all but the one that reports
      areOthersEnded_ = true;
    } else if (firstResultAction_ == kOthersStopThere) {
      nodes_.Broadcast(StopAtFrame{frame});
    }
  }
  const Ref<PhoneLoopNode>& phoneLoop = network_->phoneLoop;
  if (phoneLoop && phoneLoop->IsStarted() && utterance_.nbrEndReports == NbrContexts()) {
    phoneLoop->Post(StopAtFrame{frame});
  }
}

void Recognizer::Handle(const NodeReport&, EndOfSpeechReported what) {
  if (utterance_.nbrEndReports >= NbrContexts()) return;
  ++utterance_.nbrEndReports;
  utterance_.largestEnd = std::max(utterance_.largestEnd, what.frame);
}

void Recognizer::Handle(const NodeReport& report, SearchEnded what) {
  utterance_.lastEnd = report.frame;
  if (what.how == SearchEnded::How::Otherwise) return;
  const bool isSilence = what.how == SearchEnded::How::AtSilence;
  QueueEvent(isSilence ? kEventEndOfSpeech : kEventSpeechEndEstimate,
             isSilence ? what.silenceEnd : report.frame);
  utterance_.endCode = EndCode::EndOfSpeech;
}

// A later search goes through frames that were heard already: it learns nothing from them, and the
// first searches go on with what the calculator knew.
void Recognizer::SaveCalculator() {
  if (!network_->proxy) return;
  network_->proxy->SetMeanAdaptation(0);
  network_->proxy->SaveState(network_->savedState);
}

void Recognizer::RestoreCalculator() {
  if (!network_->proxy) return;
  network_->proxy->SetMeanAdaptation(meanAdaptation_);
  network_->proxy->RestoreState(network_->savedState);
}

// The others have had their frames scored in order; this one goes through them backward, alone.
void Recognizer::Handle(const NodeReport& report, BackwardSearchWanted) {
  if (report.sender->IsFinished() || areOthersEnded_) return;
  nodes_.Remove(*report.sender);
  SaveCalculator();
  ++utterance_.nbrBackward;
  OnFirstReport(report.frame);
  report.sender->SetPriority(2);
  nodes_.Add(report.sender);
}

void Recognizer::EndBackwardSearch() {
  --utterance_.nbrBackward;
  if (utterance_.nbrBackward == 0 && CountExtra(SearchNode::Type::SecondPass) == 0) {
    RestoreCalculator();
  }
}

void Recognizer::Handle(const NodeReport& report, SecondPassWanted what) {
  if (utterance_.nbrFinished >= NbrContexts() || areOthersEnded_) {
    what.decoder->ReleaseSearchData();
    return;
  }
  Ref<SearchNode> node = network_->net->MakeResultNode(what, report.frame);
  node->SetSilenceStart(report.sender->silenceStart());
  node->SetIndex(report.sender->index());
  // Before the new node joins: what ends the others must not end it.
  if (report.sender->type() == SearchNode::Type::Backward && utterance_.nbrBackward != 0) {
    EndBackwardSearch();
  } else {
    OnFirstReport(report.frame);
  }
  extraNodes_.push_back(node);
  nodes_.Add(std::move(node));
}

void Recognizer::Handle(const NodeReport& report, const SecondPassReady& what) {
  Ref<SearchNode> node = network_->net->MakeSecondPassNode(what, utterance_.lastEnd);
  node->SetSilenceStart(report.sender->silenceStart());
  node->SetIndex(report.sender->index());
  // At once, while the other first searches wait; but behind them when they stop here anyway.
  node->SetPriority(firstResultAction_ == kOthersStopThere ? 0 : kSecondPassPriority);
  if (CountExtra(SearchNode::Type::SecondPass) == 0) SaveCalculator();
  std::erase(extraNodes_, report.sender);
  extraNodes_.push_back(node);
  nodes_.Add(std::move(node));
  QueueEvent(kEventSearchFinished, utterance_.lastEnd);
}

void Recognizer::Handle(const NodeReport& report, const ResultReported& what) {
  const SearchNode& sender = *report.sender;
  const bool isWanted = utterance_.nbrFinished < NbrContexts();
  Ref<IResult> result = what.result;
  if (sender.type() == SearchNode::Type::Adapt) {
    utterance_.isAdapting = false;
    std::erase(extraNodes_, report.sender);
    QueueEvent(kEventSearchFinished, report.frame);
    if (result) {
      utterance_.resultFrame = report.frame;
      ready_.push_back(std::move(result));
    }
    return;
  }
  if (result && isWanted) OnFirstReport(report.frame);
  if (std::erase(extraNodes_, report.sender) != 0) {
    if (sender.type() == SearchNode::Type::SecondPass &&
        CountExtra(SearchNode::Type::SecondPass) == 0) {
      RestoreCalculator();
    }
  } else if (sender.type() == SearchNode::Type::Backward && utterance_.nbrBackward != 0) {
    EndBackwardSearch();
  }
  QueueEvent(kEventSearchFinished, report.frame);
  if (!result || !isWanted) return;

  if (sender.type() == SearchNode::Type::Plugin && result->GetFlag() != 0) {
    ++utterance_.nbrFinishedPlugins;
  }
  IResult::Times times;
  if (NBestResult* const nBest = result->As<NBestResult>()) {
    nBest->MapFrames(mapper_);
    times = nBest->GetTimesMs();
  } else if (IFMSemResult* const meaning = result->As<IFMSemResult>()) {
    meaning->MapFrames(mapper_);
    times = result->GetTimesMs();
  } else if (SpelledLettersResult* const letters = result->As<SpelledLettersResult>()) {
    letters->MapFrames(mapper_);
    times = letters->GetTimesMs();
  } else if (UserWordResult* const word = result->As<UserWordResult>()) {
    word->ShiftFrames(Base());
  }
  notifier_.ResultTimes(sender.index(), times.beginMs, times.endMs);
  utterance_.resultFrame = report.frame;
  utterance_.collected.emplace_back(std::move(result), sender.index());
}

void Recognizer::TakeResult(Ref<IResult> result, std::uint32_t index) {
  NBestResult* const nBest = result->As<NBestResult>();
  if (nBest != nullptr) {
    nBest->SetLogger(logger_);
    nBest->ComputeLatencyMs(startTimeMs_);
    const bool hasRule =
        nBest->GetNbrHypotheses() != 0 && nBest->BorrowHypothesis(0).startRule.has_value();
    char context[32];
    std::snprintf(context, sizeof context, "0x%llx",
                  static_cast<unsigned long long>(
                      reinterpret_cast<std::uintptr_t>(network_->contexts[index].get())));
    node_.SetValue("LatencyMs(" + (hasRule ? *nBest->BorrowHypothesis(0).startRule : context) + ")",
                   nBest->GetLatencyMs());
    kept_.push_back(Ref<NBestResult>(nBest));
    ChooseBest(kept_.back());
  }
  if (result->GetFlag() != 0 && utterance_.nbrFinished < NbrContexts()) {
    ++utterance_.nbrFinished;
    if (utterance_.nbrFinished == NbrContexts() && nBest != nullptr &&
        nBest->GetStatus() == NBestResult::Status::Stopped) {
      utterance_.endCode = EndCode::Timeout;
      utterance_.hasTimeoutResult = true;
      utterance_.timeout = NBestResult::TimeoutState::Stopped;
    }
  }
  ready_.push_back(std::move(result));
}

// The model learns from the result of which the engine is surest, unless the host knows better.
void Recognizer::ChooseBest(const Ref<NBestResult>& result) {
  if (utterance_.hasHostChosen || result->GetNbrHypotheses() == 0) return;
  const NBestHypothesis& best = result->BorrowHypothesis(0);
  const bool isAligned = std::ranges::any_of(best.items, [](const NBestItem& item) {
    return item.kind == ItemKind::Word && !item.states.empty();
  });
  if (!isAligned) return;
  if (choice_ && choice_->result->BorrowHypothesis(choice_->hypothesis).conf >= best.conf) return;
  choice_ = Choice{result, 0};
}

// Whether anybody spoke is told once, before the result is read: its JSON form stays as it was then.
void Recognizer::JudgeResult(IResult& result) const {
  NBestResult* const nBest = result.As<NBestResult>();
  if (nBest == nullptr) return;
  if (utterance_.endCode == EndCode::Timeout) {
    nBest->SetTimeoutState(utterance_.timeout);
  } else if (utterance_.hasPhoneLoop) {
    nBest->UpdateIsSpeech(network_->phoneLoop->GetLoopScore());
  }
}

void Recognizer::MarkResult(IResult& result) const {
  NBestResult* const nBest = result.As<NBestResult>();
  if (nBest == nullptr || params_.GetParam(REC_PRIVPARAM_MARKRESULTS) == 0) return;
  nBest->SetLoggedFlag(true);
}

void Recognizer::DeliverResult() {
  JudgeResult(*ready_.front());
  MarkResult(*ready_.front());
  if (!consumer_ || !consumer_->TakesPart() || wasStopped_) return;
  consumer_->PushResult(ready_.front());
  if (wasStopped_) return;
  if (utterance_.nbrFinished == NbrContexts() && ready_.size() == 1) EndResults();
}

void Recognizer::AfterResult() {
  ready_.pop_front();
  if (utterance_.endsAfterResult) EndAllSearches();
  if (!ready_.empty() || utterance_.nbrFinished != NbrContexts()) return;
  kept_.clear();
  // Who still waits for frames, such as the phone loop when plugins ended early, needn't.
  nodes_.Broadcast(StopAtFrame{utterance_.nbrFrames});
  BeginAdaptation();
  choice_.reset();
}

void Recognizer::EndAllSearches() {
  nodes_.Broadcast(EndUtterance{});
  while (!nodes_.empty()) {
    nodes_.Step();
    CollectReports();
  }
  extraNodes_.clear();
  ready_.clear();
  utterance_.nbrBackward = 0;
  utterance_.nbrFinished = NbrContexts();
}

void Recognizer::BeginAdaptation() {
  const bool adapts = adaptationOfStart_ == ZR_REC_SPEAKER_PROFILE_LEARN_AND_USE;
  const bool learns = adapts || adaptationOfStart_ == ZR_REC_SPEAKER_PROFILE_LEARN;
  if (!learns || !choice_ || network_->frames.size() == 0) return;
  Ref<SearchNode> node = network_->net->MakeAdaptNode(
      Ref<AcMod>(FindModel()), choice_->result->BorrowHypothesis(choice_->hypothesis),
      deliversAlignment_ != 0, adapts);
  if (!node) return;
  node->SetPriority(0);
  extraNodes_.push_back(node);
  nodes_.Add(std::move(node));
  utterance_.isAdapting = true;
}

}  // namespace tessal
