#pragma once

#include <string>

namespace orvedo::sales {

class SalesRepository;

struct SaveIdentity {
    std::string doc_id;
    std::string snapshot_id;
    std::string doc_type = "DOCUMENT";
};

// An open document that can save itself: the document editor or the e-invoice form. The save coordinator
// hands it the repository in which the save must land.
class DocumentState {
public:
    virtual ~DocumentState() = default;

    virtual SaveIdentity identity() const = 0;
    virtual bool is_saved() const = 0;
    // Saves through that repository and tells the user of any problem. True when the document is stored.
    virtual bool save(SalesRepository& repository) = 0;
};

}
