#pragma once
#include "Common/Text/UString.h"
#include "SDF/Date.h"

namespace flx::SDF {
class Name;
}

namespace flx::PDF {

// What a document's Info dictionary says about it: a handle on the trailer, which owns nothing. Reading
// creates nothing; texts that are missing are empty.
class PDFDocInfo {
public:
  explicit PDFDocInfo(SDF::Obj* trailer) : mp_trailer(trailer) {}

  UString GetTitle() const;
  void SetTitle(const UString& title);
  UString GetAuthor() const;
  void SetAuthor(const UString& author);
  UString GetSubject() const;
  void SetSubject(const UString& subject);
  UString GetKeywords() const;
  void SetKeywords(const UString& keywords);
  // The program that made the original of the document.
  UString GetCreator() const;
  void SetCreator(const UString& creator);
  // The program that made the PDF file.
  UString GetProducer() const;
  void SetProducer(const UString& producer);
  // As in "PDF/X-1:2001".
  UString GetPDFXConformance() const;
  void SetPDFXConformance(const UString& conformance);

  // The year is 0 when there is no date.
  Date GetCreationDate() const;
  void SetCreationDate(const Date& date);
  Date GetModDate() const;
  void SetModDate(const Date& date);

  // Null when there is none.
  SDF::Obj* FindEntry(const SDF::Name& key) const;
  // A string.
  SDF::Obj* FindOrCreateEntry(const SDF::Name& key);

private:
  UString GetText(const SDF::Name& key) const;
  Date GetDate(const SDF::Name& key) const;

  SDF::Obj* mp_trailer;
};

// The entries are found or created in the Info dictionary of the trailer.
void IMPL_FLX_PDFDocInfoSetCreationDate(SDF::Obj* trailer, Date date);
void IMPL_FLX_PDFDocInfoSetModDate(SDF::Obj* trailer, Date date);

}  // namespace flx::PDF
