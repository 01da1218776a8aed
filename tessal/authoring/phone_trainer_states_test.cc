#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "tessal/authoring/phone_trainer.h"
#include "tessal/testing/seed.h"

namespace tessal::authoring {
namespace {

constexpr std::size_t kDims = 39;
constexpr std::size_t kEnergy = 36;
using Vector = std::array<int, kDims>;

// Says words of the phones a to c. Each has some parts, which sound a bit different between other
// phones.
class Speaker {
 public:
  Speaker() {
    for (auto& parts : phones_) {
      Vector phone;
      Fill(phone, 75, 110);
      for (Vector& part : parts) {
        Fill(part, -25, 51);
        Change(part, phone);
      }
    }
    for (Vector& change : changes_) Fill(change, -12, 25);
  }

  static std::size_t CountParts(char phone) { return 3u + (phone - 'a'); }
  // Of a phone of a word.
  Vector MeanOf(const std::string& word, std::size_t phone, std::size_t part) const {
    const std::size_t left = phone == 0 ? 0 : word[phone - 1] - '`';
    const std::size_t right = phone + 1 == word.size() ? 0 : word[phone + 1] - '`';
    Vector mean = phones_[word[phone] - 'a'][part];
    Change(mean, changes_[4 * left + right]);
    mean[kEnergy] = 150;
    return mean;
  }

  void Pause(std::size_t nbrFrames) {
    Vector silence;
    silence.fill(128);
    silence[kEnergy] = 40;
    for (std::size_t i = 0; i < nbrFrames; ++i) Say(silence);
  }
  void Say(const std::string& word) {
    for (std::size_t phone = 0; phone < word.size(); ++phone) {
      for (std::size_t part = 0; part < CountParts(word[phone]); ++part) {
        const Vector mean = MeanOf(word, phone, part);
        Say(mean);
        if (random_() % 8 == 0) Say(mean);
      }
    }
  }
  PhoneTrainer::Frames TakeFrames() { return std::exchange(frames_, {}); }

 private:
  void Fill(Vector& vector, int least, unsigned range) {
    for (int& value : vector) value = least + static_cast<int>(random_() % range);
  }
  static void Change(Vector& vector, const Vector& by) {
    for (std::size_t i = 0; i < kDims; ++i) vector[i] += by[i];
  }
  void Say(const Vector& mean) {
    std::vector<std::byte>& frame = frames_.emplace_back();
    for (const int value : mean) {
      frame.push_back(static_cast<std::byte>(value - 5 + static_cast<int>(random_() % 11)));
    }
  }

  std::mt19937 random_{testing::Seed(1)};
  std::array<std::array<Vector, 5>, 3> phones_;
  std::array<Vector, 16> changes_;  // by the phones before and behind it
  PhoneTrainer::Frames frames_;
};

TEST(PhoneTrainerStatesTest, LearnsHowPhonesSoundBetweenOthers) {
  Speaker speaker;
  PhoneTrainer trainer({'a', 'b', 'c'});
  const std::vector<std::string> words = {"abc", "acb", "bac", "bca", "cab", "cba",
                                          "ab",  "ac",  "ba",  "bc",  "ca",  "cb"};
  // Pauses between words come and go, and some words can be said in another way, too.
  for (std::size_t i = 0; i < 400; ++i) {
    speaker.Pause(3);
    speaker.Say(words[i % 12]);
    if (i % 2 == 0) speaker.Pause(2);
    speaker.Say(words[i % 11]);
    speaker.Pause(3);
    PhoneTrainer::Word second = {words[i % 11]};
    if (i % 5 == 0) second.insert(second.begin(), words[(i + 3) % 11]);
    trainer.Add("", speaker.TakeFrames(), {}, {{words[i % 12]}, second});
  }
  speaker.Pause(3);
  speaker.Say("aaa");
  speaker.Pause(3);
  trainer.Add("", speaker.TakeFrames(), {}, {{"aaa"}});
  speaker.Say("ab");
  trainer.Add("too short", speaker.TakeFrames(), {}, {{"abc"}, {"abc"}});

  std::vector<double> shares = {0};
  trainer.Train(1, [&shares](double share) {
    EXPECT_GT(share, shares.back());
    shares.push_back(share);
  });
  EXPECT_EQ(shares.back(), 1);
  EXPECT_EQ(trainer.ListRefused(), std::vector<std::string>{"too short"});

  ModelSpec spec = MakeUntrainedModel(16000);
  trainer.FillIn(spec);
  const Ref<AcMod> model = LoadModel(spec);
  const PhoneticTree& tree = model->BorrowPhoneticTree();
  std::vector<std::size_t> components = {0};  // of each state the first one
  for (const std::uint8_t count : spec.componentCounts) {
    components.push_back(components.back() + count);
  }
  // Few have said this one: its phones sound as they do elsewhere.
  const std::string rare = "aaa";
  for (const std::string& word :
       {words[0], words[1], words[2], words[3], words[4], words[5], rare}) {
    const TranscriptionUnits phones = model->FetchTranscriptionUnits(word);
    ASSERT_EQ(phones.size(), 1u);
    const AcModUnitSequence heard =
        tree.FetchUnitSequence(phones[0], tree.pausePhone, tree.pausePhone, kStartsWord | kEndsWord,
                               std::pmr::get_default_resource());
    auto unit = heard.units.begin();
    for (std::size_t phone = 0; phone < word.size(); ++phone) {
      ASSERT_EQ(heard.perPhoneCounts[phone], Speaker::CountParts(word[phone])) << word;
      for (std::size_t part = 0; part < heard.perPhoneCounts[phone]; ++part, ++unit) {
        const std::size_t state = *unit - spec.groupStates.size();
        EXPECT_EQ(spec.transformSetOfState[state], word[phone] - '`');
        const Vector mean = speaker.MeanOf(word, phone, part);
        int error = 0;
        for (std::size_t i = 0; i < kDims; ++i) {
          error = std::max(error, std::abs(spec.means[components[state] * kDims + i] - mean[i]));
        }
        EXPECT_LE(error, word == rare ? 25 : 3) << word << ' ' << phone << ' ' << part;
      }
    }
  }
}

}  // namespace
}  // namespace tessal::authoring
