#pragma once
#include "PDF/Annots/Annot.h"

namespace flx::PDF::Annots {

// Content in a box of 20 by 20. The second part starts with the annotation's colour as its fill colour.
struct IconArt {
  const char *uncolored, *colored;
};

namespace Icons {
extern const IconArt comment, key, help, new_paragraph, paragraph, insert, note;
extern const IconArt graph, push_pin, paperclip, tag;
extern const IconArt speaker, mic;
}  // namespace Icons

// Makes the icon the normal appearance, upright on a page with that rotation.
void WriteIconAppearance(Annot& annot, const IconArt& art, Page::Rotate page_rotation = Page::e_0);

}  // namespace flx::PDF::Annots
