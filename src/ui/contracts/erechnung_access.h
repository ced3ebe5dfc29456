#pragma once

#include "foundation/json.h"

#include <filesystem>
#include <optional>
#include <string_view>

namespace orvedo::ui {

enum class ERechnungView {
    xrechnung,
    zugferd,
    incoming_xrechnung,
    incoming_zugferd,
    kosit_validator,
    zugferd_validator,
};

// The view that a name means, current or former; nothing for an unknown one.
std::optional<ERechnungView> find_erechnung_view(std::string_view name);

// What the window asks of the tab "E-Rechnung"; its widget implements it.
class ERechnungAccess {
public:
    virtual ~ERechnungAccess() = default;

    virtual void open_view(ERechnungView view) = 0;
    // True while the XRechnung form is the view shown and holds something that is not saved.
    virtual bool has_unsaved_xrechnung() const = 0;
    virtual void validate_file(const std::filesystem::path& xml_path, bool auto_validate) = 0;
    virtual void show_zugferd_artifacts(const Json& artifacts) = 0;
};

}
