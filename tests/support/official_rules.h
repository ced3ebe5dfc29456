#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

namespace orvedo::test {

// The official rules as compiled style sheets, run by Saxon over files of one syntax.
class OfficialRules {
public:
    // Style sheets whose failed assertions reject a file. `scenarios` names the file that lowers some of
    // them.
    OfficialRules(std::vector<std::filesystem::path> style_sheets, std::filesystem::path scenarios = {});

    // False without a Java runtime or Saxon: skip the test.
    static bool can_run();

    // "BR-CO-10: …" for each error, by file. One run for all of them, since loading the rules takes longest.
    std::map<std::filesystem::path, std::vector<std::string>> errors(
        const std::vector<std::filesystem::path>& files) const;

private:
    std::vector<std::filesystem::path> style_sheets_;
    std::filesystem::path scenarios_;
};

}
