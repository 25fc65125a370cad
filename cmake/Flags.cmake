# How every file of the kit is compiled. Apps that add the kit to their own project keep their own flags.
add_library(flx_flags INTERFACE)
target_compile_features(flx_flags INTERFACE cxx_std_20)
target_compile_options(flx_flags INTERFACE
  # A warning of an app's newer compiler mustn't stop its build.
  -Wall -Wextra $<$<BOOL:${PROJECT_IS_TOP_LEVEL}>:-Werror>
  -fvisibility=hidden -fvisibility-inlines-hidden
  -ffile-prefix-map=${PROJECT_SOURCE_DIR}/=)
# Programs hold only what they reach, so a test of one area links while others are still being built.
target_link_options(flx_flags INTERFACE -fuse-ld=lld -Wl,--gc-sections -Wl,--as-needed)

if(LUMORA_UNITY)
  # To the compiler, all but the batch itself are headers, whose classes mustn't use private names.
  target_compile_options(flx_flags INTERFACE $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)
endif()

if(LUMORA_SANITIZERS)
  # GCC takes initialized variables for uninitialized ones in instrumented code, <regex> above all, and doesn't
  # see there that the pool of the objects of SDF takes back what it gave.
  target_compile_options(flx_flags INTERFACE
    $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized> $<$<CXX_COMPILER_ID:GNU>:-Wno-mismatched-new-delete>
    -fsanitize=${LUMORA_SANITIZERS} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(flx_flags INTERFACE -fsanitize=${LUMORA_SANITIZERS})
endif()

# Shared libraries take the kit in too, ours and those of apps.
set(CMAKE_POSITION_INDEPENDENT_CODE ON)

if(PROJECT_IS_TOP_LEVEL)
  find_program(CCACHE ccache)
  if(CCACHE)
    # Work trees of one repository share what they compile.
    foreach(language C CXX)
      set(CMAKE_${language}_COMPILER_LAUNCHER
        env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_MAXSIZE=20G ${CCACHE})
    endforeach()
  endif()
endif()
