#pragma once

#include "team_checkout/merge/wording.h"
#include "team_checkout/workspace.h"

// What both sides have changed waits in the working copy until the user has taken a side.
namespace orvedo::team_checkout {

enum class Side { team, here };

struct OpenConflict {
    std::string name; // "Kunde 10002"
    std::vector<Difference> differences;
};

std::vector<OpenConflict> list_conflicts(const TeamCheckoutWorkspaceService& workspace);
// One side for each, in the same order. The next commit carries what is left; the other version goes into the
// audit trail.
void settle_conflicts(const TeamCheckoutWorkspaceService& workspace, const std::vector<Side>& sides);

}
