/*
 * Chooses for each level of content whether its operators come from recorded views or from
 * scanning. OpenRecords gives the base reader a frame to read from, or null to have the stream
 * scanned. Level 0 acquires the page's build, and deeper levels look up their views in it. The
 * build is held until the outermost level ends or the reader is abandoned.
 */
#include "PDF/DispCache/DispListReader.h"

#include "Common/Exception.h"
#include "PDF/DispCache/DispListBuilder.h"
#include "PDF/Image/Draw/CachedImage.h"
#include "PDF/Pages/Page.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// Whether scanning a page or stream takes less time than waiting for the worker to get to it.
bool IsShort(const SDF::Obj& content) {
  // 32768 bytes, compared with the Length entries, so before any decoding. A page with several
  // content streams counts their sum.
  constexpr double max_stored_size = 32 << 10;
  const auto get_size = [](const SDF::Obj* stream) {
    return stream && stream->IsStream() ? SDF::AsNumber(stream->FindObj(SDF::e_Length)).value_or(0) : 0;
  };
  try {
    const SDF::Obj* const contents = content.IsStream() ? &content : content.FindObj(SDF::e_Contents);
    double size = get_size(contents);
    for (std::size_t i = 0; contents && contents->IsArray() && i < contents->Size(); ++i)
      size += get_size(contents->GetAt(i));
    return size <= max_stored_size;
  } catch (const Common::Exception&) {
    // Content whose size can't be read counts as short, so no reader waits for a view of it that
    // is still being recorded.
    return true;
  }
}

}  // namespace

DispListReader::~DispListReader() { Abandon(); }

void DispListReader::Begin(const Page& page, OCG::Context* context) {
  const SDF::SDFDoc* const doc = page.IsValid() ? page.GetSDFObj()->GetDoc() : nullptr;
  FLX_CHECK(doc, "The page is not valid");
  // Set before the base begins, because AcquireBuild takes the page from here.
  mp_page = page.GetSDFObj();
  ElementReaderImpl::Begin(page, context);
}

void DispListReader::Begin(SDF::Obj* content_stream, SDF::Obj* resources, OCG::Context* context,
                           bool ignore_matrix) {
  // Without a page begun earlier there is no build to look in, so this fails the check below.
  const SDF::SDFDoc* const doc = content_stream && mp_page ? content_stream->GetDoc() : nullptr;
  FLX_CHECK(doc, "The object is not valid");
  ElementReaderImpl::Begin(content_stream, resources, context, ignore_matrix);
}

bool DispListReader::End() {
  // Ending a nested level keeps the build, as the levels around it still read from their frames.
  if (GetLevelCount() <= 1) Release();
  return ElementReaderImpl::End();
}

void DispListReader::EndAll() {
  Abandon();
  while (GetLevelCount() > 0) End();
}

IRecordedContent* DispListReader::OpenRecords(int level, const SDF::Obj& content, const SDF::Obj* resources) {
  // The page was short, but what it draws is not.
  if (level > 0 && m_is_deferred && !IsShort(content)) StartRecording();
  const DispView* const view = level == 0 ? AcquireBuild(content) : FindNestedView(content, resources);
  // An unfinished view is refused while recording is deferred, as no worker was started for it
  // here, and also for short content. A closed view is used whatever its size.
  if (!view || (!view->IsClosed() && (m_is_deferred || IsShort(content)))) return nullptr;
  while (level >= std::ssize(m_frames)) m_frames.push_back(std::make_unique<DispListFrame>(*m_disp));
  // Frames are held by pointer, so those of outer levels stay where they are when the vector
  // grows.
  m_frames[level]->Open(*view, mp_interrupt);
  return m_frames[level].get();
}

// Holds the page's build only if that has a view of the content.
const DispView* DispListReader::AcquireBuild(const SDF::Obj& content) {
  if (!mp_page) return nullptr;
  SDF::DocImpl& doc = mp_page->GetDoc()->GetImpl();
  // Only scanning finds the violations.
  if (doc.GetPDFALevel() != 0) return nullptr;
  DispCache& cache = doc.CreateTempCache();
  // All three must hold. A page that the cache already has is not deferred, so its second reading
  // passes the builder and starts the recording.
  m_is_deferred = m_defers_short_pages && !cache.IsCached(mp_page) && IsShort(*mp_page);
  m_disp = cache.GetDispView(mp_page, m_is_deferred ? nullptr : BuildDispList);
  if (!m_disp) return nullptr;
  m_caches_images = doc.GetCacheSet().MayCacheImages();
  // Level 0 may also be a stream that the page draws, which has a view only if the build has come
  // across it.
  const DispView* const view =
      &content == mp_page ? &m_disp->GetPageView() : m_disp->FindDispView(content.GetDirect());
  if (!view) Release();
  return view;
}

void DispListReader::StartRecording() {
  // Left set, this would make OpenRecords go on refusing views that are still being recorded.
  m_is_deferred = false;
  mp_page->GetDoc()->GetImpl().CreateTempCache().GetDispView(mp_page, BuildDispList);
}

const DispView* DispListReader::FindNestedView(const SDF::Obj& content, const SDF::Obj* resources) const {
  const DispView* const view = m_disp ? m_disp->FindDispView(content.GetDirect()) : nullptr;
  if (!view) return nullptr;
  // Its inline images were measured by its own resources, which don't count for a glyph.
  const SDF::Obj* const own_resources = content.FindObj(SDF::e_Resources);
  // Compares the dictionaries by address. A stream without resources of its own always passes,
  // while one whose own dictionary is not the one in use gets scanned.
  return !own_resources || own_resources == resources ? view : nullptr;
}

void DispListReader::Release() {
  // The frames refer to the build, so they go before the handle that holds it.
  m_frames.clear();
  m_is_deferred = false;
  m_disp.Release();
}

void DispListReader::Abandon() {
  m_frames.clear();
  m_is_deferred = false;
  m_disp.Abandon();
}

CachedImageHandle DispListReader::GetCachedImage(Element& image, const CachedImageRequest& request) {
  // Without a build there is nowhere to share decoded images, so the base reader supplies this
  // one.
  if (!m_disp) return ElementReaderImpl::GetCachedImage(image, request);
  return m_disp->GetCachedImage(image, request, true);
}

CachedImageHandle DispListReader::GetCachedChildMask(Element& image, const CachedImageRequest& request) {
  if (!m_disp) return ElementReaderImpl::GetCachedChildMask(image, request);
  return m_disp->GetCachedImage(image, request, false);
}

}  // namespace flx::PDF
