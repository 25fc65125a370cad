# The classes for the elements of Word documents are made from their description in src/OOXML/Schema.
set(schema_sources ${PROJECT_SOURCE_DIR}/src/OOXML/Schema)
set(schema_folder ${CMAKE_CURRENT_BINARY_DIR}/OOXML/Schema)
file(MAKE_DIRECTORY ${schema_folder})
file(GLOB schema_description CONFIGURE_DEPENDS ${schema_sources}/*.schema ${schema_sources}/*.txt)

add_executable(make_schema ${schema_sources}/generators/MakeSchema.cpp)
target_include_directories(make_schema PRIVATE ${PROJECT_SOURCE_DIR}/src)
target_link_libraries(make_schema PRIVATE flx_flags)

set(schema_headers ${schema_folder}/SchemaIds.h ${schema_folder}/Schema.h)
set(schema_tables ${schema_folder}/SchemaNames.inc ${schema_folder}/SchemaTables.inc)
add_custom_command(OUTPUT ${schema_headers} ${schema_tables}
  COMMAND make_schema ${schema_sources} ${schema_folder} DEPENDS make_schema ${schema_description})
add_custom_target(schema DEPENDS ${schema_headers} ${schema_tables})

# The headers must be there before anything that includes them is compiled.
# As those of the system, they are no matter for warnings and clang-tidy.
target_include_directories(lumora_core SYSTEM INTERFACE ${CMAKE_CURRENT_BINARY_DIR})
foreach(area OOXML Convert)
  if(TARGET ${area}_objects)
    add_dependencies(${area}_objects schema)
    target_include_directories(${area}_objects SYSTEM PUBLIC ${CMAKE_CURRENT_BINARY_DIR})
  endif()
endforeach()
# The tables hold where each class has its fields; the classes extend one another, but only singly.
set_source_files_properties(${schema_sources}/TreeBuilder.cpp PROPERTIES COMPILE_OPTIONS -Wno-invalid-offsetof)
