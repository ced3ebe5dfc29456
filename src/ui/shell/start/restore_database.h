#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>

class QWidget;

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::ui {

// Opens the local database anew and answers the store of its documents.
using BindAnew = std::function<std::shared_ptr<sales::SalesRepository>()>;

// Replaces the local database by the file, and tells the user how it went and what he must do. Documents that
// are newer than the file are offered afterwards. Whoever reads the whole database holds `readers`.
void restore_local_database(QWidget* parent, const std::filesystem::path& source, const BindAnew& bind_anew,
    std::mutex* readers = nullptr);

}
