#pragma once
#include <atomic>
#include <memory>

#include "PDF/Content/Read/IElementReader.h"

namespace flx::PDF {
class ElementReaderImpl;
class ShadowElement;

// Reads the content of a page or a stream:
//
//   ElementReader reader;
//   reader.Begin(page);
//   while (Element* element = reader.Next()) ...
//   reader.End();
class ElementReader final : public IPDFElementReader {
public:
  // In snapshot mode the caller may change each element, and its graphics state, without changing those that
  // follow.
  explicit ElementReader(bool snapshot_mode = false);
  ~ElementReader() override;

  void Begin(SDF::Obj* content_stream, SDF::Obj* resources = nullptr, OCG::Context* context = nullptr,
             bool ignore_matrix = false) override;
  void Begin(const Page& page, OCG::Context* context = nullptr) override;
  // Once another thread has set the flag, which may be null, all content is at its end.
  void SetCancelFlag(const std::atomic<bool>* cancel);
  Element* Next() override;
  Element* Current() override;

  void FormBegin() override;
  void SoftMaskBegin(bool identity = false) override;
  void PatternBegin(const GState* gs, bool fill, bool reset = false) override;
  void Type3FontBegin(const CharData* glyph, SDF::Obj* resources = nullptr) override;
  void GroupFormBegin() override;
  bool End() override;
  bool IsFormEmpty() override;
  Common::Matrix2D GetPatternMatrix(const GState* gs, bool fill) override;

  GSChangesIterator ChangesBegin() override;
  GSChangesIterator ChangesEnd() override;
  bool IsChanged(int attribute) override;
  void ClearChangeList() override;

  // What a name stands for in the content being read; null when it stands for nothing. An unknown font is the
  // document's default font.
  SDF::Obj* GetFont(const char* name) const;
  SDF::Obj* GetXObject(const char* name) const;
  SDF::Obj* GetShading(const char* name) const;
  SDF::Obj* GetColorSpace(const char* name) const;
  SDF::Obj* GetPattern(const char* name) const;
  SDF::Obj* GetExtGState(const char* name) const;

private:
  Element* HandOut(Element* element);

  std::unique_ptr<ElementReaderImpl> mp_impl;
  // Null unless in snapshot mode.
  std::unique_ptr<ShadowElement> mp_snapshot;
};

// A reader that parses content streams.
std::unique_ptr<IPDFElementReader> CreateElementReader();

}  // namespace flx::PDF
