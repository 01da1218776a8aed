#include "tessal/platform/param_db.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace tessal {
namespace {

constexpr bool AtMostTen(ParamValue value) { return value <= 10; }

TEST(ParamDBTest, RefusedChangesLeaveEverythingAsItWas) {
  ParamValue field = 0;
  ParamDB db(std::pmr::new_delete_resource());
  db.AddPublicParam(3, 5, AtMostTen);
  db.AddPublicReadOnlyParam(1, 64000);
  db.AddPrivateParamRef(2, &field, 7, AtMostTen);
  EXPECT_EQ(field, 7u);

  EXPECT_THROW(db.SetParam(3, 11), ArgError);
  EXPECT_THROW(db.SetParam(2, 11), ArgError);
  EXPECT_THROW(db.SetParam(1, 5), ArgError);
  EXPECT_THROW(db.SetParam(9, 5), ArgError);
  EXPECT_THROW(db.AddPublicParam(3, 1, AtMostTen), ArgError);
  EXPECT_EQ(db.GetParam(3), 5u);
  EXPECT_EQ(db.GetParam(1), 64000u);

  EXPECT_THROW(db.SetFactorySetting(3, 11), ArgError);
  EXPECT_THROW(db.SetFactorySetting(1, 5), ArgError);
  EXPECT_THROW(db.SetFactoryParam(3, 11), ArgError);
  EXPECT_THROW(db.ResetParamToFactorySetting(1), ArgError);
  EXPECT_EQ(db.GetFactoryParam(3), 5u);

  db.SetParam(2, 9);
  db.SetFactorySetting(3, 4);
  EXPECT_EQ(field, 9u);
  EXPECT_EQ(db.GetParam(2), 9u);
  EXPECT_EQ(db.GetParam(3), 5u);
  db.ResetAllParamsToFactorySetting();
  EXPECT_EQ(field, 7u);
  EXPECT_EQ(db.GetParam(3), 4u);
  db.SetFactoryParam(3, 8);
  EXPECT_EQ(db.GetParamOr(3, 1), 8u);
  EXPECT_EQ(db.GetParamOr(9, 1), 1u);
  db.SetParam(3, 2);
  db.ResetParamToFactorySetting(3);
  EXPECT_EQ(db.GetParam(3), 8u);

  EXPECT_EQ(db.ListAllParams(), (std::pmr::vector<ParamId>{3, 1, 2}));
  EXPECT_EQ(db.ListPublicParams(), (std::pmr::vector<ParamId>{3, 1}));
}

TEST(ParamDBTest, RemovingAndAddingReplacesKindFactoryAndCheck) {
  ParamDB db(std::pmr::new_delete_resource());
  db.AddPrivateParam(1, 5, AtMostTen);
  db.RemoveParam(1);
  EXPECT_FALSE(db.HasParam(1));
  db.AddPublicReadOnlyParam(1, 20);
  EXPECT_EQ(db.GetAccess(1), ParamAccess::PublicReadOnly);
  EXPECT_EQ(db.GetFactoryParam(1), 20u);
}

TEST(ParamDBTest, ComputedParamsAreComputedOnRequest) {
  ParamDB db(std::pmr::new_delete_resource());
  ParamValue source = 4;
  db.AddComputedParam(1, 1, AtMostTen, [&source] { return source; });
  db.AddPublicParam(2, 1, AtMostTen);
  db.AddComputedParam(3, 1, AtMostTen, [&source] { return source + 5; });
  EXPECT_EQ(db.GetParam(1), 1u);
  db.UpdateAllComputedParams();
  EXPECT_EQ(db.GetParam(1), 4u);
  EXPECT_EQ(db.GetParam(3), 9u);
  source = 6;
  EXPECT_THROW(db.UpdateComputedParam(3), ArgError);
  EXPECT_THROW(db.UpdateAllComputedParams(), ArgError);
  EXPECT_EQ(db.GetParam(1), 4u);
  EXPECT_EQ(db.GetParam(3), 9u);
  EXPECT_EQ(db.ListComputableParams(), (std::pmr::vector<ParamId>{1, 3}));
}

TEST(ParamDBTest, BinaryBufferIsLoadedWhollyOrNotAtAll) {
  ParamDB stored(std::pmr::new_delete_resource());
  stored.AddPublicParam(1, 5, ParameterCheck_NoCheck);
  stored.AddPrivateParam(2, 6, ParameterCheck_NoCheck);
  stored.AddPrivateParam(3, 6, ParameterCheck_NoCheck);
  stored.AddPublicReadOnlyParam(4, 7);
  stored.SetParam(1, 9);
  stored.SetParam(2, 8);
  const Buffer buffer = stored.WriteBinaryBuffer([](ParamId id) { return id != 3; });

  ParamDB db(std::pmr::new_delete_resource());
  db.AddPublicParam(1, 3, AtMostTen);
  db.LoadAllParamsFromBinaryBuffer(buffer.bytes());
  EXPECT_EQ(db.GetParam(1), 9u);
  EXPECT_EQ(db.GetFactoryParam(1), 5u);
  EXPECT_EQ(db.GetParam(2), 8u);
  EXPECT_EQ(db.GetFactoryParam(2), 6u);
  EXPECT_EQ(db.GetAccess(2), ParamAccess::Private);
  EXPECT_EQ(db.GetAccess(4), ParamAccess::PublicReadOnly);
  EXPECT_FALSE(db.HasParam(3));
  ParamDB fixed(std::pmr::new_delete_resource());
  fixed.AddPublicReadOnlyParam(1, 3);
  fixed.LoadAllParamsFromBinaryBuffer(buffer.bytes());
  fixed.ResetAllParamsToFactorySetting();
  EXPECT_EQ(fixed.GetParam(1), 9u);

  ParamDB strict(std::pmr::new_delete_resource());
  strict.AddPublicParam(1, 3, AtMostTen);
  stored.SetParam(1, 11);
  EXPECT_THROW(strict.LoadAllParamsFromBinaryBuffer(stored.WriteBinaryBuffer().bytes()), DataError);
  stored.SetFactorySetting(1, 11);
  stored.SetParam(1, 9);
  EXPECT_THROW(strict.LoadAllParamsFromBinaryBuffer(stored.WriteBinaryBuffer().bytes()), DataError);
  EXPECT_THROW(strict.LoadAllParamsFromBinaryBuffer(buffer.bytes().first(20)), DataError);
  Buffer longer(std::pmr::new_delete_resource(), buffer.size() + 1);
  std::ranges::copy(buffer.bytes(), longer.data());
  EXPECT_THROW(strict.LoadAllParamsFromBinaryBuffer(longer.bytes()), DataError);
  ParamDB endless(std::pmr::new_delete_resource());
  for (ParamId id = 2; id < 5000; id++) endless.AddPrivateParam(id, 0, ParameterCheck_NoCheck);
  EXPECT_THROW(strict.LoadAllParamsFromBinaryBuffer(endless.WriteBinaryBuffer().bytes()),
               DataError);
  EXPECT_EQ(strict.GetParam(1), 3u);
  EXPECT_FALSE(strict.HasParam(2));
}

}  // namespace
}  // namespace tessal
