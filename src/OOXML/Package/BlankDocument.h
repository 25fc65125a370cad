#pragma once
#include <memory>

namespace flx::OOXML {
class DocxFile;

// A document with one empty page, which stands in for whatever parts another one lacks.
std::unique_ptr<DocxFile> MakeBlankDocument();

}  // namespace flx::OOXML
