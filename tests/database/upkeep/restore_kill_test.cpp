/*
 * Kills a restore before each of its folder changes in turn and checks what the next start makes
 * of the rest. The test defines rename, unlink and remove itself, so calls from the program pass
 * through a countdown that ends in SIGKILL. Each attempt runs in a forked child, while the parent
 * plays the restarted program and looks at the result. The number of allowed steps grows until the
 * work gets through.
 */
#include "database/connection.h"
#include "database/schema_gate.h"
#include "database/upkeep/admin.h"
#include "database/upkeep/bootstrap.h"
#include "database/upkeep/queued_restore.h"
#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "support/app_data.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <set>
#include <sys/wait.h>
#include <unistd.h>

namespace {

int steps_to_live = -1; // for ever

// Every change of the folder goes through one of the three functions below, in place of the system's.
void end_or_go_on()
{
    // With 2, two changes pass and the third call kills before it acts. A negative value never
    // counts down.
    if (steps_to_live >= 0 && steps_to_live-- == 0)
        std::raise(SIGKILL);
}

}

// A definition in the executable goes before the one in the C library. It must use renameat, since
// calling rename would end up here again.
extern "C" int rename(const char* from, const char* to) noexcept
{
    end_or_go_on();
    return renameat(AT_FDCWD, from, AT_FDCWD, to);
}

extern "C" int unlink(const char* path) noexcept
{
    end_or_go_on();
    return unlinkat(AT_FDCWD, path, 0);
}

extern "C" int remove(const char* path) noexcept
{
    end_or_go_on();
    const int result = unlinkat(AT_FDCWD, path, 0);
    // The library's remove deletes empty folders too, so EISDIR leads on to rmdir.
    return result != 0 && errno == EISDIR ? rmdir(path) : result;
}

namespace orvedo::database {

namespace {

void set_name(const std::filesystem::path& path, const char* name)
{
    auto db = open_connection(path, Access::write);
    execute(db, "INSERT OR REPLACE INTO settings (key, value) VALUES ('name', ?)", {name});
}

std::string name_in(const std::filesystem::path& path)
{
    auto db = open_connection(path, Access::read);
    return as_text(query_value(db, "SELECT value FROM settings WHERE key = 'name'"));
}

// False when it was killed.
bool finishes(int steps, const std::function<void()>& work)
{
    const pid_t child = fork();
    if (child == 0) {
        // Set in the child only; the parent keeps -1 and can restart undisturbed.
        steps_to_live = steps;
        work();
        // Skips destructors and exit handlers, which would delete the parent's temporary folder.
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status);
}

}

// The program is killed before each step by which a restore changes a folder, and started again.
TEST(KilledRestore, IsDoneOrTakenUpAndNeverRepeated)
{
    const test::TemporaryAppData data;
    const StartupOptions options{.project_root = data.scratch() / "program"};
    const auto old = data.scratch() / "old.db";
    const auto first = data.scratch() / "first.db";
    const auto second = data.scratch() / "second.db";
    for (const auto& path : {old, first, second}) {
        ensure_schema(path);
        set_name(path, path.stem().c_str());
    }
    // found lists the states allowed after a kill. At the start only "first" is right, because
    // that restore was already queued.
    const struct {
        const char* what;
        bool waits; // the first
        std::function<void()> work;
        std::set<std::string> found; // when it was killed
    } cases[] = {
        {"at once", false, [&] { replace_local_database(second); }, {"old", "second"}},
        {"in place of one that waits", true, [&] { replace_local_database(second); }, {"first", "second"}},
        {"at the start", true, [&] { bootstrap_appdata(options); }, {"first"}},
    };
    bootstrap_appdata(options);
    for (const auto& [what, waits, work, found] : cases) {
        bool finished = false;
        int steps = 0;
        for (; !finished; ++steps) {
            SCOPED_TRACE(what + std::to_string(steps));
            // Each attempt begins with empty folders, so nothing from the previous kill helps or
            // hinders it.
            for (const auto& folder : {get_db_path().parent_path(), get_migrations_dir()})
                for (const auto& entry : std::filesystem::directory_iterator(folder))
                    std::filesystem::remove_all(entry);
            std::filesystem::copy_file(old, get_db_path());
            if (waits)
                queue_restore({.copy = first, .source = first});
            finished = finishes(steps, work);
            bootstrap_appdata(options);
            EXPECT_TRUE(found.contains(name_in(get_db_path()))) << name_in(get_db_path());
            EXPECT_FALSE(restore_is_pending());

            // A restore that ran again at this start would overwrite the new name.
            set_name(get_db_path(), "later work");
            bootstrap_appdata(options);
            EXPECT_EQ(name_in(get_db_path()), "later work");
        }
        // Guards against a test that kills nothing: more than 5 means at least five killed
        // attempts before the one that finished.
        EXPECT_GT(steps, 5);
    }
}

}
