#pragma once

#include <string>

namespace orvedo::database {
class SQLiteStore;
}

namespace orvedo::sales {

class SalesRepository;

enum class DueCheck { required, waived };

struct SeriesDraft {
    enum class Outcome { created, not_due, already_drafted, failed };

    Outcome outcome = Outcome::failed;
    std::string message; // German, for the user
    // The stored draft, when one was created.
    std::string doc_type;
    std::string doc_id;
    bool wants_opening = false;
    std::string doubts; // what the user should know before he sends it

    bool created() const { return outcome == Outcome::created; }
};

// Makes the next document of a recurring series and stores it as a draft: dated today, due by the payment
// terms of its source, with both parties as they are today. A corrected invoice counts as it stands. Document
// and run are stored together or not at all, so that no period is billed twice or passed over. A failure is
// kept as a run of the series, too.
SeriesDraft draft_from_series(SalesRepository& repository, const database::SQLiteStore& store,
    long long series_id, DueCheck due_check = DueCheck::required);

}
