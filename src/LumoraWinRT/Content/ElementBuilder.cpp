/*
 * Makes page elements through the core's builder while holding on to the fonts, colour spaces,
 * patterns and other objects the app handed in. The app's calls end up in Building, which owns the
 * core builder and a stack of such objects that grows and shrinks with the builder's groups.
 * Creating an element puts lost resources back into the graphics state, runs the core call,
 * records the object the element came from and returns a wrapper of the builder itself. The
 * builder thus has one current element, which the next creation replaces. Text additionally needs
 * a choice between one-byte codes and Unicode, made from the font in the state.
 */
#include "PDF/Content/Build/ElementBuilder.h"

#include <numbers>

#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Content/ElementBuilder.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/GState.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/PDF/Content/PatternColor.h>
#include <folivex/PDF/Content/Shading.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>

#include "Common/Exception.h"
#include "LumoraWinRT/Content/ElementSource.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Import/PageImport.h"
#include "PDF/PDFDoc.h"

namespace folivex::Internal {

namespace {

using CoreBuilder = core::ElementBuilder;

// A builder that keeps what the app gave it. The core's may lead to objects that are gone, and a save takes
// its fonts and colour spaces.
class Building final : public ElementSource {
public:
  // The core builder's implementation is itself the element. Resources are put back first, so that
  // the state is complete when Check compares it with the recorded objects. Use is called on the
  // object for its check alone, and its result is dropped.
  core::Element& GetElement() override {
    RestoreResources();
    if (m_object) Use(m_object);
    m_states.back().Check(m_builder.GetImpl().GetState());
    return m_builder.GetImpl();
  }
  GStateObjects& GetStateObjects() override { return m_states.back(); }
  Ref<SDF::Obj> GetGivenObject() const override { return m_object; }

  // The objects are read from the state before the core is reset. The state may be this builder's
  // own, and would no longer have them afterwards.
  void Reset(const Ref<PDF::GState>& state) {
    GStateObjects objects;
    if (state) {
      // Stroke stands before fill in both pairs, because RestoreResources indexes the spaces by
      // the core's side.
      objects = {.font = MakeOwn(state->GetFont()),
                 .spaces = {MakeOwn(state->GetStrokeColorSpace()), MakeOwn(state->GetFillColorSpace())},
                 .patterns = {GetObj(state->GetStrokePattern()), GetObj(state->GetFillPattern())},
                 .soft_mask = state->GetSoftMask(),
                 .transfer = state->GetTransferFunct(),
                 .black_gen = state->GetBlackGenFunct(),
                 .ucr = state->GetUCRFunct(),
                 .halftone = state->GetHalftone()};
    }
    m_builder.Reset(state ? &Use(state) : nullptr);
    // That of an element that was read stands for the default state.
    const bool is_copied = state && dynamic_cast<const core::GStateImpl*>(&Use(state));
    // Leaves one level, whatever groups were open. The objects are kept only if the core took over
    // their state; otherwise the level starts empty, as it does for null.
    m_states.assign(1, is_copied ? std::move(objects) : GStateObjects());
    m_object = nullptr;
  }

  // The object is that of an image, form or shading.
  template <class F>
  Ref<PDF::Element> Create(F create, const Ref<SDF::Obj>& object = nullptr) {
    // Resources go back before the core call, since the new element is drawn with them. The number
    // goes up before it too, so it also counts when the call throws. The object is replaced only
    // after success, and becomes null for elements without one, so that GetElement doesn't go on
    // checking the object of an earlier image.
    RestoreResources();
    ++m_element_number;
    create(m_builder);
    m_object = object;
    return MakeElement(*this);
  }
  // The own share is made first and recorded last. If making it or setting the font throws, the
  // record still names the font that was there before.
  void SetFont(const Ref<PDF::Font>& font, double size) {
    Ref<PDF::Font> own = MakeOwn(font);
    m_builder.GetImpl().GetState().SetFont(Use(font), size);
    m_states.back().font = std::move(own);
  }
  // For text, which says it if the font is gone.
  const core::Font& GetFont() {
    // After the restore, an empty font in the state beside a recorded one means that the recorded
    // one can't be used, and Use reports that. If none was ever set, the empty font is returned,
    // so callers have to test it.
    RestoreResources();
    const core::Font& font = m_builder.GetImpl().GetState().GetFont();
    if (!font && m_states.back().font) Use(m_states.back().font);
    return font;
  }
  // The group starts with a copy of the outer objects, as it inherits the outer state. What is set
  // inside then changes the copy alone, and EndGroup uncovers the outer level again.
  void BeginGroup() {
    m_builder.CreateGroupBegin();
    m_states.push_back(m_states.back());
  }
  // The stack must keep at least one level, because back() is called on it throughout. So a level
  // goes only when the core answers that a group has ended.
  void EndGroup() {
    if (m_builder.CreateGroupEnd()->GetType() == core::Element::e_group_end) m_states.pop_back();
  }
  // Starting a path already replaces the current element, although no wrapper is returned until
  // PathEnd. The object of the previous element is dropped here for that reason.
  void BeginPath() {
    ++m_element_number;
    m_object = nullptr;
    m_builder.PathBegin();
  }
  CoreBuilder& GetBuilder() { return m_builder; }

private:
  static Ref<SDF::Obj> GetObj(const Ref<PDF::PatternColor>& pattern) {
    return pattern ? pattern->GetSDFObj() : nullptr;
  }

  // The font keeps its size, and the colours their numbers.
  void RestoreResources() {
    // Only gaps are filled: a font or colour space that the state still has is left alone, and a
    // recorded one that is no longer usable is passed over. This makes it harmless to call before
    // each element and each access.
    core::GStateImpl& state = m_builder.GetImpl().GetState();
    const GStateObjects& objects = m_states.back();
    objects.KeepResources(state);
    if (!state.GetFont() && IsUsable(objects.font)) state.SetFont(Use(objects.font), state.GetFontSize());
    for (const core::GState::Side side : {core::GState::e_stroke, core::GState::e_fill}) {
      // The components are copied out before SetColor, which writes to the state they come from.
      if (state.GetColorSpace(side) || !IsUsable(objects.spaces[side])) continue;
      state.SetColor(side, Use(objects.spaces[side]), core::ColorPt(state.GetColor(side)));
    }
  }

  // Its graphics state and m_states describe the same nesting, so groups should be opened and
  // closed through BeginGroup and EndGroup, not on the builder directly.
  CoreBuilder m_builder;
  // For each state on the builder's stack.
  std::vector<GStateObjects> m_states = std::vector<GStateObjects>(1);
  // Belongs to the current element. It is null for paths, text and groups.
  Ref<SDF::Obj> m_object;
};

// Codes for a font whose characters have one byte.
std::string FindCodes(const String& text, const core::Font& font) {
  // Only a simple font is searched. For others, or with no font, a unit can only become itself or
  // a question mark.
  const bool is_simple = font && font.IsSimple();
  std::string codes;
  for (const char16_t unit : text.Units()) {
    // ASCII keeps its value without asking the font, and -1 marks a code still to be found.
    int code = unit < 0x80 ? unit : -1;
    // Tries the 256 possible codes in order and stops at the first match, since a code of 0 or
    // more ends the loop.
    for (int candidate = 0; code < 0 && is_simple && candidate < 256; ++candidate) {
      char16_t character = 0;
      int count = 0;
      // The code must stand for exactly this one unit. One that maps to several, such as a
      // ligature, is passed over.
      if (font.MapToUnicode(candidate, &character, 1, count) && count == 1 && character == unit)
        code = candidate;
    }
    // Nothing matched: U+00E9 goes out as the byte 0xE9, while U+20AC doesn't fit in a byte and
    // becomes a question mark. A character written as two UTF-16 units is handled as two, so it
    // yields two codes.
    if (code < 0) code = unit < 0x100 ? unit : '?';
    codes += static_cast<char>(code);
  }
  return codes;
}

// Whether each character of the font has two bytes.
bool TakesPairs(const core::Font& font) {
  // Tries the font on two bytes. MapToCID returns how many it used for the first character, so 2
  // means that codes come in pairs and 1 that they don't. The code and CID it finds are not
  // needed.
  constexpr std::uint8_t letters[] = {'A', 'A'};
  std::uint32_t code = 0, cid = 0;
  return font && !font.IsSimple() && font.MapToCID(letters, sizeof letters, code, cid) == sizeof letters;
}

// Owns its Building. Creation funnels into Building::Create, directly or through CreateOf,
// CreateRun and CreatePageForm. Overloads that take a font set it first and then call the plain
// one, so the font stays for later text as well.
class ElementBuilderImpl final : public Holder<PDF::ElementBuilder, Building*> {
public:
  using Holder::Holder;

  void Reset(const Ref<PDF::GState>& gs) override {
    Call([&](Building& building) { building.Reset(gs); });
  }

  Ref<PDF::Element> CreateImage(const Ref<PDF::Image>& image) override {
    return CreateOf(image, [&](CoreBuilder& builder) { builder.CreateImage(Use(image)); });
  }
  Ref<PDF::Element> CreateImage(const Ref<PDF::Image>& image, const Ref<Common::Matrix2D>& matrix) override {
    return CreateOf(image, [&](CoreBuilder& builder) { builder.CreateImage(Use(image), Use(matrix)); });
  }
  Ref<PDF::Element> CreateImage(const Ref<PDF::Image>& image, double x, double y, double width,
                                double height) override {
    return CreateOf(image,
                    [&](CoreBuilder& builder) { builder.CreateImage(Use(image), x, y, width, height); });
  }

  // Runs inside Create, so the resources are back in the state before BeginGroup copies the level.
  Ref<PDF::Element> CreateGroupBegin() override {
    return Call(
        [](Building& building) { return building.Create([&](CoreBuilder&) { building.BeginGroup(); }); });
  }
  Ref<PDF::Element> CreateGroupEnd() override {
    return Call(
        [](Building& building) { return building.Create([&](CoreBuilder&) { building.EndGroup(); }); });
  }

  Ref<PDF::Element> CreateShading(const Ref<PDF::Shading>& shading) override {
    return CreateOf(shading, [&](CoreBuilder& builder) { builder.CreateShading(Use(shading)); });
  }
  Ref<PDF::Element> CreateForm(const Ref<SDF::Obj>& form) override {
    return Call([&](Building& building) {
      return building.Create([&](CoreBuilder& builder) { builder.CreateForm(Use(form)); }, MakeOwn(form));
    });
  }
  Ref<PDF::Element> CreateForm(const Ref<PDF::Page>& page) override {
    return CreatePageForm(page, [&] { return Use(page); });
  }
  // The form is made for doc, so a page from elsewhere is imported first. IsValid is asked before
  // the page's object is used.
  Ref<PDF::Element> CreateForm(const Ref<PDF::Page>& page, const Ref<PDF::PDFDoc>& doc) override {
    return CreatePageForm(doc, [&] {
      const core::Page& source = Use(page);
      flx::SDF::SDFDoc& target = Use(doc).GetSDFDoc();
      // A page that is already in the target document is used as it is, without a second copy.
      if (source.IsValid() && source.GetSDFObj()->GetDoc() == &target) return source;
      const std::vector<core::Page> imported_page =
          core::IMPL_FLX_PDFDocImportPages(target, {source}, false, true);
      FLX_CHECK(imported_page.size() == 1, "Error during page import");
      return imported_page.front();
    });
  }

  Ref<PDF::Element> CreateTextBegin(const Ref<PDF::Font>& font, double font_size) override {
    SetFont(font, font_size);
    return CreateTextBegin();
  }
  Ref<PDF::Element> CreateTextBegin() override {
    return Create([](CoreBuilder& builder) { builder.CreateTextBegin(); });
  }
  Ref<PDF::Element> CreateTextEnd() override {
    return Create([](CoreBuilder& builder) { builder.CreateTextEnd(); });
  }
  Ref<PDF::Element> CreateTextRun(const String& text, const Ref<PDF::Font>& font, double font_size) override {
    SetFont(font, font_size);
    return CreateTextRun(text);
  }
  // Bytes unless the font is known to take pairs, so also when there is no font.
  Ref<PDF::Element> CreateTextRun(const String& text) override {
    return CreateRun(text, [](const core::Font& font) { return !TakesPairs(font); });
  }
  // Bytes only for a simple font. With no font, or a composite one, the core gets the UTF-16 units
  // and does the mapping.
  Ref<PDF::Element> CreateUnicodeTextRun(const String& text) override {
    return CreateRun(text, [](const core::Font& font) { return font && font.IsSimple(); });
  }
  Ref<PDF::Element> CreateUnicodeTextRun(const String& text, const Ref<PDF::Font>& font,
                                         double font_size) override {
    SetFont(font, font_size);
    return CreateUnicodeTextRun(text);
  }
  Ref<PDF::Element> CreateTextNewLine(double dx, double dy) override {
    return Create([=](CoreBuilder& builder) { builder.CreateTextNewLine(dx, dy); });
  }
  Ref<PDF::Element> CreateTextNewLine() override {
    return Create([](CoreBuilder& builder) { builder.CreateTextNewLine(); });
  }

  Ref<PDF::Element> CreateRect(double x, double y, double width, double height) override {
    return Create([=](CoreBuilder& builder) { builder.CreateRect(x, y, width, height); });
  }
  Ref<PDF::Element> CreateEllipse(double cx, double cy, double rx, double ry) override {
    return Create([=](CoreBuilder& builder) { builder.CreateEllipse(cx, cy, rx, ry); });
  }

  // Between this and PathEnd, the drawing calls go straight to the core and return no element.
  // PathEnd then makes one element of the whole path.
  void PathBegin() override { Call(&Building::BeginPath); }
  Ref<PDF::Element> PathEnd() override {
    return Create([](CoreBuilder& builder) { builder.PathEnd(); });
  }
  void Rect(double x, double y, double width, double height) override {
    Do(&CoreBuilder::Rect, x, y, width, height);
  }
  void MoveTo(double x, double y) override { Do(&CoreBuilder::MoveTo, x, y); }
  void LineTo(double x, double y) override { Do(&CoreBuilder::LineTo, x, y); }
  void CurveTo(double cx1, double cy1, double cx2, double cy2, double x2, double y2) override {
    Do(&CoreBuilder::CurveTo, cx1, cy1, cx2, cy2, x2, y2);
  }
  void ArcTo(double x, double y, double width, double height, double start, double extent) override {
    Do(&CoreBuilder::PathArcTo, x, y, width, height, start, extent);
  }
  // Here rx is an angle in degrees, while the core takes radians: 90 becomes pi / 2.
  void ArcTo(double xr, double yr, double rx, bool is_large_arc, bool sweep, double end_x,
             double end_y) override {
    Do(&CoreBuilder::PathArcToEndpoint, xr, yr, rx * std::numbers::pi / 180, is_large_arc, sweep, end_x,
       end_y);
  }
  void Ellipse(double cx, double cy, double rx, double ry) override {
    Do(&CoreBuilder::PathEllipse, cx, cy, rx, ry);
  }
  void ClosePath() override { Do(&CoreBuilder::ClosePath); }

private:
  template <class F, class... Args>
  void Do(F function, const Args&... args) {
    Call([&](Building& building) { Invoke(function, building.GetBuilder(), args...); });
  }
  template <class F>
  Ref<PDF::Element> Create(F create) {
    return Call([&](Building& building) { return building.Create(create); });
  }
  // With codes of another size, the font would show wrong letters.
  Ref<PDF::Element> CreateRun(const String& text, bool (*takes_bytes)(const core::Font& font)) {
    // The font is fetched and the codes are worked out before Create starts. A font that is gone
    // therefore fails while the current element is still in place.
    return Call([&](Building& building) {
      const core::Font& font = building.GetFont();
      const bool has_bytes = takes_bytes(font);
      const std::string codes = has_bytes ? FindCodes(text, font) : std::string();
      return building.Create([&](CoreBuilder& builder) {
        if (has_bytes)
          builder.CreateTextRun(codes);
        else
          builder.CreateUnicodeTextRun(text.Units());
      });
    });
  }
  template <class T, class F>
  Ref<PDF::Element> CreateOf(const Ref<T>& source, F create) {
    // The SDF object of the source is recorded with the element, so GetElement can check it later
    // on.
    return Call([&](Building& building) { return building.Create(create, source->GetSDFObj()); });
  }
  // The form belongs to the document of the first argument.
  template <class T, class F>
  Ref<PDF::Element> CreatePageForm(const Ref<T>& target, F get_page) {
    // The form's object exists only once the core has made the form, so that happens first, under
    // the target's Guard. Create then gets an empty function: it has nothing left to build, but
    // still counts the element and records the object.
    return Call([&](Building& building) {
      const Ref<SDF::Obj> form =
          Guard(target, [&] { return building.GetBuilder().CreateForm(get_page())->GetXObject(); });
      return building.Create([](CoreBuilder&) {}, form);
    });
  }
  void SetFont(const Ref<PDF::Font>& font, double size) {
    Call([&](Building& building) { building.SetFont(font, size); });
  }
};

struct ElementBuilderStatics final : PDF::ElementBuilder::Statics {
  Ref<PDF::ElementBuilder> New() override {
    // Each builder starts with its own Building, which has one level with no objects in it.
    return Guard([] { return Make<ElementBuilderImpl>(std::make_unique<Building>()); });
  }
};
Registration<ElementBuilderStatics> element_builder_registration;

}  // namespace

}  // namespace folivex::Internal
