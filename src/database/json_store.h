#pragma once

#include "database/store_interface.h"

#include <filesystem>
#include <optional>

namespace orvedo::database {

// Master data and the legacy current invoice in JSON files instead of a database.
class JSONStore final : public IRepo {
public:
    // The customers and company files lie beside the session file unless named.
    JSONStore(std::filesystem::path session_file, std::filesystem::path snapshots_dir,
        std::filesystem::path customers_file = {}, std::filesystem::path supplier_file = {});

    std::optional<Invoice> load_current_invoice() const override;
    void save_current_invoice(Invoice invoice) override;
    std::string snapshot_invoice(const Invoice& invoice) const override
    {
        return snapshot_invoice(invoice, "snapshot");
    }
    // Answers the path of the written file; the label becomes part of its name.
    std::string snapshot_invoice(Invoice invoice, const std::string& label) const;
    Records list_snapshots() const override;

    void upsert_customer(const Customer& customer) override;
    std::optional<Customer> find_customer(const std::string& customer_number) const override;
    std::vector<Customer> list_customers() const override;

    void upsert_supplier(const Supplier& supplier) override;
    std::optional<Supplier> get_supplier() const override;
    std::vector<Supplier> list_suppliers() const;
    void delete_supplier(const std::string& name) override;

private:
    std::filesystem::path session_file_;
    std::filesystem::path snapshots_dir_;
    std::filesystem::path customers_file_;
    std::filesystem::path supplier_file_;
};

}
