/*
 * Calls the function as a script would, through a Lua state that has the engine's functions in a
 * global table. Values and errors both come back as text from Evaluate.
 */
#include "tessal/script/ln_non_norm.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

#include "tessal/platform/fx_math.h"

namespace tessal {
namespace {

class LnNonNormTest : public testing::Test {
 protected:
  LnNonNormTest() : lua_(luaL_newstate()) {
    lua_newtable(lua_);
    luaL_setfuncs(lua_, kScriptFunctions, 0);
    lua_setglobal(lua_, "tessal");
  }
  ~LnNonNormTest() override { lua_close(lua_); }

  // The expression's value, or the message of its error.
  std::string Evaluate(const std::string& expression) {
    // On success the value is on top of the stack, on failure the message, so the next line serves
    // both.
    luaL_dostring(lua_, ("return " + expression).c_str());
    std::string result = luaL_tolstring(lua_, -1, nullptr);
    // The text is copied by now; clearing the stack before would leave Lua free to collect the
    // string.
    lua_settop(lua_, 0);
    return result;
  }

  lua_State* lua_;
};

TEST_F(LnNonNormTest, GivesTheLogarithm) {
  for (const auto& [mantissa, exponent] : {std::pair{1.0, 0}, {1000.0, 3}, {2147483647.0, -40}}) {
    const std::string result =
        Evaluate("tessal.lnNonNorm_lut(" + std::to_string(static_cast<std::int64_t>(mantissa)) +
                 ", " + std::to_string(exponent) + ")");
    // The result is a fixed-point number with 25 fractional bits. For 1000 * 2^3 it stands for ln
    // 8000, about 8.987.
    EXPECT_NEAR(std::stod(result) / (1 << 25), std::log(std::ldexp(mantissa, exponent)), 1e-3);
  }
  // Only 32 bits count.
  EXPECT_EQ(Evaluate("tessal.lnNonNorm_lut((7 << 32) + 5, 1 << 32)"),
            Evaluate("tessal.lnNonNorm_lut(5, 0)"));
}

TEST_F(LnNonNormTest, RefusesWhatIsNegativeOrNoNumber) {
  EXPECT_EQ(Evaluate("tessal.lnNonNorm_lut(-1, 0)"),
            "luaLnNonNorm_lut argument must be greater or equal to 0");
  // Positive as a Lua integer, but negative once its low 32 bits are read as a signed number.
  EXPECT_EQ(Evaluate("tessal.lnNonNorm_lut(0x80000000, 0)"),
            "luaLnNonNorm_lut argument must be greater or equal to 0");
  EXPECT_EQ(Evaluate("tessal.lnNonNorm_lut(0, 0)"), std::to_string(FxMath_Log(0, 0)));
  EXPECT_NE(Evaluate("tessal.lnNonNorm_lut(1)").find("number expected"), std::string::npos);
}

}  // namespace
}  // namespace tessal
