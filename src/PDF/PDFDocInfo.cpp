/*
 * Gives access to the entries of the Info dictionary that the trailer refers to. The getters look
 * an entry up through FindEntry and turn it into a text or a Date. The setters get a string from
 * FindOrCreateEntry, which makes the dictionary and the entry where needed, and then overwrite
 * that string in place. Dates go through the two free functions, so code that has just a trailer
 * takes the same path.
 */
#include "PDF/PDFDocInfo.h"

#include "SDF/Obj.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

constexpr char s_pdfx_conformance[] = "GTS_PDFXConformance";

// Accepts a null trailer. An Info that is no dictionary counts as missing, so FindOrCreateEntry
// replaces it.
Obj* FindInfo(const Obj* trailer) {
  Obj* const info = trailer ? trailer->FindObj(SDF::e_Info) : nullptr;
  return info && info->IsDict() ? info : nullptr;
}

}  // namespace

Obj* PDFDocInfo::FindEntry(const SDF::Name& key) const {
  const Obj* const info = FindInfo(mp_trailer);
  return info ? info->FindObj(key) : nullptr;
}

// Creating the dictionary needs a trailer that isn't null, because the trailer's document makes
// it.
Obj* PDFDocInfo::FindOrCreateEntry(const SDF::Name& key) {
  Obj* info = FindInfo(mp_trailer);
  if (!info) {
    info = mp_trailer->GetDoc()->CreateIndirectDict();
    mp_trailer->Put(SDF::e_Info, info);
  }
  Obj* const entry = info->FindObj(key);
  // Some producers share one indirect string between several entries.
  const bool is_own = entry && entry->IsString() && !SDF::GetReference(entry);
  // An entry that is a reference gets a new direct string. If Title and Author refer to the same
  // string, SetTitle changes the title and leaves the author as it was.
  return is_own ? entry : info->PutString(key, "");
}

UString PDFDocInfo::GetText(const SDF::Name& key) const { return SDF::GetText(FindEntry(key)); }

Date PDFDocInfo::GetDate(const SDF::Name& key) const {
  // An entry of another type counts as no date.
  Obj* const entry = FindEntry(key);
  return entry && entry->IsString() ? Date(entry) : Date();
}

UString PDFDocInfo::GetTitle() const { return GetText(SDF::e_Title); }
void PDFDocInfo::SetTitle(const UString& title) { FindOrCreateEntry(SDF::e_Title)->SetString(title); }
UString PDFDocInfo::GetAuthor() const { return GetText("Author"); }
void PDFDocInfo::SetAuthor(const UString& author) { FindOrCreateEntry("Author")->SetString(author); }
UString PDFDocInfo::GetSubject() const { return GetText("Subject"); }
void PDFDocInfo::SetSubject(const UString& subject) { FindOrCreateEntry("Subject")->SetString(subject); }
UString PDFDocInfo::GetKeywords() const { return GetText("Keywords"); }
void PDFDocInfo::SetKeywords(const UString& keywords) { FindOrCreateEntry("Keywords")->SetString(keywords); }
UString PDFDocInfo::GetCreator() const { return GetText(SDF::e_Creator); }
void PDFDocInfo::SetCreator(const UString& creator) { FindOrCreateEntry(SDF::e_Creator)->SetString(creator); }
UString PDFDocInfo::GetProducer() const { return GetText(SDF::e_Producer); }
void PDFDocInfo::SetProducer(const UString& producer) {
  FindOrCreateEntry(SDF::e_Producer)->SetString(producer);
}
UString PDFDocInfo::GetPDFXConformance() const { return GetText(s_pdfx_conformance); }
void PDFDocInfo::SetPDFXConformance(const UString& conformance) {
  FindOrCreateEntry(s_pdfx_conformance)->SetString(conformance);
}

Date PDFDocInfo::GetCreationDate() const { return GetDate(SDF::e_CreationDate); }
void PDFDocInfo::SetCreationDate(const Date& date) { IMPL_FLX_PDFDocInfoSetCreationDate(mp_trailer, date); }
Date PDFDocInfo::GetModDate() const { return GetDate(SDF::e_ModDate); }
void PDFDocInfo::SetModDate(const Date& date) { IMPL_FLX_PDFDocInfoSetModDate(mp_trailer, date); }

// The date is a copy, so Update leaves the caller's Date object alone.
void IMPL_FLX_PDFDocInfoSetCreationDate(Obj* trailer, Date date) {
  date.Update(PDFDocInfo(trailer).FindOrCreateEntry(SDF::e_CreationDate));
}

void IMPL_FLX_PDFDocInfoSetModDate(Obj* trailer, Date date) {
  date.Update(PDFDocInfo(trailer).FindOrCreateEntry(SDF::e_ModDate));
}

}  // namespace flx::PDF
