/*
 * Opens a document built by PagesDoc for the cache tests, with its own temporary folder and cache
 * settings, and gives access to its cache, pages and cache files.
 */
#pragma once
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "PDF/Content/PagesDoc.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/Lumora.h"
#include "Platform/Scratch.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

// A document as a view would show it, with a temporary folder of its own.
class CachedDoc {
public:
  explicit CachedDoc(PagesDoc pages, const DispCache::Settings& settings = {}) {
    Lumora::SetTempPath({temp.Path(""), UString::e_utf8});
    // The settings reach the document as the global default while it opens, and are reset at once
    // so that later documents do not get them.
    SDF::DocCacheSet::SetDefaultSettings(settings);
    doc.emplace(pages.Finish().Bytes());
    SDF::DocCacheSet::SetDefaultSettings({});
    mp_shown_mark = GetSDFDoc()->GetImpl().GetCacheSet().MarkAsShown();
  }
  ~CachedDoc() { Lumora::SetTempPath({}); }

  SDF::SDFDoc* GetSDFDoc() { return &doc->GetSDFDoc(); }
  DispCache& GetCache() { return GetSDFDoc()->GetImpl().CreateTempCache(); }
  SDF::Obj* GetPage(unsigned page) { return doc->GetPage(page).GetSDFObj(); }
  // The names of the cache's files.
  std::vector<std::string> ListFiles() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(temp.Path("")))
      if (entry.path().extension() == ".flx") names.push_back(entry.path().filename());
    return names;
  }

  // Members are destroyed in reverse order, so the document closes before the folder it uses goes.
  Scratch temp;
  std::optional<PDFDoc> doc;

private:
  std::shared_ptr<const void> mp_shown_mark;
};

}  // namespace flx::PDF
