// The option letters of the interfaces, which count in either case.
#pragma once

namespace dod {

constexpr bool is_letter(char given, char upper) { return (given & ~0x20) == upper; }

}  // namespace dod
