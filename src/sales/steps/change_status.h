#pragma once

#include "foundation/json.h"
#include "sales/document/errors.h"

#include <functional>
#include <string>

namespace orvedo::sales {

class SalesRepository;

struct StatusChange {
    std::string doc_type;
    std::string doc_id;
    std::string from; // as the user saw it
    std::string to;
    // The stored version that he saw; empty where his list does not know it. Another one keeps its status.
    std::string version;
};

// The write went through, but the stored document says something else.
class StatusNotStored : public SalesError {
public:
    using SalesError::SalesError;
};

// Why the lifecycle does not allow the step, for the user to read; empty when it does.
std::string status_refusal(const std::string& doc_type, const std::string& from, const std::string& to);

// Gives a document the status that it is about to be stored with. Throws SalesError with a German message
// when its lifecycle or its contents do not allow it.
void enter_status(const SalesRepository& repository, Json& document, const std::string& to);

// Moves a stored document to another status. `complete` may fill in what a draft takes from the settings.
// Throws SalesError with a German message when its lifecycle, its contents or the user's rights do not allow
// it, or when it could not be stored.
void change_status(
    SalesRepository& repository, const StatusChange& change, const std::function<void(Json&)>& complete = {});

}
