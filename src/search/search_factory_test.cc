#include "tessal/search/search_factory.h"

#include <gtest/gtest.h>

#include "tessal/context/simple_fst_context.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Grammars can be loaded without their models, to look at them.
TEST(SearchFactoryTest, RefusesGrammarsWithoutAModel) {
  DecoderSetup setup;
  setup.context = NewRef<SimpleFstContext>(nullptr);
  EXPECT_THROW(SearchFactory().CreateDecoder(setup), StateError);
}

}  // namespace
}  // namespace tessal
