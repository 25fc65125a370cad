/*
 * Builds shadings from hand-made mesh bytes and checks the triangles that come out, without
 * drawing them. Mesh owns the document and the shading, and its Get hides that free-form and
 * lattice shadings give one mesh while patch shadings give a list, cut to suit a matrix and a
 * clip. The tests cover how vertices and patches connect, how finely patches are cut, which data
 * is refused, and when meshes are kept or dropped.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Base/Rect.h"
#include "PDF/Shading/GouraudMesh.h"
#include "PDF/Shading/MeshData.h"
#include "PDF/Shading/ShadingImpl.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF::Shd {
namespace {

using Common::Matrix2D;
using Common::Point;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using testing::SizeIs;

const Rect everywhere(-1e6, -1e6, 1e6, 1e6);

// The document is declared before the shading because the shading is made from an object in it,
// and members are initialized in this order and destroyed in reverse.
struct Mesh {
  Mesh(int type, const std::string& data, const std::string& entries = "")
      : shading(doc.AddStream(2, MeshDict(type, entries), data).GetObj()) {}
  std::vector<GouraudMeshPtr> Get(const Matrix2D& matrix = {}, const Rect& clip = everywhere) const {
    // These types don't depend on the view, so the matrix and the clip are ignored and the list
    // has one entry.
    if (shading.GetType() < Shading::e_coons_shading) return {shading.Impl().GetGouraudMesh()};
    return shading.Impl().GetGouraudMeshes(matrix, clip, 2, true);
  }

  SmallDoc doc;
  Shading shading;
};

// The gray of the last triangle that covers the point; -1 when none does.
double GrayAt(const GouraudMesh& mesh, Point point) {
  // Triangles are tried in paint order and a later hit overwrites an earlier one, as it would on
  // the page.
  double gray = -1;
  for (const MeshTriangle& triangle : mesh.triangles) {
    const MeshVertex &a = mesh.vertices[triangle.a], &b = mesh.vertices[triangle.b],
                     &c = mesh.vertices[triangle.c];
    // The area is signed, and dividing by it makes the weights positive inside for either winding.
    // Without an area the weights are infinite or NaN, and the check below fails, so such a
    // triangle is skipped.
    const double area = Cross(b.point - a.point, c.point - a.point);
    const double wa = Cross(b.point - point, c.point - point) / area,
                 wb = Cross(c.point - point, a.point - point) / area;
    if (wa >= -1e-9 && wb >= -1e-9 && wa + wb <= 1 + 1e-9)
      gray = wa * a.color[0] + wb * b.color[0] + (1 - wa - wb) * c.color[0];
  }
  return gray;
}

TEST(GouraudShading, ConnectsFreeFormVertices) {
  std::string data;
  // The first vertex starts a triangle whatever its flag, and the flags of the two after it are
  // ignored. Then 1 goes on from the last two vertices, giving (1, 2, 3), and 2 from the first and
  // last, giving (1, 3, 4). The 3 starts anew with vertex 5. Vertex 8 is kept but has no triangle,
  // and the line feed after it is ignored.
  for (const int flag : {2, 1, 1, 1, 2, 3, 0, 0, 0}) data += MeshBytes({flag, 7, 9, 51});
  const GouraudMeshPtr mesh = Mesh(4, data + "\n").Get()[0];
  EXPECT_THAT(mesh->triangles,
              ElementsAre(FieldsAre(0, 1, 2), FieldsAre(1, 2, 3), FieldsAre(1, 3, 4), FieldsAre(5, 6, 7)));
  // The edge from vertex 1 to 2, shared by the triangles 0 and 1.
  EXPECT_THAT(mesh->edges[1], FieldsAre(1, 2, 0, 1, -1));
  EXPECT_THAT(mesh->edges[4], FieldsAre(1, 3, 1, 2, -1));
  EXPECT_EQ(mesh->vertices[8].point, (Point{7, 9}));
  EXPECT_DOUBLE_EQ(mesh->vertices[8].color[0], 0.2);
}

TEST(GouraudShading, ConnectsLattices) {
  // 13 vertices make three rows of 4, and the last one is dropped. That gives 2 * 3 cells of two
  // triangles. The edges are 9 along the rows, 8 between them and 6 diagonals, 23 in all, so
  // shared ones are counted once.
  const GouraudMeshPtr mesh = Mesh(5, std::string(13 * 3, 'x'), "/VerticesPerRow 4").Get()[0];
  ASSERT_THAT(mesh->triangles, SizeIs(12));
  EXPECT_THAT(mesh->triangles[11], FieldsAre(7, 10, 11));
  EXPECT_THAT(mesh->edges, SizeIs(23));
  // Less than one row is an empty mesh, not an error.
  EXPECT_THAT(Mesh(5, "xxx", "/VerticesPerRow 4").Get()[0]->triangles, IsEmpty());
}

TEST(GouraudShading, ReadsSamplesOfAnyWidth) {
  // 2 + 32 + 32 + 4 bits, and two to fill the byte.
  const std::string vertex = MeshBytes({0x3F, 0xFF, 0xFF, 0xFF, 0xC0, 0, 0, 0, 0x0B});
  const GouraudMeshPtr mesh =
      Mesh(4, vertex + vertex + vertex,
           "/BitsPerFlag 2 /BitsPerCoordinate 32 /BitsPerComponent 4 /Decode [0 5 -3 1 0 15] "
           "/ColorSpace [/Indexed /DeviceRGB 1 <000000 FF0033>]")
          .Get()[0];
  // x is 32 bits of ones and must reach the top of its Decode range, which a signed reading would
  // miss. y is 32 zeros and gives the lower end, -3.
  EXPECT_DOUBLE_EQ(mesh->vertices[2].point.x, 5);
  EXPECT_EQ(mesh->vertices[2].point.y, -3);
  // The four colour bits 0010 decode to 2, past the last index of the palette. Entry 1 has the
  // blue 0x33, and 51 / 255 = 0.2.
  EXPECT_DOUBLE_EQ(mesh->vertices[2].color[2], 0.2) << "index 2 is cut to 1";
}

TEST(MeshHostile, IsRefused) {
  const std::string ramp = "/Function << /FunctionType 2 /Domain [0 1] /N 1 >> ";
  const std::string indexed = "/ColorSpace [/Indexed /DeviceGray 0 (a)] ";
  const struct {
    int type;
    std::string entries, data, message;
  } cases[] = {
      {4, "/BitsPerCoordinate 0", "", "BitsPerSample per sample is not valid."},
      {7, "/BitsPerFlag 33", "", "BitsPerSample per sample is not valid."},
      {4, "", "xxxxx", "BitsPerSample per sample is not valid."},
      {6, "", square_patch, "BitsPerSample per sample is not valid."},
      {5, "/VerticesPerRow 1", "", "VerticesPerRow must be greater than 2"},
      {4, "/Decode [0 1 0 1 0]", "", "Bad Decode array"},
      {6, "/Decode [0 1 0 1 0]", "", "Bad Decode Array"},
      {4, indexed + ramp, "", "Indexed color space is not allowed if evaluation function is present"},
      {7, ramp + "/ColorSpace /DeviceRGB", "", "Bad Function entry in Type 7 shading"},
      {6, indexed + "/Decode [0 1 0 1 0 1 0 1]", "", "Invalid parameter in type 6 shading"},
      {6, "", std::string(99, '\1'), "Invalid edge flag in type 6 shading"},
  };
  for (const auto& c : cases) {
    // Making the shading must succeed, as the errors are expected only from Get. The second round
    // checks that a failure isn't remembered as an empty mesh.
    const Mesh mesh(c.type, c.data, c.entries);
    for (int time = 0; time < 2; ++time)
      EXPECT_THAT([&] { mesh.Get(); }, testing::ThrowsMessage<Common::Exception>(c.message)) << c.entries;
  }
}

TEST(PatchShading, TakesOverEachEdge) {
  const struct {
    int flag;
    Point first, second;
    double first_gray, second_gray;
  } cases[] = {{1, {0, 30}, {30, 30}, 0.2, 0.4}, {2, {30, 30}, {30, 0}, 0.4, 1}, {3, {30, 0}, {0, 0}, 1, 0}};
  for (const auto& c : cases) {
    // A patch that takes over an edge brings only 8 points and 2 colours, 18 bytes after its flag.
    // The other 4 points and 2 colours come from the patch before it.
    const std::string next = MeshBytes({c.flag}) + std::string(18, 'x');
    // The third has a bad flag, and ends the data.
    const auto meshes =
        Mesh(6, square_patch + MeshBytes({0, 51, 102, 255}) + next + "\4" + next + next).Get();
    // Enough bytes follow the flag 4 for another patch, so it is the flag and not a lack of data
    // that stops the reading.
    ASSERT_THAT(meshes, SizeIs(2));
    for (const auto& [point, gray] : {std::pair(c.first, c.first_gray), std::pair(c.second, c.second_gray)}) {
      // The corners must be taken over without rounding, since the points are compared exactly.
      // The capture copies the point because C++17 lambdas can't capture a structured binding.
      const auto corner = std::find_if(meshes[1]->vertices.begin(), meshes[1]->vertices.end(),
                                       [at = point](const MeshVertex& vertex) { return vertex.point == at; });
      ASSERT_NE(corner, meshes[1]->vertices.end());
      EXPECT_DOUBLE_EQ(corner->color[0], gray) << c.flag;
    }
  }
}

TEST(PatchShading, CutsAsFinelyAsShapeAndColoursNeed) {
  const std::string black_to_white_along_u = MeshBytes({0, 0, 255, 255});
  // A square whose colour changes evenly in one direction is exact with two triangles, so it must
  // not be cut further.
  EXPECT_THAT(Mesh(6, square_patch + black_to_white_along_u).Get()[0]->triangles, SizeIs(2));
  // With one white corner, two triangles would give 0 or 0.5 in the middle, depending on the
  // diagonal, instead of 0.25. In the fold, x = 97.03 is passed at about u = 0.31 and again at
  // 0.75, and the later one must win.
  const struct {
    const char* name;
    int type;
    std::string data;
    Point point;
    double gray;
  } cases[] = {
      {"one white corner", 6, square_patch + MeshBytes({0, 0, 255, 0}), {15, 15}, 0.25},
      {"trapezoid",
       6,
       MeshBytes(
           {0, 0, 0, 0, 30, 0, 60, 0, 90, 30, 80, 60, 70, 90, 60, 90, 50, 90, 40, 90, 30, 60, 20, 30, 10}) +
           black_to_white_along_u,
       {45, 45},
       0.5},
      // The middle of the surface moves by 9/16 of what the inner points do.
      {"inner points",
       7,
       square_patch + MeshBytes({18, 10, 18, 20, 28, 20, 28, 10}) + black_to_white_along_u,
       {19.5, 15},
       0.5},
      {"a loop for a side",
       6,
       MeshBytes({0,  50, 0,  0, 90, 100, 90, 50, 0,  50, 0,  50, 0,  50, 0,
                  50, 0,  50, 0, 50, 0,   50, 0,  50, 0,  51, 51, 51, 51}),
       {50, 50},
       0.2},
      // x runs from 0 to 116 and back to 30, and the later part is on top.
      {"fold",
       6,
       MeshBytes(
           {0, 0, 0, 0, 10, 0, 20, 0, 30, 150, 30, 150, 30, 30, 30, 30, 20, 30, 10, 30, 0, 150, 0, 150, 0}) +
           black_to_white_along_u,
       {97.03, 16},
       0.75},
  };
  // The scale of 9 asks for finer triangles, but the vertices stay in the units of the shading, so
  // the points need no scaling.
  for (const auto& c : cases)
    EXPECT_NEAR(GrayAt(*Mesh(c.type, c.data).Get({9, 0, 0, 9, 0, 0})[0], c.point), c.gray, 0.015) << c.name;
}

TEST(PatchShading, KeepsItsTrianglesWhileOnlyTheViewMoves) {
  const Mesh mesh(6, square_patch + "abcd");
  const GouraudMeshPtr first = mesh.Get({0, 1, 1, 0, 0, 0})[0];
  // The patch ends at x = 30, where the clip begins, so nothing is left to give. Moved by 7 it
  // reaches into the clip, and the very same mesh must come back. A new scale needs a new cut.
  EXPECT_THAT(mesh.Get({0, 1, 1, 0, 0, 0}, {30, 0, 40, 40}), IsEmpty());
  EXPECT_EQ(mesh.Get({0, 1, 1, 0, 7, 0}, {30, 0, 40, 40})[0], first);
  EXPECT_NE(mesh.Get({0, 2, 2, 0, 7, 0})[0], first);
}

TEST(MeshHostile, HugeTangledPatchesStayWithinTheLimits) {
  std::mt19937 random;
  std::string data;
  // A type 7 patch takes 37 bytes: the flag, 16 points and 4 colours. The flag is kept at 0 so
  // that the patches stay independent. The generator has its default seed, so the data is the same
  // in each run.
  for (int i = 0; i < 1000 * 37; ++i) data += static_cast<char>(i % 37 == 0 ? 0 : random());
  const auto meshes = Mesh(7, data, "/Decode [0 900000 0 900000 0 100000]").Get();
  std::size_t triangles = 0;
  for (const GouraudMeshPtr& mesh : meshes) triangles += mesh->triangles.size();
  EXPECT_THAT(meshes, SizeIs(1000));
  EXPECT_LT(triangles, 3'300'000U);
}

TEST(MeshHostile, OnlySmallMeshesOutlastTrimming) {
  const struct {
    int type;
    int count;
    bool is_kept;
  } cases[] = {{4, 100, true}, {4, 100'000, false}, {6, 1, true}, {6, 20'000, false}};
  for (const auto& c : cases) {
    std::string data;
    for (int i = 0; i < c.count; ++i) data += c.type == 4 ? MeshBytes({0, 7, 9, 51}) : square_patch + "aaaa";
    const Mesh mesh(c.type, data);
    // The list from Get is gone after this line, so only the shading itself can keep the mesh
    // alive.
    const std::weak_ptr<const GouraudMesh> first = mesh.Get().at(0);
    mesh.shading.Impl().TrimMeshes();
    EXPECT_EQ(!first.expired(), c.is_kept) << c.count;
    // Dropped meshes must be built again on demand.
    EXPECT_THAT(mesh.Get()[0]->vertices, testing::Not(IsEmpty()));
  }
}

}  // namespace
}  // namespace flx::PDF::Shd
