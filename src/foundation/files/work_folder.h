#pragma once

#include <filesystem>

namespace orvedo {

// A new folder for the files of one run, which go with it. Other accounts of the PC cannot look into it.
class WorkFolder {
public:
    explicit WorkFolder(std::filesystem::path path);
    ~WorkFolder();
    WorkFolder(const WorkFolder&) = delete;
    WorkFolder& operator=(const WorkFolder&) = delete;

    const std::filesystem::path& path() const { return path_; }

private:
    std::filesystem::path path_;
};

}
