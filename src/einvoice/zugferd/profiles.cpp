/*
 * Turns the entries of a pack's descriptor into profiles, tests an invoice against one of them and
 * writes its XML. A profile is chosen by name or by guideline id and then handed to
 * check_for_profile and write_profile_xml, which do not call each other: whoever writes has to ask
 * for the findings first. Its level, `terms`, steers both, as it selects the rules that count and
 * limits what the XML carries. Names are compared as tokens of capitals and digits, so that
 * spelling in packs and requests may differ.
 */
#include "einvoice/zugferd/profiles.h"

#include "einvoice/bundles/schema_tree.h"
#include "einvoice/checks/checks.h"
#include "einvoice/xrechnung/cii_writer.h"
#include "foundation/json_access.h"
#include "foundation/safe_path.h"
#include "foundation/text.h"

#include <algorithm>
#include <fmt/format.h>

namespace orvedo::einvoice {

namespace {

constexpr const char* XRECHNUNG_GUIDELINE = "urn:xeinkauf.de:kosit:xrechnung";

struct Level {
    std::string_view name;
    Profile terms;
};

// Names must stand here as token_of returns them, without blanks or dashes, because read_profile
// looks for an exact match. XRECHNUNG has no level of its own and shares that of EN16931.
constexpr Level LEVELS[]
    = {{"MINIMUM", Profile::minimum}, {"BASICWL", Profile::basic_wl}, {"BASIC", Profile::basic},
        {"EN16931", Profile::en16931}, {"XRECHNUNG", Profile::en16931}, {"EXTENDED", Profile::extended}};

// "BASIC WL", "basic-wl" and "BASICWL" are one profile.
std::string token_of(std::string_view name)
{
    // Raising the case first lets the test below get by with capitals: "Basic-WL" becomes
    // "BASICWL", and "EN 16931" becomes "EN16931". A name made of nothing but signs gives an empty
    // token.
    std::string token;
    for (const char letter : to_upper(name))
        if ((letter >= 'A' && letter <= 'Z') || (letter >= '0' && letter <= '9'))
            token += letter;
    return token;
}

// A name that is not given and one that resolve_inside turns down both end as an empty path, so
// callers cannot tell the two apart.
std::filesystem::path file_in(const PackInfo& pack, const Json& profile, std::string_view path)
{
    const auto name = trimmed_at(profile, path);
    return name.empty() ? std::filesystem::path() : resolve_inside(pack.pack_dir, name).value_or("");
}

ZugferdProfile read_profile(const PackInfo& pack, const Json& entry)
{
    ZugferdProfile profile{.name = trimmed_at(entry, "name")};
    const auto& guidelines = list_at(entry, "guideline_ids");
    // The first id is the one that write_profile_xml puts into the invoice. Further ids serve only
    // to recognise a profile in profile_of_guideline.
    if (!guidelines.empty())
        profile.guideline_id = trimmed(as_text(guidelines.front()));
    const auto level = std::ranges::find(LEVELS, token_of(profile.name), &Level::name);
    // A name that LEVELS lacks counts as MINIMUM, so an unknown profile gets the smallest set of
    // terms and not the demands of a full invoice.
    profile.terms = level == std::end(LEVELS) ? Profile::minimum : level->terms;
    profile.schema = file_in(pack, entry, "xsd.entrypoint");
    profile.rules = file_in(pack, entry, "schematron.compiled_xslt");
    return profile;
}

std::string missing(const char* what, const ZugferdProfile& profile)
{
    return fmt::format("{} fehlt, wird aber im Profil {} gebraucht.", what, profile.name);
}

// Good for one run, since run() moves the findings out. It keeps references, so the invoice and
// the profile must outlive it; check_for_profile uses it within a single expression.
class ProfileCheck {
public:
    ProfileCheck(const EInvoice& invoice, const ZugferdProfile& profile)
        : invoice_(invoice), profile_(profile)
    {
    }

    Findings run()
    {
        // Comes first so that its finding on BT-3 keeps a later one from check_invoice on the same
        // term out of the list.
        check_correction();
        if (profile_.terms == Profile::extended
            && std::ranges::any_of(invoice_.vat_rows,
                [](const VatRow& row) { return row.category == "L" || row.category == "M"; }))
            add("BR-FXEXT-AF-08", "BT-118",
                "Die Regeln dieses Profils lehnen die Steuern der Kanaren, Ceutas und Melillas ab. Bitte das "
                "Profil EN16931 wählen.");
        if (profile_.is_for_customers()) {
            if (!invoice_.buyer.endpoint.empty()) // which stands for both
                demand(invoice_.buyer_reference, "BT-10");
            demand(invoice_.payment_terms, "BT-20");
            if (!invoice_.delivery.country_code.empty())
                demand(invoice_.delivery.city, "BT-77");
            // This finding has no term, so is_named cannot match it and it suppresses nothing that
            // follows.
            if (invoice_.lines.empty())
                add("missing_lines_for_profile", "", "Die Rechnung hat keine Positionen.");
        } else if (profile_.terms == Profile::minimum && invoice_.seller.vat_id.empty()
            && invoice_.seller.legal_registration.empty()) {
            // Either of the two identifiers is enough. BASIC WL passes both branches and has no
            // demands of its own here.
            add("BR-CO-26", "BT-30",
                "Das Profil MINIMUM verlangt vom Verkäufer eine USt-IdNr. oder eine Registernummer.");
        }
        // The first finding on a term wins. findings_ grows during the loop, so this drops repeats
        // within check_invoice as well as those of the demands above; findings without a term all
        // stay.
        for (auto& finding : check_invoice(invoice_))
            if (is_binding(finding) && !is_named(finding.term)) {
                // is_binding has seen the original severity by now. Below BASIC it lets only
                // errors of this rule through, so the raise changes something only from BASIC up.
                if (finding.rule == "BR-CL-23") // which XRechnung lets pass
                    finding.severity = Severity::error;
                findings_.push_back(std::move(finding));
            }
        return std::move(findings_);
    }

private:
    // Rules of XRechnung alone bind no other profile, save that a correction names its invoice, and the
    // smallest ones share only the lists of codes.
    bool is_binding(const Finding& finding) const
    {
        // In EN16931 "BR-DE-15" is dropped and "BR-DE-26" kept; in MINIMUM "BR-CL-10" counts if it
        // is an error, and "BR-CO-26" from check_invoice does not. The prefix "BR-DE" has no
        // closing dash, so it also takes in ids such as "BR-DEX-01".
        return profile_.is_for_customers()
            ? !finding.rule.starts_with("BR-DE") || finding.rule == "BR-DE-26"
            : finding.rule.starts_with("BR-CL-") && finding.severity == Severity::error;
    }

    void add(const char* rule, const char* term, std::string message)
    {
        // `term` may be empty but not null, as its first character is read.
        findings_.push_back({.rule = rule,
            .term = term,
            .field = *term ? term_name(term) : "",
            .message = std::move(message)});
    }

    bool is_named(const std::string& term) const
    {
        return !term.empty() && std::ranges::find(findings_, term, &Finding::term) != findings_.end();
    }

    void demand(const std::string& value, const char* term)
    {
        if (value.empty())
            add("missing_profile_fields", term, missing(term_name(term).c_str(), profile_));
    }

    void check_correction()
    {
        if (invoice_.type_code == "384" && !profile_.is_for_customers())
            add("BT-3", "BT-3",
                fmt::format(
                    "ZUGFeRD/Factur-X CII-Export für Korrekturrechnungen ist in diesem Profil derzeit "
                    "blockiert ({}), weil der 384-Pfad noch nicht freigegeben ist.",
                    profile_.name));
    }

    const EInvoice& invoice_;
    const ZugferdProfile& profile_;
    Findings findings_;
};

}

bool ZugferdProfile::is_xrechnung() const
{
    return token_of(name) == XRECHNUNG_PROFILE;
}

ZugferdProfile xrechnung_profile()
{
    return {.name = XRECHNUNG_PROFILE, .guideline_id = XRECHNUNG_GUIDELINE};
}

std::vector<std::string> list_profile_options(const std::optional<PackInfo>& pack)
{
    std::vector<std::string> names;
    const auto add = [&](std::string name) {
        // Keeps the first of equal names, so XRECHNUNG comes last unless the pack lists it itself.
        // Names are raised to capitals but keep their blanks; select_profile finds them again
        // through token_of.
        if (!name.empty() && std::ranges::find(names, name) == names.end())
            names.push_back(std::move(name));
    };
    if (pack)
        for (const auto& profile : list_at(pack->descriptor, "profiles"))
            add(to_upper(trimmed_at(profile, "name")));
    add(XRECHNUNG_PROFILE);
    return names;
}

std::optional<ZugferdProfile> select_profile(const PackInfo& pack, std::string_view requested)
{
    const auto wanted = token_of(requested);
    const auto& profiles = list_at(pack.descriptor, "profiles");
    // Without a usable name MINIMUM is sought. A request made only of signs counts as none,
    // because its token is empty too.
    for (const auto& entry : profiles)
        if (token_of(text_at(entry, "name")) == (wanted.empty() ? "MINIMUM" : wanted))
            return read_profile(pack, entry);
    // Reached only when the pack has no such entry: its own XRECHNUNG, with schema and rules, goes
    // before the built-in one.
    if (wanted == XRECHNUNG_PROFILE)
        return xrechnung_profile();
    // A pack without MINIMUM offers its first entry to a request without a name. A name that
    // nobody knows gives no profile rather than a substitute.
    return wanted.empty() && !profiles.empty() ? std::optional(read_profile(pack, profiles.front()))
                                               : std::nullopt;
}

std::optional<ZugferdProfile> profile_of_guideline(const PackInfo& pack, std::string_view guideline_id)
{
    const auto wanted = to_lower(trimmed(guideline_id));
    for (const auto& entry : list_at(pack.descriptor, "profiles"))
        for (const auto& id : list_at(entry, "guideline_ids"))
            if (!wanted.empty() && to_lower(trimmed(as_text(id))) == wanted)
                return read_profile(pack, entry);
    // The built-in XRECHNUNG is not tried here, unlike in select_profile.
    return std::nullopt;
}

Findings check_for_profile(const EInvoice& invoice, const ZugferdProfile& profile)
{
    return ProfileCheck(invoice, profile).run();
}

// Takes the invoice by value: the terms filled in or cleared below stay in this copy, and the
// caller's invoice keeps its own.
std::string write_profile_xml(EInvoice invoice, const ZugferdProfile& profile)
{
    invoice.specification = profile.guideline_id;
    invoice.process.clear(); // names a process of XRechnung
    // A missing delivery date becomes the start of the billing period or, failing that, the day of
    // issue: with no period and an issue date of 2025-03-07, it is 2025-03-07.
    if (invoice.delivery.date.empty())
        invoice.delivery.date = text_or(invoice.period_start, invoice.issue_date);
    // What the payer shall name.
    if (invoice.payment.remittance.empty() && profile.terms > Profile::minimum)
        invoice.payment.remittance = invoice.number;
    return write_cii(invoice, *SchemaOrder::of_cii_schema(profile.schema), profile.terms);
}

}
