#pragma once

#include <filesystem>
#include <string>

namespace orvedo::test {

// An application-data folder of its own for one test, removed at the end.
class TemporaryAppData {
public:
    TemporaryAppData();
    ~TemporaryAppData();
    TemporaryAppData(const TemporaryAppData&) = delete;
    TemporaryAppData& operator=(const TemporaryAppData&) = delete;

    // The folder `Orvedo` that the path resolver answers.
    std::filesystem::path root() const { return folder_ / "Orvedo"; }
    // A folder beside it for other files of the test.
    std::filesystem::path scratch() const { return folder_ / "scratch"; }

private:
    std::filesystem::path folder_;
    std::string former_;
};

void write_text(const std::filesystem::path& path, const std::string& text);
std::string read_text(const std::filesystem::path& path);

// A file of the standards data that may lie beside the checkout; empty when it is absent: skip the test.
std::filesystem::path standards_data(const std::string& relative);

}
