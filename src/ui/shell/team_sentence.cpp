#include "ui/shell/team_sentence.h"

#include "foundation/json_access.h"
#include "foundation/text.h"
#include "foundation/time.h"
#include "shared_db/lock_file.h"
#include "shared_db/roles.h"

#include <fmt/chrono.h>

namespace orvedo::ui {

namespace {

struct Holder {
    std::string name; // "anna an BUERO-2"
    std::string since; // "10:15", with the day when that is not today; empty when not known
};

Holder holder_of(const Json& lock)
{
    Holder holder{shared_db::holder_name(lock), {}};
    if (const auto since = parse_iso_time(text_at(lock, "since"))) {
        const auto local = fmt::localtime(std::chrono::system_clock::to_time_t(*since));
        const auto day = fmt::format("{:%d.%m.%Y}", local);
        holder.since = fmt::format("{:%H:%M}", local);
        if (day != to_german(today()))
            holder.since = day + ", " + holder.since;
    }
    return holder;
}

std::string waiting_changes(const Json& summary)
{
    const int count = as_int(get(summary, "dirty_count"));
    return count == 1 ? "1 Änderung wartet" : fmt::format("{} Änderungen warten", count);
}

std::string checkout_sentence(const RuntimeMode& mode)
{
    const Json& summary = mode.team_checkout_summary;
    const bool owned = flag_at(summary, "lock_owned");
    if (!mode.shared_db_answers)
        return owned ? "Die Team-Datenbank ist nicht erreichbar. Sie arbeiten auf Ihrer Arbeitskopie weiter; "
                + waiting_changes(summary) + "."
                     : "Die Team-Datenbank ist nicht erreichbar. Bitte prüfen Sie die Verbindung.";
    if (owned)
        return "Sie arbeiten auf Ihrer Arbeitskopie; " + waiting_changes(summary)
            + " auf „Änderungen zurückschreiben“.";
    const Json& lock = get(summary, "lock");
    if (!lock.is_object() || lock.empty())
        return "Niemand hat den Checkout. Mit „Schreibrecht anfordern“ holen Sie sich eine Arbeitskopie.";
    const auto text = holder_of(lock).name + " hat den Checkout. ";
    return flag_at(summary, "dirty_state") ? text + waiting_changes(summary) + " auf diesem PC."
                                           : text + "Sie können lesen.";
}

}

std::string team_sentence(const RuntimeMode& mode)
{
    if (is_startup_blocked(mode))
        return "Die Team-Datenbank war beim Start nicht erreichbar. Bitte prüfen Sie die Verbindung und "
               "versuchen Sie "
               "es erneut.";
    if (!mode.shared_db_enabled)
        return {};
    if (!mode.auth.logged_in())
        return "Sie sind nicht angemeldet. Bitte melden Sie sich an, um zu arbeiten.";
    if (current_operating_mode(mode) == TEAM_CHECKOUT_MODE)
        return checkout_sentence(mode);
    if (!mode.shared_db_answers)
        return "Die Team-Datenbank ist nicht erreichbar. Ihre Eingaben bleiben hier; speichern geht, sobald "
               "die "
               "Verbindung wieder steht.";
    if (!mode.shared_db_read_only)
        return "Sie schreiben. Mit „Schreibrecht freigeben“ kann ein Kollege weiterarbeiten.";
    const bool may_write = shared_db::meets_role(mode.auth.role, "editor");
    if (!get(mode.shared_db_lock_info, "actor").is_object())
        return may_write ? "Niemand schreibt gerade. Mit „Schreibrecht anfordern“ können Sie speichern."
                         : "Sie können lesen. Ihre Rolle erlaubt keine Änderungen.";
    const auto [name, since] = holder_of(mode.shared_db_lock_info);
    return name + (since.empty() ? " schreibt" : " schreibt seit " + since + " Uhr") + ". Sie können lesen.";
}

}
