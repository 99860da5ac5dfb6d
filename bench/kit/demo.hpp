// The table of ./demo: what a routine gains from all cores, and how exact it is.
//
// To add a row write bench/demo/<routine>.cpp with a demo::Problem; bench/demo/axpy.cpp is the
// model.
#pragma once

#include <memory>
#include <string>

namespace demo {

// Made when its turn comes, and gone after it.
struct Problem {
  virtual ~Problem() = default;
  // One call of the routine, which is timed and must bear repetition.
  virtual void run() = 0;
  // Runs once more and gives the largest difference from a plain loop.
  virtual double difference() = 0;
};

void add_row(std::string routine, std::string size, std::unique_ptr<Problem> (*make)());

// Define one at namespace scope for each row.
template <class P>
struct Row {
  Row(std::string routine, std::string size) {
    add_row(std::move(routine), std::move(size),
            []() -> std::unique_ptr<Problem> { return std::make_unique<P>(); });
  }
};

}  // namespace demo
