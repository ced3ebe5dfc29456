#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

// The plain records that the sales repository hands out.
namespace orvedo::sales {

// The later document (target) was made from the earlier one (source).
struct DocumentLink {
    std::string source_doc_type;
    std::string source_doc_id;
    std::string target_doc_type;
    std::string target_doc_id;
    std::string source_doc_number; // empty: the id
    std::string target_doc_number;
    std::string link_type; // OFFER_TO_OC, OC_TO_INVOICE, OFFER_TO_INVOICE, MANUAL; empty: from the two types
    std::string origin = "workflow_auto"; // or "manual"
};

// A link seen from one of its documents.
struct LinkedDocument {
    DocumentLink link;
    std::string link_id;
    std::string direction; // "out" when the asked document is the source, else "in"
    std::string linked_doc_type; // the other end
    std::string linked_doc_id;
    std::string linked_doc_number;
    std::string created_at;
    std::string updated_at;
};

struct AttachmentMetadata {
    std::string display_filename;
    std::string mime_type;
    std::string file_ext;
    std::string sha256;
};

struct DocumentAttachment {
    std::string attachment_id;
    std::string owner_doc_type;
    std::string owner_doc_id;
    std::string original_filename;
    std::string display_filename;
    std::string rel_path;
    std::string mime_type;
    std::string file_ext;
    int64_t size_bytes = 0;
    std::string sha256;
    std::string created_at;
    std::string updated_at;
    std::filesystem::path abs_path; // empty when the stored path is unsafe
    bool exists = false;
};

// An offer or an order confirmation in a list.
struct SalesListRow {
    std::string id;
    std::string thread_id;
    int rev = 1; // of an offer
    std::string source_offer_id; // of an order confirmation
    int source_offer_rev = 0;
    std::string status;
    std::string customer_name;
    std::string customer_email;
    std::string date_issue;
    std::string valid_until;
    std::string currency;
    double gross_total = 0.0;
    std::string profile;
    std::string created_at;
    std::string updated_at;
};
using OfferListRow = SalesListRow;
using OcListRow = SalesListRow;

struct SalesListFilter {
    std::string customer_name; // a part of it, in any case
    std::string status;
    std::string date_from;
    std::string date_to;
};

}
