// Runs a piece of a test in a fresh process with an environment of its own, because the library
// reads its settings once.
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace test {

using Environment = std::map<std::string, std::string>;

struct Outcome {
  std::string output;  // standard output and error
  int status;          // the exit code, or minus the signal
};

// The library's own variables are cleared first; then those given are set.
Outcome run_fresh(const std::string& fresh_case, const Environment& environment = {});

struct FreshCase {
  FreshCase(const char* name, void (*body)());
};

// FRESH_CASE(name) { ... } defines what run_fresh("name") runs.
#define FRESH_CASE(name)                                   \
  static void name##_case();                               \
  static test::FreshCase name##_entry(#name, name##_case); \
  static void name##_case()

// Leaves this process so many bytes of addresses more than it has.
void limit_addresses(uint64_t more);

// What the programs' main does first: runs the fresh case that this process was started for, if
// any.
void run_requested_case();

}  // namespace test
