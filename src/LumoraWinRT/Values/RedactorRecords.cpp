/*
 * Stores the settings of redactions in two kinds of plain record: one describes a single
 * redaction, the other how redactions look. Each comes from the New of its statics struct, which a
 * registration object at namespace scope makes known. Afterwards the records just hold what the
 * setters give them: no value is checked, no field changes another, and no lock guards them.
 */
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/RedactorRecords.h>

#include "Platform/Runtime/Registration.h"

namespace folivex::Internal {

namespace {

class RedactorRedactionImpl final : public PDF::RedactorRedaction, private LiveObject {
public:
  // The parameters put negative before text, while the fields stand the other way round.
  // Initializers run in the order of the fields, so keep both lists in step when adding one.
  RedactorRedactionImpl(std::int32_t page_number, const Ref<PDF::Rect>& rect, bool negative,
                        const String& text)
      : m_page_number(page_number), mp_rect(rect), m_text(text), m_is_negative(negative) {}

  std::int32_t GetPageNumber() override { return m_page_number; }
  void SetPageNumber(std::int32_t page_number) override { m_page_number = page_number; }
  Ref<PDF::Rect> GetRect() override { return mp_rect; }
  // Keeps the reference rather than a copy of the rectangle, so a change made to that same object
  // elsewhere shows up through GetRect too.
  void SetRect(const Ref<PDF::Rect>& rect) override { mp_rect = rect; }
  String GetText() override { return m_text; }
  void SetText(const String& text) override { m_text = text; }
  bool GetNegative() override { return m_is_negative; }
  void SetNegative(bool negative) override { m_is_negative = negative; }

private:
  std::int32_t m_page_number;
  Ref<PDF::Rect> mp_rect;
  String m_text;
  bool m_is_negative;
};

struct RedactorRedactionStatics final : PDF::RedactorRedaction::Statics {
  Ref<PDF::RedactorRedaction> New(std::int32_t page_number, const Ref<PDF::Rect>& rect, bool negative,
                                  const String& text) override {
    return Make<RedactorRedactionImpl>(page_number, rect, negative, text);
  }
};
// Its constructor runs during static initialization, so the factory needs no explicit call to be
// registered.
Registration<RedactorRedactionStatics> redactor_redaction_registration;

// Alpha comes first, as black shows with 255 followed by three zeros, so all three are fully
// opaque.
constexpr Color white{255, 255, 255, 255}, black{255, 0, 0, 0}, gray{255, 128, 128, 128};

class RedactorAppearanceImpl final : public PDF::RedactorAppearance, private LiveObject {
public:
  bool GetDrawOverlay() override { return m_draws_overlay; }
  void SetDrawOverlay(bool value) override { m_draws_overlay = value; }
  Color GetRegionFillColor() override { return m_region_fill; }
  void SetRegionFillColor(Color color) override { m_region_fill = color; }
  Color GetNegativeFillColor() override { return m_negative_fill; }
  void SetNegativeFillColor(Color color) override { m_negative_fill = color; }
  bool GetDrawBorder() override { return m_draws_border; }
  void SetDrawBorder(bool value) override { m_draws_border = value; }
  bool GetDrawOverlayText() override { return m_draws_text; }
  void SetDrawOverlayText(bool value) override { m_draws_text = value; }
  // The two font sizes are stored independently, so they can be set in either order, and nothing
  // here compares them.
  double GetMinimumFontSize() override { return m_minimum_size; }
  void SetMinimumFontSize(double size) override { m_minimum_size = size; }
  double GetMaximumFontSize() override { return m_maximum_size; }
  void SetMaximumFontSize(double size) override { m_maximum_size = size; }
  Color GetTextColor() override { return m_text_color; }
  void SetTextColor(Color color) override { m_text_color = color; }
  std::int32_t GetHorizontalTextAlignment() override { return m_horizontal; }
  void SetHorizontalTextAlignment(std::int32_t alignment) override { m_horizontal = alignment; }
  std::int32_t GetVerticalTextAlignment() override { return m_vertical; }
  void SetVerticalTextAlignment(std::int32_t alignment) override { m_vertical = alignment; }
  Color GetRemovedContentColor() override { return m_removed_color; }
  void SetRemovedContentColor(Color color) override { m_removed_color = color; }
  bool GetMarkRemovedContent() override { return m_marks_removed; }
  void SetMarkRemovedContent(bool value) override { m_marks_removed = value; }

private:
  // New takes no arguments, so these initializers are the whole default state. A fresh record has
  // font sizes from 2 to 32, and marking of removed content stays off until it is asked for.
  bool m_draws_overlay = true;
  Color m_region_fill = white;
  Color m_negative_fill = white;
  bool m_draws_border = true;
  bool m_draws_text = true;
  double m_minimum_size = 2;
  double m_maximum_size = 32;
  Color m_text_color = black;
  std::int32_t m_horizontal = -1;
  std::int32_t m_vertical = 1;
  Color m_removed_color = gray;
  bool m_marks_removed = false;
};

struct RedactorAppearanceStatics final : PDF::RedactorAppearance::Statics {
  Ref<PDF::RedactorAppearance> New() override { return Make<RedactorAppearanceImpl>(); }
};
Registration<RedactorAppearanceStatics> redactor_appearance_registration;

}  // namespace

}  // namespace folivex::Internal
