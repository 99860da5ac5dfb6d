// What the LAPACK routines do with their arguments before they compute.
#pragma once

#include <dod/core/lapack.h>
#include <dod/core/serv.h>

#include <cstdint>
#include <initializer_list>

namespace dod {

// A routine's name as users read it in messages: LAPACK's own routines in capitals, which it takes
// by itself, those that LAPACK doesn't have as_written().
struct RoutineName {
  consteval RoutineName(const char* name) : RoutineName(name, 'A' - 'a') {}
  static consteval RoutineName as_written(const char* name) { return {name, 0}; }

  char text[32] = {};
  int32_t length = 0;

 private:
  consteval RoutineName(const char* name, int to_capital) {
    for (; *name; ++name) text[length++] = *name >= 'a' ? *name + to_capital : *name;
  }
};

struct ArgumentTest {
  int64_t position;
  bool valid;
};

// The info for the tests in their order: 0, or minus the position of the first invalid argument.
inline int64_t first_invalid(std::initializer_list<ArgumentTest> tests) {
  for (const ArgumentTest& test : tests) {
    if (!test.valid) return -test.position;
  }
  return 0;
}

// The same, and the invalid argument is reported.
inline int64_t check_arguments(const RoutineName& routine,
                               std::initializer_list<ArgumentTest> tests) {
  const int64_t info = first_invalid(tests), position = -info;
  if (info) dod_serv_xerbla(routine.text, &position, routine.length);
  return info;
}

// Whether letter, in either case, is one of the capitals.
inline bool is_one_of(const char* capitals, char letter) {
  for (; *capitals; ++capitals) {
    if (dod_serv_lsame(&letter, capitals, 1, 1)) return true;
  }
  return false;
}

// A tuning value of a routine for a matrix of m x n.
inline int64_t tuning(int64_t ispec, const RoutineName& routine, int64_t m, int64_t n) {
  const int64_t none = -1;
  return dod_lapack_ilaenv(&ispec, routine.text, " ", &m, &n, &none, &none);
}

}  // namespace dod
