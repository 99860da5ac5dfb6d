# Every tests/<domain>/<name>.cpp is a program of its own, <domain>_<name>, and a CTest case: a program
# may define a core kernel itself, and the dynamic linker then prefers its definition.
find_package(GTest REQUIRED)

file(GLOB kit_sources CONFIGURE_DEPENDS tests/kit/*.cpp)
add_library(test_kit STATIC ${kit_sources})
target_include_directories(test_kit PUBLIC ${PROJECT_SOURCE_DIR})
target_link_libraries(test_kit PUBLIC dod_corvane_thread GTest::gtest OpenMP::OpenMP_CXX
                      ${CMAKE_DL_LIBS})

file(GLOB test_sources CONFIGURE_DEPENDS tests/*/*_test.cpp)
foreach(source ${test_sources})
  cmake_path(GET source PARENT_PATH folder)
  cmake_path(GET folder FILENAME domain)
  cmake_path(GET source STEM name)
  set(test ${domain}_${name})
  add_executable(${test} ${source})
  target_link_libraries(${test} PRIVATE test_kit)
  target_link_options(${test} PRIVATE -rdynamic)
  add_test(NAME ${test} COMMAND ${test})
  set_tests_properties(${test} PROPERTIES LABELS ${domain} PROCESSORS 4 TIMEOUT 600)
endforeach()

# Programs outside the project find the installed library; they know nothing of sanitizers.
if(NOT DOD_SANITIZE)
  add_custom_target(install_test DEPENDS dod_corvane_thread)
  add_test(NAME install_test COMMAND ${PROJECT_SOURCE_DIR}/tests/install/run ${PROJECT_BINARY_DIR}
           ${CMAKE_C_COMPILER} ${CMAKE_CXX_COMPILER})
endif()
