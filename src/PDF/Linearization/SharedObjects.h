#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "PDF/Linearization/ObjGraph.h"

namespace flx::SDF::lindetail {

// The sections of a linearized file, by what they are for.
enum class Section : std::uint8_t {
  // What a viewer needs before any page.
  e_document,
  e_first_page,
  // Only one of the other pages has it.
  e_page,
  e_shared,
  e_thumbnail,
  e_outlines,
  e_rest
};

// Who needs an object. Several objects in one object stream have the users of all.
struct ObjUsers {
  static constexpr std::uint32_t s_none = 0, s_many = ~std::uint32_t{0};

  void Add(const ObjUsers& other);
  // Viewers and checkers expect each object in the section that follows from its users.
  Section GetSection() const;

  // Pages count from 0. The first page isn't among them.
  std::uint32_t page = s_none;
  // The page whose thumbnail needs it, plus 1.
  std::uint32_t thumbnail = s_none;
  bool document = false;
  bool first_page = false;
  bool outlines = false;
  // Anything else in the document.
  bool rest = false;
};

// Finds out who needs each object of a document.
class SharedObjects final : public GraphVisitor {
public:
  // The pages in their order, each once. Outlines that come first are part of the first page's section.
  SharedObjects(const ObjGraph& graph, const Obj& trailer, const std::vector<Indirect*>& pages,
                bool outlines_first);

  const ObjUsers& GetUsers(std::uint32_t obj_num) const { return m_users[obj_num]; }
  // What a page leads to, by object number: nothing for the first one.
  const std::vector<std::uint32_t>& GetPageObjs(std::size_t page) const { return m_page_objs[page]; }

protected:
  bool OnFound(std::uint32_t obj_num) override;

private:
  void SetUser(const ObjUsers& user);
  void VisitPage(const Obj& page, std::uint32_t page_index);

  const bool m_outlines_first;
  std::vector<ObjUsers> m_users;
  std::vector<std::vector<std::uint32_t>> m_page_objs;
  std::size_t m_page_obj_count = 0;
  // The user whose objects are being looked for.
  ObjUsers m_user;
};

}  // namespace flx::SDF::lindetail
