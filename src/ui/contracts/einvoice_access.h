#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace orvedo::einvoice {
struct FileCheck;
struct ZugferdFindings; // file, reports and findings of a ZUGFeRD check
}

namespace orvedo::ui {

enum class EInvoiceView {
    xrechnung,
    zugferd,
    incoming_xrechnung,
    incoming_zugferd,
    inbox,
    kosit_validator,
    zugferd_validator,
};

// The view that a name means, current or former; nothing for an unknown one.
std::optional<EInvoiceView> find_einvoice_view(std::string_view name);
// One of its names, for the log.
std::string_view einvoice_view_name(EInvoiceView view);

// What others ask of the tab "E-Rechnung"; its widget implements it. Select the tab first: entering it shows
// the open document. An invoice is sent there by `hand_over_invoice`.
class EInvoiceAccess {
public:
    static constexpr const char* MISSING = "E-Rechnung-Tab ist nicht verfügbar.";

    virtual ~EInvoiceAccess() = default;

    virtual void open_view(EInvoiceView view) = 0;
    // What is shown, as the log names it: "XRechnung", "ZUGFeRD", "Eingehende XRechnung" or "Validatoren".
    virtual std::string subtab() const { return {}; }
    // Shows the file in the validator that fits it.
    virtual void validate_file(const std::filesystem::path& xml, bool start) = 0;
    virtual void show_findings(const einvoice::ZugferdFindings& findings) = 0;
    // The result of a check that was made before, in the validator that is named.
    virtual void show_check(EInvoiceView /*validator*/, const std::filesystem::path& /*file*/,
        const einvoice::FileCheck& /*check*/)
    {
    }
    // Shows a received document in the view of its kind. False when there is none of that id.
    virtual bool open_received(const std::string& id) = 0;
    // The windows that install XRechnung bundles and ZUGFeRD profile packs.
    virtual void open_bundle_window() = 0;
    virtual void open_pack_window() = 0;
};

}
