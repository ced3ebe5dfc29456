#pragma once

#include <string>

namespace orvedo::ui {

// What the header says about the open document.
struct HeaderStatus {
    enum class State { none, saved, unsaved };

    State state = State::none;
    std::string document = "kein Dokument geöffnet";
    std::string text = "–";
};

// "Rechnung", "Angebot", "Auftragsbestätigung" or "Dokument".
std::string doc_type_label(std::string_view doc_type);
HeaderStatus describe_document(std::string_view doc_type, std::string_view number, bool unsaved);

}
