#pragma once

#include "sales/files/artifact_store.h"

namespace orvedo::sales {

// Tells the team checkout, if one is bound, of a file below the artifacts. Answers why that failed; the
// checkout then refuses further writing until it is mended.
std::string enter_in_journal(const ArtifactRecord& record);

// Makes the row of a file that lies in its place already fit it. Throws when the database refuses.
void register_stored_file(const std::string& snapshot_id, std::string_view kind, const std::string& doc_type);

}
