// Speeds side by side: our routine and its peers on the same problems in one run, by turns.
//
// To add a benchmark write bench/<domain>/<name>.cpp with one bench::Comparison for each table of
// sizes; bench/blas/elementwise.cpp is the model. `./bench/run <domain>_<name>` builds and runs it.
//
// Every subject runs in a process of its own, which sleeps while it is not its turn: peers may
// share our libraries' names, and the idle threads of one runtime would slow down the other.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace bench {

// Peers' libraries, where Debian keeps them; all with 64-bit integers.
#define BENCH_LIBRARIES "/usr/lib/x86_64-linux-gnu/"
inline constexpr char kOpenBlas[] = BENCH_LIBRARIES "openblas64-pthread/libopenblas64.so.0";
inline constexpr char kOpenBlasOpenMp[] = BENCH_LIBRARIES "openblas64-openmp/libopenblas64.so.0";
inline constexpr char kBlis[] = BENCH_LIBRARIES "blis64-openmp/libblis64.so.4";
#undef BENCH_LIBRARIES

struct Subject {
  std::string name;
  // Its shared library, by path or as the linker finds it; empty for what the program itself is
  // linked to.
  std::string file;
  // Makes a problem of the size and returns what is timed, which must bear repetition.
  std::function<std::function<void()>(int64_t size)> prepare;

  // For a subject of several processes, which mpirun starts and which do all of this together: how
  // many, and what gives all of them the bytes that the first one has.
  int processes = 0;
  std::function<void(void* data, int bytes)> share = nullptr;
};

// For use in what is timed: does work that doesn't count, such as a fresh copy of a matrix that the
// last run has overwritten.
void untimed(const std::function<void()>& work);

// A function of the subject's library; for use in prepare.
void* find_function(const char* name);
template <class Function>
Function* function(const char* name) {
  return reinterpret_cast<Function*>(find_function(name));
}

// Define these at namespace scope. Ours comes first; the table shows the median time of each
// subject, and for each peer how many times ours is as fast.
struct Comparison {
  Comparison(std::string name, std::vector<int64_t> sizes, std::vector<Subject> subjects);
};

// A BLAS routine from our library and, with the same arguments, its sequential kernel and other
// libraries. prepare(run, size) makes a problem and returns a function that calls run on it. The
// variant tells apart the tables of one routine.
template <class Routine, class Prepare>
Comparison compare_blas(const std::string& routine, std::vector<int64_t> sizes, Prepare prepare,
                        const std::string& variant = "") {
  const auto subject = [&](const char* name, const char* library, const std::string& symbol) {
    return Subject{name, library,
                   [=](int64_t size) { return prepare(function<Routine>(symbol.c_str()), size); }};
  };
  return {
      routine + variant,
      std::move(sizes),
      {subject("ours", "", "dod_blas_" + routine), subject("kernel", "", "dod_blas_x" + routine),
       subject("openblas", kOpenBlas, routine + "_"),
       subject("openblas_omp", kOpenBlasOpenMp, routine + "_"),
       subject("blis", kBlis, routine + "_")}};
}

}  // namespace bench
