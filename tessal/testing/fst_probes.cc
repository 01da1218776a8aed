/*
 * Serves a buffer while counting the reads, and feeds damaged copies of a stored FST to the code
 * that opens it. Damage spoils a copy, FSTCreateFromBuffer opens it and LookAround walks its first
 * states. An Error at either point is accepted; other exceptions go through to the test. One
 * generator runs through all copies, so the seed settles the whole series.
 */
#include "tessal/testing/fst_probes.h"

#include <algorithm>
#include <stdexcept>
#include <unordered_set>

#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

CountingReader::CountingReader(std::vector<std::byte> buffer) : buffer_(std::move(buffer)) {}

void CountingReader::ReadAt(std::uint64_t position, std::span<std::byte> to) {
  // Subtracts instead of adding, so a huge position can't overflow: of 10 bytes, reading 4 at 7
  // fails because 4 > 3.
  if (position > buffer_.size() || to.size() > buffer_.size() - position) {
    throw DataError("Read beyond the end");
  }
  std::copy_n(buffer_.begin() + static_cast<std::ptrdiff_t>(position), to.size(), to.begin());
  bytesRead += to.size();
  ++reads;
}

void Damage(std::vector<std::byte>& buffer, TestRandom& random) {
  // Gives a start from which `room` bytes still fit: 0 to 6 for 4 of 10 bytes. The buffer must
  // hold at least `room` bytes.
  const auto anywhere = [&](std::size_t room) { return random() % (buffer.size() - room + 1); };
  // Kind 0 cuts off at least one byte, 1 and 2 set a word, and 3 to 7 overwrite one to three
  // bytes. In a buffer under 4 bytes, kind 2 overwrites one and kind 1 changes nothing.
  const std::uint32_t kind = random() % 8;
  if (kind == 0) {
    buffer.resize(anywhere(1));
  } else if (kind <= 2 && buffer.size() >= 4) {
    constexpr std::uint32_t kExtremes[] = {0, 1, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF};
    // Tables and section offsets stand on multiples of 4.
    StoreLe(buffer.data() + anywhere(4) / 4 * 4, kExtremes[random() % std::size(kExtremes)]);
  } else {
    for (std::uint32_t i = 0; i < kind / 2; ++i) {
      buffer[anywhere(1)] = static_cast<std::byte>(random());
    }
  }
}

namespace {

// Asks all there is to ask of the first states.
void LookAround(FST& fst) {
  constexpr std::size_t kMaxStates = 300;
  // Whoever is going to fetch states makes room for that many arcs.
  if (fst.GetMaxBranchFactor() > kMaxStoredArcs) throw std::logic_error("Too many arcs announced");
  // Goes breadth first. `seen` keeps cycles from being walked twice, and as a hash set it copes
  // with damaged targets of any size.
  std::vector<StateId> queue = {fst.GetInitialStateId()};
  std::unordered_set<StateId> seen(queue.begin(), queue.end());
  for (std::size_t i = 0; i < queue.size() && i < kMaxStates; ++i) {
    fst.GetStateFlags(queue[i]);
    fst.GetFinalStateWeight(queue[i]);
    fst.FetchState(queue[i], kQueryHasEpsilonArcs);
    const FSTState state = fst.FetchState(queue[i], kQueryAny);
    if (!state) continue;
    for (const FSTArc& arc : state.Arcs()) {
      if (queue.size() < kMaxStates && seen.insert(arc.target).second) queue.push_back(arc.target);
    }
  }
}

}  // namespace

std::uint32_t ReadDamagedFSTs(const std::vector<std::byte>& buffer, std::uint32_t seed,
                              std::uint32_t count) {
  TestRandom random(seed);
  const Ref<FSTStatePool> pool = FSTStatePool::Create();
  std::uint32_t survivors = 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    std::vector<std::byte> damaged = buffer;
    Damage(damaged, random);
    try {
      const Ref<FST> fst = FSTCreateFromBuffer(std::move(damaged), pool);
      // Counted before the walk, so an FST that throws an Error later still counts.
      ++survivors;
      LookAround(*fst);
    } catch (const Error&) {
      // That is as good.
    }
  }
  return survivors;
}

}  // namespace tessal::fst
