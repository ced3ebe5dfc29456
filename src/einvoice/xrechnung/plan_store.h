#pragma once

// Called by nothing yet: the program writes XML by `einvoice/xrechnung/generator.h`.

#include "einvoice/xrechnung/invoice_plan.h"

namespace orvedo::einvoice {

// Plans as files of one folder. Its `index.json` may give them other names.
class PlanLoader {
public:
    // The program's own folder unless another is named.
    explicit PlanLoader(std::filesystem::path folder = {});

    // By the file's path, its name in the index or its own name without ".json". Throws std::runtime_error.
    InvoicePlan load_plan(const std::string& name) const;

private:
    std::filesystem::path folder_;
    Json index_;
};

InvoicePlan load_plan_file(const std::filesystem::path& file);
void save_plan(const InvoicePlan& plan, const std::filesystem::path& file);

}
