// What the library reports about invalid arguments, in place of its message. Include it in one file
// of a program.
#pragma once

#include <dod/core/serv.h>

#include <string>
#include <vector>

namespace test {

inline std::vector<std::string> reports;  // "DPOTRF 4": the fourth argument

}  // namespace test

extern "C" DOD_EXPORT void dod_serv_xerbla(const char* routine, const int64_t* position,
                                           int32_t length) {
  test::reports.push_back(std::string(routine, length) + " " + std::to_string(*position));
}
