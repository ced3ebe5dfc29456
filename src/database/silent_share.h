#pragma once

#include <filesystem>
#include <functional>

// Opening a file on a share that hangs takes minutes. Whoever must not wait so long is refused, as if the
// file were gone.
namespace orvedo::database {

// May be called on any thread. Set once by the program; without one, every file is opened.
using MayOpen = std::function<bool(const std::filesystem::path& db_path)>;
void set_may_open(MayOpen may_open);

// Throws an SQLite::Exception.
void require_answer(const std::filesystem::path& db_path);

}
