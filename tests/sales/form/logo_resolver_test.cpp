/*
 * Checks how the logo path of a snapshot is resolved: a picked picture is copied into the logo
 * folder under the company's name, and a path that leads nowhere is replaced by a stored logo that
 * fits the name.
 */
#include "sales/form/logo_resolver.h"

#include "foundation/json_access.h"
#include "foundation/paths.h"
#include "foundation/settings/binding_context.h"
#include "support/app_data.h"

#include <gtest/gtest.h>

namespace orvedo::sales {

class LogoResolverTest : public ::testing::Test {
protected:
    std::string resolved(const std::string& logo, const std::string& company)
    {
        Json snapshot = {{"paths", {{"logo", logo}}}, {"seller", {{"name", company}}}};
        resolve_logo(snapshot, snapshot);
        return text_at(snapshot, "paths.logo");
    }

    test::TemporaryAppData data_;
    // Members are initialised in this order, so the temporary data exists before get_data_dir() is
    // asked.
    std::filesystem::path logos_ = get_data_dir() / "assets" / "logos";
};

TEST_F(LogoResolverTest, CopiesAPickedLogoUnderTheCompanysName)
{
    const auto picked = data_.scratch() / "Bild.TIFF";
    test::write_text(picked, "picture");
    const auto copy = resolved(picked, "Müller & Söhne");
    EXPECT_EQ(copy, (logos_ / "Müller_Söhne.png").string());
    EXPECT_EQ(test::read_text(copy), "picture");
    // "!" leaves nothing for a file name, so the picture's own name is used.
    EXPECT_EQ(resolved(picked, "!"), (logos_ / "Bild.png").string());
    EXPECT_EQ(resolved(copy, "Anders"), copy);
}

TEST_F(LogoResolverTest, FindsTheLogoThatAColleagueHasChosen)
{
    const auto share = data_.scratch() / "share";
    test::write_text(share / "assets" / "logos" / "Bau.png", "logo");
    publish_active_context(
        {.operating_mode = SHARED_TEAM, .db_path = share / "team.db", .artifacts_root = share / "artifacts"});
    EXPECT_EQ(test::read_text(resolved("/weg/logo.png", "Bau")), "logo");
    publish_active_context({});
}

TEST_F(LogoResolverTest, FindsALostLogoByTheCompanysName)
{
    // "Bauer" only begins with "Bau" and must not match, while "bau_alt" does, whatever its case
    // or extension.
    test::write_text(logos_ / "Bauer.png", "other company");
    test::write_text(logos_ / "bau_alt.jpg", "own");
    EXPECT_EQ(resolved("/weg/logo.png", "Bau"), (logos_ / "bau_alt.jpg").string());
    // A path that climbs out of the logo folder comes back unchanged.
    EXPECT_EQ(resolved("assets/logos/../../../geheim", "Zimmerei"), "assets/logos/../../../geheim");
    EXPECT_EQ(resolved("", "Bau"), "");
}

}
