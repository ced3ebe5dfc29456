#pragma once

// Called by nothing yet: the program keeps documents by `sales/store/sales_repository.h`.

#include "sales/legacy/invoice.h"

#include <filesystem>
#include <optional>

namespace orvedo::sales::legacy {

// Master data and the legacy current invoice in JSON files instead of a database.
class JSONStore final {
public:
    // The customers and company files lie beside the session file unless named.
    JSONStore(std::filesystem::path session_file, std::filesystem::path snapshots_dir,
        std::filesystem::path customers_file = {}, std::filesystem::path supplier_file = {});

    std::optional<Invoice> load_current_invoice() const;
    void save_current_invoice(Invoice invoice);
    // Answers the path of the written file; the label becomes part of its name.
    std::string snapshot_invoice(Invoice invoice, const std::string& label = "snapshot") const;
    std::vector<std::string> list_snapshots() const;

    void upsert_customer(const parties::Customer& customer);
    std::optional<parties::Customer> find_customer(const std::string& customer_number) const;
    std::vector<parties::Customer> list_customers() const;

    void upsert_company(const parties::Company& company);
    std::optional<parties::Company> get_company() const;
    std::vector<parties::Company> list_companies() const;
    void delete_company(const std::string& name);

private:
    std::filesystem::path session_file_;
    std::filesystem::path snapshots_dir_;
    std::filesystem::path customers_file_;
    std::filesystem::path supplier_file_;
};

}
