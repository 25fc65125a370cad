#include "SDF/SDFDoc.h"

#include <functional>
#include <string>

#include <folivex/Filters/Filters.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Document/DocumentSaver.h"
#include "LumoraWinRT/SDF/LockLevels.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Security/SecurityManager.h"
#include "SDF/Values.h"

namespace folivex::Internal {

namespace {

using CoreDoc = flx::SDF::SDFDoc;

bool OpenWithoutPassword(flx::SDF::DocImpl& doc) {
  const auto info = doc.GetDocSecHdlrInfo();
  if (!info) return true;
  // Fails for a kind of encryption that the kit doesn't know. Whatever fails from then on is the answer.
  flx::SDF::SecurityManager::Instance().GetSecurityHandler(info->filter, info->key_length, info->version);
  try {
    return doc.InitSecurityHandler(nullptr, true);
  } catch (const flx::Common::Exception&) {
    return false;
  }
}

// Without a header nothing takes the file for a PDF file.
std::string ChooseSavedHeader(const CoreDoc& doc, const String& header) {
  if (std::string chosen = ToAscii(header).c_str(); !chosen.empty()) return chosen;
  const std::string& own = doc.GetImpl().GetFileStructure().header;
  return own.empty() ? "%PDF-1.7" : own;
}

// What makes objects, for classes over a set of them. They store names in different ways.
template <class Interface, std::string (*encode_name)(const String&)>
class ObjMaker : public Holder<Interface, CoreDoc*> {
public:
  using Holder<Interface, CoreDoc*>::Holder;
  Ref<SDF::Obj> CreateIndirectName(const String& name) override {
    return this->Call([&](CoreDoc& doc) { return doc.CreateIndirectName(encode_name(name).c_str()); });
  }
  Ref<SDF::Obj> CreateIndirectArray() override { return this->Call(&CoreDoc::CreateIndirectArray, 0); }
  Ref<SDF::Obj> CreateIndirectBool(bool value) override {
    return this->Call(&CoreDoc::CreateIndirectBool, value);
  }
  Ref<SDF::Obj> CreateIndirectDict() override { return this->Call(&CoreDoc::CreateIndirectDict); }
  Ref<SDF::Obj> CreateIndirectNull() override { return this->Call(&CoreDoc::CreateIndirectNull); }
  Ref<SDF::Obj> CreateIndirectNumber(double value) override {
    return this->Call([&](CoreDoc& doc) { return doc.CreateIndirectNumber(CheckNumber(value)); });
  }
  Ref<SDF::Obj> CreateIndirectString(const String& text) override {
    return this->Call(&CoreDoc::CreateIndirectTextString, text);
  }
};

// One that an app opened has a Lifetime with a core PDFDoc, so that an app's PDFDoc can share it. The others
// are views of a document that something else owns.
class SDFDocImpl final : public ObjMaker<SDF::SDFDoc, ToAscii> {
  template <class F>
  auto CallImpl(F function) {
    return Call([&](CoreDoc& doc) -> decltype(auto) { return std::invoke(function, doc.GetImpl()); });
  }

  template <class F, class... Needed>
  auto Save(const String& header, F function, const Ref<Needed>&... needed) {
    return CallAsync(
        [=, function = std::move(function)](CoreDoc& doc) {
          SaveTarget target;
          DocumentSaver saver(doc, target, ChooseSavedHeader(doc, header));
          return function(saver);
        },
        needed...);
  }

public:
  using ObjMaker::ObjMaker;
  void Close() override { Dispose(); }

  bool IsEncrypted() override { return CallImpl(&flx::SDF::DocImpl::IsEncrypted); }
  bool InitSecurityHandler() override { return CallImpl(OpenWithoutPassword); }
  bool IsModified() override { return Call(&CoreDoc::IsModified); }
  bool IsSecurityChanged() override {
    return CallImpl([](const flx::SDF::DocImpl& doc) {
      const flx::SDF::SecurityHandler* const handler = doc.GetSecurityHandler();
      return handler ? handler->IsChanged() : doc.GetFileSecurityHandler() != nullptr;
    });
  }
  bool IsLinearized() override {
    return CallImpl([](flx::SDF::DocImpl& doc) { return doc.IsLinearized() != nullptr; });
  }
  Ref<SDF::Obj> GetLinearizationDict() override { return CallImpl(&flx::SDF::DocImpl::IsLinearized); }
  Ref<SDF::Obj> GetHintStream() override { return CallImpl(&flx::SDF::DocImpl::GetHintStream); }
  Ref<SDF::Obj> GetTrailer() override { return Call(&CoreDoc::GetTrailer); }
  Ref<SDF::Obj> GetObj(std::uint32_t obj_num) override { return Call(&CoreDoc::GetObj, obj_num); }
  Ref<SDF::Obj> ImportObj(const Ref<SDF::Obj>& obj, bool deep_copy) override {
    return Call(&CoreDoc::ImportObj, obj, deep_copy);
  }
  std::uint32_t GetXRefSize() override {
    return CallImpl([](const flx::SDF::DocImpl& doc) { return doc.GetXRefTable().Size(); });
  }
  void ClearMarks() override { CallImpl(&flx::SDF::DocImpl::ClearMarks); }
  void EnableDiskCaching(bool enable) override {
    CallImpl([=](flx::SDF::DocImpl& doc) { doc.EnableDiskCaching(enable); });
  }
  String GetHeader() override {
    return CallImpl([](const flx::SDF::DocImpl& doc) { return doc.GetFileStructure().header; });
  }
  String GetFileName() override { return CallImpl(&flx::SDF::DocImpl::GetFileName); }
  void Swap(std::uint32_t obj_num1, std::uint32_t obj_num2) override {
    CallImpl([=](flx::SDF::DocImpl& doc) {
      // Other objects are found in these streams by their numbers.
      for (const std::uint32_t number : {obj_num1, obj_num2}) {
        const flx::SDF::Obj* const obj = doc.GetObj(number);
        FLX_CHECK(!obj || !obj->IsStream() || !flx::SDF::IsNamed(obj->FindObj(flx::SDF::e_Type), "ObjStm"),
                  "Object streams can't be swapped");
      }
      doc.Swap(obj_num1, obj_num2);
    });
  }

  using ObjMaker::CreateIndirectString;
  Ref<SDF::Obj> CreateIndirectString(std::span<const std::uint8_t> bytes) override {
    return Call(&CoreDoc::CreateIndirectString, bytes);
  }
  Ref<SDF::Obj> CreateIndirectStream(std::span<const std::uint8_t> data,
                                     const Ref<Filters::IFilter>& filter_chain) override {
    return Call([&](CoreDoc& doc) {
      return doc.CreateIndirectStream(data, filter_chain ? Take(filter_chain) : nullptr);
    });
  }
  Ref<SDF::Obj> CreateIndirectStream(const Ref<Filters::FilterReader>& data,
                                     const Ref<Filters::IFilter>& filter_chain) override {
    return CallImpl([&](flx::SDF::DocImpl& doc) {
      static_cast<void>(*data);
      // The reader may be one of this very filter, and is then closed.
      std::unique_ptr<flx::Filters::Filter> encoder = filter_chain ? Take(filter_chain) : nullptr;
      flx::Filters::FilterReader& reader = Use(data);
      flx::SDF::Obj* const stream =
          flx::SDF::FileStream::CreateIndirectStream(doc, reader, std::move(encoder));
      reader.ConsumeWindow();
      return stream;
    });
  }

  Ref<IAsyncOperation<Ref<Buffer>>> SaveAsync(std::uint32_t flags, const String& header) override {
    return Save(header, [=](DocumentSaver& saver) { return saver.CopyToBuffer(flags); });
  }
  Ref<IAsyncAction> SaveAsync(const Ref<Filters::IFilter>& filter, std::uint32_t flags,
                              const String& header) override {
    Guard(this, [&] {
      if (Use(filter).IsInputFilter()) {
        throw flx::Common::Exception(
            "IS_OUTPUT_FILTER", 1797, "SDFDoc.cpp", "folivex::SDF::SDFDoc::SaveAsync",
            "Error saving document: The destination filter does not allow write operations.");
      }
    });
    return Save(
        header, [=](DocumentSaver& saver) { saver.CopyTo(Use(filter), flags); }, filter);
  }
  Ref<IAsyncAction> SaveAsync(const String& path, std::uint32_t flags, const String& header) override {
    return Save(header,
                [=](DocumentSaver& saver) { NamingFile(path, [&] { saver.SaveToPath(Use(path), flags); }); });
  }

  void LockRead() override { TakeLevel(LockLevels::e_read); }
  void UnlockRead() override { ReleaseLevel(LockLevels::e_read, &flx::SDF::DocImpl::UnlockRead); }
  void Lock() override { TakeLevel(LockLevels::e_write); }
  void Unlock() override { ReleaseLevel(LockLevels::e_write, &flx::SDF::DocImpl::Unlock); }
  bool TryLock() override { return TimedLock(0); }
  bool TimedLock(std::int32_t milliseconds) override {
    return CallImpl(
        [&](flx::SDF::DocImpl& doc) { return LockLevels::TryTake(*GetLifetime().Get(), doc, milliseconds); });
  }

private:
  void TakeLevel(LockLevels::Level level) {
    CallImpl([&](flx::SDF::DocImpl& doc) { LockLevels::Take(*GetLifetime().Get(), doc, level); });
  }
  void ReleaseLevel(LockLevels::Level level, void (flx::SDF::DocImpl::*release)()) {
    if (LockLevels::Release(mp_lock_owner, level)) return;
    // Fails, and says why.
    CallImpl(release);
  }

  // A view that was closed has no other way to the levels that it took.
  const Lifetime* const mp_lock_owner = GetLifetime().Get();
};

template <class... Args>
Ref<SDF::SDFDoc> OpenSDFDoc(Args&&... args) {
  auto doc = std::make_unique<core::PDFDoc>(std::make_unique<CoreDoc>(std::forward<Args>(args)...));
  CoreDoc* const core_doc = &doc->GetSDFDoc();
  return Make<SDFDocImpl>(core_doc, MakeLifetime(std::move(doc)));
}

struct SDFDocStatics final : SDF::SDFDoc::Statics {
  Ref<SDF::SDFDoc> New() override {
    return Guard([&] { return OpenSDFDoc(); });
  }
  Ref<SDF::SDFDoc> New(const String& path) override {
    return Guard([&] { return NamingFile(path, [&] { return OpenSDFDoc(Use(path)); }); });
  }
  Ref<SDF::SDFDoc> New(std::span<const std::uint8_t> file) override {
    return Guard([&] { return OpenSDFDoc(file, false); });
  }
  Ref<SDF::SDFDoc> New(const Ref<Buffer>& file) override { return New(file->GetBytes()); }
  Ref<SDF::SDFDoc> New(const Ref<Filters::IFilter>& filter) override {
    return Guard([&] { return OpenSDFDoc(TakeInput(filter), false); });
  }
  Ref<SDF::SDFDoc> New(const Ref<PDF::PDFDoc>& doc) override {
    return Guard(doc, [&] { return &Use(doc).GetSDFDoc(); });
  }
};
Registration<SDFDocStatics> sdf_doc_registration;

using ObjSetImpl = ObjMaker<SDF::ObjSet, ToUtf8>;
struct ObjSetStatics final : SDF::ObjSet::Statics {
  Ref<SDF::ObjSet> New() override {
    return Guard([&] { return Make<ObjSetImpl>(std::make_unique<CoreDoc>()); });
  }
};
Registration<ObjSetStatics> obj_set_registration;

}  // namespace

CoreDoc& Use(const Ref<SDF::SDFDoc>& doc) { return *SDFDocImpl::Of(*doc); }
Ref<SDF::SDFDoc> Wrap(CoreDoc* doc) { return doc ? Make<SDFDocImpl>(doc) : nullptr; }

}  // namespace folivex::Internal
