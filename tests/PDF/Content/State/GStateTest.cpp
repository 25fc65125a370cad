/*
 * Tests the graphics state in three forms: a plain state with its list of changes, a stack that
 * saves and restores states, and a shadow that lays changes over a source it leaves alone. A
 * shared table of attributes drives the broad tests, which set one attribute and then read back
 * the whole table to catch side effects. The other tests follow matrices, colors and dashes
 * through sequences of calls, where the order of the calls decides the result.
 */
#include <functional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/State/GStateShadow.h"
#include "PDF/Content/State/GStateStack.h"
#include "PDF/SmallDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using Common::Matrix2D;
using testing::ElementsAre;
using testing::IsEmpty;

// Keeps the order of GetChanges(), which runs from the newest change to the oldest, so tests can
// compare the order as well as the content.
std::vector<int> ListChanges(const GStateImpl& state) {
  std::vector<int> list;
  for (const GState::Attribute attribute : state.GetChanges()) list.push_back(attribute);
  return list;
}

std::vector<double> Numbers(const Matrix2D& m) { return {m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v}; }
std::vector<double> Numbers(const ColorPt& color, int count) { return {color.Data(), color.Data() + count}; }

// The function takes six inks and pops five, which leaves the first one as the gray value. Six
// components are more than the device spaces have, so colors made for those are too short here.
SmallDoc MakeSixInks() {
  SmallDoc doc("[/DeviceN [/A /B /C /D /E /F] /DeviceGray 3 0 R]");
  doc.AddStream(3, "/FunctionType 4 /Domain [0 1 0 1 0 1 0 1 0 1 0 1] /Range [0 1]", "{pop pop pop pop pop}");
  return doc;
}

// One attribute: its number, a change, and how to read it.
struct AttributeCase {
  // The number of the attribute in GState::Attribute, as it also appears in the change list.
  int id;
  std::function<void(GState&)> set;
  std::function<double(const GState&)> get;
  // What get returns before and after set, as a double whatever the type of the attribute.
  double initial, changed;
};

// Setter and getter must agree on Value, which is deduced from both. The casts let one int stand
// for an enum, a bool or a double, so 0 turns text knockout off and 16 picks a blend mode.
template <class Value>
AttributeCase Case(int id, void (GState::*set)(Value), Value (GState::*get)() const, double initial,
                   int changed) {
  return {id, [=](GState& state) { (state.*set)(static_cast<Value>(changed)); },
          [=](const GState& state) { return static_cast<double>((state.*get)()); }, initial,
          static_cast<double>(changed)};
}

AttributeCase ObjCase(int id, void (GState::*set)(SDF::Obj*), SDF::Obj* (GState::*get)() const) {
  // Static because the table is built anew on each call: a setter from one table and a getter from
  // another must compare the same address. The getter yields 1 for this object and 0 for anything
  // else.
  static SDF::Null obj;
  return {id, [=](GState& state) { (state.*set)(&obj); },
          [=](const GState& state) { return (state.*get)() == &obj; }, 0, 1};
}

// Attributes that can't be changed alone don't fit this table. Number 2, the stroke color space,
// is left out because setting it records the stroke color, 3, as well. The soft mask, 26, is set
// to null and so reads 0 before and after; that it was set shows just in the change list and in
// IsSet().
std::vector<AttributeCase> GetAttributeCases() {
  return {
      {0, [](GState& s) { s.Concat(2, 0, 0, 2, 0, 0); }, [](const GState& s) { return s.GetTransform().m_a; },
       1, 2},
      Case(1, &GState::SetRenderingIntent, &GState::GetRenderingIntent, 1, 3),
      {3, [](GState& s) { s.SetStrokeColor(ColorPt(1)); },
       [](const GState& s) { return s.GetStrokeColor()[0]; }, 0, 1},
      {5, [](GState& s) { s.SetFillColor(ColorPt(1)); }, [](const GState& s) { return s.GetFillColor()[0]; },
       0, 1},
      Case(6, &GState::SetLineWidth, &GState::GetLineWidth, 1, -4),
      Case(7, &GState::SetLineCap, &GState::GetLineCap, 0, 2),
      Case(8, &GState::SetLineJoin, &GState::GetLineJoin, 0, 1),
      Case(9, &GState::SetFlatness, &GState::GetFlatness, 1, 5),
      Case(10, &GState::SetMiterLimit, &GState::GetMiterLimit, 10, 6),
      {11, [](GState& s) { s.SetDashPattern({}, 3); }, [](const GState& s) { return s.GetPhase(); }, 0, 3},
      Case(12, &GState::SetCharSpacing, &GState::GetCharSpacing, 0, 7),
      Case(13, &GState::SetWordSpacing, &GState::GetWordSpacing, 0, 8),
      Case(14, &GState::SetHorizontalScale, &GState::GetHorizontalScale, 100, 50),
      Case(15, &GState::SetLeading, &GState::GetLeading, 0, 9),
      {16, [](GState& s) { s.SetFont(Font(), 12); }, [](const GState& s) { return s.GetFontSize(); }, 0, 12},
      Case(18, &GState::SetTextRenderMode, &GState::GetTextRenderMode, 0, 7),
      Case(19, &GState::SetTextRise, &GState::GetTextRise, 0, 11),
      Case(20, &GState::SetTextKnockout, &GState::IsTextKnockout, 1, 0),
      Case(22, &GState::SetBlendMode, &GState::GetBlendMode, 1, 16),
      Case(23, &GState::SetFillOpacity, &GState::GetFillOpacity, 1, 0),
      Case(24, &GState::SetStrokeOpacity, &GState::GetStrokeOpacity, 1, 0),
      Case(25, &GState::SetAISFlag, &GState::GetAISFlag, 0, 1),
      {26, [](GState& s) { s.SetSoftMask(nullptr); },
       [](const GState& s) { return s.GetSoftMask() != nullptr; }, 0, 0},
      Case(27, &GState::SetSmoothnessTolerance, &GState::GetSmoothnessTolerance, 0.1, 1),
      Case(28, &GState::SetStrokeAdjust, &GState::GetStrokeAdjust, 0, 1),
      Case(29, &GState::SetStrokeOverprint, &GState::GetStrokeOverprint, 0, 1),
      Case(30, &GState::SetFillOverprint, &GState::GetFillOverprint, 0, 1),
      Case(31, &GState::SetOverprintMode, &GState::GetOverprintMode, 0, 1),
      ObjCase(32, &GState::SetTransferFunct, &GState::GetTransferFunct),
      ObjCase(33, &GState::SetBlackGenFunct, &GState::GetBlackGenFunct),
      ObjCase(34, &GState::SetUCRFunct, &GState::GetUCRFunct),
      ObjCase(35, &GState::SetHalftone, &GState::GetHalftone),
  };
}

// Expects the changed value for the given number and the initial value for the rest of the table.
// An id of -1 matches no entry and so demands an untouched state.
void ExpectOnlyChanged(const GState& state, int id) {
  for (const AttributeCase& c : GetAttributeCases())
    EXPECT_EQ(c.get(state), c.id == id ? c.changed : c.initial) << c.id << " after setting " << id;
}

TEST(GState, EachSetterChangesAndRecordsOneAttribute) {
  for (const AttributeCase& c : GetAttributeCases()) {
    // A new state for each case, so that the change list can hold nothing from the case before.
    GStateImpl state;
    c.set(state);
    ExpectOnlyChanged(state, c.id);
    EXPECT_THAT(ListChanges(state), ElementsAre(c.id));
  }
}

TEST(GState, ListsChangesFromTheNewestAndEachOnce) {
  GStateImpl state;
  state.SetLineWidth(2);
  state.SetFlatness(2);
  state.SetLineWidth(3);
  state.SetStrokeColorSpace(ColorSpace::CreateDeviceCMYK());
  state.SetCTM({2, 0, 0, 2, 0, 0});
  // Setting the line width, 6, a second time does not move it ahead of the flatness, 9. The color
  // space adds 2 and then 3, as it also resets the color, here to the CMYK black 0, 0, 0, 1.
  // SetCTM() leaves no entry.
  EXPECT_THAT(ListChanges(state), ElementsAre(3, 2, 9, 6));
  EXPECT_THAT(Numbers(state.GetStrokeColor(), 4), ElementsAre(0, 0, 0, 1));

  // The copy has a change list of its own, so clearing it leaves the first state's list whole.
  // Clearing also keeps the record behind IsSet(), which lasts until BeginContent().
  GStateImpl copy = state;
  copy.ClearChangeList();
  EXPECT_THAT(ListChanges(copy), IsEmpty());
  EXPECT_THAT(ListChanges(state), ElementsAre(3, 2, 9, 6));
  EXPECT_TRUE(copy.IsSet(GState::e_line_width));
  copy.BeginContent();
  EXPECT_FALSE(copy.IsSet(GState::e_line_width));
}

// The CTM is the transform followed by a base matrix, here a scaling by 2. Moving by 5 thus shows
// as 10 in the CTM. SetTransform() replaces the transform but keeps the base, so 3 becomes 6 and
// the offset 1 becomes 2. ClearChangeList() takes the transform into the base: the transform turns
// to identity and the CTM stays.
TEST(GState, KeepsTheTransformWithinTheCTM) {
  GStateImpl state;
  state.SetCTM({2, 0, 0, 2, 0, 0});
  state.Concat(1, 0, 0, 1, 5, 0);
  EXPECT_THAT(Numbers(state.GetCTM()), ElementsAre(2, 0, 0, 2, 10, 0));
  state.SetTransform(3, 0, 0, 3, 0, 1);
  EXPECT_THAT(Numbers(state.GetTransform()), ElementsAre(3, 0, 0, 3, 0, 1));
  EXPECT_THAT(Numbers(state.GetCTM()), ElementsAre(6, 0, 0, 6, 0, 2));
  state.ClearChangeList();
  EXPECT_TRUE(state.GetTransform().IsIdentity());
  EXPECT_THAT(Numbers(state.GetCTM()), ElementsAre(6, 0, 0, 6, 0, 2));
}

TEST(GState, PadsColorsThatAreTooShort) {
  SmallDoc doc = MakeSixInks();
  GStateImpl state;
  state.SetFillColorSpace(ColorSpace(doc.GetObj()));
  // A new space brings its own initial color, which is 1 for each ink of a DeviceN space. A
  // shorter color set afterwards is filled up with zeros.
  EXPECT_THAT(Numbers(state.GetFillColor(), 6), ElementsAre(1, 1, 1, 1, 1, 1));
  state.SetFillColor(ColorPt(0.5));
  EXPECT_THAT(Numbers(state.GetFillColor(), 6), ElementsAre(0.5, 0, 0, 0, 0, 0));
  EXPECT_THROW(state.SetFillColorSpace(ColorSpace()), Common::Exception);
}

TEST(GStateStack, RestoresAllButTheTransform) {
  GStateStack stack;
  stack.Push(GStateImpl());
  stack.Current().SetDashPattern({{3, 2}}, 0);
  stack.Current().Concat(2, 0, 0, 2, 0, 0);
  // The second time the state is a used one.
  for (const double transform : {2, 1}) {
    stack.Push(stack.Current());
    EXPECT_EQ(stack.Current().GetTransform().m_a, transform);
    EXPECT_EQ(stack.Current().GetFillColorSpace().GetType(), ColorSpace::e_device_gray);
    stack.Current().SetDashPattern({{1}}, 0);
    stack.Pop();
    // Three values go in and two come out, so GetDashes() must replace the content of the vector
    // and not add to it.
    std::vector<double> dashes = {9, 9, 9};
    stack.Current().GetDashes(dashes);
    EXPECT_THAT(dashes, ElementsAre(3, 2));
    EXPECT_TRUE(stack.Current().GetTransform().IsIdentity());
    EXPECT_EQ(stack.Current().GetCTM().m_a, 2);
  }
}

TEST(GStateShadow, HoldsOneAttributeAndForgetsIt) {
  // One shadow serves the whole table, so Attach() has to drop the change of the previous case, or
  // the check of the next one would find two changed values.
  GStateShadow shadow;
  for (const AttributeCase& c : GetAttributeCases()) {
    GStateImpl source;
    shadow.Attach(source, source.GetCTM());
    c.set(shadow);
    ExpectOnlyChanged(shadow, c.id);
    ExpectOnlyChanged(source, -1);
    EXPECT_TRUE(shadow.IsSet(static_cast<GState::Attribute>(c.id)));

    GStateImpl changed_source;
    c.set(changed_source);
    // A shadow without changes of its own must show those of its source.
    GStateShadow fresh;
    fresh.Attach(changed_source, changed_source.GetCTM());
    ExpectOnlyChanged(fresh, c.id);
  }
}

// The source moves by 5 inside a base scaling by 2, so its CTM has the offset 10. A Concat() on
// the shadow builds on that and gives the offsets 5 and 1, or 10 and 2 in the CTM. SetTransform()
// replaces the 5 by 1, which the base makes 2. ResetTransform() goes back to the transform of the
// source and not to identity.
TEST(GStateShadow, StartsFromTheMatricesOfItsSource) {
  GStateImpl source;
  source.SetCTM({2, 0, 0, 2, 0, 0});
  source.Concat(1, 0, 0, 1, 5, 0);
  GStateShadow shadow;
  shadow.Attach(source, source.GetCTM());
  shadow.SetCTM({7, 0, 0, 7, 0, 0});
  EXPECT_EQ(shadow.GetCTM().m_a, 7);
  EXPECT_TRUE(shadow.GetTransform().IsIdentity());

  shadow.Attach(source, source.GetCTM());
  shadow.Concat(1, 0, 0, 1, 0, 1);
  EXPECT_THAT(Numbers(shadow.GetTransform()), ElementsAre(1, 0, 0, 1, 5, 1));
  EXPECT_THAT(Numbers(shadow.GetCTM()), ElementsAre(2, 0, 0, 2, 10, 2));

  shadow.Attach(source, source.GetCTM());
  shadow.SetTransform(1, 0, 0, 1, 1, 0);
  EXPECT_THAT(Numbers(shadow.GetCTM()), ElementsAre(2, 0, 0, 2, 2, 0));
  shadow.ResetTransform();
  EXPECT_THAT(Numbers(shadow.GetTransform()), ElementsAre(1, 0, 0, 1, 5, 0));
}

// Unlike a plain state, which takes the initial color of a new space, the shadow keeps the color
// it had and pads it: 0.5 stays first and five zeros follow.
TEST(GStateShadow, KeepsTheColorInANewSpace) {
  SmallDoc doc = MakeSixInks();
  GStateImpl source;
  source.SetStrokeColor(ColorPt(0.5));
  GStateShadow shadow;
  shadow.Attach(source, source.GetCTM());
  shadow.SetStrokeColorSpace(ColorSpace(doc.GetObj()));
  EXPECT_THAT(Numbers(shadow.GetStrokeColor(), 6), ElementsAre(0.5, 0, 0, 0, 0, 0));
  EXPECT_EQ(source.GetStrokeColorSpace().GetType(), ColorSpace::e_device_gray);
}

}  // namespace
}  // namespace flx::PDF
