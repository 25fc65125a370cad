#include <functional>
#include <optional>
#include <string_view>

#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/SDF/SecurityHandler.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/SDF/DocSecurity.h"
#include "SDF/SDFDoc.h"
#include "SDF/Security/CryptHandlers.h"
#include "SDF/Security/PasswordText.h"
#include "SDF/Security/StdSecurityHandler.h"

namespace folivex::Internal {

namespace {

using CoreHandler = flx::SDF::StdSecurityHandler;

CoreHandler* FindHandler(const flx::SDF::SDFDoc& doc) {
  return dynamic_cast<CoreHandler*>(doc.GetSecurityHandler());
}

// A handler that the app's object owns, or the present one of a document.
struct HandlerPlace {
  std::unique_ptr<CoreHandler> own;
  flx::SDF::SDFDoc* doc = nullptr;
  std::uint64_t serial = 0;
  // Never saw a document.
  bool is_new = false;
  // As the app set them. Their bytes depend on the encryption.
  std::optional<String> opening_password, user_password, owner_password;

  CoreHandler& Get() const {
    CoreHandler* const handler = own || !doc ? own.get() : FindHandler(*doc);
    if (!handler || (!own && handler->GetSerial() != serial)) ThrowClosed();
    return *handler;
  }
};

std::vector<std::uint8_t> Encode(const CoreHandler& handler, const String& password) {
  return flx::SDF::EncodePassword(Use(password), handler.GetAlgorithmVersion() == 5);
}

// The bytes may come from a file, so the text is a guess unless it is known.
String Decode(const CoreHandler& handler, const std::vector<std::uint8_t>& bytes,
              const std::optional<String>& text) {
  if (text && Encode(handler, *text) == bytes) return *text;
  const String utf8(std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
  if (utf8.Units().find(u'\uFFFD') == std::u16string::npos) return utf8;
  return Wrap(flx::UString(bytes.data(), static_cast<int>(bytes.size()), flx::UString::e_pdfdoc));
}

void SetOpeningPassword(CoreHandler& handler, const std::vector<std::uint8_t>& bytes) {
  // Null would leave the old one.
  const std::uint8_t nothing = 0;
  handler.SetBothPasswords(bytes.empty() ? &nothing : bytes.data(), bytes.size());
}

template <class Test>
bool TestCiphers(const CoreHandler& handler, Test test) {
  const std::uint32_t algorithm = handler.GetAlgorithmVersion();
  if (algorithm != 4 && algorithm != 5) return false;
  return test(handler.GetStringCryptHandler()) || test(handler.GetStreamCryptHandler());
}

class SecurityHandlerImpl final : public Holder<SDF::SecurityHandler, HandlerPlace*> {
  template <class F, class... Args>
  auto CallHandler(F function, const Args&... args) {
    return Call([&](const HandlerPlace& place) -> decltype(auto) {
      return std::invoke(function, place.Get(), Use(args)...);
    });
  }

public:
  explicit SecurityHandlerImpl(HandlerPlace place) : Holder(&m_place), m_place(std::move(place)) {}
  void Dispose() override {
    DisposeHolder();
    // With the passwords.
    m_place = {};
  }

  void Initialize(const Ref<SDF::SDFDoc>& doc, const Ref<SDF::Obj>& encrypt_dict, std::int32_t) override {
    Call([&](HandlerPlace& place) {
      if (!place.own) throw Exception(E_INVALIDARG, "The handler belongs to a document already");
      place.is_new = false;
      place.own->Initialize(Use(doc), Use(encrypt_dict), nullptr);
    });
  }
  bool Authorize(SDF::Permission permission) override { return Ask(permission, &CoreHandler::Authorize); }
  bool GetPermission(SDF::Permission permission) override {
    return Ask(permission, &CoreHandler::GetPermission);
  }
  bool RequestAuthorization(SDF::Permission) override {
    return CallHandler([](CoreHandler&) { return false; });
  }
  bool RequestSecurityEdit(const Ref<SDF::SDFDoc>&) override {
    return CallHandler([](CoreHandler&) { return false; });
  }
  void OnAuthorizeFailure() override {
    CallHandler([](CoreHandler&) {});
  }
  Ref<SDF::Obj> FillEncryptDict(const Ref<SDF::SDFDoc>& doc) override {
    return Call([&](const HandlerPlace& place) -> flx::SDF::Obj* {
      flx::SDF::SDFDoc& target = Use(doc);
      CoreHandler& handler = place.Get();
      if (place.is_new && !handler.IsChanged()) return nullptr;
      // The document's own handler would go on with another key.
      if (place.doc != &target) throw Exception(E_INVALIDARG, "The document doesn't have this handler");
      return handler.FillEncryptDict(target);
    });
  }

  void InitPassword(const String& password) override {
    Call([&](HandlerPlace& place) {
      CoreHandler& handler = place.Get();
      SetOpeningPassword(handler, Encode(handler, password));
      place.opening_password = place.user_password = place.owner_password = password;
    });
  }
  void SetUserPassword(const String& password) override {
    SetPassword(&HandlerPlace::user_password, &CoreHandler::SetUserPassword, password);
  }
  String GetUserPassword() override {
    return Call([](const HandlerPlace& place) {
      return Decode(place.Get(), place.Get().GetUserPassword(), place.user_password);
    });
  }
  void SetOwnerPassword(const String& password) override {
    SetPassword(&HandlerPlace::owner_password, &CoreHandler::SetOwnerPassword, password);
  }
  String GetOwnerPassword() override {
    return Call([](const HandlerPlace& place) {
      return Decode(place.Get(), place.Get().GetOwnerPassword(), place.owner_password);
    });
  }
  bool IsUserPasswordRequired() override {
    return CallHandler([](const CoreHandler& handler) { return !handler.GetUserPassword().empty(); });
  }
  bool IsOwnerPasswordRequired() override { return CallHandler(&CoreHandler::HasDistinctOwnerPassword); }

  void SetPermission(SDF::Permission permission, bool value) override {
    CallHandler([=](CoreHandler& handler) {
      if (IsKnown(permission)) handler.SetPermission(static_cast<CoreHandler::Permission>(permission), value);
    });
  }
  void SetRevisionNumber(std::int32_t revision) override {
    Call([=](const HandlerPlace& place) {
      CoreHandler& handler = place.Get();
      const auto keep = [&](const std::optional<String>& text, const std::vector<std::uint8_t>& bytes) {
        return text && !place.opening_password && Encode(handler, *text) == bytes;
      };
      const bool keeps_user = keep(place.user_password, handler.GetUserPassword());
      const bool keeps_owner = keep(place.owner_password, handler.GetOwnerPassword());
      handler.SetRevision(static_cast<std::uint32_t>(revision));
      if (keeps_user) handler.SetUserPassword(Encode(handler, *place.user_password));
      if (keeps_owner) handler.SetOwnerPassword(Encode(handler, *place.owner_password));
    });
  }
  std::int32_t GetRevisionNumber() override { return CallHandler(&CoreHandler::GetRevision); }
  void SetEncryptMetadata(bool encrypt) override { CallHandler(&CoreHandler::SetEncryptMetadata, encrypt); }

  std::int32_t GetKeyLength() override { return CallHandler(&CoreHandler::GetKeyByteLength); }
  std::int32_t GetEncryptionAlgorithm() override { return CallHandler(&CoreHandler::GetAlgorithmVersion); }
  String GetHandlerName() override { return CallHandler(&CoreHandler::GetHandlerName); }
  bool IsChanged() override { return CallHandler(&CoreHandler::IsChanged); }
  void SetChanged(bool changed) override {
    Call([=](const HandlerPlace& place) {
      CoreHandler& handler = place.Get();
      // The file would be encrypted with a key that its Encrypt dictionary doesn't have.
      if (!changed && place.doc && handler.IsChanged())
        throw Exception(E_INVALIDARG, "The changed settings of a document's handler must be saved");
      handler.SetChanged(changed);
    });
  }

  bool IsAES() override {
    return CallHandler([](const CoreHandler& handler) {
      return TestCiphers(handler, [](const flx::SDF::SecurityHandler* cipher) {
        const auto* const crypt_handler = dynamic_cast<const flx::SDF::CryptHandler*>(cipher);
        return crypt_handler && crypt_handler->UsesAES();
      });
    });
  }
  bool IsAES(const Ref<SDF::Obj>& stream) override {
    return stream ? CallHandler(&CoreHandler::UsesAESForStreams) : IsAES();
  }
  bool IsRC4() override {
    return CallHandler([](const CoreHandler& handler) {
      const std::uint32_t algorithm = handler.GetAlgorithmVersion();
      return algorithm == 1 || algorithm == 2 ||
             TestCiphers(handler, [](const flx::SDF::SecurityHandler* cipher) {
               return dynamic_cast<const flx::SDF::V2CryptHandler*>(cipher) != nullptr;
             });
    });
  }

  // All but the first parameter as in SetDocSecurity.
  void GiveTo(const HolderBase& doc_object, flx::SDF::SDFDoc& doc) {
    HandlerPlace& place = *Of(*this);
    CoreHandler& handler = place.Get();
    if (place.doc == &doc) return;
    if (!place.own) return doc.SetSecurityHandler(handler.Clone());
    place.serial = handler.GetSerial();
    doc.SetSecurityHandler(std::move(place.own));
    place.doc = &doc;
    place.is_new = false;
    MoveTo(doc_object, nullptr);
  }
  static Ref<SDF::SecurityHandler> Copy(const Ref<SDF::SecurityHandler>& other) {
    const HandlerPlace& source = *Of(*other);
    HandlerPlace place;
    // The clone of a standard handler is one.
    place.own.reset(static_cast<CoreHandler*>(source.Get().Clone().release()));
    place.opening_password = source.opening_password;
    place.user_password = source.user_password;
    place.owner_password = source.owner_password;
    return Make<SecurityHandlerImpl>(std::move(place));
  }

private:
  static bool IsKnown(SDF::Permission permission) {
    return permission >= SDF::Permission::e_owner_access && permission <= SDF::Permission::e_assemble;
  }
  bool Ask(SDF::Permission permission, bool (CoreHandler::*ask)(CoreHandler::Permission)) {
    return Call([=](const HandlerPlace& place) {
      CoreHandler& handler = place.Get();
      if (!IsKnown(permission)) return false;
      const auto core_permission = static_cast<CoreHandler::Permission>(permission);
      if (permission != SDF::Permission::e_doc_open || !place.opening_password)
        return (handler.*ask)(core_permission);
      for (const auto& bytes : flx::SDF::ListPasswordEncodings(Use(*place.opening_password))) {
        SetOpeningPassword(handler, bytes);
        if ((handler.*ask)(core_permission)) return true;
      }
      return false;
    });
  }
  void SetPassword(std::optional<String> HandlerPlace::*text,
                   void (CoreHandler::*set)(std::vector<std::uint8_t>), const String& password) {
    Call([&](HandlerPlace& place) {
      CoreHandler& handler = place.Get();
      (handler.*set)(Encode(handler, password));
      handler.SetChanged(true);
      place.*text = password;
      place.opening_password.reset();
    });
  }

  HandlerPlace m_place;
};

Ref<SDF::SecurityHandler> MakeSecurityHandler(int key_length, std::int32_t algorithm) {
  HandlerPlace place;
  place.own = std::make_unique<CoreHandler>(key_length, static_cast<std::uint32_t>(algorithm), "Standard");
  place.is_new = true;
  return Make<SecurityHandlerImpl>(std::move(place));
}

struct SecurityHandlerStatics final : SDF::SecurityHandler::Statics {
  Ref<SDF::SecurityHandler> New() override { return New(128, 2); }
  Ref<SDF::SecurityHandler> New(std::int32_t key_length, std::int32_t algorithm) override {
    return Guard([=] { return MakeSecurityHandler(key_length, algorithm); });
  }
  Ref<SDF::SecurityHandler> New(const Ref<SDF::SecurityHandler>& other) override {
    return Guard([&] { return SecurityHandlerImpl::Copy(other); });
  }
};
Registration<SecurityHandlerStatics> security_handler_registration;

}  // namespace

void SetDocSecurity(const HolderBase& doc_object, flx::SDF::SDFDoc& doc,
                    const Ref<SDF::SecurityHandler>& handler) {
  if (!handler) return doc.SetSecurityHandler(nullptr);
  dynamic_cast<SecurityHandlerImpl&>(*handler).GiveTo(doc_object, doc);
}

Ref<SDF::SecurityHandler> GetDocSecurity(flx::SDF::SDFDoc& doc) {
  const CoreHandler* const handler = FindHandler(doc);
  if (!handler) return nullptr;
  HandlerPlace place;
  place.doc = &doc;
  place.serial = handler->GetSerial();
  return Make<SecurityHandlerImpl>(std::move(place));
}

}  // namespace folivex::Internal
