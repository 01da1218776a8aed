/*
 * Turns a search that has run over an utterance into its result. Build fetches the letter segments
 * on the best way and hands them to one of two makers, depending on what the context asked for.
 * MakeLetters has Weigh score each segment anew for all letters and turn the costs into
 * probabilities, whereas MakeNBest just names the letters that were found. Both take the score of
 * the whole utterance from ScoreOf. They only read the search, so its frames must still be there
 * when Build is called.
 */
#include "tessal/search/spelling/spelled_letters_result_builder.h"

#include <algorithm>
#include <memory_resource>
#include <numeric>
#include <vector>

#include "tessal/result/n_best_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/spelling/segment_score_dp.h"

namespace tessal {
namespace {

using Segment = SegmentScoreDP::Segment;

// floor(65535 e^(-0.015 d)): how likely a letter is whose score is d above the best one.
constexpr std::uint16_t LETTER_SCORE_TABLE[740] = {
    65535, 64559, 63598, 62651, 61718, 60799, 59894, 59002, 58124, 57258, 56406, 55566, 54739,
    53924, 53121, 52330, 51551, 50784, 50028, 49283, 48549, 47826, 47114, 46413, 45722, 45041,
    44370, 43710, 43059, 42418, 41786, 41164, 40551, 39948, 39353, 38767, 38190, 37621, 37061,
    36509, 35966, 35430, 34903, 34383, 33871, 33367, 32870, 32381, 31899, 31424, 30956, 30495,
    30041, 29594, 29153, 28719, 28292, 27870, 27455, 27047, 26644, 26247, 25857, 25472, 25092,
    24719, 24351, 23988, 23631, 23279, 22933, 22591, 22255, 21924, 21597, 21276, 20959, 20647,
    20339, 20037, 19738, 19444, 19155, 18870, 18589, 18312, 18039, 17771, 17506, 17246, 16989,
    16736, 16487, 16241, 15999, 15761, 15527, 15295, 15068, 14843, 14622, 14405, 14190, 13979,
    13771, 13566, 13364, 13165, 12969, 12776, 12585, 12398, 12214, 12032, 11853, 11676, 11502,
    11331, 11162, 10996, 10832, 10671, 10512, 10356, 10202, 10050, 9900,  9753,  9607,  9464,
    9323,  9185,  9048,  8913,  8780,  8650,  8521,  8394,  8269,  8146,  8025,  7905,  7788,
    7672,  7557,  7445,  7334,  7225,  7117,  7011,  6907,  6804,  6703,  6603,  6505,  6408,
    6312,  6218,  6126,  6035,  5945,  5856,  5769,  5683,  5598,  5515,  5433,  5352,  5272,
    5194,  5117,  5040,  4965,  4891,  4819,  4747,  4676,  4607,  4538,  4470,  4404,  4338,
    4274,  4210,  4147,  4086,  4025,  3965,  3906,  3848,  3790,  3734,  3678,  3624,  3570,
    3516,  3464,  3412,  3362,  3312,  3262,  3214,  3166,  3119,  3072,  3027,  2981,  2937,
    2893,  2850,  2808,  2766,  2725,  2684,  2644,  2605,  2566,  2528,  2490,  2453,  2417,
    2381,  2345,  2310,  2276,  2242,  2209,  2176,  2143,  2111,  2080,  2049,  2018,  1988,
    1959,  1930,  1901,  1873,  1845,  1817,  1790,  1764,  1737,  1711,  1686,  1661,  1636,
    1612,  1588,  1564,  1541,  1518,  1495,  1473,  1451,  1429,  1408,  1387,  1366,  1346,
    1326,  1306,  1287,  1268,  1249,  1230,  1212,  1194,  1176,  1159,  1141,  1124,  1108,
    1091,  1075,  1059,  1043,  1027,  1012,  997,   982,   968,   953,   939,   925,   911,
    898,   884,   871,   858,   845,   833,   820,   808,   796,   784,   773,   761,   750,
    739,   728,   717,   706,   695,   685,   675,   665,   655,   645,   636,   626,   617,
    608,   599,   590,   581,   572,   564,   555,   547,   539,   531,   523,   515,   507,
    500,   492,   485,   478,   471,   464,   457,   450,   443,   437,   430,   424,   417,
    411,   405,   399,   393,   387,   381,   376,   370,   365,   359,   354,   349,   343,
    338,   333,   328,   323,   319,   314,   309,   305,   300,   295,   291,   287,   282,
    278,   274,   270,   266,   262,   258,   254,   250,   247,   243,   239,   236,   232,
    229,   225,   222,   219,   216,   212,   209,   206,   203,   200,   197,   194,   191,
    188,   185,   183,   180,   177,   175,   172,   169,   167,   164,   162,   160,   157,
    155,   152,   150,   148,   146,   144,   141,   139,   137,   135,   133,   131,   129,
    127,   125,   124,   122,   120,   118,   116,   115,   113,   111,   109,   108,   106,
    105,   103,   102,   100,   99,    97,    96,    94,    93,    91,    90,    89,    87,
    86,    85,    83,    82,    81,    80,    79,    77,    76,    75,    74,    73,    72,
    71,    70,    69,    68,    67,    66,    65,    64,    63,    62,    61,    60,    59,
    58,    57,    56,    55,    55,    54,    53,    52,    51,    51,    50,    49,    48,
    48,    47,    46,    46,    45,    44,    44,    43,    42,    42,    41,    40,    40,
    39,    39,    38,    37,    37,    36,    36,    35,    35,    34,    34,    33,    33,
    32,    32,    31,    31,    30,    30,    29,    29,    28,    28,    28,    27,    27,
    26,    26,    26,    25,    25,    24,    24,    24,    23,    23,    23,    22,    22,
    22,    21,    21,    21,    20,    20,    20,    19,    19,    19,    19,    18,    18,
    18,    17,    17,    17,    17,    16,    16,    16,    16,    15,    15,    15,    15,
    14,    14,    14,    14,    14,    13,    13,    13,    13,    13,    12,    12,    12,
    12,    12,    11,    11,    11,    11,    11,    11,    10,    10,    10,    10,    10,
    10,    9,     9,     9,     9,     9,     9,     9,     8,     8,     8,     8,     8,
    8,     8,     8,     7,     7,     7,     7,     7,     7,     7,     7,     7,     6,
    6,     6,     6,     6,     6,     6,     6,     6,     6,     5,     5,     5,     5,
    5,     5,     5,     5,     5,     5,     5,     5,     5,     4,     4,     4,     4,
    4,     4,     4,     4,     4,     4,     4,     4,     4,     4,     3,     3,     3,
    3,     3,     3,     3,     3,     3,     3,     3,     3,     3,     3,     3,     3,
    3,     3,     3,     3,     2,     2,     2,     2,     2,     2,     2,     2,     2,
    2,     2,     2,     2,     2,     2,     2,     2,     2,     2,     2,     2,     2,
    2,     2,     2,     2,     2,     1,     1,     1,     1,     1,     1,     1,     1,
    1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1,
    1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1,
    1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1,     1};

// Probabilities of the letters, of 10000, when one of them must have been said in the segment.
std::vector<std::uint32_t> Weigh(const SegmentScoreDP& search, const Segment& segment) {
  // One cost for each letter, in the order of the context. The shares keep that order, and
  // MakeLetters tells the letters apart by it alone.
  std::vector<std::int64_t> scores;
  // Unit 0 is the pause. It has no part in the choice, since the loop has already taken the
  // segment for a letter.
  for (const SegmentScoreDP::Unit& letter : std::span(search.units()).subspan(1)) {
    // A letter that needs more frames than the segment has yields kUnreached, which is just a very
    // high cost and leads to a share of 0.
    scores.push_back(search.ScoreSegment(segment.begin, segment.end, letter));
  }
  // There is a lowest score, because the search refuses a context without letters.
  const std::int64_t best = std::ranges::min(scores);
  std::vector<std::uint32_t> shares;
  for (const std::int64_t score : scores) {
    // The lowest score is taken off, so this can't be negative, and 64 bits hold even the distance
    // to kUnreached.
    const auto distance = static_cast<std::uint64_t>(score - best);
    // The table stops where the floor reaches 0: 65535 e^(-0.015 * 739) is about 1.005, and for
    // 740 it is about 0.990. Any greater distance gets 0 without a look at the table.
    shares.push_back(distance < std::size(LETTER_SCORE_TABLE) ? LETTER_SCORE_TABLE[distance] : 0);
  }
  // The best one alone has 65535.
  const std::uint64_t sum = std::accumulate(shares.begin(), shares.end(), std::uint64_t{0});
  // The sum is at least 65535, so it never divides by zero. Two letters at distances 0 and 100
  // have 65535 and 14622, together 80157, which gives 8175 and 1824. Each share is rounded down,
  // so the total can fall short of 10000, here by 1.
  for (std::uint32_t& share : shares) share = static_cast<std::uint32_t>(share * 10000ull / sum);
  return shares;
}

// In 16 bits, of which the largest number means that nothing was said.
std::uint32_t ScoreOf(const SegmentScoreDP& search) {
  // Clamps in 64 bits, before the number is narrowed. kUnreached becomes 32767, as does any score
  // above that, and a score below 0 becomes 0 instead of wrapping round to a huge one.
  return static_cast<std::uint32_t>(std::clamp<std::int64_t>(search.GetFinalScore(), 0, 0x7FFF));
}

// The result is created with a place for each segment, which is filled by its index, and is
// finalized after the last. Without segments the loop does nothing, and the empty result is
// finalized all the same.
Ref<IResult> MakeLetters(const SegmentScoreDP& search, const std::vector<Segment>& segments) {
  const auto result =
      NewRef<SpelledLettersResult>(segments.size(), 0u, ScoreOf(search), LetterScale::Probability,
                                   Ref<ICtx>(search.BorrowContext()));
  for (std::size_t i = 0; i < segments.size(); ++i) {
    const std::vector<std::uint32_t> shares = Weigh(search, segments[i]);
    std::vector<SpelledLetter> letters;
    for (std::uint32_t k = 0; k < shares.size(); ++k) {
      // k leaves out the pause, so the letter's unit is k + 1, and its id is the same number. Of
      // the letters a, b and c, b has k = 1, unit 2 and id 2. The share serves both as the
      // normalized score and as the score, so the cost from the search doesn't reach the result.
      letters.push_back({k + 1, search.units()[k + 1].name, shares[k], shares[k]});
    }
    result->AddLetters(i, letters, segments[i].begin, segments[i].end);
  }
  result->Finalize();
  return result;
}

// Gives one hypothesis at most, with an item for each letter on the best way.
Ref<IResult> MakeNBest(const SegmentScoreDP& search, const std::vector<Segment>& segments) {
  const std::size_t nbrHypotheses = segments.empty() ? 0 : 1;
  const auto result = NewRef<NBestResult>(nbrHypotheses, Ref<ICtx>(search.BorrowContext()));
  // Without letters there is no hypothesis at all, rather than one without items, so a caller has
  // to check the number before borrowing the first.
  if (segments.empty()) return result;
  NBestHypothesis hypothesis;
  hypothesis.score = ScoreOf(search);
  // Counts all frames done, so a pause behind the last letter belongs to the sentence.
  hypothesis.endFrame = search.nbrFramesDone();
  for (const Segment& segment : segments) {
    NBestItem item;
    // The segment's unit already counts the pause, so it is used as it stands, without the + 1 of
    // MakeLetters.
    item.text = search.units()[segment.unit].name;
    // Pauses get no item, so items may leave gaps: letters from 0 to 5 and from 8 to 12 leave out
    // frames 5 to 7.
    item.beginFrame = segment.begin;
    item.endFrame = segment.end;
    hypothesis.items.push_back(std::move(item));
  }
  (void)result->AddHypothesis(std::move(hypothesis));
  return result;
}

}  // namespace

// The two numbers go unused: however many hypotheses are asked for, the search has one best way to
// tell of.
Ref<IResult> SpelledLettersResultBuilder::Build(IDecoder& decoder, std::uint32_t, std::uint32_t) {
  const auto& search = static_cast<const SegmentScoreDP&>(decoder);
  const std::vector<Segment> segments = search.FindLetters();
  return search.GivesLetters() ? MakeLetters(search, segments) : MakeNBest(search, segments);
}

}  // namespace tessal
