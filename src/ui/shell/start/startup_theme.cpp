/*
 * Picks the theme for this start from two settings keys, brings them into line and applies it. The
 * current key wins over the legacy one, and a failed write is logged without stopping the start.
 */
#include "ui/shell/start/startup_theme.h"

#include "foundation/json_access.h"
#include "foundation/log.h"
#include "foundation/settings/named_settings.h"
#include "foundation/text.h"
#include "ui/widgets/look/theme_style.h"

namespace orvedo::ui {

namespace {

const Logger LOG("startup_theme");

void store(SettingsStore& settings, const std::string& theme_id)
{
    try {
        settings.set_settings(
            {{std::string(settings::THEME_ID.path), theme_id}, {LEGACY_SCENE_KEY, theme_id}});
        LOG.info("Startup theme normalized and mirrored: {}", theme_id);
    } catch (const std::exception& e) {
        LOG.warning("Startup theme normalization failed: {}", e.what());
    }
}

}

std::string resolve_startup_theme_id(SettingsStore& settings)
{
    const auto chosen = settings.get(settings::THEME_ID);
    const auto mirror = as_text(settings.get_setting(LEGACY_SCENE_KEY));
    const auto& stored = chosen.empty() ? mirror : chosen;
    if (stored.empty())
        return "default";
    const auto theme_id = normalize_theme_id(stored);
    // Writes only when the chosen id is empty or not in its normal form, or when the mirror is
    // missing or means another theme. Case and outer blanks in the chosen id alone cause no write.
    if (theme_id != to_lower(trimmed(chosen)) || mirror.empty() || normalize_theme_id(mirror) != theme_id)
        store(settings, theme_id);
    return theme_id;
}

void apply_startup_theme(SettingsStore& settings)
{
    const auto theme_id = resolve_startup_theme_id(settings);
    if (!set_theme(theme_id))
        LOG.warning(
            "Startup theme cache update failed for '{}'; using explicit theme id fallback.", theme_id);
    // Gets the id explicitly, so it does not depend on set_theme having succeeded.
    const auto theme = apply_theme(theme_id);
    LOG.info(
        "Startup theme applied: theme_id={} mode={} color_theme={}", theme_id, theme.mode, theme.color_theme);
}

}
