#include "FDF/FDFFieldCreator.h"

#include <algorithm>

#include "Common/Exception.h"
#include "FDF/FieldPathWalk.h"
#include "SDF/Values.h"

namespace flx::FDF {

using SDF::Obj;

namespace {

Obj& FindOrPutArray(Obj& dict, SDF::StdName key) {
  Obj* const array = dict.FindObj(key);
  return array ? *array : *dict.PutArray(key);
}

}  // namespace

FDFField FDFFieldCreator::Create(const UString& name) {
  std::u16string_view rest = name.Units();
  const std::size_t part_count = std::count(rest.begin(), rest.end(), u'.') + 1;
  FLX_CHECK(part_count <= s_max_field_levels, "Exceeds maximum nesting level");
  Obj& fields = FindOrPutArray(m_fdf, SDF::e_Fields);
  if (name.IsEmpty()) return FDFField(&fields, &fields);
  Obj* const parent = FindDeepestExistingField(fields, rest);
  return FDFField(CreateFieldNodes(parent ? FindOrPutArray(*parent, SDF::e_Kids) : fields, rest), &fields);
}

// Takes the parts that it finds off the name, but never the last one.
Obj* FDFFieldCreator::FindDeepestExistingField(Obj& fields, std::u16string_view& name) {
  Obj* deepest = nullptr;
  for (Obj* kids = &fields; kids; kids = deepest->FindObj(SDF::e_Kids)) {
    const std::size_t dot = name.find(u'.');
    Obj* const node = dot == name.npos ? nullptr : FindFieldByPartialName(*kids, name.substr(0, dot));
    if (!node) break;
    deepest = node;
    name.remove_prefix(dot + 1);
  }
  return deepest;
}

// One with a value must stay a leaf, or nobody would see the value.
Obj* FDFFieldCreator::FindFieldByPartialName(Obj& kids, std::u16string_view part) {
  const auto [searched, is_new] = m_searched.try_emplace(&kids);
  KidsByName& by_name = searched->second;
  PDF::acroforms::FieldTreeWalk walk(is_new ? &kids : nullptr);
  while (Obj* const node = walk.Next()) {
    if (const Obj* const name = node->FindObj(SDF::e_T)) {
      by_name[SDF::GetText(name).Units()].nodes.push_back(node);
    } else {
      walk.Enter();
    }
  }

  auto& [nodes, first] = by_name[std::u16string(part)];
  while (first < nodes.size() && nodes[first]->FindObj(SDF::e_V)) ++first;
  return first < nodes.size() ? nodes[first] : nullptr;
}

Obj* FDFFieldCreator::CreateFieldNodes(Obj& kids, std::u16string_view name) {
  const std::size_t dot = name.find(u'.');
  const std::u16string part(name.substr(0, dot));
  Obj* const node = kids.PushBackDict();
  node->PutText(SDF::e_T, UString(part));
  if (const auto searched = m_searched.find(&kids); searched != m_searched.end())
    searched->second[part].nodes.push_back(node);
  return dot == name.npos ? node : CreateFieldNodes(*node->PutArray(SDF::e_Kids), name.substr(dot + 1));
}

}  // namespace flx::FDF
