/*
 * Exercises the back stack of the navigation contract and its lookups for tab and view names. A
 * push stores a tab with its payload; going back takes the newest entry off and hands it to the
 * callback given to the constructor, and listeners hear of both.
 */
#include "ui/contracts/einvoice_access.h"
#include "ui/contracts/navigation.h"

#include <gtest/gtest.h>

using namespace orvedo::ui;

TEST(Navigation, GoesBackInReverseWithACopyOfThePayload)
{
    std::vector<std::string> shown;
    Navigation navigation([&](const std::string& tab, const NavigationPayload& payload) {
        shown.push_back(tab + payload.value("search_text", ""));
        return true;
    });
    int changes = 0;
    navigation.add_listener(&changes, [&] { ++changes; });
    // The key &changes is already taken, so this registration has no effect. Two pushes, two
    // returns and the attempt on the empty stack give 5; a replaced listener would have given 500.
    navigation.add_listener(&changes, [&] { changes += 100; });

    NavigationPayload payload{{"search_text", " Meier"}};
    navigation.push("🧾 Workflow", payload);
    payload["search_text"] = " Schulz";
    navigation.push("Kontakte");
    EXPECT_TRUE(navigation.go_back());
    EXPECT_TRUE(navigation.go_back());
    EXPECT_EQ(shown, (std::vector<std::string>{"Kontakte", "🧾 Workflow Meier"}));
    EXPECT_FALSE(navigation.can_go_back());
    EXPECT_FALSE(navigation.go_back());
    EXPECT_EQ(changes, 5) << "an empty stack tells its listeners too";
}

TEST(Navigation, AFailingTabOrListenerStopsNothing)
{
    // When the callback throws, go_back answers false, yet the entry is gone afterwards, so a
    // broken tab cannot block the way back.
    Navigation navigation(
        [](const std::string&, const NavigationPayload&) -> bool { throw std::runtime_error("kaputt"); });
    bool told = false;
    const int owner = 0;
    navigation.add_listener(&owner, [] { throw std::runtime_error("kaputt"); });
    navigation.add_listener(&told, [&] { told = true; });
    navigation.push("Archiv");
    EXPECT_TRUE(told);
    EXPECT_FALSE(navigation.go_back());
    EXPECT_FALSE(navigation.can_go_back());
}

TEST(Navigation, KnowsFormerNames)
{
    EXPECT_EQ(normalize_main_tab_name(" ⚙️ Einstellungen "), "Einstellungen");
    EXPECT_EQ(normalize_main_tab_name("📋 Positionen"), "Dokumenteditor");
    EXPECT_EQ(normalize_main_tab_name("📝 Editor"), "📝 Editor");

    EXPECT_EQ(find_einvoice_view(" ZUGFeRD "), EInvoiceView::zugferd);
    EXPECT_EQ(find_einvoice_view("KoSIT"), EInvoiceView::kosit_validator);
    EXPECT_EQ(find_einvoice_view("Validatoren"), EInvoiceView::kosit_validator);
    EXPECT_FALSE(find_einvoice_view("xrechnung")) << "only the validators' names ignore case";
}
