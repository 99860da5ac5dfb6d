// The C names of all routines of BLAS and LAPACK, with a line for every call when DOD_VERBOSE is 1.
//
// A routine joins by standing between DOD_BEGIN_ROUTINES and DOD_END_ROUTINES in its C header. The
// build then lists it in routines.h, and here it gets a door: its C name, with nothing behind but a
// jump to the routine itself or, in verbose mode, to `reported`. Calls within the library use the
// routine's C++ name and pass no door, so that only what the user called is printed.
#include "routines.h"

#include <dod/core/serv.h>
#include <dod/serv.h>

#include <bit>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <string>
#include <type_traits>

namespace dod {

// A routine's name, and which of its parameters are arrays, bit by bit. Filled in below.
struct Signature {
  const char* name;
  uint32_t arrays;
};
template <auto kRoutine>
constexpr Signature kSignature = {};

namespace {

// An argument as the lines show it: letters and numbers by value, all else by address. Those of 32
// bits are arrays, others only where the signature says so.
struct Argument {
  enum Kind { kLetter, kReal, kNumber, kNumberAt, kInfoOrAddress, kAddress };
  Kind kind;
  const void* value;

  Argument(const char* letter) : kind(kLetter), value(letter) {}
  Argument(const int64_t* number) : kind(kNumberAt), value(number) {}
  Argument(int64_t* stored) : kind(kInfoOrAddress), value(stored) {}
  template <class T>
  Argument(T* address) : kind(kAddress), value(reinterpret_cast<const void*>(address)) {}
  template <class T>
  requires std::is_integral_v<T> Argument(T number)
      : kind(kNumber), value(reinterpret_cast<const void*>(intptr_t(number))) {}
  Argument(double number) : kind(kReal), value(std::bit_cast<const void*>(number)) {}
};

void append(std::string& text, const Argument& argument) {
  char digits[24] = "";
  const void* const value = argument.value;
  if (argument.kind == Argument::kNumber) {
    std::snprintf(digits, sizeof digits, "%ld", reinterpret_cast<intptr_t>(value));
  } else if (argument.kind == Argument::kReal) {
    std::snprintf(digits, sizeof digits, "%g", std::bit_cast<double>(value));
  } else if (argument.kind >= Argument::kInfoOrAddress || !value) {
    std::snprintf(digits, sizeof digits, "%p", value);
  } else if (argument.kind == Argument::kLetter) {
    digits[0] = *static_cast<const char*>(value);
  } else {
    std::snprintf(digits, sizeof digits, "%ld", *static_cast<const int64_t*>(value));
  }
  text += digits;
}

// Lives as long as a call and then prints its line.
class Report {
 public:
  Report(Signature routine, std::initializer_list<Argument> arguments) {
    // "dod_blas_daxpy" is printed as DAXPY.
    const char* name = std::strchr(routine.name + sizeof "dod", '_') + 1;
    for (; *name; ++name) text_ += char(std::toupper(*name));
    for (size_t i = 0; i < arguments.size(); ++i) {
      Argument argument = arguments.begin()[i];
      if (routine.arrays >> i & 1) argument.kind = Argument::kAddress;
      text_ += i == 0 ? '(' : ',';
      // What a routine stores in its last argument is its info, known when the call is over.
      const bool last = i + 1 == arguments.size();
      if (last && argument.kind == Argument::kInfoOrAddress && argument.value) {
        info_ = static_cast<const int64_t*>(argument.value);
      } else {
        append(text_, argument);
      }
    }
    start_ = dod_serv_dsecnd();
  }

  ~Report() {
    const double seconds = dod_serv_dsecnd() - start_;
    if (info_) text_ += std::to_string(*info_);
    dod_serv_print_verbose_info(2, (text_ + ")").c_str(), seconds);
  }

 private:
  std::string text_;
  const int64_t* info_ = nullptr;
  double start_;
};

template <auto kRoutine, class R, class... P>
[[gnu::cold]] R reported(P... arguments) {
  const Report report(kSignature<kRoutine>, {Argument(arguments)...});
  return kRoutine(arguments...);
}

// What a routine's C name jumps to, and what it is to jump to in verbose mode.
template <class Function>
struct Door {
  Function *target, *reporting;
};

template <auto kRoutine, class R, class... P>
constexpr Door<R(P...)> door(R (*)(P...)) {
  return {kRoutine, reported<kRoutine, R, P...>};
}

}  // namespace
}  // namespace dod

// clang-format off
// The first line lets the library load while a routine is declared but not yet written.
#define DOOR(name, arrays)                                                                       \
  __attribute__((weak)) decltype(name) name;                                                     \
  template <>                                                                                    \
  constexpr dod::Signature dod::kSignature<name> = {#name, arrays};                              \
  extern "C" {                                                                                   \
  __attribute__((visibility("hidden"), section("dod_doors"), used)) constinit auto door_##name = \
      dod::door<name>(name);                                                                     \
  }                                                                                              \
  __asm__(".pushsection .text\n"                                                                 \
          ".globl " #name "\n"                                                                   \
          ".type " #name ", @function\n"                                                         \
          #name ":\n"                                                                            \
          ".cfi_startproc\n"                                                                     \
          "jmp *door_" #name "(%rip)\n"                                                          \
          ".cfi_endproc\n"                                                                       \
          ".size " #name ", . - " #name "\n"                                                     \
          ".popsection");
// clang-format on
DOD_FOR_EACH_ROUTINE(DOOR)

// The linker's names for the ends of the section.
extern "C" dod::Door<void()> __start_dod_doors[], __stop_dod_doors[];

__attribute__((constructor)) static void open_reporting_doors() {
  const char* const verbose = std::getenv("DOD_VERBOSE");
  if (!verbose || std::atoi(verbose) <= 0) return;
  for (auto* door = __start_dod_doors; door != __stop_dod_doors; ++door) {
    door->target = door->reporting;
  }
}
