// The lines that ./run prints: one family a file, one line an operation.
#pragma once

#include <functional>

/// Times the call with one thread and with the whole team and prints
///   operation            size                one thread    whole team   speed-up      error
/// `error` is what a check of the last result gives.
void show(const char* operation, const char* size, const std::function<void()>& call,
          const std::function<double()>& error);

// the families, in the order of the page
void show_threads();
void show_level1();
void show_level2();
void show_level3();
void show_lapack();
void show_sparse();
void show_sparse_handle();
void show_solver();
void show_fourier();
