/*
 * Finds the texts of documents by key, in JSON catalogues on disk with German texts in the code as
 * the last resort. Building a DocTexts reads its catalogue and the German one; after that each
 * lookup works in memory. One DocTexts is in use for the whole process behind a mutex: load_locale
 * puts another in its place, and those who took the former one keep it alive through their
 * shared_ptr.
 */
#include "foundation/settings/doc_texts.h"

#include "foundation/json_access.h"
#include "foundation/json_file.h"
#include "foundation/log.h"
#include "foundation/paths.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <mutex>

namespace orvedo {

namespace {

const Logger LOG("doc_texts");

// Searched in this order, and the first folder that has the file wins.
constexpr const char* CATALOGUE_FOLDERS[] = {"app/services/i18n", "i18n", "locals", "app/services"};

struct DefaultText {
    const char* doc_type;
    const char* key;
    const char* german;
};

constexpr const char* OTHER_INTRO = "Hiermit stellen wir Ihnen folgende Leistung in Rechnung.";

constexpr DefaultText INTROS[] = {
    {DOC_TYPE_INVOICE, "INTRO_DEFAULT",
        "Sehr geehrte Damen und Herren,\nVielen Dank für Ihr Vertrauen. Hiermit stellen wir Ihnen folgende "
        "Leistung in Rechnung."},
    {DOC_TYPE_OFFER, "INTRO_OFFER_DEFAULT",
        "Hiermit unterbreiten wir Ihnen ein Angebot für die nachfolgend beschriebene Leistung."},
    {DOC_TYPE_OC, "INTRO_OC_DEFAULT", "Wir bestätigen hiermit Ihren Auftrag wie nachfolgend beschrieben."},
};

// Stands apart from INTROS because the search there stops at the first row of a document type: a
// second row for offers would never be reached.
constexpr DefaultText SPEC_INTRO = {DOC_TYPE_OFFER, "INTRO_OFFER_SPEC_DEFAULT",
    "Hiermit unterbreiten wir Ihnen ein Angebot inklusive technischer Spezifikation."};

// The first row also serves unknown document types, so the invoice has to stay first.
constexpr DefaultText PAYMENTS[] = {
    {DOC_TYPE_INVOICE, "PAYMENT_DEFAULT",
        "Bitte überweisen Sie den Rechnungsbetrag unter Angabe des im Dokument genannten Verwendungszwecks "
        "auf das unten angegebene Konto.\nVielen Dank für Ihr Vertrauen."},
    {DOC_TYPE_OFFER, "PAYMENT_OFFER_DEFAULT",
        "Die Zahlungsbedingungen und weiteren Angaben entnehmen Sie bitte den unten aufgeführten "
        "Informationen.\n"
        "Wir freuen uns auf Ihre Rückmeldung und stehen bei Fragen gern zur Verfügung."},
    {DOC_TYPE_OC, "PAYMENT_OC_DEFAULT",
        "Die Zahlungsbedingungen und weiteren Angaben entnehmen Sie bitte den unten aufgeführten "
        "Informationen.\n"
        "Bitte prüfen Sie die Auftragsbestätigung und kontaktieren Sie uns bei Rückfragen."},
};

std::filesystem::path catalogue_path(std::string_view language)
{
    const auto name = to_path(std::string(language) + ".json");
    for (const char* folder : CATALOGUE_FOLDERS)
        if (auto path = get_resource_path(folder) / name; std::filesystem::exists(path))
            return path;
    // Found nowhere: a path is still returned, so that the warning in read can name a file.
    return get_resource_path(CATALOGUE_FOLDERS[0]) / name;
}

struct Current {
    std::mutex mutex;
    std::shared_ptr<const DocTexts> texts = std::make_shared<DocTexts>();
};

Current& current()
{
    static Current in_use;
    return in_use;
}

}

// Members are initialised in the order of their declaration, and both catalogues need language_,
// so it has to be declared first. "EN" gives "en", "fr" gives "de". For German the catalogue is
// copied instead of being read twice.
DocTexts::DocTexts(std::string_view language)
    : language_(to_lower(language) == "en" ? "en" : "de"), texts_(read(language_)),
      german_(language_ == "de" ? texts_ : read("de"))
{
}

DocTexts::Catalogue DocTexts::read(std::string_view language)
{
    const auto path = catalogue_path(language);
    const auto file = read_json_file(path);
    if (!file.ok())
        LOG.warning("i18n: Konnte {} nicht laden: {}", from_path(path), file.error);
    Catalogue texts;
    // A file that is unreadable or no object leaves the catalogue empty, and the lookups go on to
    // the next source. Values that are not strings are kept as compact JSON.
    if (file.value.is_object())
        for (const auto& [key, text] : file.value.items())
            texts[key] = text.is_string() ? text.get<std::string>() : to_compact_json(text);
    return texts;
}

std::string DocTexts::t(std::string_view key, std::string_view fallback) const
{
    // A key that is present counts as found even when its text is empty.
    for (const auto* texts : {&texts_, &german_})
        if (const auto found = texts->find(key); found != texts->end())
            return found->second;
    return std::string(fallback.empty() ? key : fallback);
}

std::string DocTexts::get_default_intro(std::string_view doc_type, bool has_spec) const
{
    const auto type = to_upper(doc_type);
    if (has_spec && type == DOC_TYPE_OFFER)
        return t(SPEC_INTRO.key, SPEC_INTRO.german);
    for (const auto& intro : INTROS)
        if (type == intro.doc_type)
            return t(intro.key, intro.german);
    // An unknown type shares the catalogue key of the invoice, but its built-in text has no
    // salutation.
    return t("INTRO_DEFAULT", OTHER_INTRO);
}

std::string DocTexts::get_default_payment(std::string_view doc_type) const
{
    const auto type = to_upper(doc_type);
    for (const auto& payment : PAYMENTS)
        if (type == payment.doc_type)
            return t(payment.key, payment.german);
    return t(PAYMENTS[0].key, PAYMENTS[0].german);
}

std::shared_ptr<const DocTexts> current_doc_texts()
{
    // The lock covers only the copying of the pointer; the texts themselves are const and are read
    // without it.
    const std::lock_guard lock(current().mutex);
    return current().texts;
}

void load_locale(std::string_view language)
{
    // Built before the lock is taken, so that nobody waits for the disk while the catalogue files
    // are read.
    auto texts = std::make_shared<const DocTexts>(language);
    const std::lock_guard lock(current().mutex);
    current().texts = std::move(texts);
}

}
