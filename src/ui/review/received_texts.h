#pragma once

#include "ui/review/received_document.h"
#include "ui/widgets/look/info_line.h"
#include "ui/widgets/look/tone.h"

#include <vector>

// What the pages of received e-invoices say, decided without widgets.
namespace orvedo::ui {

// The largest text of the page, with what stands beside it.
struct ReceivedVerdict {
    Tone tone = Tone::quiet;
    std::string headline; // "KoSIT: Hinweise"
    std::string counts; // "Fehler: 0 | Hinweise: 3"; empty without a check
    std::string meaning; // only of PDFs
    std::string conformance;
    std::string assessment;
    std::string next_step;
};
ReceivedVerdict verdict_of(const ReceivedDocument& document);

// Who the invoice is from and for, and what it comes to.
std::vector<InfoLine> invoice_head(const ReceivedDocument& document);
std::vector<InfoLine> invoice_sums(const ReceivedDocument& document);
std::string due_caption(const ReceivedDocument& document); // of the amount to be paid or paid back
// One line a position, then the beginning of an XML file.
std::string content_text(const ReceivedDocument& document);
// The report of the last check.
std::string received_report_text(const std::optional<einvoice::FileCheck>& check);
// The official page as text has each caption and its value on lines of their own.
std::string with_values_beside_captions(const std::string& text);
// Of a received PDF: what was checked, and with which result.
std::vector<InfoLine> check_lines(const ReceivedDocument& document);
// For support.
std::string diagnosis_of(const ReceivedDocument& document);

// Which of the four decisions are open, and which button is the next step.
struct ReceivedActions {
    bool accept = false;
    bool reject = false;
    bool open_vendor = false;
    bool take_over_vendor = false;
};
ReceivedActions actions_for(const ReceivedDocument& document);

}
