#pragma once
#include <cstdint>
#include <functional>
#include <optional>

#include "Common/Exception.h"
#include "Filters/IO/BlockInputFilter.h"

namespace flx::SDF {
class Obj;
class SDFDoc;

// How much of an object was lost when it was read from the file. One that is lost as a whole counts as null.
enum class Damage { part, all };
// None for a sound object. Loads it.
std::optional<Damage> FindDamage(const Obj& obj);
bool IsLost(const Obj& obj);
// For what shows only in use: the data of a stream can't be decoded to their end, or a page has no readable
// contents.
void NoteDamage(const Obj& obj);

// Called once for each damaged object, by its number, on the thread that needs the object. Never again after
// a save: the new file has what could be read.
using DamageReport = std::function<void(std::uint32_t obj_num, Damage damage)>;
// Begins with those that were met already.
void SetDamageReport(const SDFDoc& doc, DamageReport report);

// Does work that a damaged document may cut short, and goes on then. A lack of memory and a file that can't
// be read are no damage: those failures pass. The work must not write to files. False when it was cut short.
template <class Function>
bool SkipDamage(const Function& work) {
  const std::uint64_t failed_reads = Filters::BlockInputFilter::CountFailedReads();
  try {
    work();
    return true;
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    if (Filters::BlockInputFilter::CountFailedReads() != failed_reads) throw;
    return false;
  }
}

}  // namespace flx::SDF
