#include "tessal/platform/processing_node.h"

#include <algorithm>
#include <boost/json/array.hpp>
#include <boost/json/object.hpp>
#include <cstdio>

#include "tessal/platform/frame_timing.h"

namespace tessal {

ProcessingNode::ProcessingNode(std::string_view name, const void* owner) : name_(name) {
  char id[2 + 16 + 1];
  const int length =
      std::snprintf(id, sizeof id, "0x%llx",
                    static_cast<unsigned long long>(reinterpret_cast<std::uintptr_t>(owner)));
  id_.assign(id, static_cast<std::size_t>(length));
}

void ProcessingNode::StartTimer() noexcept {
  if (state_ != TimerState::Idle) return;
  startTick_ = clock_.now(clock_.user);
  state_ = TimerState::Timing;
}

void ProcessingNode::StopTimer() noexcept {
  if (state_ != TimerState::Timing) return;
  const std::uint32_t now = clock_.now(clock_.user);
  // A clock that wraps around skips its largest tick.
  ticks_ += now - startTick_ - (now < startTick_ ? 1 : 0);
  state_ = TimerState::Idle;
}

std::uint32_t ProcessingNode::GetElapsedMs() const noexcept {
  return state_ == TimerState::Idle ? MulDivRound(ticks_, 1000, clock_.ticksPerSecond) : 0;
}

std::uint32_t ProcessingNode::GetNowMs() const noexcept {
  if (state_ == TimerState::NoClock) return 0;
  return MulDivRound(clock_.now(clock_.user), 1000, clock_.ticksPerSecond);
}

void ProcessingNode::Reset() noexcept {
  startTick_ = 0;
  ticks_ = 0;
  for (const auto& nodes : links_) {
    for (ProcessingNode* const node : nodes) node->Reset();
  }
  values_.clear();
}

void ProcessingNode::AttachClock(const Clock& clock) noexcept {
  clock_ = clock;
  state_ = clock.now != nullptr ? TimerState::Idle : TimerState::NoClock;
  for (const auto& nodes : links_) {
    for (ProcessingNode* const node : nodes) node->AttachClock(clock);
  }
}

void ProcessingNode::AddLink(ProcessingNode* node, Link link) {
  if (node == nullptr) return;
  links_[static_cast<std::size_t>(link)].push_back(node);
  if (state_ == TimerState::Idle) node->AttachClock(clock_);
}

void ProcessingNode::RemoveLink(const ProcessingNode* node, Link link) noexcept {
  auto& nodes = links_[static_cast<std::size_t>(link)];
  const auto found = std::find(nodes.begin(), nodes.end(), node);
  if (found != nodes.end()) nodes.erase(found);
}

void ProcessingNode::SetValue(std::string_view name, std::uint32_t value) {
  for (auto& [known, stored] : values_) {
    if (known == name) {
      stored = value;
      return;
    }
  }
  values_.emplace_back(name, value);
}

std::optional<std::uint32_t> ProcessingNode::GetValue(std::string_view name) const noexcept {
  for (const auto& [known, stored] : values_) {
    if (known == name) return stored;
  }
  return std::nullopt;
}

boost::json::object ProcessingNode::ToJSON() const {
  boost::json::object json;
  json["type"] = name_;
  json["id"] = id_;
  json["elapsedTimeMs"] = GetElapsedMs();
  for (const auto& [name, value] : values_) json[name] = value;
  constexpr std::pair<const char*, Link> kLists[] = {{"consumers", Link::Consumers},
                                                     {"contains", Link::Contains},
                                                     {"resultConsumers", Link::ResultConsumers}};
  for (const auto& [key, link] : kLists) {
    const auto& nodes = links_[static_cast<std::size_t>(link)];
    if (nodes.empty()) continue;
    boost::json::array list;
    for (const ProcessingNode* const node : nodes) list.push_back(node->ToJSON());
    json[key] = std::move(list);
  }
  return json;
}

}  // namespace tessal
