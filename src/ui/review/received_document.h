#pragma once

#include "einvoice/incoming/check.h"
#include "einvoice/incoming/finance_gate.h"
#include "einvoice/incoming/reader.h"
#include "parties/vendors.h"

#include <memory>
#include <optional>

namespace orvedo::ui {

enum class ReceivedKind { xrechnung, zugferd };

// All that the page of a received e-invoice shows of it. It is read on a worker.
struct ReceivedDocument {
    std::string id;
    Json record; // as it is stored
    std::filesystem::path file; // as it was received; empty when it is missing
    std::filesystem::path xml; // the invoice itself
    std::uintmax_t file_bytes = 0;
    std::uintmax_t xml_bytes = 0;
    std::filesystem::path page; // for people to read: the file itself when that is a PDF
    std::shared_ptr<einvoice::ReceivedInvoice> invoice; // nothing when it cannot be read
    std::string problem; // German: why it cannot be read
    std::string content; // what it says, as text
    std::optional<einvoice::FileCheck> check; // nothing while nobody has checked it
    bool check_is_stored = true;
    std::string report; // of the check, as text
    einvoice::FinanceGate gate;
    parties::Vendor vendor; // the seller, as he would be entered
    std::string known_vendor; // the number of the seller when he is a vendor already

    bool is_pdf() const;
};

// Whether there is a document of that id that came in so.
bool is_received_as(const database::SQLiteStore& store, const std::string& id, std::string_view source_type);
// Nothing when there is none. Takes seconds for a large invoice: run it on a worker.
std::optional<ReceivedDocument> read_received_document(
    const database::SQLiteStore& store, const std::string& id, std::string_view source_type);

// One of the documents that came in last.
struct ReceivedEntry {
    std::string id;
    std::string name;
    std::string validation; // "GREEN", …
    std::string conformance; // the validator's two sentences
    std::string assessment;
};
// The ten newest of that kind.
std::vector<ReceivedEntry> read_latest(const database::SQLiteStore& store, std::string_view source_type);

struct DrawnReceivedPage {
    std::filesystem::path page;
    std::string problem; // German; empty when all is well
};
// The page that the official style sheets make of an XML invoice. Takes seconds: run it on a worker. With a
// store the page is kept with the document, so that others see it without Java.
DrawnReceivedPage draw_received_page(const ReceivedDocument& document, const database::SQLiteStore* store,
    const std::function<bool()>& cancelled);

// "incoming_Rechnung-17_20260131_101500.pdf" among the exports.
std::filesystem::path proposed_page_file(const ReceivedDocument& document);
// A copy of the page. With a store the history of the document names it. Throws when it cannot be written.
void save_received_page(const database::SQLiteStore* store, const std::string& id,
    const std::filesystem::path& page, const std::filesystem::path& target);

}
