/*
 * Lets several processes work on one team database under constant trouble and then compares what
 * they reported with what is stored. The trial starts its own executable again for each
 * workstation, with only the disabled test selected and the role passed in the environment, and
 * ends it by a time limit. Meanwhile one thread takes the share away, fills its disk and clears
 * old locks. Each workstation logs a document after its save has returned, and the audit trail
 * holds who had the right to write. The checks run last, after the laptops have brought home what
 * they still carry.
 */
#include "ui/multiuser/checkout_session.h"
#include "ui/multiuser/team_session.h"

#include "database/audit.h"
#include "database/connection.h"
#include "database/schema_gate.h"
#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/numbers.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/identity.h"
#include "platform/process.h"
#include "sales/store/sales_repository.h"
#include "support/app_data.h"
#include "support/small_disk.h"

#include <atomic>
#include <csignal>
#include <fmt/format.h>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <set>
#include <sys/prctl.h>
#include <thread>
#include <unistd.h>

// Several workstations on one share: processes of their own with the classes that the window uses. Two write
// at the office, two laptops take the checkout from each other. They are killed, sleep, lose the share and
// find it full, at any moment.
namespace orvedo::ui {

namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;

// The environment is all that a child is told. GOES_HOME is set but empty for an ordinary run.
constexpr const char* SHARE = "ORVEDO_TEST_TEAM_SHARE";
constexpr const char* NAME = "ORVEDO_TEST_TEAM_NAME";
constexpr const char* GOES_HOME = "ORVEDO_TEST_TEAM_GOES_HOME";
constexpr const char* PASSWORD = "geheim-genug";
constexpr const char* LAPTOP = "laptop";
constexpr const char* WRITES = "trial_writes"; // in the audit trail: who writes from here on

// The limit is included, so random_up_to(9) == 0 is true one time in ten.
int random_up_to(int limit)
{
    static std::mt19937 random(std::random_device{}());
    return std::uniform_int_distribution(0, limit)(random);
}

void rest(int longest_ms)
{
    std::this_thread::sleep_for(milliseconds(random_up_to(longest_ms)));
}

// A process beside this one closes the laptop's lid and opens it again.
void sleep_now_and_then()
{
    // Read before the fork, so the child can compare it with its parent.
    const pid_t workstation = getpid();
    if (fork() != 0)
        return;
    // Lets the kernel kill the helper when the workstation is killed. Should that have happened
    // before this call, getppid() already gives another process and the loop ends.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    while (getppid() == workstation) {
        rest(1500);
        // Stops the workstation wherever it is, even within a transaction or while it holds a
        // lock, for up to 300 ms.
        kill(workstation, SIGSTOP);
        rest(300);
        kill(workstation, SIGCONT);
    }
    // Leaves without the exit handlers and buffers that the fork has copied from the test program.
    _exit(0);
}

class Workstation {
public:
    // Opened for appending: a workstation is killed and started again under the same name, and its
    // earlier reports must stay.
    Workstation() : log_(to_path(platform::environment("LOCALAPPDATA")) / "saved.log", std::ios::app)
    {
        backends_.load_mode({.enabled = true,
            .db_path = from_path(db_path_),
            .mode = name_.starts_with(LAPTOP) ? TEAM_CHECKOUT_MODE : SHARED_TEAM});
    }

    void log_in()
    {
        backends_.reconnect();
        team_.open();
        // Nobody is logged in yet, so this must be refused. If it went through, the number
        // RE-nobody-... would match no writer and check_writers() would fail.
        save("nobody");
        // Thrown so that keep_trying() starts the whole login again, from the connection on.
        if (!team_.log_in("petra", PASSWORD).ok)
            throw std::runtime_error("not logged in");
        checkout_.refresh();
    }

    void write_at_the_office()
    {
        if (backends_.mode()->shared_db_read_only) {
            // The right is gone, so the old note no longer counts. The next right needs a new one,
            // even for the same person.
            is_noted_ = false;
            if (!take_right())
                return rest(20);
        }
        // Noted once for each right, and always before the first save under it. Otherwise the
        // trail would show a document before its writer.
        is_noted_ = is_noted_ || note_right();
        // Either failure means that somebody else may have the lock, so the session is told to
        // check and to give up what it has lost.
        if (!is_noted_ || !save(name_))
            team_.give_up_lost_write();
        if (random_up_to(9) == 0)
            team_.release_write();
    }

    void write_on_the_way()
    {
        // A round without a checkout only tries to get one. Writing waits for the next round.
        if (!backends_.mode()->team_checkout_summary.is_write_ready())
            return take_checkout();
        save(name_);
        // About one round in ten commits and one in thirty releases, so copies with many unsent
        // documents are common when the kill comes.
        if (random_up_to(9) == 0)
            checkout_.run(CheckoutAction::commit);
        if (random_up_to(29) == 0)
            checkout_.run(CheckoutAction::release);
    }

    bool go_home()
    {
        take_checkout();
        checkout_.run(CheckoutAction::commit);
        // Only a successful release counts as being home. The caller repeats all three steps until
        // then.
        return checkout_.run(CheckoutAction::release).ok;
    }

private:
    bool save(const std::string& writer)
    {
        // For example RE-anna-4711-3. The process id keeps the numbers of a restarted workstation
        // apart from its earlier ones, and a refused number is not used again.
        const auto id = fmt::format("RE-{}-{}-{}", writer, platform::process_id(), ++number_);
        Json invoice
            = {{"meta", {{"doc_type", "INVOICE"}, {"status", "DRAFT"}}}, {"doc", {{"document_number", id}}}};
        try {
            backends_.repositories().sales_repo()->save_document_snapshot(invoice);
            // Written only after the save has returned, and flushed by endl so that a kill cannot
            // take the line with it. A kill between the two leaves a stored document without a
            // report, which the checks allow.
            log_ << id << std::endl;
            return true;
        } catch (const sales::PermissionError&) {
            return false;
        }
    }

    bool take_right()
    {
        // After a refusal the right is taken by force about one time in four, so the other writer
        // often loses it in the middle of his work.
        return team_.request_write().ok
            || (random_up_to(3) == 0 && team_.force_write("Die Probe verlangt es so").ok);
    }

    // Looks at the lock itself. Whoever takes it from here on waits for this transaction with his own note.
    bool note_right() const
    {
        auto db = database::open_connection(db_path_, database::Access::write_shared);
        // IMMEDIATE takes SQLite's write lock at once, not at the first write. The note and the
        // look at the lock file thus happen while no other note can be written.
        SQLite::Transaction transaction(db, SQLite::TransactionBehavior::IMMEDIATE);
        database::append_audit_event(db, {.action = WRITES, .entity_id = name_});
        const auto lock = read_json_file(to_path(from_path(db_path_) + ".lock")).value;
        // Leaving without a commit rolls the note back, so a right lost in between leaves no false
        // entry.
        if (as_int(get_path(lock, "actor.pid")) != platform::process_id())
            return false;
        transaction.commit();
        return true;
    }

    void take_checkout()
    {
        checkout_.look();
        const auto mode = backends_.mode();
        const auto& is_offered = mode->team_checkout_capabilities;
        // An interrupted checkout of its own comes first, as it may hold documents that were
        // reported already. Force is used in one of 51 rounds, and only if nothing else is
        // offered.
        if (is_offered.can_resume)
            checkout_.run(CheckoutAction::resume);
        else if (is_offered.can_acquire_checkout)
            checkout_.run(CheckoutAction::acquire);
        else if (is_offered.can_force_takeover && random_up_to(50) == 0)
            checkout_.run(CheckoutAction::force_takeover, "Die Probe verlangt es so");
    }

    const fs::path db_path_ = to_path(platform::environment(SHARE)) / "team.db";
    const std::string name_ = platform::environment(NAME);
    std::ofstream log_;
    int number_ = 0;
    bool is_noted_ = false;
    // The two sessions are built on the backends, so these are declared first and destroyed last.
    RuntimeBackends backends_;
    TeamSession team_{backends_};
    CheckoutSession checkout_{backends_};
};

// Whatever fails without the share is tried again, as a person would.
template <class Work>
void keep_trying(Work work)
{
    // Returns only when the work has ended without an exception. The short rest keeps a missing
    // share from being asked in a tight loop.
    for (;;)
        try {
            return work();
        } catch (const std::exception&) {
            rest(20);
        }
}

}

// Disabled so that an ordinary run skips it. Only the child processes of the trial select it.
TEST(TeamWorkstation, DISABLED_Works)
{
    const bool goes_home = !platform::environment(GOES_HOME).empty();
    // Before the workstation is built, so the forked helper inherits no open log or database.
    // Going home is spared the naps, as it has to finish in time.
    if (!goes_home)
        sleep_now_and_then();
    Workstation workstation;
    keep_trying([&] { workstation.log_in(); });
    // Not wrapped in keep_trying(): the share is at peace by then, so an exception here should
    // fail the child and show in its exit code.
    while (goes_home)
        if (workstation.go_home())
            return;
    const bool is_laptop = platform::environment(NAME).starts_with(LAPTOP);
    for (;;)
        keep_trying([&] {
            // Never ends by itself. An exception leaves it for keep_trying(), which enters it anew
            // with the same workstation, and the kill ends both.
            for (;; rest(10))
                is_laptop ? workstation.write_on_the_way() : workstation.write_at_the_office();
        });
}

class TeamTrial : public testing::Test {
protected:
    void run()
    {
        fs::create_directories(share_);
        database::create_shared_database(db_path_);
        shared_db::UserService(db_path_).create_first_admin("petra", "Petra", PASSWORD);
        std::vector<std::thread> workstations;
        // One thread for each name, which starts its process anew after each kill. With two kills
        // a run lasts 1.5 to 3 seconds. If nobody has saved by then, up to 20 more follow, the
        // first of them a second longer (500 ms times 2).
        for (const char* name : NAMES)
            workstations.emplace_back([this, name] {
                // On a busy machine a workstation needs longer before it writes.
                for (int kill = 0; kill < kills_ || (!has_saved() && kill < kills_ + 20); ++kill)
                    start(name, milliseconds(1500 + random_up_to(1500) + (kill < kills_ ? 0 : 500 * kill)));
            });
        std::atomic<bool> ended = false;
        std::thread trouble([&] {
            while (!ended) {
                unplug_share();
                fill_share();
                forget_left_locks(std::chrono::seconds(2));
            }
        });
        // The trouble goes on until the last workstation is dead, and only then is it told to
        // stop. It finishes its round, so the share is back in place.
        for (auto& workstation : workstations)
            workstation.join();
        ended = true;
        trouble.join();
        // With an age of zero each lock that is left goes, since no workstation is running any
        // more.
        forget_left_locks({});
        // One after the other, because both want the same checkout. Their documents reach the
        // team's database only by this commit, so the checks have to wait for it.
        for (const char* name : LAPTOPS)
            EXPECT_EQ(start(name, std::chrono::minutes(3), "1").exit_code, 0)
                << name << " brings nothing home";
        check_documents();
        check_writers();
    }

    bool has_saved() const
    {
        std::error_code missing;
        // One report from any workstation is enough. A log that does not exist yet gives an error
        // code and counts as empty.
        return std::ranges::any_of(NAMES, [&](const char* name) {
            const auto size = fs::file_size(data_.scratch() / name / "saved.log", missing);
            return !missing && size > 0;
        });
    }

    platform::ChildResult start(const std::string& name, milliseconds time, const std::string& goes_home = {})
    {
        fs::create_directories(data_.scratch() / name);
        // Each name gets its own application data folder, so a restarted process finds its earlier
        // log and working copy there, and shares nothing but the database with the others.
        return platform::run_child({
            .arguments = {from_path(platform::executable_path()), "--gtest_also_run_disabled_tests",
                "--gtest_filter=TeamWorkstation.DISABLED_Works"},
            .environment = {{SHARE, from_path(share_)}, {NAME, name}, {GOES_HOME, goes_home},
                {"LOCALAPPDATA", from_path(data_.scratch() / name)}},
            .time_limit = time,
        });
    }

    void unplug_share()
    {
        rest(1500);
        const auto unplugged = disk_ / "unplugged";
        // A rename within one disk happens in one step, so the share is there or gone, never half
        // copied.
        fs::rename(share_, unplugged);
        rest(400);
        EXPECT_FALSE(fs::exists(db_path_)) << "somebody has created another database";
        std::error_code somebody_writes;
        // A workstation may leave files at the empty place, and a directory cannot be renamed over
        // one that is not empty. So the place is cleared again until the rename gets through.
        do
            fs::remove_all(share_, somebody_writes);
        while (rename(unplugged.c_str(), share_.c_str()) != 0);
    }

    void fill_share() const
    {
        rest(1500);
        if (!has_disk_)
            return;
        // Fills the disk that holds the share, not the share's folder, so the workstations do not
        // see the file.
        const auto filler = test::fill_disk(disk_);
        rest(400);
        fs::remove(filler);
    }

    // The short lock of a killed process holds everybody up for two minutes. Here time runs faster.
    void forget_left_locks(std::chrono::seconds age) const
    {
        std::error_code ignored;
        // The error codes matter: a workstation may remove its lock while this loop looks at it,
        // which must not end the thread.
        for (const auto& file : fs::directory_iterator(share_, ignored))
            if (file.path().string().ends_with(".meta.lock")
                && fs::file_time_type::clock::now() - fs::last_write_time(file, ignored) >= age)
                fs::remove(file, ignored);
    }

    void check_documents() const
    {
        auto db = database::open_connection(db_path_, database::Access::write_shared);
        EXPECT_EQ(database::query_value(db, "PRAGMA integrity_check"), "ok");
        // A multiset, so that a document stored twice counts as two and fails like a missing one.
        std::multiset<std::string> stored;
        for (const Json& row : database::query(db, "SELECT doc_id FROM snapshots"))
            stored.insert(text_at(row, "doc_id"));
        size_t all = 0;
        for (const char* name : NAMES) {
            if (!fs::exists(data_.scratch() / name / "saved.log"))
                continue;
            auto reported = split(test::read_text(data_.scratch() / name / "saved.log"), "\n");
            reported.pop_back(); // the kill may have cut it off
            all += reported.size();
            for (const auto& id : reported)
                EXPECT_EQ(stored.count(id), 1u) << id;
        }
        // Without a single report the loop above would have checked nothing and passed.
        EXPECT_GT(all, 0u);
    }

    void check_writers() const
    {
        auto db = database::open_connection(db_path_, database::Access::read);
        std::string writer;
        for (const Json& event :
            database::query(db, "SELECT action, entity_id FROM audit_events ORDER BY id")) {
            const auto id = text_at(event, "entity_id");
            // Each note makes its writer the valid one for the entries that follow, up to the next
            // note.
            if (text_at(event, "action") == WRITES)
                writer = id;
            // After the note of anna, RE-anna-4711-3 is right and RE-bernd-4712-1 is an error.
            // Documents of the laptops are left out, since they come in by a commit and not under
            // the lock of the office.
            const bool at_the_office = id.starts_with("RE-") && !id.starts_with(std::string("RE-") + LAPTOP);
            EXPECT_TRUE(!at_the_office || id.starts_with("RE-" + writer + "-"))
                << id << " while " << writer << " writes";
        }
    }

    static constexpr const char* LAPTOPS[] = {"laptop1", "laptop2"};
    static constexpr const char* NAMES[] = {"anna", "bernd", LAPTOPS[0], LAPTOPS[1]};
    // Two kills for each workstation unless the environment asks for more, for a longer trial.
    const int kills_
        = static_cast<int>(parse_integer(platform::environment("ORVEDO_TEST_KILLS")).value_or(2));
    const test::TemporaryAppData data_;
    const fs::path disk_ = data_.scratch() / "disk";
    const fs::path share_ = disk_ / "share";
    const fs::path db_path_ = share_ / "team.db";
    const bool has_disk_ = test::has_small_disks();
};

TEST_F(TeamTrial, EveryDocumentReportedAsSavedIsThereOnce)
{
    // The small disk grows with the number of kills, from 54 at the usual two, because more runs
    // store more documents. Without such disks the trial still runs, but the share is never full.
    if (has_disk_)
        test::on_small_disk(disk_, 50 + 2 * kills_, [this] { run(); });
    else
        run();
}

}
