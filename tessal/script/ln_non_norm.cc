#include "tessal/script/ln_non_norm.h"

#include <cstdint>

#include "tessal/platform/fx_math.h"

namespace tessal {

// Lua reports errors by jumping out, so nothing here may have a destructor.
int LuaLnNonNormLut(lua_State* lua) {
  const auto mantissa = static_cast<std::uint32_t>(luaL_checkinteger(lua, 1));
  const auto exponent = static_cast<std::int32_t>(luaL_checkinteger(lua, 2));
  if (static_cast<std::int32_t>(mantissa) < 0) {
    lua_pushstring(lua, "luaLnNonNorm_lut argument must be greater or equal to 0");
    return lua_error(lua);
  }
  lua_pushinteger(lua, FxMath_Log(mantissa, exponent));
  return 1;
}

}  // namespace tessal
