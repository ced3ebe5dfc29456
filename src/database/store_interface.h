/*
 * Declares what callers may ask of a store: the current invoice and its snapshots, customers,
 * suppliers, and saved invoices with their allowances and charges. The default bodies let a store
 * implement only part of this: writes are dropped and reads answer with an empty list, text or
 * optional. A caller therefore cannot tell from the answer whether nothing is stored or the
 * operation is not supported.
 */
#pragma once

#include "database/models.h"

#include <optional>

namespace orvedo::database {

using Records = std::vector<Json>;

// A store of master data and legacy invoices. A store overrides what it supports; the rest does nothing.
class IRepo {
public:
    // Lets a store be destroyed through a pointer to IRepo.
    virtual ~IRepo() = default;

    virtual std::optional<Invoice> load_current_invoice() const { return std::nullopt; }
    virtual void save_current_invoice(Invoice) { }
    // Answers where the snapshot was written.
    virtual std::string snapshot_invoice(const Invoice&) const { return {}; }
    virtual Records list_snapshots() const { return {}; }

    // An override must repeat the parameters and the const exactly. Otherwise it is a new
    // function, and calls through IRepo still end in the empty body here; the word override makes
    // the compiler notice.
    virtual void upsert_customer(const Customer&) { }
    virtual std::optional<Customer> find_customer(const std::string& /*customer_number*/) const
    {
        return std::nullopt;
    }
    virtual std::vector<Customer> list_customers() const { return {}; }
    virtual void delete_customer(const std::string& /*customer_number*/) { }
    virtual std::vector<Customer> list_deleted_customers() const { return {}; }
    virtual void restore_customer(const std::string& /*customer_number*/) { }

    virtual void upsert_supplier(const Supplier&) { }
    virtual std::optional<Supplier> get_supplier() const { return std::nullopt; }
    virtual void delete_supplier(const std::string& /*name*/) { }
    virtual Records list_deleted_suppliers() const { return {}; }
    virtual void restore_supplier(const std::string& /*name*/) { }

    virtual std::optional<Invoice> get_invoice_by_number(const std::string&) const { return std::nullopt; }
    virtual Records list_invoices() const { return {}; }
    virtual Records list_document_allowances(const std::string& /*invoice_number*/) const { return {}; }
    virtual Records list_document_charges(const std::string& /*invoice_number*/) const { return {}; }
    virtual void save_document_allowances(const std::string& /*invoice_number*/, const Records&) { }
    virtual void save_document_charges(const std::string& /*invoice_number*/, const Records&) { }
    // Allowances and charges of a single line are looked up by the id of the line, those of the
    // whole document by the invoice number.
    virtual Records list_line_allowances(long long /*line_id*/) const { return {}; }
    virtual Records list_line_charges(long long /*line_id*/) const { return {}; }
};

}
