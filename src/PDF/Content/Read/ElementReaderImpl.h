#pragma once
#include <atomic>
#include <cstddef>
#include <memory>
#include <vector>

#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Read/HandleCache.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Content/Syntax/ContentInput.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Syntax/ContentScanner.h"
#include "PDF/Content/Syntax/IRecordedContent.h"
#include "SDF/DocCacheSet.h"
#include "SDF/PDFAErrors.h"

namespace flx::PDF {

// The reader that parses content streams. It decodes them as it goes, and keeps its elements and their memory
// from level to level and from page to page.
class ElementReaderImpl : public IPDFElementReader, private ContentScanner::IHost {
public:
  ElementReaderImpl();
  ~ElementReaderImpl() override;

  void Begin(SDF::Obj* content_stream, SDF::Obj* resources = nullptr, OCG::Context* context = nullptr,
             bool ignore_matrix = false) override;
  void Begin(const Page& page, OCG::Context* context = nullptr) override;
  void SetCancelFlag(const std::atomic<bool>* cancel) { mp_cancel = cancel; }
  Element* Next() override;
  Element* Current() override;

  void FormBegin() override;
  void SoftMaskBegin(bool identity = false) override;
  void PatternBegin(const GState* gs, bool fill, bool reset = false) override;
  void Type3FontBegin(const CharData* glyph, SDF::Obj* resources = nullptr) override;
  void GroupFormBegin() override;
  bool End() override;
  bool IsWhole() const;
  bool IsFormEmpty() override;
  Common::Matrix2D GetPatternMatrix(const GState* gs, bool fill) override;

  GSChangesIterator ChangesBegin() override;
  GSChangesIterator ChangesEnd() override;
  bool IsChanged(int attribute) override;
  void ClearChangeList() override;

  const ContentResources& GetResources() const { return m_resources; }

protected:
  // A level, counted from 0, is about to read a page or a stream with these resources. It takes the records
  // first if there are any, and they must last until it is closed.
  virtual IRecordedContent* OpenRecords(int /*level*/, const SDF::Obj& /*content*/,
                                        const SDF::Obj* /*resources*/) {
    return nullptr;
  }
  // No level is left.
  virtual void CloseRecords() {}
  int GetLevelCount() const { return m_level_count; }

private:
  enum class Kind { pattern, soft_mask, group, form, glyph };

  // What a level reads.
  struct Source {
    Kind kind = Kind::form;
    // What isn't entered again while the level is open: the content, or the page or mask that has it.
    SDF::Obj* container = nullptr;
    // A stream, or the /Contents of a page. Null for a level without content.
    SDF::Obj* content = nullptr;
    SDF::Obj* resources = nullptr;
  };

  // The page or stream that Begin was given counts as a form.
  struct Level {
    ElementBuilderImpl element;
    Source source;
    // The operators come from the records while there are any, and then from the input.
    IRecordedContent* records = nullptr;
    ContentInput input;
    // From the default space of the content to that of the page.
    Common::Matrix2D container_matrix;
    // The level that draws it; for a pattern the one in whose space it lies.
    int parent = -1;
    // The innermost level that is a form, this one included.
    int form_level = 0;
    // The graphics states of the levels below.
    std::size_t states_below = 0;
    // What the content has pushed on the optional-content context: sequences, and the current XObject.
    std::size_t open_sequences = 0;
    bool has_open_xobject = false;
    // Sections in which unknown operators are allowed.
    int compatibility_depth = 0;
    bool has_unknown_operators = false;
    // In uncoloured patterns and glyphs, and all that they draw.
    bool ignores_color = false;
  };

  // Levels, in ElementReaderImpl.cpp.
  void ResetState(SDF::SDFDoc* doc, OCG::Context* context);
  Level& OpenLevel(Source source, const GStateImpl* state);
  Level& PushLevel(const Source& source, const GStateImpl* state, IRecordedContent* records);
  void InstallDefaultColorSpaces(const SDF::Obj* resources);
  bool IsOpen(const SDF::Obj& container) const;
  const GStateImpl* FindPatternBaseState(int level) const;
  // A single path can take seconds to read.
  bool IsCancelled() const { return mp_cancel && mp_cancel->load(std::memory_order_relaxed); }
  bool OpenNextStream();
  void ReadRecords();
  void LeaveRecords();
  void ReadOperator();
  void ContinueOperand() override;
  bool ContainerOperator(const OperatorInfo& info, Operands& operands) override;

  // Operators, in ElementReaderImplOperators.cpp.
  void ProcessOperator(const OperatorInfo& info, Operands& operands);
  void ProcessReaderOperator(Operator op, Operands& operands);
  void SkipOperator(Operator op);
  void SkipUnknownOperator(std::string_view keyword);
  void SaveState();
  void ApplyExtGState(Operands& operands);
  void SetGlyphBox(const Operands& operands);
  void SetFont(Operands& operands);
  void SetColorSpace(GState::Side side, Operands& operands);
  void SetColor(GState::Side side, Operands& operands);
  void DrawXObject(const char* name);
  void BeginMarkedContent(Operands& operands);
  void MarkedContentPoint(Operands& operands);
  int GetPatternLevel(int resource_level) const;
  const ColorSpace& GetColorSpace(SDF::Obj& resource);
  void PushSequence(SDF::Obj* optional_content);
  void PopSequence();
  void CloseXObject();
  bool IsCheckingPDFA() const;
  // Without an object, the error is one of the content.
  void Report(PDFA::ErrorCode error, const SDF::Obj* obj = nullptr) const;
  void ReportCorruptContent() const { Report(PDFA::e_corrupt_content); }

  // Inline images, in ElementReaderImplIImage.cpp.
  void InlineImage(Operands& operands);
  void CheckInlineImageFilters(const SDF::Obj* filters) const;

  ContentScanner m_scanner;
  ContentResources m_resources;
  SDF::SDFDoc* mp_doc = nullptr;
  OCG::Context* mp_context = nullptr;

  // Those from m_level_count on are spare.
  std::vector<std::unique_ptr<Level>> m_levels;
  int m_level_count = 0;
  // The innermost level and its element, which is null once nested content has ended.
  Level* mp_level = nullptr;
  ElementBuilderImpl* mp_element = nullptr;
  const std::atomic<bool>* mp_cancel = nullptr;
  bool m_content_end = true;
  SDF::SaveGuard m_save_guard;

  HandleCache<Font> m_fonts;
  HandleCache<ColorSpace> m_color_spaces;
};

}  // namespace flx::PDF
