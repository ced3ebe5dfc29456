/*
 * Stores presets as JSON files in one canonical layout with a section for each document type.
 * Loading and saving both run the record through normalize_preset_keys: one that already has the
 * section for its type passes unchanged, one in the form's layout is rebuilt from the mapping
 * tables. What neither the tables nor prepare_preset_for_save name is left out of the rebuilt
 * preset. Failures end in the log; loading then answers an empty object and saving answers false.
 */
#include "foundation/legacy/presets.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/legacy/core_files.h"
#include "foundation/log.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"
#include "platform/file.h"

namespace orvedo {

namespace {

const Logger LOG("presets");

// Both are paths joined by points; a value is read at `form` and stored at `canonical`.
struct KeyMapping {
    const char* canonical;
    const char* form;
};

constexpr KeyMapping INVOICE_KEYS[] = {
    {"invoice.due_date", "dates.due_date"},
    {"invoice.service_date", "dates.service_date"},
    {"invoice.buyer_reference", "references.buyer_ref"},
    {"invoice.project_reference", "references.project_ref"},
    {"invoice.contract_reference", "references.contract_ref"},
    {"invoice.purchase_order_ref", "references.po_ref"},
};

// The form has one "dates.doc_date" for more than one type, so the table decides where it goes:
// here to "offer.date", in OC_KEYS to "oc.date".
constexpr KeyMapping OFFER_KEYS[] = {
    {"offer.date", "dates.doc_date"},
    {"offer.valid_until", "dates.valid_until"},
    {"offer.buyer_reference", "references.buyer_ref"},
    {"offer.project_reference", "references.project_ref"},
    {"offer.contract_reference", "references.contract_ref"},
};

constexpr KeyMapping OC_KEYS[] = {
    {"oc.date", "dates.doc_date"},
    {"oc.buyer_reference", "references.buyer_ref"},
    {"oc.project_reference", "references.project_ref"},
    {"oc.contract_reference", "references.contract_ref"},
    {"oc.customer_order_reference", "references.po_ref"},
    {"oc.offer_number", "references.source_offer"},
};

// Rows with equal names on both sides are needed as well: without its row a value would be missing
// from the rebuilt preset.
constexpr KeyMapping COMMON_KEYS[] = {
    {"payment.method", "payment.method"},
    {"payment.bank.bic", "payment.bic"},
    {"payment.bank.iban", "payment.iban"},
    {"delivery.postcode", "delivery.zip"},
    {"delivery.location_id", "delivery.loc_id"},
    {"delivery.name", "delivery.name"},
    {"delivery.street", "delivery.street"},
    {"delivery.city", "delivery.city"},
    {"delivery.country_code", "delivery.country"},
    {"delivery.date", "delivery.date"},
    {"texts.intro_text", "texts.intro"},
    {"texts.payment_text", "texts.payment"},
    {"texts.footer_text", "texts.footer"},
    {"texts.reverse_charge_note", "texts.reverse_charge"},
    {"texts.export_note", "texts.export_note"},
    {"texts.notes", "texts.notes"},
    {"tax_representative.name", "tax_representative.name"},
    {"tax_representative.vat_id", "tax_representative.vat_id"},
    {"tax_representative.tax_id", "tax_representative.tax_id"},
    {"tax_representative.street", "tax_representative.street"},
    {"tax_representative.city", "tax_representative.city"},
    {"tax_representative.postcode", "tax_representative.zip"},
    {"tax_representative.country_code", "tax_representative.country"},
    {"buyer.name", "buyer.name"},
    {"buyer.street", "buyer.street"},
    {"buyer.city", "buyer.city"},
    {"buyer.vat_id", "buyer.vat_id"},
    {"buyer.customer_number", "buyer.customer_number"},
    {"buyer.postcode", "buyer.zip"},
    {"buyer.country_code", "buyer.country"},
};

// Taken over whole, and only when there is something in them.
constexpr const char* WHOLE_KEYS[] = {"seller_profile", "paths", "attachments", "excel_spec"};

// The answer refers into the record or to the fallback. A fallback made in the call lives only
// until that statement ends, so the value must be copied at once, as passing it to set_path does.
const Json& value_or(const Json& record, const char* path, const Json& fallback)
{
    const auto& value = get_path(record, path);
    return value.is_null() ? fallback : value;
}

template <size_t N>
void map_keys(Json& preset, const Json& form, const KeyMapping (&mappings)[N])
{
    static const Json EMPTY_TEXT = "";
    // Each row is written even without a source: an invoice form that lacks a due date gives
    // "invoice.due_date" as "", so the path exists in the preset.
    for (const auto& [canonical, source] : mappings)
        set_path(preset, canonical, value_or(form, source, EMPTY_TEXT));
}

// Upper case is what normalize_preset_keys compares with: "oc" becomes "OC", and a record without
// a type counts as an invoice.
std::string type_of(const Json& record)
{
    return to_upper(text_at(record, "doc_type", "INVOICE"));
}

}

PresetManager::PresetManager(std::filesystem::path base_folder)
    : folder_(base_folder.empty() ? get_preset_dir(PresetKind::invoice) : std::move(base_folder))
{
    std::filesystem::create_directories(folder_);
}

std::vector<std::string> PresetManager::list_presets() const
{
    return preset_names(folder_);
}

std::filesystem::path PresetManager::path_of(std::string_view name) const
{
    if (const auto path = to_path(name); platform::is_absolute_path(path) || name.ends_with(".json"))
        return path;
    // A bare name such as "standard" stands for standard.json in the folder; one that
    // resolve_inside refuses ends in the throw below.
    if (auto path = resolve_inside(folder_, std::string(name) + ".json"))
        return std::move(*path);
    throw std::invalid_argument("Ungültiger Preset-Name");
}

Json PresetManager::load_preset(std::string_view name) const
{
    try {
        const auto path = path_of(name);
        const auto file = read_json_file(path);
        if (file.status == JsonFile::Status::missing)
            LOG.warning("Preset nicht gefunden: {}", from_path(path));
        else if (!file.ok())
            LOG.error("Ungültiges JSON in Preset {}: {}", from_path(path), file.error);
        else if (!file.value.is_object())
            LOG.error("Fehler beim Laden von Preset {}: kein JSON-Objekt", from_path(path));
        else
            return normalize_preset_keys(file.value, type_of(file.value));
    } catch (const std::exception& error) {
        LOG.error("Fehler beim Laden von Preset {}: {}", name, error.what());
    }
    // Reached only after a logged failure, so to the caller the empty object is the one sign of
    // it.
    return Json::object();
}

bool PresetManager::save_preset(std::string_view name, const Json& payload) const
{
    // The try covers path_of as well, so a refused name gives false just like a failed write.
    try {
        const auto path = path_of(name);
        write_json_file(path, normalize_preset_keys(payload, type_of(payload)));
        LOG.info("Preset gespeichert: {}", from_path(path));
        return true;
    } catch (const std::exception& error) {
        LOG.error("Fehler beim Speichern von Preset {}: {}", name, error.what());
        return false;
    }
}

Json prepare_preset_for_save(const Json& preset_data, std::string_view doc_type)
{
    // All three sections are created whatever the type. For the three known types the result
    // therefore has the section normalize_preset_keys looks for, and passes unchanged when it is
    // loaded again.
    Json preset{{"doc_type", doc_type}, {"invoice", Json::object()}, {"offer", Json::object()},
        {"oc", Json::object()}};
    if (doc_type == "INVOICE")
        map_keys(preset, preset_data, INVOICE_KEYS);
    else if (doc_type == "OFFER")
        map_keys(preset, preset_data, OFFER_KEYS);
    else if (doc_type == "OC")
        map_keys(preset, preset_data, OC_KEYS);
    map_keys(preset, preset_data, COMMON_KEYS);
    set_path(preset, "tax.procedure", value_or(preset_data, "tax.procedure", "STANDARD"));
    set_path(preset, "seller.small_business", value_or(preset_data, "seller.small_business", false));
    for (const char* key : WHOLE_KEYS)
        if (const auto& value = get(preset_data, key); !is_unset(value))
            preset[key] = value;
    // Asked by key, not by content: an empty list is carried over too, unlike with WHOLE_KEYS.
    for (const char* key : {"items", "positions"})
        if (!is_missing(preset_data, key))
            preset[key] = get(preset_data, key);
    return preset;
}

Json normalize_preset_keys(const Json& data, std::string_view doc_type)
{
    // For "INVOICE" the key "invoice" must be there, though its value may be null or empty. The
    // comparison is exact, so a doc_type in lower case is rebuilt even when the record is
    // canonical.
    const bool canonical = (doc_type == "INVOICE" || doc_type == "OFFER" || doc_type == "OC")
        && !is_missing(data, to_lower(doc_type));
    return canonical ? data : prepare_preset_for_save(data, doc_type);
}

}
