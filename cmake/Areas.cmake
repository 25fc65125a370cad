# flx_area(PDF/Color LINK PkgConfig::lcms2)
#
# Compiles the folder's sources into `lumora_core`. Files under tests/PDF/Color and bench/PDF/Color become the
# programs PDF_Color_tests and PDF_Color_bench. An area without files is skipped.
function(flx_area area)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "LINK")
  string(REPLACE "/" "_" name ${area})

  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/${area}/*.cpp)
  if(sources)
    add_library(${name}_objects OBJECT ${sources})
    target_include_directories(${name}_objects PUBLIC ${PROJECT_SOURCE_DIR}/src)
    target_link_libraries(${name}_objects PRIVATE flx_flags ${arg_LINK})
    target_sources(lumora_core INTERFACE $<TARGET_OBJECTS:${name}_objects>)
    target_link_libraries(lumora_core INTERFACE ${arg_LINK})
  endif()

  file(GLOB tests CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/${area}/*.cpp)
  if(tests AND LUMORA_TESTS)
    add_executable(${name}_tests ${tests})
    target_include_directories(${name}_tests PRIVATE ${PROJECT_SOURCE_DIR}/tests)
    target_link_libraries(${name}_tests PRIVATE flx_flags lumora::core GTest::gmock GTest::gtest_main)
    add_test(NAME ${area} COMMAND ${name}_tests)
  endif()

  file(GLOB benchmarks CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/bench/${area}/*.cpp)
  if(benchmarks AND LUMORA_BENCHMARKS)
    add_executable(${name}_bench ${benchmarks})
    target_link_libraries(${name}_bench PRIVATE flx_flags lumora::core benchmark::benchmark_main)
  endif()
endfunction()
