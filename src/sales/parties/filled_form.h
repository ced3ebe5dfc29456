#pragma once

#include <optional>
#include <utility>

namespace orvedo::sales {

// Where the data of a party stand: as it is kept today, or as it was when a document was written.
enum class PartySource { database, presets, document };

// What the user has typed into the form of a party: all that differs from the form as the program filled it,
// or as it was last saved. He saves in the database and then among the presets, so each has its own.
template <class Form>
struct FilledForm {
    Form database;
    Form presets;
    PartySource source = PartySource::database; // from where the form was filled

    FilledForm() = default;
    FilledForm(const Form& form, PartySource from) : database(form), presets(form), source(from) { }
    bool operator==(const FilledForm&) const = default;

    // What was typed, on the party as that place keeps it now.
    Form typed_on(const Form& kept, PartySource place, const Form& shown) const
    {
        return changes_on(kept, place == PartySource::presets ? presets : database, shown);
    }

    // What a new record or a preset holds: the whole form. One that shows the party as it was in a document
    // gives only what was typed, on the party as it is kept now, if it is.
    template <class Kept>
    Form whole(const Form& shown, const std::optional<Kept>& now) const
    {
        return source == PartySource::document && now ? typed_on(now->form, now->source, shown) : shown;
    }

    // Nothing was typed that neither place has.
    bool is_saved(const Form& shown) const { return shown == database || shown == presets; }

    void save(PartySource place, const Form& shown)
    {
        (place == PartySource::presets ? presets : database) = shown;
    }

    // The program has changed the form: what was typed remains typed.
    void follow(const Form& before, const Form& now)
    {
        for (auto* known : {&database, &presets})
            *known = changes_on(now, before, *known);
    }

    // Shows the party as it is kept now, with what was typed and not saved there.
    void refill(Form& shown, const Form& kept, PartySource place)
    {
        const auto before = std::exchange(shown, typed_on(kept, place, shown));
        follow(before, shown);
        source = place;
    }
};

}
