#include "PDF/Linearization/SharedObjects.h"

#include <algorithm>
#include <iterator>

#include "SDF/Indirect.h"
#include "SDF/ObjParser.h"

namespace flx::SDF::lindetail {

namespace {

// Pages that all lead to the same thousands of objects would take for ever, and hints as long as that help
// nobody. From here on, pages list only a part of what they share.
constexpr std::size_t s_max_page_objs = std::size_t{1} << 26;

constexpr StdName s_document_keys[] = {e_ViewerPreferences, e_PageMode, e_Threads, e_OpenAction, e_AcroForm};

template <class Keys>
bool Contains(const Keys& keys, const Name& wanted) {
  return std::any_of(std::begin(keys), std::end(keys), [&](StdName key) { return wanted.Compare(key) == 0; });
}

void AddUser(std::uint32_t& users, std::uint32_t other) {
  if (users == ObjUsers::s_none)
    users = other;
  else if (other != ObjUsers::s_none && other != users)
    users = ObjUsers::s_many;
}

}  // namespace

void ObjUsers::Add(const ObjUsers& other) {
  AddUser(page, other.page);
  AddUser(thumbnail, other.thumbnail);
  document |= other.document;
  first_page |= other.first_page;
  outlines |= other.outlines;
  rest |= other.rest;
}

Section ObjUsers::GetSection() const {
  if (outlines) return Section::e_outlines;
  if (document) return Section::e_document;
  if (first_page) return Section::e_first_page;
  if (page == s_many) return Section::e_shared;
  if (page != s_none && thumbnail == s_none && !rest) return Section::e_page;
  if (thumbnail == s_many) return Section::e_shared_thumbnail;
  if (thumbnail != s_none && !rest) return Section::e_thumbnail;
  return Section::e_rest;
}

SharedObjects::SharedObjects(const ObjLoader& loader, std::size_t table_size, const Obj& trailer,
                             const std::vector<Indirect*>& pages)
    : RefVisitor(loader, table_size), m_users(table_size), m_page_objs(pages.size()) {
  const Obj& catalog = *FindValue(loader, trailer, e_Root);
  // Whatever these lead to belongs to them, so the walks of the others end there. Thus they come first.
  m_user = {.document = true};
  for (const StdName key : s_document_keys) Visit(catalog, key);
  Visit(trailer, e_Encrypt);
  StartWalk();
  m_user = {.outlines = true};
  Visit(catalog, e_Outlines);
  StartWalk();
  m_user = {.rest = true};
  for (DictIterator entry = catalog.DictBegin(); entry != catalog.DictEnd(); ++entry)
    if (!Contains(s_document_keys, entry.Key()) && entry.Key().Compare(e_Outlines) != 0)
      Visit(catalog, entry.Key());
  for (const StdName key : {e_Info, e_ID}) Visit(trailer, key);
  for (std::uint32_t i = 0; i < pages.size(); ++i) VisitPage(*pages[i], i);
}

const ObjUsers& SharedObjects::GetUsers(const Indirect& obj) const { return m_users[obj.GetObjNum()]; }

void SharedObjects::Visit(const Obj& dict, const Name& key) {
  if (const Obj* const value = FindUnloaded(dict, key)) VisitValue(*const_cast<Obj*>(value));
  Finish();
}

void SharedObjects::VisitPage(Indirect& page, std::uint32_t page_index) {
  const Obj& dict = *page.GetTarget();
  StartWalk();
  m_user = {.thumbnail = page_index + 1};
  Visit(dict, e_Thumb);
  StartWalk();
  m_user = page_index == 0 ? ObjUsers{.first_page = true} : ObjUsers{.page = page_index};
  for (DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry)
    if (entry.Key().Compare(e_Thumb) != 0 && entry.Key().Compare(e_Parent) != 0) VisitValue(*entry.Value());
  Finish();
}

bool SharedObjects::OnFound(Indirect& obj, const Obj& target) {
  if (IsPage(m_loader, target)) return false;
  ObjUsers& users = m_users[obj.GetObjNum()];
  const bool is_known_as_shared = users.page == ObjUsers::s_many;
  users.Add(m_user);
  if (users.document || users.outlines) return m_user.document || m_user.outlines;
  if (m_user.page == ObjUsers::s_none) return true;
  m_page_objs[m_user.page].push_back(obj.GetObjNum());
  return ++m_page_obj_count < s_max_page_objs || !is_known_as_shared;
}

}  // namespace flx::SDF::lindetail
