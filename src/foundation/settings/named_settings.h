#pragma once

#include "foundation/settings/setting.h"

// The settings that several folders read. The others stand beside the code that they belong to.
namespace orvedo::settings {

// These six travel with the documents: they stand in the database, and as copies in the file.
inline constexpr Setting<int> DUE_DAYS{"due_days", 14};
inline constexpr Setting<std::string> EXPORT_FOLDER{"default_export_dir"};
inline constexpr Setting<bool> DEFAULT_TEXTS{"use_default_intro", false};
inline constexpr Setting<bool> DEFAULT_DATES{"use_default_payment", false};
inline constexpr Setting<std::string> DATEV_PROFILE{"datev_profile"};
inline constexpr Setting<std::string> DATEV_DEBTOR_BASE{"datev_debtor_base", "1400001"};

inline constexpr Setting<std::string> PDF_LANGUAGE{"pdf.language", "de"};
inline constexpr Setting<std::string> PDF_THEME{"pdf.theme", "custom"};
inline constexpr Setting<std::string> PDF_ACCENT{"pdf.accent_color", "#000000"};
inline constexpr Setting<bool> PAYMENT_QR{"pdf.payment_qr_enabled", true};
inline constexpr Setting<bool> PDFA_BY_DEFAULT{"pdf.default_pdfa_enabled", false};
inline constexpr Setting<std::string> THEME_ID{"ui.theme_id"};
inline constexpr Setting<std::string> VERAPDF_COMMAND{"tools.verapdf.cmd"};
inline constexpr Setting<std::string> BACKUP_FOLDER{"gobd.backup_path"};
inline constexpr Setting<std::string> LAST_BACKUP_CONFIRMED{"gobd.last_backup_confirmed"};

}
