/*
 * Captures what the verbose printing writes to standard output and checks its header, times,
 * budgets and mode names. The header comes once per process, so the test that expects it needs the
 * first print of the process. The others look at the last line, which is right with or without a
 * header.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "orvo/serv.h"
#include "tests/support/settings.hpp"

using namespace orvo::test;

namespace {

std::vector<std::string> printed(int32_t interface_code, double seconds) {
  testing::internal::CaptureStdout();
  orvo_serv_print_verbose_info(interface_code, "DGEMM(N,N,8)", seconds);
  std::vector<std::string> lines;
  std::istringstream text(testing::internal::GetCapturedStdout());
  // The final newline adds no empty entry, so the size is the number of lines printed.
  for (std::string line; std::getline(text, line);) lines.push_back(line);
  return lines;
}

}  // namespace

TEST(verbose, one_header_then_a_line_a_call) {
  const with_threads budget(8);
  const auto first = printed(1, 0.5);
  ASSERT_EQ(first.size(), 2u);
  EXPECT_EQ(first[0].find("ORVO_VERBOSE Tavrin(R) ORVO 1.0 Product build "), 0u) << first[0];
  EXPECT_NE(first[0].find("GHz lp64 tavrin_thread NZEPDev:0"), std::string::npos) << first[0];
  EXPECT_EQ(first[1], "ORVO_VERBOSE DGEMM(N,N,8) 500.00ms CNR:OFF Dyn:0 FastMM:0 TID:0  NThr:8 WDiv:HOST:+1.000");
  EXPECT_EQ(printed(1, 0.5).size(), 1u);
}

TEST(verbose, time_has_the_unit_that_fits) {
  // Exactly one second is still shown in milliseconds, and negative times are shown as zero.
  const std::pair<double, const char*> rows[] = {{2.5, "2.50s"}, {1, "1000.00ms"}, {3e-3, "3.00ms"}, {4.5e-6, "4.50us"},
                                                 {2e-9, "2ns"},  {0, "0.00s"},     {-1, "0.00s"}};
  for (const auto& [seconds, expected] : rows)
    EXPECT_NE(printed(0, seconds).back().find(std::string(" ") + expected + " CNR"), std::string::npos) << expected;
}

TEST(verbose, differing_budgets_and_unknown_modes_are_named) {
  const with_threads budget(8);
  // Only budgets that differ from the global 8 are listed, so FFT must not appear.
  orvo_serv_domain_set_num_threads(4, ORVO_DOMAIN_BLAS);
  orvo_serv_domain_set_num_threads(2, ORVO_DOMAIN_VML);
  with_core core;
  // An unknown mode is shown in hexadecimal: 31 becomes ?1f.
  for (const auto& [mode, name] : {std::pair{5, "?5"}, {10, "AVX2"}, {31, "?1f"}}) {
    core->cbwr = mode;
    const std::string line = printed(0, 0).back();
    EXPECT_NE(line.find(std::string(" CNR:") + name + " Dyn"), std::string::npos) << line;
    EXPECT_NE(line.find(" NThr:8,BLAS:4,VML:2 WDiv"), std::string::npos) << line;
  }
}
