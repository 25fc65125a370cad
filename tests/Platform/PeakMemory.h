#pragma once
#include <cstdio>
#include <fstream>
#include <string>

namespace flx {

// The most memory used since the last call, in MB.
inline double GetPeakMemory() {
  std::ifstream status("/proc/self/status");
  double peak = 0;
  for (std::string line; std::getline(status, line);) std::sscanf(line.c_str(), "VmHWM: %lf", &peak);
  std::ofstream("/proc/self/clear_refs") << "5";
  return peak / 1024;
}

}  // namespace flx
