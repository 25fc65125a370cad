#pragma once
#include <initializer_list>
#include <string>

// Meshes with a byte for each flag, coordinate and component.
namespace flx::PDF {

inline std::string MeshBytes(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

// Coordinates stand for themselves. The colours are gray unless the entries say otherwise.
inline std::string MeshDict(int type, const std::string& entries = "") {
  return "/ShadingType " + std::to_string(type) +
         " /BitsPerCoordinate 8 /BitsPerComponent 8 /BitsPerFlag 8 /ColorSpace /DeviceGray "
         "/Decode [0 255 0 255 0 1] " +
         entries;
}

// The flag 0 and the boundary of a square patch of 30 units at the origin.
inline const std::string square_patch =
    MeshBytes({0, 0, 0, 0, 10, 0, 20, 0, 30, 10, 30, 20, 30, 30, 30, 30, 20, 30, 10, 30, 0, 20, 0, 10, 0});

}  // namespace flx::PDF
