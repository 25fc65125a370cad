#pragma once
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "OOXML/Package/DOCXFile.h"
#include "OOXML/Package/TextPackage.h"

namespace flx::OOXML {

// By name, without the folder "word". Each part is related to the main document: "header1.xml" has the id
// "header1", and its name tells its type.
using Parts = std::map<std::string, std::string>;

inline std::string Relationships(const Parts& parts) {
  std::string relationships;
  for (const auto& [name, text] : parts) {
    const std::string id = name.substr(0, name.rfind('.'));
    const std::string base = id.substr(id.rfind('/') + 1);
    const std::string type = base.substr(0, base.find_first_of("0123456789"));
    relationships += "<Relationship Id='" + id + "' Type='urn:r/" + type + "' Target='" + name + "'/>";
  }
  return "<Relationships>" + relationships + "</Relationships>";
}

inline std::unique_ptr<DocxFile> MakePackageOfParts(const Parts& parts) {
  return std::make_unique<DocxFile>(std::make_unique<TextPackage>(parts));
}

// A document with this body. Names need no prefix and no namespace.
inline std::unique_ptr<DocxFile> MakePackage(const std::string& body, const Parts& parts = {}) {
  Parts all = {{"_rels/.rels",
                "<Relationships><Relationship Id='d' Type='urn:r/officeDocument' "
                "Target='word/document.xml'/></Relationships>"},
               {"word/document.xml", "<document><body>" + body + "</body></document>"},
               {"word/_rels/document.xml.rels", Relationships(parts)}};
  for (const auto& [name, text] : parts) all["word/" + name] = text;
  return MakePackageOfParts(all);
}

}  // namespace flx::OOXML
