#pragma once

#include "foundation/json.h"

namespace orvedo::sales {

// Whether two versions of a document, or two of its blocks, say the same to a reader: version ids, statuses,
// the times of changes and what each save looks up by itself make no difference.
bool same_contents(const Json& a, const Json& b);

}
