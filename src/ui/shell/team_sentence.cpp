/*
 * Turns the state of the team database into German sentences for the user, without changing that
 * state. team_sentence() settles the general obstacles first, then hands over to the checkout
 * branch or to the branch for readers of the live database. Both take the first case that fits, so
 * the order of their checks decides which of several true things is said. Names and times of
 * whoever holds a lock come from its JSON through holder_of(), and the user's role decides which
 * advice is given.
 */
#include "ui/shell/team_sentence.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "shared_db/lock_file.h"
#include "shared_db/roles.h"

#include <fmt/chrono.h>

namespace orvedo::ui {

namespace {

constexpr const char* ONLY_READING = "Sie können lesen. Ihre Rolle erlaubt keine Änderungen.";
constexpr const char* UNREACHABLE
    = "Die Team-Datenbank ist nicht erreichbar. Bitte prüfen Sie die Verbindung.";

struct Holder {
    std::string name; // "anna an BUERO-2"
    std::string since; // "10:15", with the day when that is not today; empty when not known
};

// A missing or unreadable time leaves since empty, and callers then speak of the name alone.
Holder holder_of(const Json& lock)
{
    Holder holder{shared_db::holder_name(lock), {}};
    if (const auto since = parse_iso_time(text_at(lock, "since"))) {
        const auto local = fmt::localtime(std::chrono::system_clock::to_time_t(*since));
        const auto day = fmt::format("{:%d.%m.%Y}", local);
        holder.since = fmt::format("{:%H:%M}", local);
        // The day is compared as text, so the format above must match what to_german() writes. A
        // lock taken at 10:15 today reads "10:15"; one from yesterday gets its day and a comma in
        // front.
        if (day != to_german(today()))
            holder.since = day + ", " + holder.since;
    }
    return holder;
}

// While a colleague writes.
std::string reading(const RuntimeMode& mode)
{
    // Whoever may not edit is not told to wait for the release, as it would not let him save.
    return shared_db::meets_role(mode.auth.role, "editor")
        ? "Sie können lesen. Speichern geht, sobald dort „Schreibrecht freigeben“ gewählt ist."
        : ONLY_READING;
}

// A clause without a full stop, which callers complete. The second argument brings its own leading
// space: 1 with " von Ihnen" gives "1 Änderung von Ihnen wartet", 3 gives "3 Änderungen von Ihnen
// warten". Callers ask for it when there are changes, so a count of 0 is not worded specially.
std::string waiting_changes(const CheckoutSummary& summary, const char* whose = "")
{
    const int count = summary.dirty_count;
    return count == 1 ? fmt::format("1 Änderung{} wartet", whose)
                      : fmt::format("{} Änderungen{} warten", count, whose);
}

// While the database does not answer, the advice to release or write back is left out and the user
// just learns that work goes on.
std::string own_checkout_sentence(const CheckoutSummary& summary, bool answers)
{
    const bool is_clean = !summary.is_dirty();
    if (!answers)
        return "Die Team-Datenbank ist nicht erreichbar. Sie arbeiten auf Ihrer Arbeitskopie weiter"
            + (is_clean ? "." : "; " + waiting_changes(summary) + ".");
    return is_clean ? "Sie arbeiten auf Ihrer Arbeitskopie. Mit „Schreibrecht freigeben“ kann ein Kollege "
                      "weiterarbeiten."
                    : "Sie arbeiten auf Ihrer Arbeitskopie; " + waiting_changes(summary)
            + " auf „Änderungen zurückschreiben“.";
}

std::string foreign_checkout_sentence(const RuntimeMode& mode)
{
    const auto& summary = mode.team_checkout_summary;
    auto text = holder_of(summary.lock).name;
    // A silent holder comes before the user's own waiting changes, which are not mentioned in that
    // case.
    if (summary.lock_stale)
        return text + " hat den Checkout, meldet sich aber nicht mehr. "
            + (shared_db::meets_role(mode.auth.role, "admin")
                    ? "Mit „Übernehmen (Admin)“ können Sie ihn übernehmen."
                    : "Ein Administrator kann ihn übernehmen.");
    text += " hat den Checkout. ";
    // The changes counted here are the user's own on this PC, although a colleague has the
    // checkout.
    return summary.is_dirty() ? text + waiting_changes(summary, " von Ihnen") + " auf diesem PC."
                              : text + reading(mode);
}

// What lies on this PC is told before the state of the database: resuming, recovery and an own
// lock are checked ahead of UNREACHABLE, so a lost connection does not hide unsaved work.
std::string checkout_sentence(const RuntimeMode& mode)
{
    using enum CheckoutPhase;
    const auto& summary = mode.team_checkout_summary;
    const auto phase = summary.checkout_phase;
    if (phase == context_pending)
        return mode.shared_db_answers ? "Der Checkout wird gerade vorbereitet. Bitte warten Sie einen Moment."
                                      : UNREACHABLE;
    const bool is_unfinished
        = may_resume_checkout(mode) || phase == recovery_required || phase == commit_partial_pending;
    // Must precede the next two cases, since their advice is to request the right to write or to
    // open the recovery, and this role does not allow changes.
    if (is_unfinished && !shared_db::meets_role(mode.auth.role, "editor"))
        return std::string("Auf diesem PC liegen Änderungen, die noch nicht in der Team-Datenbank sind. ")
            + ONLY_READING
            + " Ein Kollege, der schreiben darf, kann sich hier anmelden und sie zurückschreiben.";
    if (may_resume_checkout(mode))
        return (summary.is_dirty() ? waiting_changes(summary, " von Ihnen") + " auf diesem PC."
                                   : "Ihr Checkout ist noch da.")
            + " Mit „Schreibrecht anfordern“ arbeiten Sie weiter.";
    // Ahead of the own lock, so that a user who still holds the checkout hears of the recovery and
    // not that all goes on as usual.
    if (const auto reason = recovery_sentence(mode); !reason.empty())
        return reason + " Mit „Recovery öffnen“ geht es weiter.";
    if (summary.lock_owned)
        return own_checkout_sentence(summary, mode.shared_db_answers);
    if (!mode.shared_db_answers)
        return UNREACHABLE;
    if (summary.lock_exists)
        return foreign_checkout_sentence(mode);
    return shared_db::meets_role(mode.auth.role, "editor")
        ? "Niemand hat den Checkout. Klicken Sie oben auf „Team Checkout“, dann auf „Schreibrecht "
          "anfordern“: So bekommen Sie eine Arbeitskopie."
        : ONLY_READING;
}

std::string reader_sentence(const RuntimeMode& mode)
{
    // A lock without an actor object means that nobody writes. write_rules.cpp tests the same way,
    // and the two should stay alike.
    if (!get(mode.shared_db_lock_info, "actor").is_object())
        return shared_db::meets_role(mode.auth.role, "editor")
            ? "Niemand schreibt gerade. Klicken Sie oben auf „Shared-Live“, dann auf „Schreibrecht "
              "anfordern“."
            : ONLY_READING;
    const auto [name, since] = holder_of(mode.shared_db_lock_info);
    switch (mode.shared_db_lock_holder) {
    case LockHolder::interrupted:
        // The lock is the user's own here, so no name is given. The role is asked again because
        // requesting the right takes an editor.
        if (!shared_db::meets_role(mode.auth.role, "editor"))
            return ONLY_READING;
        return "Ihr Programm wurde beim Schreiben unterbrochen. Mit „Schreibrecht anfordern“ arbeiten Sie "
               "weiter.";
    case LockHolder::silent:
        return name + " hat das Schreibrecht, meldet sich aber nicht mehr. "
            + (shared_db::meets_role(mode.auth.role, "admin")
                    ? "Mit „Forcieren (Admin)“ können Sie es übernehmen."
                    : "Ein Administrator kann es übernehmen.");
    case LockHolder::present:
        break;
    }
    // With a time: "anna an BUERO-2 schreibt seit 10:15 Uhr.", without one: "anna an BUERO-2
    // schreibt.", followed by what reading() says.
    return name + (since.empty() ? " schreibt. " : " schreibt seit " + since + " Uhr. ") + reading(mode);
}

}

bool may_resume_checkout(const RuntimeMode& mode)
{
    // Once the lock is owned there is nothing left to resume, and checkout_sentence() goes on to
    // its later cases.
    return mode.team_checkout_capabilities.can_resume && !mode.team_checkout_summary.lock_owned;
}

std::string recovery_sentence(const RuntimeMode& mode)
{
    const auto& summary = mode.team_checkout_summary;
    const auto phase = summary.checkout_phase;
    // The conflict status counts in this phase alone; a partly pending commit gets the general
    // sentence whatever its last status says.
    if (phase == CheckoutPhase::recovery_required
        && summary.last_commit_status == CheckoutCode::commit_conflict)
        return "In der Firma und hier wurde dasselbe geändert.";
    return phase == CheckoutPhase::recovery_required || phase == CheckoutPhase::commit_partial_pending
        ? "Ihre Änderungen sind noch auf diesem PC und nicht in der Team-Datenbank."
        : "";
}

std::string team_sentence(const RuntimeMode& mode)
{
    // Comes first because a blocked start outweighs the mode, the login and the role.
    if (is_startup_blocked(mode))
        return "Die Team-Datenbank war beim Start nicht erreichbar. Bitte prüfen Sie die Verbindung und "
               "klicken Sie dann oben auf „Shared-Live“.";
    const bool checkout = current_operating_mode(mode) == TEAM_CHECKOUT_MODE;
    if (!mode.shared_db_enabled)
        return checkout ? "Für den Checkout fehlt die Team-Datenbank. Bitte wählen Sie sie in den "
                          "Einstellungen aus."
                        : "";
    if (!mode.auth.logged_in())
        return "Sie sind nicht angemeldet. Bitte melden Sie sich an, um zu arbeiten.";
    // Before the check of the connection, since a working copy can be used without it and the
    // checkout branch words that itself.
    if (checkout)
        return checkout_sentence(mode);
    if (!mode.shared_db_answers)
        return "Die Team-Datenbank ist nicht erreichbar. Ihre Eingaben bleiben hier; speichern geht, sobald "
               "die Verbindung wieder steht.";
    return mode.shared_db_read_only ? reader_sentence(mode)
                                    : "Sie schreiben. Mit „Schreibrecht freigeben“ kann ein Kollege "
                                      "weiterarbeiten.";
}

std::string team_overview(const RuntimeMode& mode)
{
    const auto sentence = team_sentence(mode);
    // Without a login the sentence asks for one, and the name of the checkout's holder is held
    // back.
    if (mode.checkout_lock.empty() || !mode.auth.logged_in())
        return sentence;
    return fmt::format(
        "{}\n\n{} hat eine Arbeitskopie: Was dort neu ist, fehlt hier, bis es zurückgeschrieben ist.",
        sentence, holder_of(mode.checkout_lock).name);
}

std::string write_lost_sentence(const RuntimeMode& mode)
{
    // The name is read from the lock as the state has it now, so the state must already show the
    // colleague's lock and no longer the user's own.
    return holder_of(mode.shared_db_lock_info).name
        + " hat das Schreibrecht übernommen. Ihre Eingaben sind noch da.";
}

}
