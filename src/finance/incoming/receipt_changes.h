#pragma once

#include "database/store.h"
#include "foundation/json.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

// What users change on received documents. Only changed fields are written, so that what a colleague has
// entered meanwhile stays. Failures of the database are exceptions.
namespace orvedo::finance {

// The data of a scan or photo as they are typed.
struct ReceiptInput {
    std::string vendor_name_raw;
    std::string vendor_number;
    std::string invoice_number;
    std::string invoice_date;
    std::string due_date;
    std::string amount_gross;
    std::string amount_payable;
    std::string currency;
    std::string note;
};
ReceiptInput receipt_input(const Json& document);

struct ReceiptInputError {
    std::string field; // named like the member
    std::string title;
    std::string message;
};
bool is_changed(const Json& document_as_opened, const ReceiptInput& input);
// What is wrong with the first field that cannot be stored. Without an error, the changed fields are stored.
std::optional<ReceiptInputError> save_receipt_input(
    const database::SQLiteStore& store, const Json& document_as_opened, const ReceiptInput& input);
// The editor was opened.
void record_editing(const database::SQLiteStore& store, const std::string& document_id);

// What the one payment of a receipt tells about it.
struct PaymentData {
    std::string transaction_id;
    std::string counterparty;
    std::string currency;
    std::optional<double> amount; // as the receipt has it: below zero for money that came in
    std::string booking_date;

    bool empty() const { return counterparty.empty() && currency.empty() && !amount; }
};
// Nothing unless exactly one bank transaction is linked.
std::optional<PaymentData> payment_data(const database::SQLiteStore& store, const std::string& document_id);
struct PaymentCopy {
    bool amount = false;
    bool note = false; // a line that names the payment
};
// False when there was nothing to copy.
bool copy_from_payment(const database::SQLiteStore& store, const std::string& document_id,
    const PaymentData& payment, const PaymentCopy& what);

// The user chose a stored vendor.
void assign_vendor(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& vendor_number, const std::string& vendor_name);
// The vendor was made from the document, whose own name for him stays. False when there is no such document.
bool enter_new_vendor(const database::SQLiteStore& store, const std::string& document_id,
    const std::string& vendor_number, const std::string& vendor_name);

// True for a PDF with an e-invoice in it, which need not be typed by hand.
bool holds_einvoice(const std::filesystem::path& file, const std::function<bool()>& cancelled = {});

// True for a PDF that was taken in as an e-invoice and has none in it: it waits in the inbox and counts
// nowhere, unless somebody has rejected it.
bool lacks_einvoice(const database::SQLiteStore& store, const std::string& document_id);

// A scan or photo becomes a document, linked to that payment, if one is named. The same file without its
// e-invoice leaves the inbox. Answers the id; throws a StoreError when the file cannot be kept.
std::string add_receipt(
    const database::SQLiteStore& store, const std::filesystem::path& file, const Json& payment = nullptr);

// Looks at the stored state again and answers why it may not be deleted, for the user. Otherwise it is gone
// and its payments are free again, which the audit trail keeps.
std::string delete_receipt(const database::SQLiteStore& store, const std::string& document_id);

}
