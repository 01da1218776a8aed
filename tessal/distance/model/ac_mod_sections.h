// The stored form of an acoustic model: a block stream of type 0x10180010 and version 0x10600.
//
// Each of its sections is a table, or a record that says how large tables are. All values are
// little-endian; sections marked * may be missing. What the tables mean stands in ac_mod_tables.h,
// ac_mod_header.h and phonetic_tree.h; which sections describe the front end, in fxnn_sections.h.
//
// The smallest mixture table shows how they fit together. One state with two components over three
// dimensions, means (10 20 30) and (40 50 60):
//
//     kStateMeanOffsets       00 00 00 00        the state's means begin at byte 0 of kMeans
//     kStateComponentOffsets  00 00 00 00        and its weights at byte 0 of kComponentWeights
//     kStateComponentCounts   02
//     kMeans                  0a 14 1e 28 32 3c
//     kComponentWeights       05 07
//
// Packed, as in models of type 1, the means are kPackedMeans in place of kMeans, and kPackedMark is
// there too: mean 10 with variance code 9 is the u16 (9 << 9) | (-10 & 0xff) = 0x12f6.
#pragma once

#include "tessal/platform/block_stream.h"

namespace tessal::ac_mod_sections {

// Texts.
inline constexpr SectionId kIdentity = 0x10180001;
inline constexpr SectionId kInfoStrings = 0x10180100;     // NUL-terminated, one after the other
inline constexpr SectionId kPhonemeVersion = 0x10180110;  // u32 numbers, as many as strings

// Sizes and states; the layout stands in LoadHeader (ac_mod_loader.cc).
inline constexpr SectionId kHeader = 0x10180701;

// * groups+1 u16 offsets and groupEntries u16 state ids; the same for group states, whose entries
// are groups; one i16 for each of these, an offset shifted left by 2 over two flags.
inline constexpr SectionId kGroups = 0x10180702;

// * Mixtures.
inline constexpr SectionId kStateMeanOffsets = 0x10180703;       // u32 for each direct state
inline constexpr SectionId kStateComponentOffsets = 0x10180704;  // u32 for each direct state
inline constexpr SectionId kStateComponentCounts = 0x10180705;   // u8 for each state and set
inline constexpr SectionId kComponentWeights = 0x10180706;       // u8 for each component
inline constexpr SectionId kMeans = 0x10180707;                  // u8
inline constexpr SectionId kMixtureData0708 = 0x10180708;        // kept as it is
inline constexpr SectionId kMixtureData0709 = 0x10180709;        // kept as it is
inline constexpr SectionId kPackedMark = 0x1018070a;             // its presence counts, no content
inline constexpr SectionId kPackedMeans = 0x51a7f472;  // u16: variance code:7 unused:1 -mean:8
inline constexpr SectionId kParamSets = 0x1018070b;    // n:u8, then four arrays of n u8

// States that a speaker profile adapts.
inline constexpr SectionId kAdaptedStates = 0x10180502;  // * first:u32 end:u32 ...
inline constexpr SectionId kSpaClasses = 0x10180503;     // sets:u8, then u8 for each later state

// The decision tree.
inline constexpr SectionId kTreeHeader = 0x10180801;
inline constexpr SectionId kTreesPerPhone = 0x10180802;  // * u8
inline constexpr SectionId kTreeAnswers = 0x10180803;    // * u8
inline constexpr SectionId kTreeRoots = 0x10180804;      // * u32; version 0x10000: i16
inline constexpr SectionId kTreeNodes = 0x10180805;      // * 8 bytes; version 0x10000: 6 bytes

// Phones.
inline constexpr SectionId kPhonemeSetHeader = 0x10180901;  // symbols rules symbolWidth ruleWidth
inline constexpr SectionId kRewriteRules = 0x10180902;      // * pattern and replacement, padded
inline constexpr SectionId kPhoneSymbols = 0x10180903;      // * padded
inline constexpr SectionId kWordPhones = 0x10180600;        // * n:u16, then n u16
inline constexpr SectionId kLetterPhones = 0x3e074ead;      // * n:u16, then n u16
// 12 u32 v0 to v11; v7 phones, u16, padded to 4 bytes; v8 + 5 u32: where each of three groups of
// chains begins and the last one ends, then the same for the phones of each of the v8 chains.
inline constexpr SectionId kPhoneLoop = 0x10180a00;

// * The network; the first section says that there is one:
//     n:u32 u16*n pad  lists:u32 length:u16*lists pad  u16*length...
inline constexpr SectionId kNetworkMaps = 0x4e60b25a;
inline constexpr SectionId kDistNetwork = 0x3a67e3f3;  // without it: the second kNeuralNetSection

inline constexpr SectionId kParams = 0x5857c7ff;        // * a parameter database
inline constexpr SectionId kData541180c8 = 0x541180c8;  // * kept as it is

}  // namespace tessal::ac_mod_sections
