# Flags and functions with which every folder declares its library, programs and tests.

# What every target of ours is compiled with; third-party sources are not.
add_library(tessal_flags INTERFACE)
target_compile_options(tessal_flags INTERFACE -Wall -Wextra -Wshadow)
if(NOT PROJECT_IS_TOP_LEVEL)
  # A host's project may ask for warnings that we don't heed.
  target_compile_options(tessal_flags INTERFACE -Wno-error)
elseif(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
  # Newer ones, and others, may warn of more.
  target_compile_options(tessal_flags INTERFACE -Werror)
endif()
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # GCC 12 reports overflows that are not there in inlined standard containers, GCC 14 references
  # into temporaries that only point to what stays.
  target_compile_options(tessal_flags INTERFACE
    $<$<COMPILE_LANGUAGE:CXX>:-Wno-stringop-overflow -Wno-array-bounds -Wno-stringop-overread
                              -Wno-restrict -Wno-maybe-uninitialized -Wno-dangling-reference>)
else()
  # Neither attributes that tell GCC how to optimise nor what GCC's library calls are faults here.
  target_compile_options(tessal_flags INTERFACE -Wno-unknown-attributes
                                                -Wno-deprecated-declarations)
endif()
# So that floats come out as they do on x86, which multiplies first and adds then.
if(CMAKE_SYSTEM_PROCESSOR MATCHES "aarch64|arm64")
  target_compile_options(tessal_flags INTERFACE -ffp-contract=off)
endif()
if(TESSAL_SANITIZE)
  add_compile_options(-fsanitize=${TESSAL_SANITIZE} -fno-sanitize-recover=all
                      -fno-omit-frame-pointer)
  # The standard library checks what it requires of its callers, too.
  add_compile_definitions(_GLIBCXX_ASSERTIONS)
  add_link_options(-fsanitize=${TESSAL_SANITIZE})
endif()

# tessal_library(NAME LINKS...): the library of tessal/NAME, from all its sources but the tests.
#
# A library is seen only by those that link it: its headers are reached through a folder of its
# own, which holds nothing but a link to tessal/NAME. So "tessal/fst/state.h" can't be included by a
# library that does not link fst.
function(tessal_library name)
  set(dir ${PROJECT_SOURCE_DIR}/tessal/${name})
  set(root ${PROJECT_BINARY_DIR}/headers/${name})
  file(MAKE_DIRECTORY ${root}/tessal)
  file(CREATE_LINK ${dir} ${root}/tessal/${name} SYMBOLIC)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${dir}/*.cc)
  list(FILTER sources EXCLUDE REGEX "_test\\.cc$|/api/exports\\.cc$|/allocation_counter\\.cc$")
  if(NOT sources)  # headers only
    add_library(tessal_${name} INTERFACE)
    target_include_directories(tessal_${name} INTERFACE ${root})
    target_link_libraries(tessal_${name} INTERFACE ${ARGN} tessal_boost)
    return()
  endif()
  add_library(tessal_${name} STATIC ${sources})
  target_compile_features(tessal_${name} PUBLIC cxx_std_20)
  target_include_directories(tessal_${name} PUBLIC ${root})
  target_link_libraries(tessal_${name} PUBLIC ${ARGN} tessal_boost PRIVATE tessal_flags)
  if(TESSAL_UNITY)
    set_target_properties(tessal_${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
    foreach(source ${sources})
      cmake_path(GET source PARENT_PATH folder)
      cmake_path(GET folder FILENAME folder)
      set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${folder})
    endforeach()
  else()
    set_target_properties(tessal_${name} PROPERTIES UNITY_BUILD OFF)
  endif()
endfunction()

# tessal_tests(NAME LINKS...): the program NAME_test with all *_test.cc files of tessal/NAME.
function(tessal_tests name)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tessal/${name}/*_test.cc)
  if(NOT tests)
    return()
  endif()
  add_executable(${name}_test ${tests})
  target_link_libraries(${name}_test PRIVATE tessal_${name} ${ARGN} tessal_allocation_counter
                        gtest_main gmock tessal_flags)
  add_test(NAME ${name} COMMAND ${name}_test)
endfunction()
