/*
 * Turns content into elements, with one Level for each form, pattern, glyph or soft mask that is
 * open. Begin opens the outermost level, and FormBegin and its siblings push further ones. Next
 * feeds operators to ProcessOperator, first from recorded content if there is some and then from
 * the scanner, until an element is ready. End drops the top level and points the scanner, the
 * resources and mp_element back at the one below. Level objects are kept for reuse, so
 * m_level_count, not the size of m_levels, tells how many are open.
 */
#include "PDF/Content/Read/ElementReaderImpl.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/OCG/Context.h"
#include "PDF/Pages/Page.h"
#include "SDF/Damage.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

using Common::Matrix2D;

namespace {

GState::Side ToSide(bool fill) { return fill ? GState::e_fill : GState::e_stroke; }

// For content whose result is composited as a whole: that applies the transparency, once.
void ClearTransparency(GStateImpl& state) {
  state.SetFillOpacity(1);
  state.SetStrokeOpacity(1);
  state.SetSoftMask(nullptr);
  state.SetBlendMode(GState::e_bl_normal);
}

// Read the product from right to left: the font's matrix takes the glyph into text space, the
// placement scales and shifts it, and the text matrix comes last. A size of 12 with a horizontal
// scale of 50 scales by 6 across and by 12 upwards.
Matrix2D GetGlyphMatrix(const ElementBuilderImpl& text, const CharData& glyph) {
  const GStateImpl& state = text.GetState();
  const double size = state.GetFontSize();
  const Matrix2D placement(size * state.GetHorizontalScale() / 100, 0, 0, size, glyph.x, glyph.y);
  return text.GetTextMatrix() * placement * state.GetFont().GetType3FontMatrix();
}

}  // namespace

ElementReaderImpl::ElementReaderImpl() : m_scanner(this) {}
ElementReaderImpl::~ElementReaderImpl() = default;

// Lets go of the last read without touching its document or context, which may be gone.
void ElementReaderImpl::ResetState(SDF::SDFDoc* doc, OCG::Context* context) {
  m_scanner.Abandon();
  m_scanner.SetDoc(doc ? &doc->GetImpl() : nullptr);
  // Goes through the whole pool and not just the open levels, so that no reused level holds on to
  // the old document.
  for (const std::unique_ptr<Level>& level : m_levels) {
    level->input.SetStream(nullptr);
    level->element.Release();
  }
  m_resources.Clear();
  m_resources.SetDoc(doc);
  mp_doc = doc;
  m_save_guard = SDF::SaveGuard(doc);
  mp_context = context;
  m_level_count = 0;
  mp_level = nullptr;
  mp_element = nullptr;
  m_content_end = true;
  CloseRecords();
}

void ElementReaderImpl::Begin(const Page& page, OCG::Context* context) {
  SDF::SDFDoc* const doc = page.IsValid() ? page.GetSDFObj()->GetDoc() : nullptr;
  FLX_CHECK(doc, "The page is not valid");
  ResetState(doc, context);
  if (context) context->ResetMarkedContent();
  SDF::Obj* const mp_contents = page.GetContents();
  // No level is opened then, so mp_element stays null and Next answers null at once.
  if (!mp_contents) return;
  // Other pages can still be read, and so can the annotations of this one.
  if (!mp_contents->IsStream() && !mp_contents->IsArray()) return SDF::NoteDamage(*page.GetSDFObj());
  // A page is read like a form. Its container is the page dictionary, its content one stream or an
  // array of them, and its resources may come from a parent in the page tree.
  const Source source = {Kind::form, page.GetSDFObj(), mp_contents,
                         IMPL_FLX_PageFindInheritedAttribute(page.GetSDFObj(), SDF::e_Resources)};
  Level& level = PushLevel(source, nullptr, OpenRecords(0, *source.container, source.resources));
  // Next opens the streams, so that one that can't be decoded costs only itself.
  if (!level.records) level.input.SetContents(*mp_contents);
}

void ElementReaderImpl::Begin(SDF::Obj* content_stream, SDF::Obj* resources, OCG::Context* context,
                              bool ignore_matrix) {
  FLX_CHECK(content_stream, "Bad stream");
  ResetState(content_stream->GetDoc(), context);
  const Matrix2D matrix =
      ReadMatrixFromArray(ignore_matrix ? nullptr : content_stream->FindObj(SDF::e_Matrix));
  SDF::Obj* const own_resources = content_stream->FindObj(SDF::e_Resources);
  // The matrix is only kept as the base for patterns; it isn't concatenated to the state of the
  // elements.
  OpenLevel({Kind::form, content_stream, content_stream, resources}, nullptr).container_matrix = matrix;
  if (own_resources) {
    // A second set of resources on one level, searched before the set passed in. End pops one set
    // for an inner level but clears them all for the outermost, so this one needs no pop of its
    // own.
    m_resources.Push(own_resources);
    InstallDefaultColorSpaces(own_resources);
  }
  if (context) mp_element->SetOCVisible(context->IsContentDrawn());
}

// Content that is being read already, and so would draw itself without end, gives an empty level.
ElementReaderImpl::Level& ElementReaderImpl::OpenLevel(Source source, const GStateImpl* state) {
  FLX_CHECK(m_level_count < s_max_content_levels, "Exceeds maximum nesting level");
  // Only the kind is kept, but the level is still pushed, so the caller's End stays in balance.
  // The test for null comes first because IsOpen dereferences the container.
  if (!source.content || IsOpen(*source.container)) source = {.kind = source.kind};
  IRecordedContent* const records =
      source.content ? OpenRecords(m_level_count, *source.content, source.resources) : nullptr;
  // Decoded before PushLevel, so that a failure here leaves the reader on the level it was on.
  // With records there is nothing to decode yet.
  std::unique_ptr<Filters::Filter> stream =
      source.content && !records ? source.content->GetDecodedStream() : nullptr;
  Level& level = PushLevel(source, state, records);
  level.input.SetStream(std::move(stream), source.content);
  return level;
}

ElementReaderImpl::Level& ElementReaderImpl::PushLevel(const Source& source, const GStateImpl* state,
                                                       IRecordedContent* records) {
  // Levels are held by pointer, so `below` and a `state` that lies in an outer level stay valid
  // when the vector grows.
  if (m_level_count == std::ssize(m_levels)) m_levels.push_back(std::make_unique<Level>());
  const Level* const below = mp_level;
  Level& level = *m_levels[m_level_count];
  const bool is_form = source.kind != Kind::pattern && source.kind != Kind::glyph;
  const bool has_own_colors = source.kind == Kind::pattern || source.kind == Kind::soft_mask;
  level.source = source;
  level.records = records;
  level.container_matrix = {};
  // PatternBegin replaces this with the level that the pattern belongs to.
  level.parent = m_level_count - 1;
  // Patterns and glyphs share the form level of the content around them. With a page at 0, a form
  // at 1 and a pattern at 2, the pattern's form level is 1.
  level.form_level = is_form || !below ? m_level_count : below->form_level;
  // A running sum: above a level with 0 below it and 3 of its own this is 3, and if this level has
  // 2, the next one gets 5.
  level.states_below = below ? below->states_below + below->element.GetStateCount() : 0;
  level.open_sequences = 0;
  level.has_open_xobject = false;
  level.compatibility_depth = 0;
  level.has_unknown_operators = false;
  // Passed on from an uncoloured pattern to the forms and glyphs drawn in it. Patterns and soft
  // masks start without it.
  level.ignores_color = below && below->ignores_color && !has_own_colors;
  level.element.Reset(state);
  // For a soft mask the container is the mask dictionary, so the element gets the group's form
  // instead.
  level.element.SetContainerObj(source.kind == Kind::soft_mask ? source.content : source.container);
  if (below) level.element.InheritDefaultColorSpaces(below->element);

  // The scanner is tied to the level's filter here; the caller supplies the input itself after
  // this returns.
  m_scanner.SetInput(&level.input.GetFilter());
  m_resources.Push(source.resources);
  ++m_level_count;
  mp_level = &level;
  mp_element = &level.element;
  m_content_end = false;
  // Comes last because it works on mp_element, which must be the new level's by now.
  InstallDefaultColorSpaces(source.resources);
  return level;
}

void ElementReaderImpl::InstallDefaultColorSpaces(const SDF::Obj* resources) {
  constexpr std::pair<SDF::StdName, ColorSpace::Type> defaults[] = {
      {SDF::e_DefaultRGB, ColorSpace::e_device_rgb},
      {SDF::e_DefaultCMYK, ColorSpace::e_device_cmyk},
      {SDF::e_DefaultGray, ColorSpace::e_device_gray}};
  for (const auto& [name, device_type] : defaults) {
    // The try block is inside the loop, so one bad default space doesn't keep the others from
    // being installed. A name that isn't there leaves what was inherited from the level below.
    try {
      const SDF::Obj* const spaces = FindResourceCategory(resources, SDF::e_ColorSpace);
      if (!spaces) return;
      if (SDF::Obj* const space = spaces->FindObj(name))
        mp_element->InstallDefaultColorSpace(device_type, GetColorSpace(*space));
    } catch (const Common::Exception&) {
      // The device space is as good a guess as any.
    }
  }
}

// Stops at m_level_count because pooled levels beyond it still hold the sources of earlier
// content. Levels that were opened empty have no container and never match.
bool ElementReaderImpl::IsOpen(const SDF::Obj& container) const {
  const SDF::Obj* const direct = container.GetDirect();
  return std::any_of(m_levels.begin(), m_levels.begin() + m_level_count, [&](const auto& level) {
    return level->source.container && level->source.container->GetDirect() == direct;
  });
}

// Speaks of the current level only, and is true when nothing is open.
bool ElementReaderImpl::IsWhole() const {
  return m_level_count == 0 || !(mp_level->has_unknown_operators || mp_level->input.HasFailed());
}

bool ElementReaderImpl::End() {
  if (m_level_count > 0) {
    // Content may end with marked sequences still open. They are closed here, so that they don't
    // reach into the content around it.
    CloseXObject();
    while (mp_level->open_sequences > 0) PopSequence();
  }
  // An End with no level open also comes here and answers true.
  if (m_level_count <= 1) {
    ResetState(nullptr, nullptr);
    return true;
  }
  Level& outer = *m_levels[m_level_count - 2];
  // The scanner leaves the inner input before its stream is let go.
  m_scanner.SetInput(&outer.input.GetFilter());
  mp_level->input.SetStream(nullptr);
  m_resources.Pop();
  --m_level_count;
  mp_level = &outer;
  // Next may have set this to null at the end of the inner content. The outer element hasn't
  // moved, so Current gives the one that was current before the inner level was opened.
  mp_element = &outer.element;
  m_content_end = false;
  return false;
}

Element* ElementReaderImpl::Next() {
  if (!mp_element) return nullptr;
  m_save_guard.Check();
  if (mp_context) {
    // Has to come before the visibility is read, which must be that of the content after the
    // XObject.
    CloseXObject();
    mp_element->SetOCVisible(mp_context->IsContentDrawn());
  }
  mp_element->FinishElement();
  // If the records end without an element, the loop below goes on with the rest of the stream.
  if (mp_level->records) ReadRecords();
  while (!mp_element->ElementReady() && !m_content_end && !IsCancelled()) ReadOperator();
  if (mp_element->ElementReady()) return mp_element;
  // Makes further calls answer null until End returns to the outer level. The outermost level
  // keeps its element, so that its graphics state can still be asked for changes.
  if (m_level_count > 1) mp_element = nullptr;
  return nullptr;
}

Element* ElementReaderImpl::Current() {
  return mp_element && mp_element->ElementReady() ? mp_element : nullptr;
}

// Until an element is ready or the records end.
void ElementReaderImpl::ReadRecords() {
  Operands& operands = m_scanner.GetOperands();
  IRecordedContent& records = *mp_level->records;
  while (!mp_element->ElementReady() && !IsCancelled()) {
    operands.Clear();
    const OperatorInfo info = records.ReadOperator(operands);
    // An unknown operator is the sign that the records have ended.
    if (info.op == Operator::unknown) return LeaveRecords();
    ProcessOperator(info, operands);
  }
}

// The records are detached first, so that later calls of Next go straight to the scanner. If they
// covered only part of the content, GetRest tells where in the streams to go on; without a rest
// the level is at its end.
void ElementReaderImpl::LeaveRecords() {
  const std::optional<ContentPosition> rest = std::exchange(mp_level->records, nullptr)->GetRest();
  m_content_end = !rest;
  if (rest) mp_level->input.SetContents(*mp_level->source.content, *rest);
}

inline void ElementReaderImpl::ReadOperator() {
  using Result = ContentScanner::Result;
  Operands& operands = m_scanner.GetOperands();
  // Cleared once for each operator and not for each stream, since a page may have operands at the
  // end of one stream and their operator at the start of the next.
  operands.Clear();
  Result result = m_scanner.ReadOperator();
  while (result == Result::ended && OpenNextStream()) result = m_scanner.ReadOperator();
  if (result == Result::found) ProcessOperator(m_scanner.GetOperator(), operands);
}

// False, and the level has ended, unless it is a page with another stream.
bool ElementReaderImpl::OpenNextStream() {
  m_scanner.GetReader().ConsumeWindow();
  const ContentInput::Step step = mp_level->input.OpenNextStream();
  // A skipped stream is reported but doesn't end the level; only `ended` makes the answer false.
  if (step == ContentInput::Step::skipped) ReportCorruptContent();
  m_content_end = step == ContentInput::Step::ended;
  return !m_content_end;
}

// An operand may run on from one stream of a page into the next. Where no stream follows, it can't
// be completed and the operator is lost.
void ElementReaderImpl::ContinueOperand() {
  if (OpenNextStream()) return;
  throw Common::Exception("m_content_end == false", __LINE__, __FILE__,
                          "flx::PDF::ElementReaderImpl::ContainerOperator", "Illegal content stream end");
}

// False once an element is ready, as Next has to hand that out before another operator is
// processed.
bool ElementReaderImpl::ContainerOperator(const OperatorInfo& info, Operands& operands) {
  ProcessOperator(info, operands);
  return !mp_element->ElementReady();
}

void ElementReaderImpl::FormBegin() {
  FLX_CHECK(mp_element && mp_element->ElementReady() && mp_element->GetType()==Element::e_form && mp_element->GetXObject(), "Failed to open a Form XObject");
  SDF::Obj* const form = mp_element->GetXObject();
  const SDF::Obj* const matrix_array = form->FindObj(SDF::e_Matrix);
  const Matrix2D matrix = ReadMatrixFromArray(matrix_array);
  // The form starts from the state of the element that draws it.
  Level& level =
      OpenLevel({Kind::form, form, form, form->FindObj(SDF::e_Resources)}, &mp_element->GetState());
  GStateImpl& state = level.element.GetState();
  if (matrix_array) state.Concat(matrix);
  state.BeginContent();
  // Taken after Concat, so it includes the form's own matrix. Patterns that belong to this level
  // are placed by it.
  level.container_matrix = state.GetCTM();
}

void ElementReaderImpl::GroupFormBegin() {
  FormBegin();
  mp_level->source.kind = Kind::group;
  ClearTransparency(mp_element->GetState());
  // Called again because the transparency was reset after the call in FormBegin.
  mp_element->GetState().BeginContent();
}

void ElementReaderImpl::SoftMaskBegin(bool identity) {
  FLX_CHECK(mp_element && mp_element->ElementReady(), "Bad stream");
  const GStateImpl& state = mp_element->GetState();
  const SoftMask* const smask = state.GetSoftMask();
  FLX_CHECK(smask, "Failed to open a Soft Mask.");
  SDF::Obj* const form = smask->GetGroupForm();
  // Uses the transform kept with the mask and not the current matrix, which may have changed since
  // the mask was set.
  const Matrix2D matrix = identity ? Matrix2D() : state.GetSoftMaskTransform() * smask->GetMatrix();
  // The null state makes the mask start from the defaults, not from the state of the content that
  // it masks.
  Level& level =
      OpenLevel({Kind::soft_mask, smask->GetSDFObj(), form, form->FindObj(SDF::e_Resources)}, nullptr);
  level.element.GetState().SetCTM(matrix);
  level.container_matrix = matrix;
}

void ElementReaderImpl::Type3FontBegin(const CharData* glyph, SDF::Obj* resources) {
  FLX_CHECK(mp_element && mp_element->GetType()==Element::e_text, "Bad stream");
  FLX_CHECK(glyph, "Bad stream");
  const GStateImpl& text_state = mp_element->GetState();
  const Font& font = text_state.GetFont();
  SDF::Obj* const procedure = font.GetType3GlyphStream(glyph->char_code);
  // The font's own resources win over those that the caller passes.
  if (SDF::Obj* const own_resources = font.GetSDFObj()->FindObj(SDF::e_Resources)) resources = own_resources;
  const Matrix2D matrix = GetGlyphMatrix(*mp_element, *glyph);

  // A character without a procedure gives an empty level.
  Level& level = OpenLevel({Kind::glyph, procedure, procedure, resources}, &text_state);
  GStateImpl& state = level.element.GetState();
  state.Concat(matrix);
  // A glyph is painted in the colour of the text, however it is drawn.
  state.SetColor(GState::e_stroke, text_state.GetFillColorSpace(), text_state.GetFillColor());
  // Only the stroke side needs setting, since the fill side came with the text state.
  state.SetPattern(GState::e_stroke, text_state.GetFillPattern());
  state.BeginContent();
  level.container_matrix = state.GetCTM();
}

void ElementReaderImpl::PatternBegin(const GState* gs, bool fill, bool reset) {
  FLX_CHECK(gs, "Failed to open a Pattern.");
  const PatternColor& pattern = gs->GetPattern(ToSide(fill));
  FLX_CHECK(pattern.GetSDFObj(), "Failed to open a Pattern.");
  if (m_level_count == 0) FLX_CHECK(mp_element, "Bad stream");
  int parent = pattern.GetContainerLevel();
  // A container level that is no longer open falls back to the outermost content: with 2 levels
  // open, 3 becomes 0.
  if (parent < 0 || parent >= m_level_count) parent = 0;
  // A pattern is placed relative to the content it belongs to and not to the current matrix, so
  // that a change of matrix before painting doesn't move it.
  const Matrix2D matrix = reset ? Matrix2D() : m_levels[parent]->container_matrix * pattern.GetMatrix();
  const bool is_uncolored = pattern.GetType() == PatternColor::e_uncolored_tiling_pattern;
  // An uncoloured pattern takes its colour from the state that paints with it. For others the base
  // stays empty, and no colour is set below.
  const ColorSpace base = is_uncolored ? gs->GetColorSpace(ToSide(fill)).GetBaseColorSpace() : ColorSpace();
  const ColorPt color = gs->GetColor(ToSide(fill));

  SDF::Obj* const cell = pattern.GetSDFObj();
  Level& level =
      OpenLevel({Kind::pattern, cell, cell, cell->FindObj(SDF::e_Resources)}, FindPatternBaseState(parent));
  level.parent = parent;
  level.container_matrix = matrix;
  // Set after OpenLevel, because PushLevel clears it for patterns.
  level.ignores_color = is_uncolored;
  GStateImpl& state = level.element.GetState();
  ClearTransparency(state);
  // The matrix replaces that of the base state and isn't concatenated, since it already holds the
  // whole placement.
  state.SetTransform(matrix);
  state.SetCTM(matrix);
  if (base) {
    state.SetColor(GState::e_fill, base, color);
    state.SetColor(GState::e_stroke, base, color);
  }
  state.BeginContent();
}

// A cell starts in the state that the content with the pattern started in: that in which its form was drawn.
// Null for the default state, which pages and soft masks start in.
const GStateImpl* ElementReaderImpl::FindPatternBaseState(int level) const {
  while (level > 0 && m_levels[level]->source.kind == Kind::pattern) level = m_levels[level]->parent;
  if (level == 0 || m_levels[level]->source.kind == Kind::soft_mask) return nullptr;
  // Levels are pushed one on the other, so the one below is where this content was drawn. For a
  // pattern whose parent is a pattern at level 2 in a form at level 1, the loop goes from 2 to 1,
  // and the result is the state at level 0.
  return &m_levels[level - 1]->element.GetState();
}

// Gives the matrix of the containing level without the pattern's own. A null state or a level that
// isn't open gives the identity.
Matrix2D ElementReaderImpl::GetPatternMatrix(const GState* gs, bool fill) {
  const int level = gs ? gs->GetPattern(ToSide(fill)).GetContainerLevel() : -1;
  return level >= 0 && level < m_level_count ? m_levels[level]->container_matrix : Matrix2D();
}

// False for anything but a form that is ready; the type is tested before the stream is decoded.
bool ElementReaderImpl::IsFormEmpty() {
  FLX_CHECK(mp_element, "Bad stream");
  return mp_element->ElementReady() && mp_element->GetType() == Element::e_form &&
         mp_element->GetXObject()->GetDecodedStream()->Size() == 0;
}

// Both iterators come from the state that is current when they are asked for, so take them as a
// pair, with no Next or End in between.
GSChangesIterator ElementReaderImpl::ChangesBegin() {
  FLX_CHECK(mp_element, "Bad stream");
  return mp_element->GetState().GetChanges().begin();
}

GSChangesIterator ElementReaderImpl::ChangesEnd() {
  FLX_CHECK(mp_element, "Bad stream");
  return mp_element->GetState().GetChanges().end();
}

bool ElementReaderImpl::IsChanged(int attribute) {
  FLX_CHECK(mp_element, "Bad stream");
  return mp_element->GetState().GetChanges().Contains(static_cast<GState::Attribute>(attribute));
}

void ElementReaderImpl::ClearChangeList() {
  FLX_CHECK(mp_element, "Bad stream");
  mp_element->GetState().ClearChangeList();
}

}  // namespace flx::PDF
