// Functions that the engine offers to Lua scripts.
#pragma once

#include <lua.hpp>

namespace tessal {

// lnNonNorm_lut(mantissa, exponent): the natural logarithm of mantissa * 2^exponent, as FxMath_Log
// gives it. Of both arguments the low 32 bits count. A negative mantissa is a script error.
int LuaLnNonNormLut(lua_State* lua);

// For luaL_setfuncs: names and functions, then an empty entry.
inline constexpr luaL_Reg kScriptFunctions[] = {{"lnNonNorm_lut", LuaLnNonNormLut},
                                                {nullptr, nullptr}};

}  // namespace tessal
