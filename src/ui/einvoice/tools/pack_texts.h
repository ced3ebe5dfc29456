#pragma once

#include "einvoice/zugferd/pack_store.h"

#include <string>

// What the pack window says about a profile pack.
namespace orvedo::ui {

// "ZUGFeRD 2.4 (deutsch) · Infopaket vom 04.12.2025 · 5 Profile (…1a2b3c4d)"
std::string pack_label(const einvoice::PackInfo& pack);
std::string pack_summary(const einvoice::PackInfo& pack);
std::string short_pack_id(const std::string& pack_id);

// For support: one "key=value" a line.
std::string pack_diagnosis(const einvoice::PackInfo& pack, const std::filesystem::path& packs_root);

}
