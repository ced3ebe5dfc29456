// Taking a working copy of a large team database, against copying its file. The share is read once, so the
// copy may take a few times as long: it is also hashed, doubled and opened.
#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/hash.h"
#include "platform/identity.h"
#include "team_checkout/workspace.h"

#include <benchmark/benchmark.h>

namespace orvedo::team_checkout {
namespace {

namespace fs = std::filesystem;

constexpr int DOCUMENTS = 100000;
constexpr int PAYLOAD = 5000; // about 500 MB in all

// Builds the team database once and keeps it for the three cases. The working copy goes below the
// same folder through LOCALAPPDATA.
class Fixture {
public:
    static const Fixture& get()
    {
        static const Fixture fixture;
        return fixture;
    }
    fs::path team_db() const { return folder_ / "share" / "team.db"; }
    fs::path copy() const { return folder_ / "copy.db"; }
    const TeamCheckoutWorkspaceService& workspace() const { return *workspace_; }

private:
    Fixture() : folder_(fs::temp_directory_path() / ("orvedo-bench-" + random_uuid()))
    {
        platform::set_environment("LOCALAPPDATA", folder_.string());
        database::create_shared_database(team_db());
        auto db = database::open_connection(team_db(), database::Access::write);
        // Values are bound in the order of the question marks: the count, then the payload's
        // length. hex() writes two characters per byte, so 5000 / 2 = 2500 random bytes become
        // 5000 characters.
        database::execute(db,
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)"
            " INSERT INTO snapshots (snapshot_id, doc_type, doc_id, payload_json)"
            " SELECT lower(hex(randomblob(16))), 'INVOICE', 'RE-' || i, hex(randomblob(? / 2)) FROM n",
            {DOCUMENTS, PAYLOAD});
        // Comes last because it reads the instance id out of the finished database; the optional
        // lets the member wait until then.
        workspace_.emplace(team_db(), database::get_db_instance_id(team_db()));
    }
    ~Fixture() { fs::remove_all(folder_); }

    fs::path folder_;
    std::optional<TeamCheckoutWorkspaceService> workspace_;
};

void copy_plain_file(benchmark::State& state)
{
    const auto& fixture = Fixture::get();
    // From the second round on the target exists, and without overwrite_existing the copy would
    // fail.
    for (auto _ : state)
        fs::copy_file(fixture.team_db(), fixture.copy(), fs::copy_options::overwrite_existing);
}
// A fixed number of rounds, since each one moves about half a gigabyte.
BENCHMARK(copy_plain_file)->Unit(benchmark::kMillisecond)->Iterations(3);

void prepare_workspace(benchmark::State& state)
{
    for (auto _ : state)
        Fixture::get().workspace().prepare_workspace();
}
BENCHMARK(prepare_workspace)->Unit(benchmark::kMillisecond)->Iterations(3);

// Before each release, sync and commit
void find_local_changes(benchmark::State& state)
{
    // The search needs a working copy to look at. Nothing edits it afterwards, so the case times a
    // search without local edits.
    Fixture::get().workspace().prepare_workspace();
    for (auto _ : state)
        benchmark::DoNotOptimize(Fixture::get().workspace().find_local_changes());
}
BENCHMARK(find_local_changes)->Unit(benchmark::kMillisecond)->Iterations(3);

}
}
