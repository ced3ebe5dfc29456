/*
 * Tests password hashes, user accounts and the ranking of roles in a shared database. The account
 * tests go through UserService and use plain SQL only to plant a weak hash or to look at the
 * stored one. Together they fix the rules that a caller may rely on: names are compared in one
 * normal form, refusals come as UserError with a German text, and an active administrator has to
 * remain.
 */
#include "shared_database.h"
#include "shared_db/roles.h"
#include "shared_db/secrets.h"
#include "shared_db/users.h"

namespace orvedo::shared_db {
namespace {

// The umlaut and the ß make the hash work on characters outside ASCII.
constexpr const char* PASSWORD = "Grüße-2026";

class Users : public SharedDatabase {
protected:
    UserService users_{db_path_};
};

TEST(Passwords, AreVerifiedAgainstTheirHash)
{
    // RFC 7914, section 11: PBKDF2-HMAC-SHA-256 of "passwd" with the salt "salt", the first 32 bytes.
    constexpr const char* PUBLISHED = "pbkdf2_sha256$1$c2FsdA==$VawEblbjCJ_sFpHCJUS2BflBhSFt3gRl5oudV8INrLw=";
    const auto fresh = hash_password_pbkdf2(PASSWORD);
    EXPECT_EQ(fresh.size(), 110u);
    // Of the 110 characters, substr(0, 109) drops just the last, and substr(13) drops the method
    // name before the first $. A failed check does not ask for a rehash; 1000 iterations verify
    // but do ask, while 400000 are enough.
    const struct {
        std::string hash;
        const char* password;
        bool ok;
        bool needs_rehash;
    } cases[] = {
        {fresh, PASSWORD, true, false},
        {fresh, "grüße-2026", false, false},
        {hash_password_pbkdf2(PASSWORD, 400000), PASSWORD, true, false},
        {hash_password_pbkdf2(PASSWORD, 1000), PASSWORD, true, true},
        {"md5" + fresh.substr(13), PASSWORD, false, false},
        {fresh.substr(0, 64), PASSWORD, false, false},
        {fresh.substr(0, 109), PASSWORD, false, false},
        {"", "", false, false},
        {PUBLISHED, "passwd", true, true},
    };
    for (const auto& [hash, password, ok, needs_rehash] : cases) {
        const auto check = verify_password_pbkdf2(password, hash);
        EXPECT_EQ(check.ok, ok) << hash;
        EXPECT_EQ(check.needs_rehash, needs_rehash) << hash;
    }
}

TEST_F(Users, LogInByTheirNameHoweverItIsWritten)
{
    // Name and role are stored trimmed or in lower case, but the display name keeps its capitals
    // and loses only the outer blanks.
    const auto id = users_.create_user(" Anna ", " Anna Muster ", "Editor", PASSWORD);
    const auto user = users_.get_user_by_username("ANNA");
    ASSERT_TRUE(user);
    EXPECT_EQ(user->id, id);
    EXPECT_EQ(user->username, "anna");
    EXPECT_EQ(user->display_name, "Anna Muster");
    EXPECT_EQ(user->role, "editor");

    EXPECT_EQ(users_.authenticate("Anna", PASSWORD), id);
    EXPECT_FALSE(users_.authenticate("Anna", "falsch"));
    EXPECT_FALSE(users_.authenticate("Berta", PASSWORD));
    // From here on the right password is refused too, because the account is inactive.
    users_.set_active(id, false);
    EXPECT_FALSE(users_.authenticate("Anna", PASSWORD));
}

TEST_F(Users, GetAStrongerHashAtTheirNextLogin)
{
    const auto id = users_.create_user("anna", "", "viewer", PASSWORD);
    // The third argument demands a new password. The silent rehash at login must not clear that
    // demand, as the user has not chosen a new password yet.
    users_.set_password(id, PASSWORD, true);
    // No WHERE is needed, since anna is the only user.
    run("UPDATE users SET password_hash = ?", {hash_password_pbkdf2(PASSWORD, 1000)});

    EXPECT_EQ(users_.authenticate("anna", PASSWORD), id);
    EXPECT_FALSE(verify_password_pbkdf2(PASSWORD, value("SELECT password_hash FROM users").get<std::string>())
                     .needs_rehash);
    EXPECT_TRUE(users_.get_user(id)->must_change_password);
}

TEST_F(Users, AreRefusedWithAReason)
{
    // The first row breaks all three rules and the second breaks two, so the table also fixes the
    // order of the checks: name, role, password.
    const struct {
        const char* name;
        const char* role;
        const char* password;
        const char* reason;
    } cases[] = {
        {" ", "boss", "", "Username fehlt."},
        {"anna", "Approver", "", "Ungültige Rolle."},
        {"anna", "admin", "", "Passwort fehlt."},
    };
    for (const auto& [name, role, password, reason] : cases)
        try {
            users_.create_user(name, "", role, password);
            ADD_FAILURE() << reason;
        } catch (const UserError& error) {
            EXPECT_STREQ(error.what(), reason);
        }
    users_.create_user("anna", "", "viewer", PASSWORD);
    // "Anna" becomes "anna" and meets the existing user. The count below shows that none of the
    // refused calls left a row.
    EXPECT_THROW(users_.create_user("Anna", "", "viewer", PASSWORD), UserError);
    EXPECT_EQ(users_.count_users(), 1);
}

TEST_F(Users, AlwaysKeepOneActiveAdministrator)
{
    const auto anna = users_.create_first_admin("anna", "", PASSWORD);
    ASSERT_TRUE(anna);
    EXPECT_FALSE(users_.create_first_admin("bernd", "", PASSWORD)) << "another workstation was faster";
    EXPECT_THROW(users_.set_role(*anna, "viewer"), UserError);
    EXPECT_THROW(users_.set_active(*anna, false), UserError);

    const auto bernd = users_.create_user("bernd", "", "admin", PASSWORD);
    // With bernd as a second administrator anna may step down. That makes bernd the last one, so
    // he can't be switched off, while anna, now a viewer, can.
    users_.set_role(*anna, "viewer");
    EXPECT_THROW(users_.set_active(bernd, false), UserError);
    EXPECT_EQ(users_.get_user(bernd)->role, "admin");
    users_.set_active(*anna, false);
    EXPECT_FALSE(users_.get_user(*anna)->is_active);
}

TEST(Roles, RankBelowEachOther)
{
    // The wanted role is read without regard to case and blanks. A misspelt one such as "amdin" is
    // met by nobody, not even an admin, so a typing error denies access instead of granting it.
    const struct {
        const char* role;
        const char* wanted;
        bool enough;
    } cases[] = {
        {"admin", "approver", true},
        {"editor", "approver", false},
        {"editor", " Viewer ", true},
        {"viewer", "editor", false},
        {"", "viewer", false},
        {"", "", true},
        {"admin", "amdin", false},
    };
    for (const auto& [role, wanted, enough] : cases)
        EXPECT_EQ(meets_role(role, wanted), enough) << role << " as " << wanted;
}

TEST(Roles, LetASingleUserDoEverything)
{
    database::AuthContext auth;
    auth.shared_db_path = "/team/orvedo.db"; // from the settings, though not in use
    EXPECT_EQ(get_effective_role(false, auth), "admin");
    EXPECT_EQ(get_effective_role(true, auth), "");

    auth.mode = SHARED_TEAM;
    auth.user_id = "7";
    auth.role = "viewer";
    EXPECT_EQ(get_effective_role(false, auth), "viewer");
    // The login goes but the shared mode stays. Hence the role is empty here and doesn't fall back
    // to the single user's "admin".
    clear_login(auth);
    EXPECT_FALSE(auth.logged_in());
    EXPECT_EQ(get_effective_role(false, auth), "");
}

}
}
