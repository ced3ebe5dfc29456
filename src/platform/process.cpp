/*
 * Turns a program's name into the path of a runnable file. A name with a folder goes straight to
 * runnable_file; others are tried in the folders of PATH, and the first hit wins.
 */
#include "platform/process.h"

#include "platform/file.h"
#include "platform/identity.h"

#include <algorithm>

namespace orvedo::platform {

std::optional<std::filesystem::path> find_program(const std::string& name)
{
    const std::filesystem::path file(std::u8string(name.begin(), name.end()));
    if (file.has_parent_path())
        return runnable_file(file);
    const auto search_path = environment("PATH");
    const std::string_view separator = PATH_LIST_SEPARATOR;
    for (size_t begin = 0; begin < search_path.size();) {
        // The last entry has no separator, so npos is cut to the size. With "/a:/b" the ends are 2
        // and 5, and begin goes from 0 to 3 to 6, which ends the loop.
        const auto end = std::min(search_path.find(separator, begin), search_path.size());
        const std::filesystem::path folder(std::u8string(&search_path[begin], &search_path[end]));
        if (is_absolute_path(folder))
            if (auto program = runnable_file(folder / file))
                return program;
        begin = end + separator.size();
    }
    return std::nullopt;
}

}
