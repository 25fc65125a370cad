/*
 * Removes content from a document by turning the runtime's redaction records and appearance into
 * the core's structures and passing them on in one call. The records are converted and their page
 * numbers checked beforehand, so a single bad number stops the request before the core changes
 * anything. Nothing is kept between calls.
 */
#include "PDF/Edit/Redact/Redactor.h"

#include <string>
#include <vector>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/Redactor.h>

#include "Common/Exception.h"
#include "LumoraWinRT/Base/Holder.h"
#include "PDF/PDFDoc.h"

namespace folivex::Internal {

namespace {

using CoreRedactor = core::Redactor;

CoreRedactor::Redaction ToCore(const Ref<PDF::RedactorRedaction>& redaction) {
  core::Rect box = Use(redaction->GetRect());
  // Puts the corners in order, so a rectangle given from its upper right to its lower left covers
  // the same area.
  box.Normalize();
  return {redaction->GetPageNumber(), box, redaction->GetNegative(), Use(redaction->GetText())};
}

// What hides content is never transparent.
core::ColorPt ToOpaque(Color color) {
  // The divisor is a double because integer division would give 0 for each value below 255. So 255
  // becomes 1.0 and 51 becomes 0.2.
  return core::ColorPt(color.r / 255.0, color.g / 255.0, color.b / 255.0);
}

CoreRedactor::Appearance ToCore(const Ref<PDF::RedactorAppearance>& looks) {
  CoreRedactor::Appearance appearance;
  appearance.m_overlay = looks->GetDrawOverlay();
  appearance.m_positive_color = ToOpaque(looks->GetRegionFillColor());
  appearance.m_negative_color = ToOpaque(looks->GetNegativeFillColor());
  appearance.m_border = looks->GetDrawBorder();
  appearance.m_use_overlay_text = looks->GetDrawOverlayText();
  appearance.m_min_font_size = looks->GetMinimumFontSize();
  appearance.m_max_font_size = looks->GetMaximumFontSize();
  appearance.m_text_color = ToOpaque(looks->GetTextColor());
  appearance.m_horiz_alignment = looks->GetHorizontalTextAlignment();
  appearance.m_vert_alignment = looks->GetVerticalTextAlignment();
  appearance.m_mark_removed = looks->GetMarkRemovedContent();
  appearance.m_removed_color = ToOpaque(looks->GetRemovedContentColor());
  return appearance;
}

struct RedactorStatics final : PDF::Redactor::Statics {
  void Redact(const Ref<PDF::PDFDoc>& doc, std::span<const Ref<PDF::RedactorRedaction>> redactions,
              const Ref<PDF::RedactorAppearance>& appearance, bool extended_negative,
              bool page_coordinates) override {
    Guard([&] {
      std::vector<CoreRedactor::Redaction> records;
      records.reserve(redactions.size());
      const core::PDFDoc& target = Use(doc);
      for (const Ref<PDF::RedactorRedaction>& redaction : redactions) {
        records.push_back(ToCore(redaction));
        // Pages count from 1: in a document of 10 pages, 1 and 10 pass while 0 and 11 are refused.
        // The test for a positive number comes first, so a negative one never reaches the cast to
        // unsigned.
        const std::int32_t page = redaction->GetPageNumber();
        // The app would take something for gone that is still there, as when it counts from 0.
        FLX_CHECK(page > 0 && static_cast<std::uint32_t>(page) <= target.GetPageCount(),
                  "There is no page " + std::to_string(page) + " to redact");
      }
      CoreRedactor::Redact(Use(doc), records, ToCore(appearance), extended_negative, page_coordinates);
    });
  }
};
Registration<RedactorStatics> redactor_registration;

}  // namespace

}  // namespace folivex::Internal
