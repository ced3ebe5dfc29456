/*
 * Covers how vendors are saved, archived and restored, and how the sender of an invoice is matched
 * to a stored vendor. The first test follows one vendor through these steps and reads the audit
 * and the change journal after them, so its order of calls matters.
 */
#include "parties/vendor_proposal.h"

#include "support/store_fixture.h"

namespace orvedo::parties {
namespace {

using database::texts;

class VendorsTest : public database::StoreTest {
protected:
    Vendors vendors_{store_};
};

TEST_F(VendorsTest, SavesAVendorUnderItsNumber)
{
    // A number of blanks counts as none and is refused.
    EXPECT_THROW(vendors_.upsert_vendor({.vendor_number = " ", .name = "Holz"}), database::StoreError);
    vendors_.upsert_vendor({.vendor_number = " L1 ", .name = " Holz ", .country = "AT"});
    const auto stored = vendors_.get_vendor_by_number("L1").value();
    EXPECT_EQ(stored.name, "Holz");
    EXPECT_EQ(stored.country_code, "AT");
    EXPECT_EQ(text_at(newest_audit(), "action"), "masterdata_vendor_created");

    vendors_.archive_vendor("Holz");
    // Saving an archived vendor updates it but does not bring it back.
    vendors_.upsert_vendor(stored);
    EXPECT_TRUE(vendors_.list_active_vendors().empty());
    EXPECT_EQ(vendors_.list_archived_vendors().size(), 1u);
    EXPECT_EQ(text_at(newest_audit(), "action"), "masterdata_vendor_updated");
    // The same values were saved again, so the audit entry names no changed fields.
    EXPECT_TRUE(is_missing(newest_audit()["details"], "field_names"));

    vendors_.restore_vendor(std::to_string(stored.id));
    ASSERT_EQ(vendors_.list_vendors().size(), 1u);
    EXPECT_EQ(to_json(vendors_.list_vendors().front()), to_json(stored));
    EXPECT_EQ(vendors_.get_vendor_by_id(std::to_string(stored.id)).value().name, "Holz");
    // Archiving is journalled as DELETE and restoring as UPSERT, like the two saves.
    EXPECT_EQ(texts(select("SELECT * FROM change_journal"), "operation"),
        (std::vector<std::string>{"UPSERT", "DELETE", "UPSERT", "UPSERT"}));
}

TEST_F(VendorsTest, KnowsWhoHasSentAnInvoiceByVatIdElseByName)
{
    vendors_.upsert_vendor({.vendor_number = "L1", .name = "Müller GmbH", .vat_id = "DE 111"});
    vendors_.upsert_vendor({.vendor_number = "L2", .name = "Holz"});
    // A differing VAT id outweighs an equal name: DE222 contradicts the stored DE 111. L2 has none
    // stored, so DE333 contradicts nothing and the name decides.
    const struct {
        const char *name, *vat_id, *known;
    } cases[] = {{"Müller GmbH", "de111", "L1"}, {"Müller GmbH", "DE222", ""}, {"MÜLLER GMBH", "", "L1"},
        {"Müller Bau GmbH", "DE111", "L1"}, {"holz", "DE333", "L2"}, {"", "", ""}};
    for (const auto& [name, vat_id, known] : cases)
        EXPECT_EQ(find_vendor(vendors_, {.vendor_number = "IN-1", .name = name, .vat_id = vat_id}), known)
            << name << " " << vat_id;
}

}
}
