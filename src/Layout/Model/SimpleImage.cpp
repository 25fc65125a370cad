/*
 * Dumps a picture's size as whole twentieths of a point, so 12.5 points become 250.
 */
#include "Layout/Model/SimpleImage.h"

#include "Common/Numbers.h"
#include "Layout/Base/Dump.h"

namespace flx::Layout {

void SimpleImage::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "Image")
      .PutInt("Size.Width", Common::Round(m_width * 20))
      .PutInt("Size.Height", Common::Round(m_height * 20));
}

}  // namespace flx::Layout
