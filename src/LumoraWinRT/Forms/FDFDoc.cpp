/*
 * Gives the app FDF documents, their fields and iterators over the tree of fields, on top of a
 * core SDFDoc. A document object holds just the SDFDoc and puts a core FDFDoc around it for each
 * call that needs one. The asynchronous saves do the same inside their work. An iterator walks a
 * list of the tree that is taken when it is made, and its fields keep that list so they can build
 * full names without a search. Documents that are created or read here own their SDFDoc through
 * the lifetime that Wrap makes, while one made from the app's SDFDoc shares that document's
 * lifetime.
 */
#include "FDF/FDFDoc.h"

#include <string>

#include <folivex/FDF/FDFDoc.h>
#include <folivex/FDF/FDFField.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Field.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Document/DocumentSaver.h"
#include "LumoraWinRT/Forms/FieldPosition.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "LumoraWinRT/Streams/StreamFilters.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace folivex::Internal {

namespace {

using CoreFDFDoc = flx::FDF::FDFDoc;
using CoreFDFField = flx::FDF::FDFField;

flx::SDF::Obj* FindFields(const CoreFDFDoc& doc) { return flx::SDF::FindArray(doc.FindFDF(), "Fields"); }

// The new value is owned here until Put has returned, so it is freed if Put throws. Only then does
// release() leave it to the dictionary. The other way round a failing Put would leak it.
void PutStored(flx::SDF::Obj& dict, const char* key, const Ref<SDF::Obj>& value) {
  flx::SDF::OwnedValue stored = MakeStoredValue(dict, Use(value));
  dict.Put(key, stored.get());
  stored.release();
}

// FDF fields don't know where they stand in their tree.
struct FDFFieldPlace {
  flx::SDF::Obj* dict;
  // The /Fields array.
  std::shared_ptr<const ListedField> root;
  // What an iterator knows. Null for other fields, whose names take a search of the tree.
  std::shared_ptr<const ListedField> listed = nullptr;

  flx::SDF::Obj* GetSDFObj() const { return dict; }
  // The core field is made anew for each call. Once the watched array is gone it gets null as its
  // root, since the old pointer must not be followed.
  CoreFDFField GetField() const { return CoreFDFField(dict, root->watch.IsGone() ? nullptr : root->dict); }
  // Goes from the field up to the top and puts each /T in front. For "City" below "Address" below
  // "Form" the name grows from "City" to ".City", "Address.City", ".Address.City" and
  // "Form.Address.City". The top has no parent and so gets no dot, and neither does a dictionary
  // without /T.
  flx::UString GetName() const {
    std::u16string name;
    for (const ListedField* node = listed.get(); node; node = node->parent) {
      // The field or one above it may have been removed since the list was made. Its dictionary
      // can't be read then, so the half-built name is dropped and the core searches the tree.
      if (node->watch.IsGone()) return GetField().GetName();
      const flx::SDF::Obj* const part = node->dict->FindObj("T");
      name.insert(0, flx::SDF::GetText(part).Units());
      if (part && node->parent) name.insert(0, 1, u'.');
    }
    return listed ? flx::UString(std::move(name)) : GetField().GetName();
  }
};
// Uses a ListedField just for its watch on the array. It has no parent and stays outside the list
// of fields.
std::shared_ptr<const ListedField> WatchFields(flx::SDF::Obj* fields) {
  return std::make_shared<const ListedField>(fields, nullptr, false);
}

class FDFFieldImpl final : public Holder<FDF::FDFField, FDFFieldPlace> {
public:
  explicit FDFFieldImpl(const FDFFieldPlace& place) : Holder(place, place.dict) {}

  void Assign(const Ref<FDF::FDFField>& other) override { CopyFrom(other); }
  Ref<SDF::Obj> GetValue() override { return FindAttribute("V"); }
  void SetValue(const Ref<SDF::Obj>& value) override {
    // The dictionary is null in a field that an iterator gave at its end, so it has to pass
    // Require before anything is put there.
    Call([&](flx::SDF::Obj* dict) { PutStored(flx::SDF::Require(dict), "V", value); });
  }
  String GetName() override { return Call(&FDFFieldPlace::GetName); }
  String GetPartialName() override {
    return Call([](const FDFFieldPlace& place) { return place.GetField().GetPartialName(); });
  }
  Ref<SDF::Obj> FindAttribute(const String& attrib) override {
    return Call(
        [&](const FDFFieldPlace& place) { return place.GetField().FindAttribute(ToAscii(attrib).c_str()); });
  }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&FDFFieldPlace::GetSDFObj); }
};

struct FDFFieldStatics final : FDF::FDFField::Statics {
  Ref<FDF::FDFField> New(const Ref<SDF::Obj>& field_dict, const Ref<SDF::Obj>& fields_root) override {
    return Guard(field_dict, [&] {
      flx::SDF::Obj* const dict = Use(field_dict);
      flx::SDF::Obj* const root = Use(fields_root);
      // Names are searched from this root, so it must be in the same document as the field. The
      // place below has no listed entry, which is why its full name takes that search.
      FLX_CHECK(dict->GetDoc() == root->GetDoc(), "Objects cannot belong to different documents");
      return Make<FDFFieldImpl>(FDFFieldPlace{dict, WatchFields(root)});
    });
  }
};
Registration<FDFFieldStatics> fdf_field_registration;

struct FDFPosition : FieldPosition {
  FDFPosition(std::shared_ptr<const FieldList> fields, flx::SDF::Obj* fields_array)
      : FieldPosition(std::move(fields)), root(WatchFields(fields_array)) {}
  // Find may first move the position past fields that are gone. At the end the dictionary and the
  // listed entry are null, but the root stays. The listed pointer shares ownership of the whole
  // list, so the entries above the field can still be read when the iterator no longer exists.
  FDFFieldPlace GetPlace() {
    const std::shared_ptr<const ListedField> field = Find();
    return {field ? field->dict : nullptr, root, field};
  }
  std::shared_ptr<const ListedField> root;
};

class FDFFieldIteratorImpl final : public Holder<FDF::FDFFieldIterator, FDFPosition> {
public:
  using Holder::Holder;
  void Next() override {
    Call([](FDFPosition& position) {
      // The core says why that fails.
      if (position.IsAtEnd()) ++flx::FDF::FDFFieldIterator();
      position.Advance();
    });
  }
  Ref<FDF::FDFField> Current() override {
    return Call([](FDFPosition& position) { return Make<FDFFieldImpl>(position.GetPlace()); });
  }
  bool HasNext() override {
    return Call([](FDFPosition& position) { return position.Find() != nullptr; });
  }
  bool Equals(const Ref<Object>& other) override {
    // Compares the dictionaries and not the places in the lists, so iterators made at different
    // times are equal if they stand at the same field. Two that are both at the end are equal as
    // well, since both dictionaries are null. An object of another kind gives false.
    return Call([&](FDFPosition& position) {
      const auto* const iterator = dynamic_cast<const FDFFieldIteratorImpl*>(other.get());
      return iterator && position.GetPlace().dict == Of(*iterator).GetPlace().dict;
    });
  }
};
Registration fdf_field_iterator_registration("folivex.FDF.FDFFieldIterator");

Ref<FDFFieldIteratorImpl> MakeFDFFieldIterator(FDFPosition position) {
  return Make<FDFFieldIteratorImpl>(std::move(position));
}
// Lists inner nodes as well as leaves, because names are built from the parents. Entries point to
// one another, which works because a deque leaves its elements where they are when it grows at the
// end. A vector would move them and break the parent pointers.
FDFPosition ListFields(const CoreFDFDoc& doc) {
  flx::SDF::Obj* const root = FindFields(doc);
  auto fields = std::make_shared<FieldList>();
  std::vector<const ListedField*> path;
  flx::FDF::FieldPathWalk walk(root);
  while (flx::SDF::Obj* const node = walk.Next()) {
    // The path is cut to the nodes above this one. Levels count from 1, so after a leaf at level 3
    // a node at level 2 leaves one entry, its parent, and then joins the path itself. At level 1
    // the path is empty and the parent is null.
    path.resize(walk.GetLevel() - 1);
    path.push_back(&fields->emplace_back(node, path.empty() ? nullptr : path.back(), walk.IsLeaf()));
  }
  return {std::move(fields), root};
}

// The app may have used the output before. A memory filter is reset, another one that can seek
// goes back to its start, and one that can't takes the bytes from where it stands.
void MoveToStart(flx::Filters::Filter& output) {
  if (auto* const memory = dynamic_cast<flx::Filters::MemoryFilter*>(&output)) {
    memory->ResetBuffer();
  } else if (output.CanSeek()) {
    output.Seek(0, flx::Filters::Filter::e_begin);
  }
}

// Both callers run this before they move or write the output, so a filter of the wrong direction
// is refused unchanged. They pass the function's name so that the error tells of the app's call
// and not of this helper.
void CheckOutput(const flx::Filters::Filter& filter, const char* function, const char* message) {
  if (filter.IsInputFilter())
    throw flx::Common::Exception("IS_OUTPUT_FILTER", __LINE__, __FILE__, function, message);
}

// The document is that of the app's SDFDoc, or one of its own.
class FDFDocImpl final : public Holder<FDF::FDFDoc, flx::SDF::SDFDoc*> {
  // The core FDFDoc ends with the call, so a function may return what belongs to the SDFDoc but no
  // pointer or reference to fdf itself.
  template <class F, class... Args>
  auto CallFDF(F function, const Args&... args) {
    return Call([&](flx::SDF::SDFDoc& doc) {
      CoreFDFDoc fdf(doc);
      return Invoke(function, fdf, Use(args)...);
    });
  }
  // The function is moved into work that can outlast this call, so it must hold what it uses by
  // value, as the callers do with [=]. A reference to a caller's argument would dangle.
  template <class F, class... Needed>
  auto Save(F function, const Ref<Needed>&... needed) {
    return CallAsync(
        [function = std::move(function)](flx::SDF::SDFDoc& doc) {
          SaveTarget target;
          DocumentSaver saver(doc, target, CoreFDFDoc::s_header);
          return function(saver);
        },
        needed...);
  }
  template <class F, class... Needed>
  auto SaveXFDF(F function, const Ref<Needed>&... needed) {
    return CallAsync(
        [function = std::move(function)](flx::SDF::SDFDoc& doc) {
          // Held until the function has returned, since the core reads the document all that time.
          const CallLock lock(doc);
          return function(CoreFDFDoc(doc));
        },
        needed...);
  }

public:
  using Holder::Holder;
  void Close() override { Dispose(); }
  bool IsModified() override { return Call(&flx::SDF::SDFDoc::IsModified); }

  Ref<IAsyncOperation<Ref<Buffer>>> SaveToBufferAsync() override {
    return Save([](DocumentSaver& saver) { return saver.CopyToBuffer(CoreFDFDoc::s_save_flags); });
  }
  Ref<IAsyncAction> SaveAsync(const String& path) override {
    return Save([=](DocumentSaver& saver) {
      NamingFile(path, [&] { saver.SaveToPath(Use(path), CoreFDFDoc::s_save_flags); });
    });
  }
  Ref<IAsyncAction> SaveAsync(const Ref<Filters::IFilter>& filter) override {
    return Save(
        [=](DocumentSaver& saver) {
          flx::Filters::Filter& output = Use(filter);
          CheckOutput(output, "folivex::FDF::FDFDoc::SaveAsync",
                      "Failed saving FDF: Destination filter does not have write permissions.");
          MoveToStart(output);
          saver.CopyTo(output, CoreFDFDoc::s_save_flags);
        },
        filter);
  }
  Ref<IAsyncOperation<Ref<Buffer>>> SaveAsXFDFToBufferAsync() override {
    return SaveXFDF([](const CoreFDFDoc& doc) {
      return Ref<Buffer>(Make<Buffer>(flx::Common::AsBytes(doc.SaveAsXFDF())));
    });
  }
  Ref<IAsyncAction> SaveAsXFDFAsync(const String& path) override {
    return SaveXFDF([=](const CoreFDFDoc& doc) { NamingFile(path, [&] { doc.SaveAsXFDF(Use(path)); }); });
  }
  Ref<IAsyncAction> SaveAsXFDFAsync(const Ref<Filters::IFilter>& filter) override {
    return SaveXFDF(
        [=](const CoreFDFDoc& doc) {
          flx::Filters::Filter& output = Use(filter);
          CheckOutput(output, "folivex::FDF::FDFDoc::SaveAsXFDFAsync",
                      "Failed saving XFDF: Destination filter does not have write permissions.");
          doc.SaveAsXFDF(output, true);
          // A stream that held something longer before would keep its old tail behind the new
          // XFDF, so it is cut here. The flush comes last, when nothing more will be written.
          if (auto* const stream = dynamic_cast<StreamWriter*>(&output)) stream->Truncate();
          flx::Filters::FlushFilterChain(output);
        },
        filter);
  }
  String SaveAsXFDF() override {
    return CallFDF([](const CoreFDFDoc& doc) { return doc.SaveAsXFDF(); });
  }

  Ref<SDF::Obj> GetTrailer() override { return Call(&flx::SDF::SDFDoc::GetTrailer); }
  Ref<SDF::Obj> GetRoot() override { return Call(&flx::SDF::SDFDoc::GetRoot); }
  Ref<SDF::Obj> GetFDF() override { return CallFDF(&CoreFDFDoc::FindFDF); }
  Ref<SDF::SDFDoc> GetSDFDoc() override {
    return Call([](flx::SDF::SDFDoc& doc) { return &doc; });
  }
  String GetPDFFileName() override { return CallFDF(&CoreFDFDoc::GetPDFFileName); }
  void SetPDFFileName(const String& name) override { CallFDF(&CoreFDFDoc::SetPDFFileName, name); }
  Ref<SDF::Obj> GetID() override {
    return CallFDF([](const CoreFDFDoc& doc) {
      // Reads use FindFDF and cope with null, which here means that there is no ID. SetID writes
      // through GetFDF instead, whose result it uses without such a test.
      const flx::SDF::Obj* const fdf = doc.FindFDF();
      return fdf ? fdf->FindObj("ID") : nullptr;
    });
  }
  void SetID(const Ref<SDF::Obj>& id) override {
    CallFDF([&](const CoreFDFDoc& doc) { PutStored(*doc.GetFDF(), "ID", id); });
  }

  Ref<FDF::FDFFieldIterator> GetFieldIterator() override {
    return CallFDF([](const CoreFDFDoc& doc) { return MakeFDFFieldIterator(ListFields(doc)); });
  }
  // Compares full names leaf by leaf and stops at the first match. The name of an inner node
  // matches no leaf unless a leaf has it too, and a name that isn't found leaves the iterator at
  // the end instead of giving null.
  Ref<FDF::FDFFieldIterator> GetFieldIterator(const String& field_name) override {
    return CallFDF([&](const CoreFDFDoc& doc) {
      const flx::UString name = Use(field_name);
      FDFPosition position = ListFields(doc);
      while (!position.IsAtEnd() && position.GetPlace().GetName() != name) position.Advance();
      return MakeFDFFieldIterator(std::move(position));
    });
  }
  // Searches through the core's own iterator and not through a list. If the field that comes back
  // has no dictionary, the app gets null.
  Ref<FDF::FDFField> GetField(const String& field_name) override {
    return CallFDF(
        [&](const CoreFDFDoc& doc) { return WrapField(doc, *doc.GetFieldIterator(Use(field_name))); });
  }
  Ref<FDF::FDFField> FieldCreate(const String& field_name, PDF::FieldType type,
                                 const String& value) override {
    return CallFDF([&](CoreFDFDoc& doc) {
      return WrapField(doc, doc.FieldCreate(Use(field_name), Use(type), Use(value)));
    });
  }
  Ref<FDF::FDFField> FieldCreate(const String& field_name, PDF::FieldType,
                                 const Ref<SDF::Obj>& value) override {
    // The field doesn't exist yet when its value is made, so the trailer is given as the
    // dictionary that ties the value to this document. A value that is refused then leaves no new
    // field behind.
    return CallFDF([&](CoreFDFDoc& doc) {
      // May be refused, so it comes first.
      flx::SDF::OwnedValue stored(value ? MakeStoredValue(*doc.GetSDFDoc().GetTrailer(), Use(value))
                                        : nullptr);
      const CoreFDFField field = doc.FieldCreate(Use(field_name));
      // With no value, or no dictionary to hold it, nothing is put and the owner frees what it
      // has. As in PutStored, release() has to follow Put.
      if (stored && field.GetSDFObj()) {
        field.GetSDFObj()->Put("V", stored.get());
        stored.release();
      }
      return WrapField(doc, field);
    });
  }

  void MergeAnnots(const String& command_file, const String& permitted_user) override {
    CallFDF([&](CoreFDFDoc& doc) { doc.MergeXFDF(Use(command_file), Use(permitted_user)); });
  }

private:
  // The /Fields array is looked up only now, after the core has created or found the field, so an
  // array that came with a new field is seen too. No listed entry is set, which leaves the full
  // name to the core's search.
  static Ref<FDF::FDFField> WrapField(const CoreFDFDoc& doc, const CoreFDFField& field) {
    return field.GetSDFObj()
               ? Make<FDFFieldImpl>(FDFFieldPlace{field.GetSDFObj(), WatchFields(FindFields(doc))})
               : nullptr;
  }
};

// Copies what it is given, since that may be gone when the work begins.
Ref<IAsyncOperation<Ref<FDF::FDFDoc>>> ReadXFDF(std::span<const std::uint8_t> xfdf) {
  return GuardAsync([xfdf = std::vector<std::uint8_t>(xfdf.begin(), xfdf.end())] {
    return CoreFDFDoc::CreateFromXFDF(std::make_unique<flx::Filters::ExtBufInputFilter>(xfdf));
  });
}

struct FDFDocStatics final : FDF::FDFDoc::Statics {
  Ref<FDF::FDFDoc> New() override {
    return Guard([] { return CoreFDFDoc(); });
  }
  Ref<FDF::FDFDoc> New(const String& path) override {
    return Guard([&] {
      return NamingFile(path, [&] { return CoreFDFDoc(std::make_unique<flx::SDF::SDFDoc>(Use(path))); });
    });
  }
  Ref<FDF::FDFDoc> New(std::span<const std::uint8_t> file) override {
    return Guard([&] { return CoreFDFDoc(std::make_unique<flx::SDF::SDFDoc>(file, false)); });
  }
  Ref<FDF::FDFDoc> New(const Ref<Filters::IFilter>& filter) override {
    return Guard([&] { return CoreFDFDoc(TakeInput(filter)); });
  }
  Ref<FDF::FDFDoc> New(const Ref<SDF::SDFDoc>& doc) override {
    return Guard(doc, [&] {
      flx::SDF::SDFDoc& sdf_doc = Use(doc);
      // The new object takes a share in this lifetime, so the SDFDoc stays for as long as either
      // object needs it.
      const LifetimePtr& lifetime = HolderBase::Of(*doc).GetLifetime();
      const auto* const owner = dynamic_cast<LifetimeOf<core::PDFDoc>*>(lifetime.Get());
      // Accepts just an SDFDoc that is a core PDFDoc's own. The cast finds out whether the
      // lifetime belongs to a PDFDoc, and the address whether this is its SDFDoc and not another
      // that the lifetime keeps. A document from an FDFDoc that Wrap made has another kind of
      // lifetime, so the cast gives null and it is refused.
      if (!owner || &owner->GetCore().GetSDFDoc() != &sdf_doc) {
        throw flx::Common::Exception("sdfdoc->m_owner", __LINE__, __FILE__, "folivex::FDF::FDFDoc::FDFDoc",
                                     "Doc is owned by another FDFDoc");
      }
      return Make<FDFDocImpl>(&sdf_doc, lifetime);
    });
  }

  Ref<IAsyncOperation<Ref<FDF::FDFDoc>>> CreateFromXFDFAsync(const Ref<Buffer>& xfdf) override {
    return ReadXFDF(xfdf->GetBytes());
  }
  Ref<IAsyncOperation<Ref<FDF::FDFDoc>>> CreateFromXFDFAsync(std::span<const std::uint8_t> xfdf) override {
    return ReadXFDF(xfdf);
  }
  Ref<IAsyncOperation<Ref<FDF::FDFDoc>>> CreateFromXFDFAsync(const String& path_or_xfdf) override {
    return GuardAsync([=] { return CoreFDFDoc::CreateFromXFDF(Use(path_or_xfdf)); });
  }
  Ref<IAsyncOperation<Ref<FDF::FDFDoc>>> CreateFromXFDFAsync(const Ref<Filters::IFilter>& filter) override {
    return GuardAsync(
        [=] {
          // Comes before TakeInput, so a filter that can't be read is refused before it is taken.
          if (!Use(filter).IsInputFilter()) {
            throw flx::Common::Exception(
                "IS_INPUT_FILTER", __LINE__, __FILE__, "folivex::FDF::FDFDoc::CreateFromXFDFAsync",
                "Failed opening XFDF: Destination filter does not have read permissions.");
          }
          return CoreFDFDoc::CreateFromXFDF(TakeInput(filter));
        },
        filter);
  }
};
Registration<FDFDocStatics> fdf_doc_registration;

}  // namespace

// The result is a new core FDFDoc around the held SDFDoc and doesn't keep it. The app's object
// must outlive what is returned here.
flx::FDF::FDFDoc Use(const Ref<FDF::FDFDoc>& doc) { return CoreFDFDoc(*FDFDocImpl::Of(*doc)); }
Ref<FDF::FDFDoc> Wrap(flx::FDF::FDFDoc&& doc) {
  // Fetched before the move, because doc can't be asked for it afterwards. The pointer stays good
  // since the SDFDoc keeps its address when the FDFDoc around it moves.
  flx::SDF::SDFDoc* const sdf_doc = &doc.GetSDFDoc();
  return Make<FDFDocImpl>(sdf_doc, MakeLifetime(std::make_unique<CoreFDFDoc>(std::move(doc))));
}

}  // namespace folivex::Internal
