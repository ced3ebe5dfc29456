#pragma once

#include "team_checkout/merge/records.h"

// What happens to a record that both sides have touched: one table decides who wins and what the user is
// told.
namespace orvedo::team_checkout {

enum class Fate {
    join, // row by row, column by column
    ours, // whole, as it is here
    theirs, // what was done here stays out
    beside, // ours comes home under another number
};

struct Rule {
    State there;
    State here;
    Fate fate;
    const char* note; // German, after the record's name; `{}` is the other number
};

inline constexpr const char* CHANGED_HERE
    = " wurde in der Firma gelöscht, hier aber geändert und bleibt erhalten.";
inline constexpr const char* CHANGED_THERE
    = " wurde hier gelöscht, in der Firma aber geändert und bleibt erhalten.";

// Every other pair is joined.
inline constexpr Rule RULES[] = {
    {State::deleted, State::same, Fate::theirs, ""},
    {State::deleted, State::extended, Fate::ours, CHANGED_HERE},
    {State::deleted, State::changed, Fate::ours, CHANGED_HERE},
    {State::deleted, State::issued, Fate::ours,
        " wurde in der Firma gelöscht, hier aber ausgestellt und bleibt erhalten."},
    {State::extended, State::deleted, Fate::theirs, CHANGED_THERE},
    {State::changed, State::deleted, Fate::theirs, CHANGED_THERE},
    {State::issued, State::deleted, Fate::theirs,
        " wurde hier gelöscht, in der Firma aber ausgestellt und bleibt erhalten."},
    {State::changed, State::issued, Fate::ours,
        " wurde hier ausgestellt. Was in der Firma am Entwurf geändert wurde, steht im Protokoll."},
    {State::issued, State::changed, Fate::beside,
        " wurde in der Firma inzwischen ausgestellt. Ihre Fassung liegt als Entwurf {} daneben."},
    {State::issued, State::issued, Fate::beside,
        ": Die Nummer ist in der Firma inzwischen vergeben. Ihr Entwurf heißt jetzt {}."},
};

inline constexpr const char* SECOND_ISSUED
    = ": Die Nummer ist in der Firma inzwischen vergeben. Ihr Dokument ist als {} gespeichert, das PDF trägt"
      " noch die alte Nummer. Bitte stornieren Sie es und schreiben Sie es neu.";
// Both from one draft: written anew, it would be billed a second time.
inline constexpr const char* ISSUED_TWICE = " wurde auch in der Firma ausgestellt, mit anderem Inhalt. Ihre "
                                            "Fassung ist als {} gespeichert. Der Kunde"
                                            " müsste beide bezahlen: Bitte stornieren Sie eine davon.";
inline constexpr const char* SECOND_PARTY
    = ": Die Nummer ist in der Firma inzwischen vergeben. Ihr Eintrag heißt jetzt {}.";

}
