/*
 * Settles type, number, snapshot id and status of a snapshot and returns them together. All but
 * the status are also written back into the snapshot. Both checks on the number stand before the
 * first write, so a refused snapshot keeps its content.
 */
#include "sales/document/document_identity.h"

#include "foundation/hash.h"
#include "foundation/json_access.h"
#include "foundation/text.h"
#include "sales/document/document_facts.h"
#include "sales/document/document_ids.h"
#include "sales/document/errors.h"
#include "sales/document/lifecycle.h"
#include "sales/document/snapshot_model.h"

#include <fmt/format.h>

namespace orvedo::sales {

namespace {

// It lies below the 200 characters to which numbers are cut, so an overlong number still reaches
// the check and is refused instead of being shortened silently.
constexpr size_t LONGEST_NUMBER = 100; // names of files and folders are made of it

// In the block that only this type has.
void write_type_number(Json& snapshot, const std::string& doc_type, const std::string& number)
{
    const std::string name(type_block_key(doc_type));
    // A type block that is missing is not created here.
    if (!get(snapshot, name).is_object())
        return;
    snapshot[name]["number"] = number;
    // A block called offer gets number and offer_number, both of which document_number reads.
    if (doc_type != DocumentType::INVOICE)
        snapshot[name][name + "_number"] = number;
}

}

bool DocumentIdentity::is_invoice() const
{
    return doc_type == DocumentType::INVOICE;
}

DocumentIdentity write_identity(Json& snapshot, const std::string& doc_type)
{
    DocumentIdentity identity;
    const auto named = doc_type.empty() ? text_at(snapshot, "meta.doc_type") : doc_type;
    identity.doc_type = normalize_doc_type(named);
    identity.doc_id = normalize_business_doc_number(snapshot_primary_id(snapshot));
    // Tests the form used in file names: a number such as "..." is not empty, but nothing of it
    // would be left there.
    if (sanitize_doc_id(identity.doc_id).empty())
        throw InvalidDocument(
            fmt::format("Snapshot ohne doc_id kann nicht gespeichert werden (doc_type={})", named));

    if (to_code_points(identity.doc_id).size() > LONGEST_NUMBER)
        throw InvalidDocument(
            fmt::format("Die Dokumentnummer ist zu lang. Bitte kürzen Sie sie auf höchstens {} Zeichen.",
                LONGEST_NUMBER));

    snapshot["doc_id"] = identity.doc_id;
    Json& doc = ensure_object(snapshot, "doc");
    // Read before the field is written again below: a number already there is kept in its
    // normalised form, and the id fills in for an empty one.
    const auto number = normalize_business_doc_number(text_at(doc, "document_number"));
    doc["document_id"] = identity.doc_id;
    doc["id"] = identity.doc_id;
    doc["document_number"] = number.empty() ? identity.doc_id : number;
    write_type_number(snapshot, identity.doc_type, identity.doc_id);

    Json& meta = ensure_object(snapshot, "meta");
    meta["doc_type"] = identity.doc_type;
    // An id that is already there stays, so writing the identity again does not change it.
    set_path_if_empty(meta, "snapshot_id", random_uuid());
    identity.snapshot_id = text_at(meta, "snapshot_id");
    identity.status = normalize_status(document_status(snapshot));
    return identity;
}

}
