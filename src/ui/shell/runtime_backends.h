#pragma once

#include "database/repositories.h"
#include "database/repository_provider.h"
#include "ui/shell/runtime_database.h"

#include <atomic>
#include <functional>
#include <memory>

namespace orvedo::ui {

// The stores of the database that the operating mode calls for. Its state is an immutable copy that any
// thread may read; changes go through `change`.
class RuntimeBackends final : public database::BindingHost {
public:
    RuntimeBackends();

    std::shared_ptr<const RuntimeMode> mode() const;
    std::shared_ptr<const database::MultiUserState> multi_user_state() const override { return mode(); }
    void change(const std::function<void(RuntimeMode&)>& change);
    // What a team checkout binds, and each working copy that is replaced.
    void log_binding(const database::BindingDiagnostic& diagnostic) override;

    // Derives the mode from the settings. It may wait for a network folder: call it on a worker where the
    // settings name a shared database.
    void load_mode(const SharedDbSettings& settings);
    // Binds the database of the present mode and opens new stores on it. Throws when the local database
    // cannot be opened; any other one that fails is replaced by an empty database that nobody can write to.
    void reconnect();

    database::Repositories& repositories() { return repositories_; }
    // The file in use.
    RuntimeDatabase database() const;
    // False for the shared database when it gave no answer at the last look.
    bool answers(const std::filesystem::path& db_path) const;

private:
    void open_database();
    void open_to_read(RuntimeDatabase database, const std::string& reason);
    RuntimeDatabase open_fail_closed(const RuntimeMode& mode, const std::string& reason);
    void open_stores(const RuntimeDatabase& database);

    std::mutex binding_mutex_; // one binding after another
    mutable std::mutex mutex_;
    std::shared_ptr<const RuntimeMode> mode_;
    RuntimeDatabase database_;
    database::Repositories repositories_;
    database::RepositoryProvider provider_;
};

}
