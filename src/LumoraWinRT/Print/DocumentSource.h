#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include <folivex/PDF/Print/PDFPrintManager.h>

#include "LumoraWinRT/Base/Frame.h"

namespace flx::PDF {
class PDFDoc;
}

namespace folivex::PDF {

// How the pages of a job are put on sheets.
struct PrintSettings {
  bool rotates = true;
  bool has_borders = false;
  PrintAnnotations annotations = PrintAnnotations::e_shown;
  PrintScaling scaling = PrintScaling::e_reduce;
  std::int32_t columns = 1, rows = 1;
  // Ascending. Empty for all.
  std::vector<std::uint32_t> pages;
};

// The sheets of one job. Keeps the document, also when the app closes it. Safe to call from any thread.
class CDocumentSource final : public Printing::IPrintDocumentSource, private Internal::LiveObject {
public:
  static Ref<CDocumentSource> New(const Ref<PDFDoc>& doc, PrintSettings settings);
  // Runs in a guard.
  CDocumentSource(const Ref<PDFDoc>& doc, PrintSettings settings);

  void Change(const std::function<void(PrintSettings&)>& change);
  std::uint32_t GetPageCount() const;
  void InvalidatePreview();

  void SetPreviewTarget(const Ref<Printing::IPreviewTarget>& target) override;
  int Paginate(const Printing::JobTicket& ticket, const std::atomic<bool>& cancel) override;
  void MakePage(std::uint32_t sheet, double width, double height) override;
  Printing::Completion MakeDocument(const Printing::JobTicket& ticket,
                                    const Ref<Printing::IPackageTarget>& target,
                                    const std::atomic<bool>& cancel) override;

private:
  struct Pagination;

  template <class T>
  T Get(const T& place) {
    const std::lock_guard lock(m_mutex);
    return place;
  }
  // The numbers of the pages to print. The caller holds the document's lock.
  std::vector<std::uint32_t> GetPages(const PrintSettings& settings) const;
  // Pages that are still on their way would be blank. False when cancelled.
  bool CompleteDocument(const std::atomic<bool>& cancel) const;

  const Internal::HeldPins m_pins;
  flx::PDF::PDFDoc& m_doc;
  std::mutex m_mutex;
  PrintSettings m_settings;
  Ref<Printing::IPreviewTarget> m_preview_target;
  // The last one. It never changes.
  std::shared_ptr<const Pagination> mp_pagination;
};

}  // namespace folivex::PDF
