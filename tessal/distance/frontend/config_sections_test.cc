#include "tessal/distance/frontend/config_sections.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>

#include "tessal/platform/bytes.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

std::string TextOf(std::span<const std::byte> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

template <class T>
Ref<const T> Parse(std::span<const std::byte> bytes, StreamVersion version = T::kVersion) {
  return MakeRef<T>(kMemory, Section(Buffer::CopyOf(kMemory, bytes), version), kMemory);
}

// The bytes that the section writes.
template <class T>
std::string Written(const T& section, SectionId id) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, 1, 0x10000);
  section.WriteSection(writer, kMemory);
  writer.Close();
  const BlockStreamReader reader(OpenMemoryReader(out.bytes(), kMemory), kMemory);
  EXPECT_EQ(reader.GetSectionVersion(id, 0), T::kVersion);
  return TextOf(reader.OpenSection(id, 0)->bytes());
}

// Every section that is cut short is refused; flipped bits end in an error or in valid sections.
template <class T>
void ExpectDamageIsHarmless(std::span<const std::byte> good, const std::function<void(T&)>& use) {
  for (std::size_t size = 0; size < good.size(); size++) {
    EXPECT_THROW(Parse<T>(good.first(size)), DataError) << size;
  }
  std::mt19937 random(testing::Seed(5));
  for (int i = 0; i < 5000; i++) {
    std::vector<std::byte> bad(good.begin(), good.end());
    for (int flips = random() % 3; flips >= 0; flips--) {
      bad[random() % bad.size()] ^= std::byte(1u << random() % 8);
    }
    try {
      const auto section = Parse<T>(bad);
      use(const_cast<T&>(*section));
    } catch (const DataError&) {
    }
  }
}

TEST(ConfigSectionsTest, CodebookIsTheDocumentedOne) {
  const unsigned char kStored[] = {2, 0, 1, 0, 1, 0,    0, 0, 4, 0, 5, 0, 6, 0,
                                   1, 0, 0, 0, 1, 0xff, 2, 3, 9, 0, 7, 0, 0, 0};
  const auto stored = AsBytes(kStored, sizeof kStored);
  const auto codebook = Parse<CodebookSection>(stored);
  EXPECT_EQ(codebook->rowSize, 2);
  EXPECT_EQ(codebook->clusteredShift, 4);
  EXPECT_EQ(codebook->centreShift, 5);
  EXPECT_EQ(codebook->fullShift, 6);
  ASSERT_EQ(codebook->members.size(), 1u);
  EXPECT_EQ(codebook->members[0].size(), 1u);
  EXPECT_EQ(codebook->clusteredRows[1], -1);
  EXPECT_EQ(codebook->centreRows[1], 3);
  EXPECT_TRUE(codebook->fullRows.empty());
  EXPECT_EQ(codebook->selectorThreshold, 9);
  EXPECT_EQ(codebook->identity, 7u);
  EXPECT_EQ(Written(*codebook, kCodebookSection), TextOf(stored));
  ExpectDamageIsHarmless<CodebookSection>(stored, [](CodebookSection& section) {
    EXPECT_LT(std::max({section.clusteredShift, section.centreShift, section.fullShift}), 16);
    int sum = 0;
    for (const auto& members : section.members) {
      for (const std::uint16_t member : members) {
        sum += section.clusteredRows[std::size_t{member} * section.rowSize];
      }
    }
    static_cast<void>(sum);
  });
}

// 3 fine and 2 coarse words of dimension 1: score tables of an odd size, after which the mean
// stands at an odd address.
std::vector<std::byte> WarpSelector(int inputs, int classes, bool hasMean, int classesOfLast = -1) {
  ByteWriter out;
  for (int value : {8, 3, 1, 10, 20, 30, 2, 1, 15, 25, 2, 1, 0, 1, 2}) {
    out.U16(static_cast<std::uint16_t>(value));
  }
  for (int i = 0; i < inputs; i++) {
    const int here = i + 1 == inputs && classesOfLast >= 0 ? classesOfLast : classes;
    for (int c = 0; c < here; c++) {
      out.U16(static_cast<std::uint16_t>(1 << i));
      out.U16(static_cast<std::uint16_t>(1 << c));
      out.U16(5);
      for (int word = 0; word < 5; word++)
        out.U8(static_cast<std::uint8_t>(100 * i + 10 * c + word));
    }
  }
  out.U16(0);
  out.U8(60);
  out.U8(3);
  out.U16(200);
  out.U16(hasMean);
  if (hasMean) out.U16(0xfffe);
  return {out.bytes().begin(), out.bytes().end()};
}

TEST(ConfigSectionsTest, WarpSelectorComesBackAsStored) {
  const auto stored = WarpSelector(1, 3, true);
  const auto selector = Parse<WarpSelectorSection>(stored);
  EXPECT_EQ(selector->defaultClass, 8);
  EXPECT_EQ(selector->nbrFineWords, 3);
  EXPECT_EQ(selector->nbrCoarseWords, 2);
  EXPECT_EQ(selector->dimension, 1);
  EXPECT_EQ(selector->fineWords[2], 30);
  EXPECT_EQ(selector->coarseWords[1], 25);
  EXPECT_EQ(selector->candidates[0].size(), 2u);
  EXPECT_EQ(selector->candidates[1][0], 2);
  EXPECT_EQ(selector->nbrInputs, 1);
  EXPECT_EQ(selector->nbrClasses, 3);
  EXPECT_EQ(selector->classCodes[2], 4);
  EXPECT_EQ(selector->scores[0][2][4], 24);
  EXPECT_EQ(selector->identity, 0x03020100u);
  EXPECT_EQ(selector->minSpread, 60);
  EXPECT_EQ(selector->class8Bonus, 3);
  EXPECT_EQ(selector->class8Initial, 200);
  ASSERT_EQ(selector->initialMean.size(), 1u);
  EXPECT_EQ(selector->initialMean[0], -2);
  EXPECT_EQ(Written(*selector, kWarpSelectorSection), TextOf(std::span(stored)));

  const auto largest = WarpSelector(4, 4, false);
  EXPECT_EQ(Written(*Parse<WarpSelectorSection>(largest), kWarpSelectorSection),
            TextOf(std::span(largest)));
  ExpectDamageIsHarmless<WarpSelectorSection>(
      largest, [](WarpSelectorSection& section) { Written(section, kWarpSelectorSection); });

  // More than there is room for, and inputs whose classes differ.
  EXPECT_THROW(Parse<WarpSelectorSection>(WarpSelector(5, 4, false)), DataError);
  EXPECT_THROW(Parse<WarpSelectorSection>(WarpSelector(1, 5, false)), DataError);
  EXPECT_THROW(Parse<WarpSelectorSection>(WarpSelector(2, 3, false, 2)), DataError);
  EXPECT_THROW(Parse<WarpSelectorSection>(WarpSelector(2, 3, false, 4)), DataError);
}

TEST(ConfigSectionsTest, ShortWarpSelectorsHaveDefaults) {
  auto old = WarpSelector(2, 2, true);
  old.resize(old.size() - 8);
  const auto selector = Parse<WarpSelectorSection>(old, 0x10000);
  EXPECT_EQ(selector->nbrInputs, 2);
  EXPECT_EQ(selector->minSpread, 50);
  EXPECT_EQ(selector->class8Bonus, 0);
  EXPECT_EQ(selector->class8Initial, 0);
  EXPECT_TRUE(selector->initialMean.empty());

  const unsigned char kEmpty[] = {3, 0, 0, 0};
  EXPECT_EQ(Parse<WarpSelectorSection>(AsBytes(kEmpty, 4))->defaultClass, 3);
}

TEST(ConfigSectionsTest, SectionsAreReadByType) {
  // Two dimensions; the second moments begin at the next multiple of 4.
  const std::uint16_t kPrior[] = {2, 5, 0xffff, 0, 1, 2, 3, 4, 1, 0, 1, 1, 0};
  const std::uint16_t kWindow[] = {7, 0xffff, 9};
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, 1, 0x10000);
  writer.WriteSection(1, 0x10000, std::as_bytes(std::span(kPrior)));
  writer.WriteSection(1, 0x10000, std::as_bytes(std::span(kWindow)));
  writer.Close();
  const BlockStreamReader reader(OpenMemoryReader(out.bytes(), kMemory), kMemory);
  const StreamSectionSource source(reader);

  const auto section = ReadSectionOfType(SectionReaderType::PriorStatistics, source, 1, 0, kMemory);
  const auto& prior = static_cast<const PriorStatisticsSection&>(*section);
  EXPECT_EQ(std::vector(prior.means.begin(), prior.means.end()),
            (std::vector<std::int16_t>{5, -1}));
  EXPECT_EQ(std::vector(prior.secondMoments.begin(), prior.secondMoments.end()),
            (std::vector<std::uint32_t>{0x20001, 0x40003}));
  EXPECT_EQ(prior.staticDimensions.size(), 1u);
  EXPECT_EQ(prior.firstDerivatives[0], 1);
  EXPECT_TRUE(prior.secondDerivatives.empty());

  const auto window = ReadSection<AnalysisWindowSection>(source, 1, 1, kMemory);
  EXPECT_EQ(std::vector(window->values.begin(), window->values.end()),
            (std::vector<std::int16_t>{7, -1, 9}));

  EXPECT_THROW(ReadSection<AnalysisWindowSection>(source, 1, 2, kMemory), DataError);
  EXPECT_THROW(ReadSectionOfType(SectionReaderType::Codebook, source, 1, 1, kMemory), DataError);
  EXPECT_THROW(ReadSectionOfType(SectionReaderType{1}, source, 1, 0, kMemory), InternalError);
}

}  // namespace
}  // namespace tessal
