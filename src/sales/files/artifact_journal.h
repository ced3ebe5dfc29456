#pragma once

#include "sales/files/artifact_store.h"

namespace orvedo::sales {

// Tells the team checkout, if one is bound, of a file below the artifacts. Answers why that failed; the
// checkout then refuses further writing until it is mended.
std::string enter_in_journal(const ArtifactRecord& record);

}
