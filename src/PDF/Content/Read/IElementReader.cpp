#include "PDF/Content/Read/IElementReader.h"

#include "Common/Exception.h"
#include "PDF/Image/Draw/CachedImage.h"

namespace flx::PDF {

CachedImageHandle IElementReader::GetCachedImage(Element&, const CachedImageRequest&) {
  FLX_CHECK(false, "Not Implemented");
}

CachedImageHandle IElementReader::GetCachedChildMask(Element&, const CachedImageRequest&) {
  FLX_CHECK(false, "Not Implemented");
}

Element* NextSkippingErrors(IElementReader& reader, const ContentErrorHandler& on_error) {
  // So many in a row are no content any more, and exceptions are slow.
  constexpr int max_failures = 1000;
  for (int failures = 0; failures < max_failures; ++failures) {
    try {
      return reader.Next();
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception& error) {
      if (on_error) on_error(error);
    }
  }
  return nullptr;
}

}  // namespace flx::PDF
