# Glyph lists, CMaps and the standard fonts' programs are made by others. The build takes them from their Debian
# packages into the kit; NOTICES.md has their licences.
set(LUMORA_GLYPH_LISTS /usr/share/aglfn CACHE PATH "Holds glyphlist.txt and zapfdingbats.txt")
set(LUMORA_CMAPS /usr/share/poppler/cMap CACHE PATH "Holds a folder of CMaps for each character collection")
set(LUMORA_STANDARD_FONTS /usr/share/javascript/pdf/web/standard_fonts CACHE PATH "Holds the 14 font programs")

set(font_sources ${PROJECT_SOURCE_DIR}/src/PDF/Font)
set(font_data ${CMAKE_CURRENT_BINARY_DIR}/PDF/Font)
file(MAKE_DIRECTORY ${font_data})

add_executable(make_glyph_tables
  ${font_sources}/generators/MakeGlyphTables.cpp ${font_sources}/Substitutes/StdGlyphWidthTable.cpp)
target_include_directories(make_glyph_tables PRIVATE ${PROJECT_SOURCE_DIR}/src)
target_link_libraries(make_glyph_tables PRIVATE flx_flags)
add_custom_command(OUTPUT ${font_data}/GlyphTables.inc
  COMMAND make_glyph_tables ${LUMORA_GLYPH_LISTS} ${font_data}/GlyphTables.inc DEPENDS make_glyph_tables)

add_executable(make_resource_doc ${font_sources}/generators/MakeResourceDoc.cpp ${font_sources}/Encoding/Encodings.cpp)
target_include_directories(make_resource_doc PRIVATE ${PROJECT_SOURCE_DIR}/src)
target_link_libraries(make_resource_doc PRIVATE flx_flags ZLIB::ZLIB Freetype::Freetype)
add_custom_command(OUTPUT ${font_data}/lumora.res
  COMMAND make_resource_doc ${LUMORA_CMAPS} ${LUMORA_STANDARD_FONTS} ${font_data}/lumora.res
  DEPENDS make_resource_doc)

set_source_files_properties(${font_sources}/Encoding/GlyphNames.cpp PROPERTIES
  OBJECT_DEPENDS ${font_data}/GlyphTables.inc INCLUDE_DIRECTORIES ${font_data})
set_source_files_properties(${font_sources}/ResourceDoc.cpp PROPERTIES
  OBJECT_DEPENDS ${font_data}/lumora.res COMPILE_DEFINITIONS FLX_RESOURCE_FILE="${font_data}/lumora.res")
