#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "PDF/Content/Read/ElementReaderImpl.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/DispCache/DispListFrame.h"

namespace flx::PDF {

// The content reader, with its operators taken from the document's display cache as far as that has them. It
// gives the same elements and errors, and shares decoded images among all who draw the page.
//
// The cache's worker reads the document meanwhile and may go on after End, so all who change the document
// must hold its lock.
class DispListReader : public ElementReaderImpl {
public:
  DispListReader() = default;
  ~DispListReader() override;

  void Begin(const Page& page, OCG::Context* context = nullptr) override;
  // For content that the page begun last draws. That page must still exist.
  void Begin(SDF::Obj* content_stream, SDF::Obj* resources = nullptr, OCG::Context* context = nullptr,
             bool ignore_matrix = false) override;
  bool End() override;
  void EndAll() override;

  bool UseCachedImages() override { return m_disp && m_caches_images; }
  CachedImageHandle GetCachedImage(Element& image, const CachedImageRequest& request) override;
  CachedImageHandle GetCachedChildMask(Element& image, const CachedImageRequest& request) override;
  void SetInterruptFlag(const std::atomic<bool>* flag) override { mp_interrupt = flag; }

protected:
  // Starting a worker costs more than scanning a short page, and most are read only once. Deferred, their
  // recording starts when they are read again.
  explicit DispListReader(bool defers_short_pages) : m_defers_short_pages(defers_short_pages) {}

  // The begins of the content reader then read nothing but streams.
  void ForgetPage() { mp_page = nullptr; }
  IRecordedContent* OpenRecords(int level, const SDF::Obj& content, const SDF::Obj* resources) override;

private:
  void CloseRecords() override { Abandon(); }
  const DispView* AcquireBuild(const SDF::Obj& content);
  void StartRecording();
  const DispView* FindNestedView(const SDF::Obj& content, const SDF::Obj* resources) const;
  void Release();
  void Abandon();

  const bool m_defers_short_pages = false;
  SDF::Obj* mp_page = nullptr;
  const std::atomic<bool>* mp_interrupt = nullptr;
  // Held while there are levels.
  DispHandle m_disp;
  bool m_caches_images = false;
  bool m_is_deferred = false;
  // By level.
  std::vector<std::unique_ptr<DispListFrame>> m_frames;
};

}  // namespace flx::PDF
