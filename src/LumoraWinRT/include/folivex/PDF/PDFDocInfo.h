#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class Date;

// What a document says about itself. Texts that are missing are empty, and their objects null. Metadata in
// XML stays as it is.
class PDFDocInfo : public virtual IClosable {
public:
  virtual String GetTitle() = 0;
  virtual Ref<SDF::Obj> GetTitleObj() = 0;
  virtual void SetTitle(const String& title) = 0;
  virtual String GetAuthor() = 0;
  virtual Ref<SDF::Obj> GetAuthorObj() = 0;
  virtual void SetAuthor(const String& author) = 0;
  virtual String GetSubject() = 0;
  virtual Ref<SDF::Obj> GetSubjectObj() = 0;
  virtual void SetSubject(const String& subject) = 0;
  virtual String GetKeywords() = 0;
  virtual Ref<SDF::Obj> GetKeywordsObj() = 0;
  virtual void SetKeywords(const String& keywords) = 0;
  // The program that made the original of the document.
  virtual String GetCreator() = 0;
  virtual Ref<SDF::Obj> GetCreatorObj() = 0;
  virtual void SetCreator(const String& creator) = 0;
  // The program that made the PDF file.
  virtual String GetProducer() = 0;
  virtual Ref<SDF::Obj> GetProducerObj() = 0;
  virtual void SetProducer(const String& producer) = 0;

  // The year is 0 when there is no date.
  virtual Ref<Date> GetCreationDate() = 0;
  virtual void SetCreationDate(const Ref<Date>& date) = 0;
  virtual Ref<Date> GetModDate() = 0;
  virtual void SetModDate(const Ref<Date>& date) = 0;

  // The document's trailer, whose "Info" has all this.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

}  // namespace folivex::PDF
