#pragma once
#include <string>

#include "Filters/Filter.h"

namespace flx::Filters {
class AbstractPackage;
}

namespace flx::opc {

// Reads a package part that is stored in numbered pieces as one stream. The package must outlive it.
class PartsMergerFilter final : public Filters::Filter {
public:
  PartsMergerFilter(Filters::AbstractPackage& package, std::string part_name);

  const char* GetName() const override { return "PartsMergerFilter"; }
  std::uint8_t* Begin() override;
  std::uint64_t Size() override;
  void Consume(std::uint64_t size) override;
  // Of the current piece.
  std::uint64_t Count() const override;
  std::uint64_t SetCount(std::uint64_t count) override;
  void Flush() override;
  bool IsInputFilter() const override { return true; }
  std::uint64_t Process() override { return 0; }

private:
  bool OpenPiece(int index, const char* ending);

  Filters::AbstractPackage& m_package;
  std::string m_part_name;
  int m_piece_index = 0;
  bool m_is_last_piece = false;
};

}  // namespace flx::opc
