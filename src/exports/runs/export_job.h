#pragma once

#include "database/store.h"
#include "foundation/period.h"
#include "sales/store/sales_repository.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

namespace orvedo::exports {

// As manifests name the program.
inline constexpr const char* EXPORT_TOOL_VERSION = "Orvedo V2.2";

// The export cannot be made; the text is German and for the user.
struct ExportError : std::runtime_error {
    using std::runtime_error::runtime_error;
};
// The user has stopped it: nothing was written and nothing counts as exported.
struct ExportCancelled : std::runtime_error {
    ExportCancelled() : std::runtime_error("Der Export wurde abgebrochen.") { }
};

// The database, the folders and the settings as they are when an export starts: another database may be bound
// while it runs.
struct ExportSource {
    std::shared_ptr<database::SQLiteStore> store;
    std::shared_ptr<sales::SalesRepository> documents;
    std::vector<std::filesystem::path> artifact_roots; // the first is where files are kept today
    std::filesystem::path attachments_root;
    Json settings = Json::object();
    bool may_write = false; // whether the export may enter in the database what it has done
};

// Everything that an export gets. It runs on a worker and touches no widget.
struct ExportJob {
    ExportSource source;
    Period period;
    std::filesystem::path target; // a file or a folder, as the export writes it
    std::string company_id; // only documents of this company; empty: all

    std::function<void(const std::string& what, double share_done)> progress;
    std::function<bool()> cancelled;
    // Asks the user and waits for the answer. Where there is none, nobody agrees.
    std::function<bool(const std::string& question)> agrees;

    bool ask(const std::string& question) const { return agrees && agrees(question); }

    // Call it often. Throws ExportCancelled when the user has had enough.
    void report(const std::string& what, size_t done, size_t total) const;
    void check_cancelled() const;
};

// Anything missing and any warning makes the closing message a warning.
struct ExportOutcome {
    std::filesystem::path path;
    std::vector<std::string> lines; // for the closing message
    std::vector<std::string> missing; // documents that should be inside and are not
    std::vector<std::string> warnings; // what else the user must know of
};

// Reads the folders and the settings of the binding in force.
ExportSource open_export_source(std::shared_ptr<database::SQLiteStore> store,
    std::shared_ptr<sales::SalesRepository> documents, bool may_write);

// Where files go that nobody has chosen a place for: a folder of the settings, else the program's own. It
// need not exist.
std::filesystem::path get_default_export_dir(const Json& settings);
// A file there, named with the time: "<begin>20260131_120000.csv".
std::filesystem::path usual_target(const Json& settings, const std::string& begin);

}
