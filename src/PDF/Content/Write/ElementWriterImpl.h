#pragma once
#include "PDF/Base/PathData.h"
#include "PDF/Content/Write/ContentOutput.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Content/Write/GStateWriter.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "PDF/Content/Write/UsedCodeRecorder.h"
#include "SDF/DocCacheSet.h"

namespace flx::PDF {

// ElementWriter describes the operations.
class ElementWriterImpl {
public:
  void Begin(const Page& page, ElementWriter::ContentPlacement placement, bool page_coordinates,
             bool compress, SDF::Obj* resources);
  // The stream is null for a new one.
  void Begin(SDF::SDFDoc& doc, SDF::Obj* stream, bool compress);
  void BeginAppearance(SDF::SDFDoc& doc, SDF::Obj* stream);
  // Adds the names to the resources of the glyph's font, which must be indirect.
  void BeginGlyph(SDF::Obj& procedure, SDF::Obj& font_resources);
  SDF::Obj* End();
  // The stream that End changes, in place of the one that it began with.
  void SetTarget(SDF::Obj& stream) { mp_existing_stream = &stream; }
  // For inline images, which no viewer then smooths.
  void ForbidInterpolation() { m_may_interpolate = false; }
  // For whoever gives elements the transforms of those that are left out.
  void IgnorePlaces() { m_state.IgnorePlaces(); }

  void WriteElement(Element* element);
  void WritePlacedElement(Element* element);
  void WriteGStateChanges(Element* element);
  ContentOutput& GetOutput() { return m_output; }

  // These write their operator alone, and leave the state to the next element. Both objects may be null.
  void SaveState() { m_state.Save(); }
  void RestoreState() { m_state.Restore(); }
  void WriteMarkedContent(const SDF::Obj* tag, SDF::Obj* properties, bool is_point);

private:
  void Reset();
  void ChoosePageResources(SDF::Obj* given);
  void BeginStream(SDF::SDFDoc& doc, SDF::Obj* stream, SDF::Obj& resources, bool compress);
  SDF::Obj* EndPage();
  SDF::Obj* EndStream();
  std::unique_ptr<Filters::Filter> CreateEncoder() const;

  void StartElement(const Element* element);
  void WriteOperators(const Element& element);
  void WritePath(const Element& element);
  void WriteSegments(PathView path);
  void WriteTextRun(const Element& element);
  void WriteNewLine(const Element& element);
  void WriteXObject(const Element& element, SDF::StdName category, const char* prefix, const char* keyword);
  void WriteInlineImage(const Element& element);
  void WriteInlineImageRows(const Element& element, std::int32_t rows);

  // Null unless the target is a stream.
  SDF::SDFDoc* mp_doc = nullptr;
  // Null unless the target is a page.
  SDF::Obj* m_page = nullptr;
  SDF::Obj* mp_existing_stream = nullptr;
  // A save may remove the resources, to which nothing refers yet.
  SDF::SaveGuard m_save_guard;
  // Null while there is no target.
  SDF::Obj* mp_resources = nullptr;
  // Those, if they are direct, until a stream owns them.
  std::unique_ptr<SDF::Obj> mp_direct_resources;
  ElementWriter::ContentPlacement m_placement = ElementWriter::e_over;
  bool m_compress = true;
  bool m_may_interpolate = true;

  ContentOutput m_output;
  ResourceNamer m_namer;
  GStateWriter m_state{m_output, m_namer};
  UsedCodeRecorder m_used_codes;
};

}  // namespace flx::PDF
