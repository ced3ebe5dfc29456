#pragma once

#include "database/store.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// The one road for every received e-invoice, XML or PDF with XML inside. Each function runs on a worker, asks
// nothing and never throws; whoever calls it has asked whether writing is allowed.
namespace orvedo::einvoice {

struct ReceivedFile {
    std::string id; // of the stored document; empty: nothing was stored
    std::string status; // GREEN, YELLOW, RED, NO_XML_ATTACHMENT; empty: there is no verdict
    std::string error_code; // empty: taken in and checked
    std::string message; // German: what is wrong, and what to do now
    std::string sent_before; // "Rechnung 17 von Holz GmbH" when it was there already, be it as another file
};

// Refuses what is hostile or no invoice file at all, and stores the rest with what it says. The same file
// taken in twice gives two documents. A PDF without an invoice in it is judged at once.
ReceivedFile take_in(const std::shared_ptr<database::SQLiteStore>& store, const std::filesystem::path& file,
    const std::function<bool()>& cancelled = {});

// Checks a stored document and keeps the verdict with it. Without one its former status stays.
ReceivedFile check_received(const std::shared_ptr<database::SQLiteStore>& store, const std::string& id,
    const std::function<bool()>& cancelled = {});

// Many documents in one go, in the order of their ids: much faster than one by one.
std::vector<ReceivedFile> check_received(const std::shared_ptr<database::SQLiteStore>& store,
    const std::vector<std::string>& ids, const std::function<bool()>& cancelled = {});

// Where a document's received file lies; empty when it is missing.
std::filesystem::path received_file(const std::string& id, std::string_view source_type);
// Its invoice as XML; empty for a PDF without one.
std::filesystem::path received_xml(const std::string& id, std::string_view source_type);

}
