#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string>

// The files of invoices as other subsystems ask for them, with whatever record of the invoice they have.
namespace orvedo::sales {

class SalesRepository;

// For invoices that go out: exactly the stored version's file. The second value is "ok" or the reason.
std::pair<std::optional<std::string>, std::string> resolve_outgoing_invoice_snapshot_id_strict(
    const SalesRepository* sales_repo, const Json& invoice_entity);
std::pair<std::optional<std::filesystem::path>, std::string> resolve_outgoing_invoice_pdf_path_strict(
    const SalesRepository* sales_repo, const Json& invoice_entity);

// Called by nothing yet.
// For previews only: also looks under older ids and names.
std::optional<std::filesystem::path> resolve_invoice_pdf_preview_path(
    const SalesRepository& sales_repo, const std::string& invoice_id, const std::string& invoice_number = {});

}
