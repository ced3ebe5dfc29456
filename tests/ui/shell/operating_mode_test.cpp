/*
 * Checks how the configured team mode and the state of the shared database turn into what the user
 * may do and is told. Fake probe and lock callbacks feed load_runtime_mode; the tests then adjust
 * the resulting RuntimeMode by hand and pass it to the functions that build the mode context,
 * refuse writes, word the status sentence, choose the database and describe an applied mode. The
 * fake lock belongs to anna on PC-2, so a shared mode loads read-only unless a test clears that
 * flag. Nearly all tests are tables in which one row is one situation.
 */
#include "ui/contracts/mode/mode_context.h"
#include "ui/shell/runtime_database.h"
#include "ui/shell/team_sentence.h"
#include "ui/shell/write_rules.h"

#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

constexpr const char* PATH = "/share/team.db";

// The probe succeeds but the lock is held by someone else. This is why load(SHARED_TEAM) yields a
// reader, and why tests that need a writer must clear shared_db_read_only themselves.
SharedDbAccess reachable()
{
    return {.probe =
                [](const std::string&) {
                    return database::ProbeResult{true, ""};
                },
        .read_lock_info =
            [](const std::string&) {
                return Json{
                    {"actor", {{"os_user", "anna"}, {"host", "PC-2"}}}, {"since", "2026-04-14T08:00:00Z"}};
            }};
}

// Only the probe is replaced; the lock callback still names anna, so a result that differs from
// reachable() comes from the failed probe alone.
SharedDbAccess unreachable()
{
    auto access = reachable();
    access.probe = [](const std::string& path) {
        return database::ProbeResult{false, "Pfad nicht gefunden: " + path};
    };
    return access;
}

// With the defaults this gives a session that is not logged in, on a reachable database locked by
// anna. Tests that need a user wrap the result in log_in.
RuntimeMode load(const char* mode, const char* path = PATH, const SharedDbAccess& access = reachable())
{
    return load_runtime_mode({.enabled = true, .db_path = path, .mode = mode}, access);
}

// Takes the state by value and returns the changed copy, so log_in(silent, "admin") leaves the
// editor in silent as it was and one base state can serve several rows.
RuntimeMode log_in(RuntimeMode state, const char* role)
{
    state.auth.user_id = "7";
    state.auth.role = role;
    return state;
}

// Sets nothing but the phase and is_known, so a test adds just the fields its case depends on.
CheckoutSummary in_phase(CheckoutPhase phase)
{
    CheckoutSummary summary;
    summary.is_known = true;
    summary.checkout_phase = phase;
    return summary;
}

// A checkout that may be written to: the lock is owned, workspace and working copy exist, and
// nothing blocks writing. Tests derive blocked variants by changing the phase and leaving these
// flags alone.
CheckoutSummary ready_checkout()
{
    auto summary = in_phase(CheckoutPhase::checkout_active_dirty);
    summary.lock_owned = summary.workspace_ready = summary.working_db_exists = true;
    summary.write_blocked = false;
    return summary;
}

}

TEST(OperatingMode, FollowsTheSettings)
{
    // The rows show which setting wins. A disabled shared database gives local mode whatever mode
    // is named; an enabled one with LOCAL_SINGLE becomes SHARED_SINGLE_WRITER. A failed probe
    // turns shared_db_enabled off for SHARED_TEAM but not for a checkout, and both end read-only.
    // Without a usable path SHARED_TEAM falls back to local mode and stays writable, while a
    // checkout keeps its mode and is read-only.
    struct {
        bool enabled;
        const char* mode;
        const char* path;
        bool answers;
        const char* expected;
        bool shared;
        bool read_only;
        const char* status;
    } cases[] = {
        {false, SHARED_TEAM, PATH, true, LOCAL_SINGLE, false, false, "Lokale DB"},
        {true, TEAM_SERVICE_MODE, PATH, true, TEAM_SERVICE_MODE, false, false, "Team-Service vorbereitet"},
        {true, SHARED_TEAM, PATH, false, SHARED_TEAM, false, true, "Shared-Live nicht erreichbar"},
        {true, TEAM_CHECKOUT_MODE, PATH, false, TEAM_CHECKOUT_MODE, true, true, "Team Checkout"},
        {true, SHARED_TEAM, PATH, true, SHARED_TEAM, true, true,
            "Nur Lesen - gesperrt durch anna@PC-2 seit 2026-04-14T08:00:00Z"},
        {true, LOCAL_SINGLE, PATH, true, SHARED_SINGLE_WRITER, true, true,
            "Nur Lesen - gesperrt durch anna@PC-2 seit 2026-04-14T08:00:00Z"},
        {true, TEAM_CHECKOUT_MODE, " ", true, TEAM_CHECKOUT_MODE, false, true, "Team Checkout blockiert"},
        {true, SHARED_TEAM, "", true, LOCAL_SINGLE, false, false, "Lokale DB"},
    };
    for (const auto& each : cases) {
        const auto state
            = load_runtime_mode({.enabled = each.enabled, .db_path = each.path, .mode = each.mode},
                each.answers ? reachable() : unreachable());
        // Mode and path name the failing row, since the expectations below are the same for all of
        // them.
        SCOPED_TRACE(std::string(each.mode) + " " + each.path);
        EXPECT_EQ(current_operating_mode(state), each.expected);
        EXPECT_EQ(state.shared_db_enabled, each.shared);
        EXPECT_EQ(state.shared_db_read_only, each.read_only);
        EXPECT_EQ(state.shared_db_status_text, each.status);
    }
}

TEST(OperatingMode, AFailureOnTheWayNeverLeavesASharedModeWritable)
{
    // Here the probe succeeds and the failure comes one step later, when the lock is read. The
    // second access in the loop is a default one with no callbacks set by the test.
    auto broken = reachable();
    broken.read_lock_info = [](const std::string&) -> Json { throw std::runtime_error("Netz weg"); };
    for (const auto& access : {broken, SharedDbAccess{}}) {
        const auto state = load(SHARED_SINGLE_WRITER, PATH, access);
        EXPECT_TRUE(is_startup_blocked(state));
        EXPECT_TRUE(is_shared_db_read_only(state));
        // An admin is logged in so that neither a missing login nor a weak role can be the cause
        // of the refusal.
        EXPECT_TRUE(refuse_write(log_in(state, "admin"), "Speichern"));
    }
}

TEST(ModeContext, SetsWhatIsAskedForBesideWhatIsInForce)
{
    // Loading finds anna's lock, so the flag is cleared by hand to stand for a user who holds the
    // write access.
    auto writer = log_in(load(SHARED_TEAM), "editor");
    writer.shared_db_read_only = false;
    // The label follows the mode that was asked for: with an empty path SHARED_TEAM runs as local
    // mode, yet the context still says "Shared-Live" and reports an error. The order of checks
    // shows too. An unreachable path is reported before a missing login, and a missing login
    // before the read-only state, although load(SHARED_TEAM) is both logged out and read-only.
    struct {
        RuntimeMode state;
        const char* mode_context_state;
        const char* access_state;
        const char* status_label;
    } cases[] = {
        {RuntimeMode(), "ready", "read_write", "Lokal"},
        {load(SHARED_TEAM, ""), "error", "blocked", "Shared-Live"},
        {load(SHARED_TEAM, PATH, unreachable()), "error", "path_unreachable",
            "Shared-Live (nicht erreichbar)"},
        {load(SHARED_TEAM), "pending", "auth_required", "Shared-Live"},
        {log_in(load(SHARED_TEAM), "editor"), "blocked", "read_only", "Shared-Live"},
        {writer, "ready", "read_write", "Shared-Live"},
        {load(TEAM_SERVICE_MODE), "prepared", "service_prepared", "Team Service"},
        {load(TEAM_CHECKOUT_MODE), "pending", "pending", "Team Checkout"},
    };
    for (const auto& each : cases) {
        const auto context = build_mode_context(each.state);
        SCOPED_TRACE(std::string(each.status_label) + " " + each.access_state);
        EXPECT_EQ(context.mode_context_state, each.mode_context_state);
        EXPECT_EQ(context.access_state, each.access_state);
        EXPECT_EQ(context.status_label, each.status_label);
    }
}

TEST(ModeContext, ReadsTheCheckoutFromItsPhase)
{
    // The same phase gives two results: with the code path_unreachable the access state names the
    // path, without it the context counts as invalid.
    auto unreachable_path = in_phase(CheckoutPhase::context_error);
    unreachable_path.context_error_code = CheckoutCode::path_unreachable;
    auto foreign = in_phase(CheckoutPhase::locked_by_other);
    // With a local session present, a checkout locked by someone else is reported as
    // local_session_read_only.
    foreign.local_session_available = true;
    const struct {
        CheckoutSummary summary;
        const char* mode_context_state;
        const char* access_state;
    } cases[] = {
        {in_phase(CheckoutPhase::ready_for_checkout), "ready", "checkout_available"},
        {unreachable_path, "blocked", "path_unreachable"},
        {in_phase(CheckoutPhase::context_error), "blocked", "context_invalid"},
        {foreign, "blocked", "local_session_read_only"},
        {ready_checkout(), "ready", "checkout_active_dirty"},
    };
    for (const auto& each : cases) {
        // Nobody is logged in here, and the ready phases still come out as ready: the context
        // takes these states from the checkout summary.
        auto state = load(TEAM_CHECKOUT_MODE);
        state.team_checkout_summary = each.summary;
        const auto context = build_mode_context(state);
        EXPECT_EQ(context.mode_context_state, each.mode_context_state) << each.access_state;
        EXPECT_EQ(context.access_state, each.access_state);
    }
}

TEST(ModeContext, KeepsTheLastEventUntilAnotherComes)
{
    // The status arrives in capitals and is stored in lower case.
    const auto first = build_mode_context({}, {"app_start", "SUCCESS", "Gestartet.", "APP_START"});
    EXPECT_EQ(first.last_event, "APP_START");
    EXPECT_EQ(first.last_event_status, "success");
    EXPECT_FALSE(first.last_transition_at.empty());

    // An empty event with the previous context passed in carries over reason and time unchanged.
    // The time must not be renewed, or a mere rebuild would look like a new transition; the pair
    // therefore is not worth logging, while a context for another mode is.
    const auto second = build_mode_context({}, {}, first);
    EXPECT_EQ(second.last_transition_reason, "Gestartet.");
    EXPECT_EQ(second.last_transition_at, first.last_transition_at);
    EXPECT_FALSE(is_worth_logging(second, first));
    EXPECT_TRUE(is_worth_logging(build_mode_context(load(SHARED_TEAM)), first));
}

TEST(WriteGuard, RefusesWithItsReason)
{
    auto writer = log_in(load(SHARED_TEAM), "editor");
    writer.shared_db_read_only = false;
    // Login, role and lock would all allow writing in this state; the repository problem alone
    // must stop it, and its text must reach the user.
    auto switched_off = writer;
    switched_off.repository_problem = "database is locked";
    auto viewer = writer;
    // The capital letter is deliberate input: this spelling has to be refused like "viewer".
    viewer.auth.role = "Viewer";
    auto checkout = log_in(load(TEAM_CHECKOUT_MODE), "editor");
    checkout.team_checkout_summary = ready_checkout();
    auto blocked_checkout = checkout;
    blocked_checkout.team_checkout_summary.checkout_phase = CheckoutPhase::recovery_required;
    // Pending phase and lost connection together: the refusal has to name the unreachable
    // database, not the phase.
    auto away = checkout;
    away.team_checkout_summary.checkout_phase = CheckoutPhase::context_pending;
    away.shared_db_answers = false;
    // Differs from the unreachable() row in when the database was lost. Here it answered at load
    // time and stopped later, so the text speaks of the input that stays here instead of the
    // failed start.
    auto gone = writer;
    gone.shared_db_answers = false;

    struct {
        RuntimeMode state;
        const char* title; // null: may write
        const char* reason;
    } cases[] = {
        {RuntimeMode(), nullptr, ""},
        {load(TEAM_SERVICE_MODE), nullptr, ""},
        {writer, nullptr, ""},
        {checkout, nullptr, ""},
        {load(SHARED_TEAM), "Anmeldung erforderlich",
            "Dokument speichern ist gerade nicht möglich.\n\nSie sind nicht angemeldet."},
        {viewer, "Nur Lesen", "Ihre Rolle erlaubt keine Änderungen"},
        {log_in(load(SHARED_TEAM), "editor"), "Nur Lesen", "anna an PC-2 schreibt seit "},
        {switched_off, "Nur Lesen", "database is locked"},
        {load(SHARED_TEAM, PATH, unreachable()), "Team-Datenbank nicht erreichbar",
            "war beim Start nicht erreichbar"},
        {gone, "Team-Datenbank nicht erreichbar", "Ihre Eingaben bleiben hier"},
        {blocked_checkout, "Team Checkout", "Mit „Recovery öffnen“ geht es weiter."},
        {away, "Team Checkout", "nicht erreichbar"},
        {load(TEAM_CHECKOUT_MODE), "Team Checkout", "Sie sind nicht angemeldet."},
    };
    for (const auto& each : cases) {
        const auto refusal = refuse_write(each.state, "Dokument speichern");
        SCOPED_TRACE(each.reason);
        // A fatal check, because a row whose refusal is missing or unexpected has nothing further
        // to compare.
        ASSERT_EQ(refusal.has_value(), each.title != nullptr);
        if (refusal) {
            EXPECT_EQ(refusal->title, each.title);
            // A substring is enough, as the texts hold more than the reason. The row for anna ends
            // at "schreibt seit " and so leaves the form of the time open.
            EXPECT_NE(refusal->text.find(each.reason), std::string::npos) << refusal->text;
        }
    }
}

TEST(WriteGuard, OffersTheRightToWhoeverMayHaveIt)
{
    const auto reader = log_in(load(SHARED_TEAM), "editor");
    auto free = reader;
    // An empty object means that nobody holds the lock. The state stays read-only nevertheless,
    // because a free lock still has to be requested before writing.
    free.shared_db_lock_info = Json::object();
    auto silent = reader;
    silent.shared_db_lock_holder = LockHolder::silent;
    auto gone = reader;
    gone.shared_db_answers = false;

    // Whether a way out is offered depends on role and lock holder together. An editor may ask
    // while the holder is active or the lock is free, but gets nothing when the holder is silent;
    // taking over then is left to an admin. A viewer gets no offer even for a free lock, and
    // without a connection there is none either.
    const std::pair<RuntimeMode, std::optional<MultiUserAction>> cases[] = {
        {reader, MultiUserAction::request_write_access},
        {free, MultiUserAction::request_write_access},
        {silent, std::nullopt},
        {log_in(silent, "admin"), MultiUserAction::force_write_access},
        {log_in(free, "viewer"), std::nullopt},
        {gone, std::nullopt},
    };
    for (const auto& [state, action] : cases) {
        const auto refusal = refuse_write(state, "Kunde speichern");
        ASSERT_TRUE(refusal);
        // A refusal without a way out is compared as nullopt, so rows with and without an action
        // share one check.
        EXPECT_EQ(refusal->way_out ? std::optional(refusal->way_out->action) : std::nullopt, action)
            << refusal->text;
    }
}

TEST(TeamSentence, SaysWhatIsGoingOnAndWhatToDo)
{
    auto reader = log_in(load(SHARED_TEAM), "editor");
    auto free = reader;
    free.shared_db_lock_info = Json::object();
    auto writer = free;
    writer.shared_db_read_only = false;
    auto gone = reader;
    gone.shared_db_answers = false;
    auto viewer = free;
    viewer.auth.role = "viewer";
    auto checkout = log_in(load(TEAM_CHECKOUT_MODE), "editor");
    checkout.team_checkout_summary = ready_checkout();
    // The count appears in the sentence, here as "3 Änderungen warten". The row with a count of 1
    // further down checks the singular, "1 Änderung von Ihnen wartet".
    checkout.team_checkout_summary.dirty_count = 3;
    auto travelling = checkout;
    travelling.shared_db_answers = false;
    auto silent = reader;
    silent.shared_db_lock_holder = LockHolder::silent;
    auto interrupted = reader;
    interrupted.shared_db_lock_holder = LockHolder::interrupted;
    // Keeps the login of checkout but replaces its whole summary, so the lock flags and the count
    // of 3 set above do not leak into the other phases. What a phase needs beyond that is set
    // through the callback.
    const auto checkout_with
        = [&](CheckoutPhase phase, const std::function<void(CheckoutSummary&)>& set = {}) {
              auto state = checkout;
              state.team_checkout_summary = in_phase(phase);
              // The default is an empty std::function, and calling one throws
              // std::bad_function_call.
              if (set)
                  set(state.team_checkout_summary);
              return state;
          };
    // A stale lock with no holder named, two changes waiting and can_resume set: the user is told
    // of their own changes. With anna entered as holder and lock_stale set, the same phase speaks
    // of her and of an administrator instead.
    auto left_behind = checkout_with(
        CheckoutPhase::stale_lock_detected, [](CheckoutSummary& summary) { summary.dirty_count = 2; });
    left_behind.team_checkout_capabilities.can_resume = true;
    auto left_for_viewer = left_behind;
    left_for_viewer.auth.role = "viewer";
    const auto lock = [](CheckoutSummary& summary) {
        summary.lock_exists = true;
        summary.lock = {{"actor", {{"os_user", "anna"}, {"host", "PC-2"}}}};
    };

    const std::pair<RuntimeMode, const char*> cases[] = {
        {RuntimeMode(), ""},
        {load(SHARED_TEAM), "Sie sind nicht angemeldet."},
        {free,
            "Niemand schreibt gerade. Klicken Sie oben auf „Shared-Live“, dann auf „Schreibrecht "
            "anfordern“."},
        {viewer, "Sie können lesen. Ihre Rolle erlaubt keine Änderungen."},
        {reader, "anna an PC-2 schreibt seit "},
        {writer, "Sie schreiben."},
        {gone, "Die Team-Datenbank ist nicht erreichbar. Ihre Eingaben bleiben hier;"},
        {checkout, "Sie arbeiten auf Ihrer Arbeitskopie; 3 Änderungen warten"},
        {travelling,
            "Die Team-Datenbank ist nicht erreichbar. Sie arbeiten auf Ihrer Arbeitskopie weiter; 3 "},
        {silent, "anna an PC-2 hat das Schreibrecht, meldet sich aber nicht mehr. Ein Administrator"},
        {interrupted, "Ihr Programm wurde beim Schreiben unterbrochen. Mit „Schreibrecht anfordern“"},
        {load(TEAM_CHECKOUT_MODE, ""), "Für den Checkout fehlt die Team-Datenbank."},
        {checkout_with(CheckoutPhase::context_pending), "Der Checkout wird gerade vorbereitet."},
        {left_behind, "2 Änderungen von Ihnen warten auf diesem PC. Mit „Schreibrecht anfordern“"},
        {left_for_viewer,
            "Auf diesem PC liegen Änderungen, die noch nicht in der Team-Datenbank sind. Sie können"},
        {checkout_with(CheckoutPhase::ready_for_checkout),
            "Niemand hat den Checkout. Klicken Sie oben auf „Team Checkout“"},
        {checkout_with(CheckoutPhase::locked_by_other,
             [&](CheckoutSummary& summary) {
                 lock(summary);
                 summary.dirty_count = 1;
             }),
            "anna an PC-2 hat den Checkout. 1 Änderung von Ihnen wartet auf diesem PC."},
        {checkout_with(CheckoutPhase::stale_lock_detected,
             [&](CheckoutSummary& summary) {
                 lock(summary);
                 summary.lock_stale = true;
             }),
            "anna an PC-2 hat den Checkout, meldet sich aber nicht mehr. Ein Administrator"},
        {checkout_with(
             CheckoutPhase::recovery_required, [](CheckoutSummary& summary) { summary.lock_owned = true; }),
            "Ihre Änderungen sind noch auf diesem PC und nicht in der Team-Datenbank."},
        {checkout_with(CheckoutPhase::recovery_required,
             [](CheckoutSummary& summary) { summary.last_commit_status = CheckoutCode::commit_conflict; }),
            "In der Firma und hier wurde dasselbe geändert. Mit „Recovery öffnen“"},
    };
    for (const auto& [mode, sentence] : cases) {
        const auto text = team_sentence(mode);
        // Only the beginning is compared, so a row can stop before a time or a count's remaining
        // text.
        EXPECT_TRUE(text.starts_with(sentence)) << text << " / " << sentence;
        // Internal names such as stale_lock_detected contain underscores; this catches one that
        // slips into the user's text.
        EXPECT_EQ(text.find('_'), std::string::npos) << text;
    }
    // The same lock ends in different advice: an editor hears when saving will work again, a
    // viewer that the role rules it out.
    EXPECT_TRUE(
        team_sentence(reader).ends_with("Speichern geht, sobald dort „Schreibrecht freigeben“ gewählt ist."));
    EXPECT_TRUE(team_sentence(log_in(reader, "viewer")).ends_with("Ihre Rolle erlaubt keine Änderungen."));
}

TEST(RuntimeDatabase, AnInvalidBindingEndsReadOnly)
{
    const auto checkout = load(TEAM_CHECKOUT_MODE);
    const auto reader = load(SHARED_TEAM);
    // Each row spoils the binding in one way: the path is missing, its origin or validity flag
    // says invalid, or it belongs to another mode than the one in force. The last two rows cover
    // both directions, a local binding in team mode and a team binding in local mode.
    struct {
        const char* why;
        RuntimeMode state;
        BindingContext binding;
    } cases[] = {
        {"no path", checkout, {.operating_mode = TEAM_CHECKOUT_MODE}},
        {"marked invalid", checkout,
            {.operating_mode = TEAM_CHECKOUT_MODE, .db_path = PATH, .binding_origin = "context_invalid"}},
        {"context invalid", checkout,
            {.operating_mode = TEAM_CHECKOUT_MODE, .db_path = PATH, .context_valid = false}},
        {"left over from local work", reader, {.operating_mode = LOCAL_SINGLE, .db_path = "/home/orvedo.db"}},
        {"left over from the team", RuntimeMode(), {.operating_mode = TEAM_CHECKOUT_MODE, .db_path = PATH}},
    };
    for (const auto& each : cases) {
        const auto chosen = choose_runtime_database(each.state, each.binding);
        EXPECT_TRUE(chosen.fail_closed) << each.why;
        EXPECT_TRUE(chosen.read_only) << each.why;
        // The path is dropped even where the binding supplied one, so a caller is not handed a
        // file that does not fit the mode.
        EXPECT_TRUE(chosen.db_path.empty()) << each.why;
    }
}

TEST(RuntimeDatabase, AReaderOpensTheSharedFileForReading)
{
    const BindingContext binding{.operating_mode = SHARED_TEAM, .db_path = PATH, .shared_mode = true};
    auto state = load(SHARED_TEAM);
    EXPECT_TRUE(choose_runtime_database(state, binding).read_only);
    // The binding stays the same and only the state changes, which shows that the right to write
    // comes from the state.
    state.shared_db_read_only = false;
    const auto chosen = choose_runtime_database(state, binding);
    EXPECT_FALSE(chosen.read_only);
    EXPECT_TRUE(chosen.shared_mode);
    EXPECT_TRUE(choose_runtime_database(load(SHARED_TEAM, PATH, unreachable()), binding).read_only);
}

TEST(AppliedMode, AnUnreachableDatabaseIsNoSuccess)
{
    EXPECT_FALSE(describe_applied_mode(load(SHARED_TEAM, PATH, unreachable()), PATH).ok);
    // Reachable but without a user, so applying the mode asks for a login; local mode below does
    // not.
    EXPECT_TRUE(describe_applied_mode(load(SHARED_TEAM), PATH).start_login);
    const auto local = describe_applied_mode({}, "/home/orvedo.db");
    EXPECT_EQ(local.message, "Shared-DB ist jetzt deaktiviert.\nAktive DB: /home/orvedo.db");
    EXPECT_FALSE(local.start_login);
}
