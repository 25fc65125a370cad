# flx_area(PDF/Color LINK PkgConfig::lcms2)
#
# Declares an area: a folder with all its sub-folders that are no areas themselves. flx_build_areas() then compiles
# each area's sources into `lumora_core`, and the files under tests/PDF/Color and bench/PDF/Color into the programs
# PDF_Color_tests and PDF_Color_bench. An area without files is skipped. TEST_LINK names what only these two need.
# The sources of a SHARED_ONLY area go into the shared library alone, and its tests use that as an app does. Those of
# classes that the library hides name the TEST_OBJECTS that they link instead.
macro(flx_area area)
  list(APPEND flx_areas ${area})
  cmake_parse_arguments(flx_area_${area} "SHARED_ONLY" "" "LINK;TEST_LINK;TEST_OBJECTS" ${ARGN})
endmacro()

function(flx_build_areas)
  foreach(area ${flx_areas})
    flx_build_area(${area} ${flx_area_${area}_LINK})
  endforeach()
endfunction()

# Folders named `generators` hold programs that the build runs; each has a main function of its own. The standard streams
# are for the shared library, and only when it takes in static ones.
function(flx_area_files result tree area)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR}/${tree}
    ${PROJECT_SOURCE_DIR}/${tree}/${area}/*.cpp)
  list(FILTER files EXCLUDE REGEX "/generators/|/StandardStreams.cpp$")
  foreach(other ${flx_areas})
    if(other MATCHES "^${area}/")
      list(FILTER files EXCLUDE REGEX "^${other}/")
    endif()
  endforeach()
  list(TRANSFORM files PREPEND ${PROJECT_SOURCE_DIR}/${tree}/)
  set(${result} ${files} PARENT_SCOPE)
endfunction()

function(flx_build_area area)
  string(REPLACE "/" "_" name ${area})

  flx_area_files(sources src ${area})
  if(sources)
    add_library(${name}_objects OBJECT ${sources})
    target_include_directories(${name}_objects PUBLIC ${PROJECT_SOURCE_DIR}/src)
    set_target_properties(${name}_objects PROPERTIES UNITY_BUILD ${LUMORA_UNITY} UNITY_BUILD_BATCH_SIZE 12)
    target_link_libraries(${name}_objects PRIVATE flx_flags ${ARGN})
    if(flx_area_${area}_SHARED_ONLY)
      target_include_directories(${name}_objects PRIVATE ${flx_public_includes})
      target_sources(lumora PRIVATE $<TARGET_OBJECTS:${name}_objects>)
      target_link_libraries(lumora PRIVATE ${ARGN})
    else()
      target_sources(lumora_core INTERFACE $<TARGET_OBJECTS:${name}_objects>)
      target_link_libraries(lumora_core INTERFACE ${ARGN})
    endif()
  endif()

  set(product lumora::core)
  if(flx_area_${area}_SHARED_ONLY)
    set(product lumora)
  endif()
  if(flx_area_${area}_TEST_OBJECTS)
    set(product lumora::core ${flx_area_${area}_TEST_OBJECTS})
  endif()

  flx_area_files(tests tests ${area})
  if(tests AND LUMORA_TESTS)
    add_executable(${name}_tests ${tests})
    target_include_directories(${name}_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests ${flx_public_includes})
    target_link_libraries(${name}_tests PRIVATE flx_flags ${product} flx_test_main GTest::gmock
      ${flx_area_${area}_TEST_LINK})
    add_test(NAME ${area} COMMAND ${name}_tests)
  endif()

  flx_area_files(benchmarks bench ${area})
  if(benchmarks AND LUMORA_BENCHMARKS)
    add_executable(${name}_bench ${benchmarks})
    target_include_directories(${name}_bench PRIVATE ${PROJECT_SOURCE_DIR}/tests ${flx_public_includes})
    target_link_libraries(${name}_bench PRIVATE flx_flags ${product} benchmark::benchmark_main
      ${flx_area_${area}_TEST_LINK})
  endif()
endfunction()
