// Calls of functions with long lists of arguments, most of which nothing reads.
#pragma once

#include <utility>
#include <vector>

namespace test {

// An argument's place in the list, from 1. All others are null.
struct Argument {
  int place;
  const void* value;
};
template <class Result, class... Types>
Result call(Result (*function)(Types...), const std::vector<Argument>& arguments) {
  void* all[sizeof...(Types)] = {};
  for (const Argument& one : arguments) all[one.place - 1] = const_cast<void*>(one.value);
  return [&]<size_t... k>(std::index_sequence<k...>) {
    return function(static_cast<Types>(all[k])...);
  }
  (std::index_sequence_for<Types...>());
}

}  // namespace test
