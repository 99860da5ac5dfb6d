// The processes that run a test program together. All run the same tests in the same order.
#pragma once

#define OMPI_SKIP_MPICXX
#include <gtest/gtest.h>
#include <mpi.h>

#include <vector>

namespace test {

// Lets MPI live as long as the tests.
class Processes : public testing::Environment {
 public:
  void SetUp() override { MPI_Init(nullptr, nullptr); }
  void TearDown() override { MPI_Finalize(); }
};
inline testing::Environment* const processes = testing::AddGlobalTestEnvironment(new Processes);

inline int process() {
  int rank;
  MPI_Comm_rank(MPI_COMM_WORLD, &rank);
  return rank;
}
inline int process_count() {
  int size;
  MPI_Comm_size(MPI_COMM_WORLD, &size);
  return size;
}

// What every process has for a value.
inline std::vector<int> from_all(int value) {
  std::vector<int> values(process_count());
  MPI_Allgather(&value, 1, MPI_INT, values.data(), 1, MPI_INT, MPI_COMM_WORLD);
  return values;
}

}  // namespace test
