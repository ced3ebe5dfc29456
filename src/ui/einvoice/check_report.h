#pragma once

#include "einvoice/model/finding.h"
#include "ui/widgets/dialogs/findings_dialog.h"

#include <optional>

namespace orvedo::ui {

// What "Vorprüfung" tells about the open invoice: the findings of our own checks, and those of the official
// validator where it ran as well.
FindingsReport build_check_report(
    const einvoice::Findings& findings, const einvoice::Findings& final_check = {});

}
