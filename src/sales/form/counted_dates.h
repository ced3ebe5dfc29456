#pragma once

#include "foundation/time.h"
#include "sales/form/editor_form.h"

#include <optional>

namespace orvedo::sales {

// Until when an invoice is to be paid and an offer holds. When the document's date changes, they stay as many
// days after it; one that is dated back leaves them alone, since the customer gets it no earlier. What
// somebody types stays, and so does a day more than a month ahead that no usual or named term explains: it
// was agreed on as such. An invoice is due by the term that is typed into it, as its copies will be. The
// program's own sentence in its terms names the days, until somebody changes it.
class CountedDates {
public:
    // As they stand in a document that was opened, or were just counted from its date.
    explicit CountedDates(const EditorForm& form);

    // After each change of the form.
    void follow(EditorForm& form);
    // The terms come from a preset. Words in them say when to pay, unless somebody has typed the day.
    void take_terms(EditorForm& form);
    // An offer becomes an invoice, which is due as its terms say.
    void take_agreed_terms(EditorForm& form);

private:
    void take_term(EditorForm& form, const std::optional<int>& days);
    void move(std::string& day, const std::optional<int>& days, Date date) const;
    Date counted_from(Date date, int days) const;

    Date date_; // of the document
    Date earliest_; // no days are counted from before
    std::optional<int> due_days_; // none: it follows nothing
    std::optional<int> valid_days_;
    std::optional<int> days_without_term_; // to pay, once nobody agrees on others any more
    std::optional<int> named_days_;
    std::string agreed_term_; // as typed
};

}
