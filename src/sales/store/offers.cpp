/*
 * Gives callers offers and order confirmations as thin steps over common ones. Saving, updating,
 * deleting and converting first pass ensure_write_allowed, which throws without the right to
 * write, then go on to the common step with the document type; reading and listing ask for no such
 * right here. convert_offer_to_oc joins these steps: it stores a new order confirmation made from
 * an offer and then marks the offer with its id.
 */
#include "sales/store/sales_repository.h"

#include "foundation/json_access.h"
#include "foundation/time.h"
#include "sales/document/lifecycle.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::sales {

std::string SalesRepository::save_offer(Json& snapshot)
{
    ensure_write_allowed("Angebot speichern");
    return save(snapshot, {DocumentType::OFFER, std::nullopt}).doc_id;
}

std::string SalesRepository::save_oc(Json& snapshot)
{
    ensure_write_allowed("Auftragsbestätigung speichern");
    return save(snapshot, {DocumentType::OC, std::nullopt}).doc_id;
}

std::optional<Json> SalesRepository::get_offer(const std::string& offer_id) const
{
    return get_document_snapshot(DocumentType::OFFER, offer_id);
}

std::optional<Json> SalesRepository::get_oc(const std::string& oc_id) const
{
    return get_document_snapshot(DocumentType::OC, oc_id);
}

std::vector<OfferListRow> SalesRepository::list_offers(const SalesListFilter& filter) const
{
    return list_sales(DocumentType::OFFER, filter);
}

std::vector<OcListRow> SalesRepository::list_ocs(const SalesListFilter& filter) const
{
    return list_sales(DocumentType::OC, filter);
}

bool SalesRepository::update_offer(const std::string& offer_id, Json& snapshot)
{
    ensure_write_allowed("Angebot aktualisieren");
    return update_stored(DocumentType::OFFER, offer_id, snapshot);
}

bool SalesRepository::update_oc(const std::string& oc_id, Json& snapshot)
{
    ensure_write_allowed("Auftragsbestätigung aktualisieren");
    return update_stored(DocumentType::OC, oc_id, snapshot);
}

// False, and nothing saved, when no stored document answers to the id. Otherwise the found id
// replaces doc_id in the caller's snapshot, so the save hits that document whatever id the
// snapshot bore.
bool SalesRepository::update_stored(const std::string& doc_type, const std::string& doc_id, Json& snapshot)
{
    const auto id = stored_id(doc_type, doc_id);
    if (id.empty())
        return false;
    snapshot["doc_id"] = id;
    save(snapshot, {doc_type, std::nullopt});
    return true;
}

bool SalesRepository::delete_offer(const std::string& offer_id)
{
    ensure_write_allowed("Angebot löschen");
    return remove_stored(DocumentType::OFFER, offer_id);
}

bool SalesRepository::delete_oc(const std::string& oc_id)
{
    ensure_write_allowed("Auftragsbestätigung löschen");
    return remove_stored(DocumentType::OC, oc_id);
}

std::string SalesRepository::convert_offer_to_oc(const std::string& offer_id)
{
    ensure_write_allowed("Auftragsbestätigung speichern");
    auto offer = get_offer(offer_id);
    if (!offer)
        throw InvalidDocument(fmt::format("Angebot {} nicht gefunden", offer_id));
    // One moment for both documents: created_at of the confirmation equals converted_at of the
    // offer.
    const auto now = local_now_iso();
    auto stamp = file_stamp();
    std::ranges::replace(stamp, '_', '-');

    Json oc = *offer;
    oc["doc_id"] = "AB-" + stamp;
    oc["status"] = "confirmed";
    for (const char* status : {"meta.status", "doc.status"})
        set_path(oc, status, DocumentStatus::CONFIRMED);
    // Otherwise the copy would carry the snapshot id and the number of the offer.
    set_path(oc, "meta.snapshot_id", "");
    set_path(oc, "doc.document_number", "");
    oc["source_offer_id"] = offer_id;
    oc["source_offer_rev"] = as_int(get(*offer, "rev"), 1);
    oc["created_at"] = now;
    oc["updated_at"] = now;
    if (get(oc, "dates").is_object())
        oc["dates"]["confirmed"] = to_iso(today());
    // Comes before the change to the offer, which needs the new id. If this save throws, the offer
    // is still unconverted; if the later update throws, the confirmation is already stored.
    const auto oc_id = save(oc, {DocumentType::OC, ""}).doc_id;

    (*offer)["status"] = "converted";
    (*offer)["converted_to_oc"] = oc_id;
    (*offer)["converted_at"] = now;
    update_offer(offer_id, *offer);
    return oc_id;
}

}
