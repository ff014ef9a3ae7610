// A folder that stands in the place of the system's own files (see system_files in core/test_seam.h).
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace orvo::test {

class system_files {
 public:
  system_files() = default;
  system_files(const system_files&) = delete;
  ~system_files() { std::filesystem::remove_all(folder_); }
  const char* path() const { return folder_.c_str(); }
  void write(const std::string& file, const std::string& text) const {
    const auto path = folder_ / file;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << text << '\n';
  }

 private:
  inline static int made_ = 0;
  std::filesystem::path folder_ = std::filesystem::temp_directory_path() /
                                  ("orvo_system_" + std::to_string(getpid()) + "_" + std::to_string(made_++));
};

}  // namespace orvo::test
