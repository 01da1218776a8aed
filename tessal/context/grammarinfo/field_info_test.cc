#include "tessal/context/grammarinfo/field_info.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory_resource>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/testing/fst_probes.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

MemoryResource* const kMemory = std::pmr::new_delete_resource();
using Words = std::vector<std::uint32_t>;

std::vector<std::byte> Write(const Words& properties, std::string_view names, const Words& lists) {
  MemoryOutputStream out;
  BlockStreamWriter owner(out, kMemory, 0x11223344, 0x10000);
  BlockStreamWriter stream(owner.BeginSubStream(BINBLOCKFIELDINFO_TYPE, 0x10000), kMemory,
                           BINBLOCKFIELDINFO_TYPE, 0x10000);
  stream.WriteSection(0x3506f7d7, 0x10000, std::as_bytes(std::span(properties)));
  stream.WriteSection(0x3506f7d8, 0x10000, AsBytes(names.data(), names.size()));
  stream.WriteSection(0x3506f7d9, 0x10000, std::as_bytes(std::span(lists)));
  stream.Close();
  owner.EndSection();
  owner.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

std::unique_ptr<FieldInfo> Read(std::span<const std::byte> owner) {
  return FieldInfo::CreateFromStream(BlockStreamReader(OpenMemoryReader(owner, kMemory), kMemory));
}

std::vector<std::byte> Store(const FieldInfo& info) {
  MemoryOutputStream out;
  BlockStreamWriter owner(out, kMemory, 0x11223344, 0x10000);
  info.Archive(owner);
  owner.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

// Six fields, whose states stand in the record behind each: a has user ids with pairs of states, b
// plain states, c short user ids, d long ones, e long ones with pairs.
std::vector<std::byte> Sample() {
  using namespace std::string_view_literals;
  return Write({6, 0, 0, 0, 0, 0, 0}, "a\0b\0c\0d\0e\0f\0"sv,
               {5,                                                           //
                1, 3, 3, 5,          10,         11, 5,  12, 13, 9, 20, 21,  //
                2, 2, 3, 30,         31,         30,                         //
                3, 1, 2, 7,          40,         8,  41,                     //
                4, 4, 3, 7,          0,          50, 7,  1,  51, 8, 0,  52,  //
                5, 5, 1, 0xFFFFFFFF, 0xFFFFFFFF, 60, 61});
}

TEST(FieldInfoTest, StatesAreFoundByUserId) {
  const auto stored = Sample();
  const auto info = Read(stored);
  EXPECT_EQ(Store(*info), stored);

  const CtxUserId five[] = {{0, 5}};
  EXPECT_THAT(info->GetStates(0, five).first, ElementsAre(10, 12));
  EXPECT_THAT(info->GetStates(0, five).second, ElementsAre(11, 13));
  EXPECT_THAT(info->GetStates(0, {}).first, ElementsAre(10, 12, 20));
  EXPECT_THAT(info->GetStates(0, {}).second, ElementsAre(11, 13, 21));
  const CtxUserId highFive[] = {{1, 5}};
  EXPECT_THROW(info->GetStates(0, highFive), ArgError);
  const CtxUserId nineAndSeven[] = {{0, 9}, {0, 7}};
  EXPECT_EQ(info->FindUnknownUserId(0, nineAndSeven), 1u);
  EXPECT_EQ(info->FindUnknownUserId(0, five), std::nullopt);
  const CtxUserId seven[] = {{0, 7}, {1, 7}};
  EXPECT_THAT(info->GetStates(3, seven).first, ElementsAre(50, 51));
  EXPECT_THAT(info->GetStates(3, seven).second, IsEmpty());
  const CtxUserId all[] = {{}};
  EXPECT_THAT(info->GetStates(4, all).second, ElementsAre(61));
  // States are no user ids.
  const CtxUserId thirty[] = {{0, 30}};
  EXPECT_EQ(info->FindUnknownUserId(1, thirty), 0u);

  EXPECT_THAT(info->GetStates(0), ElementsAre(10, 12, 20));
  EXPECT_THAT(info->GetStates(1), ElementsAre(30, 31, 30));
  EXPECT_THAT(info->GetStates(2), ElementsAre(40, 41));
  EXPECT_THAT(info->GetStatesLeadingTo(0, 13), ElementsAre(12));
  // Behind a single state stands the next entry.
  EXPECT_THAT(info->GetStatesLeadingTo(2, 8), IsEmpty());
  // The last field has no record behind it.
  EXPECT_THAT(info->GetStates(5), IsEmpty());
  EXPECT_THROW(info->GetStates(6), ArgError);
  EXPECT_THROW(info->GetActivationField("x", "a"), ArgError);
}

TEST(FieldInfoTest, RenumberingReachesEveryStateAndNoUserId) {
  const auto info = Read(Sample());
  EXPECT_THAT(info->FetchStateIds(),
              ElementsAre(10, 11, 12, 13, 20, 21, 30, 31, 40, 41, 50, 51, 52, 60, 61));
  FieldInfo copy(*info);
  StateIdMap map{{5, 1}, {7, 1}, {8, 1}, {9, 1}, {0, 1}, {1, 2}};
  for (const fst::StateId state : info->FetchStateIds()) map[state] = state + 100;
  copy.Merge(map);
  const CtxUserId five[] = {{0, 5}};
  EXPECT_THAT(copy.GetStates(0, five).second, ElementsAre(111, 113));
  EXPECT_THAT(copy.GetStatesLeadingTo(0, 111), ElementsAre(110));
  const CtxUserId sevenOne[] = {{1, 7}};
  EXPECT_THAT(copy.GetStates(3, sevenOne).first, ElementsAre(151));
  EXPECT_THAT(info->GetStates(0, five).second, ElementsAre(11, 13));
}

TEST(FieldInfoTest, PropertiesDecideWhereToBeginAndEnd) {
  using namespace std::string_view_literals;
  constexpr std::uint32_t kOtherGroup = 0x10000;
  // From a, a run over b and c leads to d.
  const auto info = Read(
      Write({6, 0x5, 0x83, 0x2000103, 0x7, 0xF, 0x3 | kOtherGroup}, "a\0b\0c\0d\0e\0f\0"sv, {0}));
  const struct {
    std::string_view start;
    FieldInfo::Name stop;
    bool isValid;
  } kRanges[] = {{"a", "b", true}, {"a", {}, true},   {"b", "a", false}, {"a", "f", false},
                 {"f", "f", true}, {"a", "x", false}, {"x", {}, false},  {"a", "a", false}};
  for (const auto& c : kRanges) {
    EXPECT_EQ(info->IsValidRange(c.start, c.stop), c.isValid) << c.start;
  }
  const struct {
    std::string_view from, start;
    bool isPossible;
    std::uint32_t field;  // whose states lead there
  } kActivations[] = {{"a", "d", true, 2}, {"a", "b", false, 0}, {"a", "c", false, 1},
                      {"a", "a", true, 0}, {"d", "d", false, 3}, {"d", "e", true, 3},
                      {"e", "e", true, 4}, {"e", "d", false, 4}, {"e", "f", false, 4},
                      {"b", "c", false, 1}};
  for (const auto& c : kActivations) {
    EXPECT_EQ(info->CanActivateFrom(c.from, c.start, {}), c.isPossible) << c.from << c.start;
    EXPECT_EQ(info->GetActivationField(c.from, c.start), c.field) << c.from << c.start;
  }
  EXPECT_THAT(info->FetchFieldNames(0x8), ElementsAre("e"));
  EXPECT_THAT(info->FetchFieldNames(0x80000000), IsEmpty());
}

TEST(FieldInfoTest, DamagedOnesAreRefused) {
  using namespace std::string_view_literals;
  EXPECT_EQ(Read(Write({0}, "", {0}))->size(), 0u);
  EXPECT_THROW(Read(Write({2, 0, 0}, "a\0b"sv, {0})), DataError);
  EXPECT_THROW(Read(Write({0xFFFFFFFF, 0, 0}, "a\0b\0"sv, {0})), DataError);
  EXPECT_THROW(Read(Write({1, 0}, "a\0"sv, {1, 1, 2, 1, 5})), DataError);
  EXPECT_THROW(Read(Write({1, 0}, "a\0"sv, {1, 0, 3, 0x55555556, 5, 6})), DataError);
  const auto good = Sample();
  fst::TestRandom random(7);
  int read = 0;
  for (int i = 0; i < 20000; ++i) {
    auto bytes = good;
    fst::Damage(bytes, random);
    try {
      const auto info = Read(bytes);
      if (!info) continue;
      ++read;
      const CtxUserId ids[] = {{0, 5}, {1, 7}};
      for (std::uint32_t field = 0; field < info->size(); ++field) {
        info->FindUnknownUserId(field, ids);
        info->GetStates(field);
        info->CanActivateFrom(info->GetFieldName(field), "d", {});
      }
      Store(*info);
    } catch (const Error&) {
    }
  }
  EXPECT_GT(read, 1000);
}

}  // namespace
}  // namespace tessal
