// Calls all members of all classes in any order, on whatever objects there are.
#include <array>
#include <bit>
#include <cstddef>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <limits>
#include <random>
#include <set>
#include <string_view>
#include <thread>
#include <type_traits>
#include <vector>

#include <folivex/Runtime/Buffer.h>
#include <folivex/Runtime/Color.h>
#include <folivex/Runtime/Storage.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/Xaml/WriteableBitmap.h>

#include "LumoraWinRT/Content/ResourceDoc.h"
#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/TextPages.h"
#include "Platform/Scratch.h"

namespace folivex {

// What an app holds at the moment.
class Desk {
public:
  explicit Desk(unsigned seed) : m_random(seed) {}

  int Pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(m_random); }

  // Null when there is no such object.
  template <class T>
  Ref<T> Find() {
    const std::size_t start = m_objects.empty() ? 0 : m_random() % m_objects.size();
    for (std::size_t i = 0; i < m_objects.size(); ++i)
      if (Ref<T> found = m_objects[(start + i) % m_objects.size()].template As<T>()) return found;
    return nullptr;
  }
  void Keep(const Ref<Object>& object) {
    constexpr std::size_t most_objects = 150;
    if (!object) return;
    if (m_objects.size() < most_objects)
      m_objects.push_back(object);
    else
      m_objects[m_random() % most_objects] = object;
  }

  template <class T>
  T MakeValue() {
    if constexpr (std::is_same_v<T, bool>) {
      return Pick(0, 1) == 1;
    } else if constexpr (std::is_same_v<T, String>) {
      static const String texts[] = {"",         "a",          "Fünf 漢字", "F1",        "Type",
                                     "MediaBox", "Annots",     "Root",      "a.pdf",     "b.xps",
                                     "c.txt",    "d.emf",      "Contents",  "Resources", "Kids",
                                     "AcroForm", "D:20260101", "[a-z]",     "Dests",     "Length"};
      return texts[m_random() % std::size(texts)];
    } else if constexpr (std::is_enum_v<T>) {
      return static_cast<T>(Pick(0, 9) == 0 ? Pick(-2, 70) : Pick(0, 6));
    } else if constexpr (std::is_arithmetic_v<T>) {
      if (Pick(0, 30) == 0) {
        static constexpr std::array<double, 8> others = {-1, 255, 1e3, 65536, -1e6, 1e9, 2147483647, 0.001};
        return static_cast<T>(static_cast<std::int64_t>(others[m_random() % others.size()]));
      }
      return static_cast<T>(std::is_floating_point_v<T> ? Pick(-4, 1200) / 4.0 : Pick(0, 9));
    } else {
      return T();
    }
  }

private:
  std::mt19937 m_random;
  std::vector<Ref<Object>> m_objects;
};

// Random arguments for parameters of type T.
template <class T>
T MakeArgument(Desk& desk, const T*) {
  return desk.MakeValue<T>();
}
template <class T>
Ref<T> MakeArgument(Desk& desk, const Ref<T>*) {
  return desk.Pick(0, 30) == 0 ? nullptr : desk.Find<T>();
}
template <class T>
struct Values : std::vector<std::remove_const_t<T>> {
  operator std::span<T>() { return {this->data(), this->size()}; }  // NOLINT(google-explicit-constructor)
};
template <class T>
Values<T> MakeArgument(Desk& desk, const std::span<T>*) {
  Values<T> values;
  for (int count = desk.Pick(0, 8); count > 0; --count)
    values.push_back(MakeArgument(desk, static_cast<T*>(nullptr)));
  return values;
}
template <class T>
std::vector<T> MakeArgument(Desk& desk, const std::vector<T>*) {
  return MakeArgument(desk, static_cast<std::span<T>*>(nullptr));
}

template <class T>
void KeepResult(Desk&, const T&) {}
template <class T>
void KeepResult(Desk& desk, const Ref<T>& object) {
  desk.Keep(object);
}
template <class T>
void KeepResult(Desk& desk, const std::vector<Ref<T>>& objects) {
  for (const Ref<T>& object : objects) desk.Keep(object);
}
// A document must be left alone until it is saved.
void KeepResult(Desk&, const Ref<IAsyncAction>& action) { action->Get(); }
template <class T>
void KeepResult(Desk& desk, const Ref<IAsyncOperation<T>>& operation) {
  KeepResult(desk, operation->Get());
}

using AnyMember = std::array<std::byte, sizeof(void (Object::*)())>;
struct MemberCall {
  const char* name;
  AnyMember member;
  void (*run)(Desk& desk, AnyMember member);
};
using MemberList = std::vector<MemberCall>;

// A member of T, or of the Statics of a class, with these parameters.
template <class T, class Parameters>
struct Member;
template <class T, class... A>
struct Member<T, void(A...)> {
  template <class R, class C>
  static void Add(MemberList& list, const char* name, R (C::*member)(A...)) {
    list.push_back({name, std::bit_cast<AnyMember>(member), &Run<R (C::*)(A...)>});
  }

private:
  // Nothing happens without an object to call.
  template <class M>
  static void Run(Desk& desk, AnyMember any_member) {
    const auto member = std::bit_cast<M>(any_member);
    const auto call = [&](T& object) {
      return (object.*member)(MakeArgument(desk, static_cast<std::remove_cvref_t<A>*>(nullptr))...);
    };
    const auto call_and_keep = [&](T& object) {
      if constexpr (std::is_void_v<decltype(call(object))>)
        call(object);
      else
        KeepResult(desk, call(object));
    };
    if constexpr (std::is_base_of_v<IActivationFactory, T>) {
      call_and_keep(Factory<T>());
    } else if (const Ref<T> object = desk.Find<T>()) {
      call_and_keep(*object);
    }
  }
};

}  // namespace folivex

#include "LumoraWinRT/Members.inc"

namespace folivex {
namespace {

MemberList ListMembers() {
  MemberList list;
  AddAllMembers(list);
  // The settings of the whole process, locks that a save would wait for, and memory of any size.
  std::erase_if(list, [](const MemberCall& call) {
    const std::string_view name = call.name;
    return name.starts_with("Lumora::") || name.starts_with("RecentlyUsedCache::") ||
           name.ends_with("Lock") || name.ends_with("LockRead") || name == "MemoryFilter::Statics::New" ||
           name == "ByteArrayRef::Statics::New";
  });
  return list;
}

Ref<PDF::PDFDoc> OpenSomething(Desk& desk) {
  switch (desk.Pick(0, 3)) {
    case 0:
      return PDF::PDFDoc::New(GetTwoPages());
    case 1:
      return PDF::MakeResourceDoc();
    case 2:
      return PDF::PDFDoc::New();
    default:
      return MakeTextPages({"BT /F1 12 Tf 10 100 Td (Some words to find) Tj ET", "0 0 1 1 re f"});
  }
}

// RANDOM_CALLS_SEED and RANDOM_CALLS_ROUNDS make it search longer than the build does; RANDOM_CALLS_SHOWN
// lists the calls.
unsigned GetNumber(const char* name, unsigned otherwise) {
  const char* const text = std::getenv(name);
  return text ? static_cast<unsigned>(std::atoi(text)) : otherwise;
}

bool IsKnown(HResult failure) {
  constexpr HResult file_not_found = 0x80070002;
  static const std::set<HResult> known = {file_not_found, E_NOTIMPL,    E_POINTER,          E_ACCESSDENIED,
                                          E_OUTOFMEMORY,  E_INVALIDARG, RPC_E_WRONG_THREAD, RO_E_CLOSED};
  return failure >> 16 == 0xA0BC || known.contains(failure);
}

// Those that are there. A page tree that other calls damaged may count others.
int CountPages(const Ref<PDF::PDFDoc>& doc) {
  int count = 0;
  for (const Ref<PDF::PageIterator> page = doc->GetPageIterator(); page->HasNext(); page->Next()) ++count;
  return count;
}

// Saves a document in one of the ways, and opens what was written. Null when there is nothing to save.
Ref<PDF::PDFDoc> SaveAndOpen(Desk& desk, const Ref<PDF::PDFDoc>& doc) {
  static constexpr std::array<std::uint32_t, 6> flags = {0, 1, 2, 4, 16, 32};
  const std::uint32_t flag = flags[desk.Pick(0, flags.size() - 1)];
  const String path = "saved.pdf";
  const Ref<IRandomAccessStream> stream = InMemoryRandomAccessStream::New();
  const int way = desk.Pick(0, 3);
  Ref<Buffer> buffer;
  String password;
  try {
    if (const Ref<SDF::SecurityHandler> handler = doc->GetSecurityHandler())
      password = handler->GetUserPassword();
    if (way == 0) buffer = doc->SaveToBufferAsync(flag)->Get();
    if (way == 1) doc->SaveCopyAsync(stream, flag)->Get();
    if (way >= 2) doc->SaveAsync(path, flag)->Get();
    if (way == 3) doc->SaveAsync()->Get();
  } catch (const Exception&) {
    return nullptr;
  }
  const Ref<PDF::PDFDoc> saved = way == 0   ? PDF::PDFDoc::New(buffer)
                                 : way == 1 ? PDF::PDFDoc::New(stream)
                                            : PDF::PDFDoc::New(path);
  // The handler may have been given others since.
  return saved->IsEncrypted() && !saved->InitStdSecurityHandler(password) ? nullptr : saved;
}

struct RandomCallsHostile : LibraryTest {
  RandomCallsHostile() { std::filesystem::current_path(m_scratch.Path("")); }
  ~RandomCallsHostile() override { std::filesystem::current_path(m_old_folder); }

  void Call(unsigned seed, bool is_closing) const {
    SCOPED_TRACE(seed);
    const bool is_shown = std::getenv("RANDOM_CALLS_SHOWN");
    Desk desk(seed);
    std::jthread closer;
    for (int step = 0; step < 3000; ++step) {
      if (step % 300 == 0) {
        desk.Keep(OpenSomething(desk));
        desk.Keep(InMemoryRandomAccessStream::New());
        desk.Keep(StorageFile::New("a.pdf"));
      }
      if (is_closing && step % 150 == 149)
        if (const Ref<PDF::PDFDoc> doc = desk.Find<PDF::PDFDoc>())
          closer = std::jthread([=] { doc->Close(); });
      if (step % 100 == 99) CheckSave(desk, seed, step);
      const MemberCall& call = m_members[desk.Pick(0, static_cast<int>(m_members.size()) - 1)];
      if (is_shown) std::cerr << seed << ' ' << step << ' ' << call.name << std::endl;
      try {
        call.run(desk, call.member);
      } catch (const Exception& failure) {
        if (is_shown) std::cerr << "  " << failure.what() << std::endl;
        EXPECT_TRUE(IsKnown(failure.GetHResult())) << call.name << ": " << failure.what();
      }
    }
  }

  const unsigned m_first_seed = GetNumber("RANDOM_CALLS_SEED", 1),
                 m_rounds = GetNumber("RANDOM_CALLS_ROUNDS", 4);

private:
  // Whatever was done to the document, its file must have all pages.
  static void CheckSave(Desk& desk, unsigned seed, int step) {
    const Ref<PDF::PDFDoc> doc = desk.Find<PDF::PDFDoc>();
    int page_count = 0;
    if (!doc || GetFailure([&] { page_count = CountPages(doc); }) != S_OK) return;
    try {
      if (const Ref<PDF::PDFDoc> saved = SaveAndOpen(desk, doc)) {
        EXPECT_EQ(CountPages(saved), page_count) << seed << " at " << step;
      }
    } catch (const Exception& failure) {
      ADD_FAILURE() << seed << " at " << step << ": " << failure.what();
    }
  }

  const flx::Scratch m_scratch;
  const std::filesystem::path m_old_folder = std::filesystem::current_path();
  const MemberList m_members = ListMembers();
};

TEST_F(RandomCallsHostile, FailInOrder) {
  for (unsigned i = 0; i < m_rounds; ++i) Call(m_first_seed + i, false);
}

TEST_F(RandomCallsHostile, FailInOrderWhileAThreadCloses) {
  for (unsigned i = 0; i < m_rounds; ++i) Call(m_first_seed + i, true);
}

}  // namespace
}  // namespace folivex
