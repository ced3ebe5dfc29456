#pragma once

#include "foundation/json.h"

#include <filesystem>

namespace orvedo::sales {

struct ArtifactRecord;

// Kept on this PC from before a registered file is written until its row says so: the program may die in
// between.
class UnfinishedArtifact {
public:
    explicit UnfinishedArtifact(const ArtifactRecord& record);

    void finished() const;

private:
    std::filesystem::path note_;
};

// For the next start: lets the rows of such files say what lies in their place.
void settle_artifacts();
// The same for a document whose rows a restored backup lacks or has as they once were: what a customer got
// stays its file.
void register_issued_files(const Json& document);
// Files of received documents whose own row was never stored: without it nothing shows them.
void forget_unstored_receipts();

}
