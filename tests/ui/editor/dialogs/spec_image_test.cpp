/*
 * Writes a small workbook, has a range of it drawn as a picture, and checks the size and the
 * pixels of the result. Input that is no workbook still has to give a picture, while an empty path
 * gives none.
 */
#include "ui/widgets/application.h"

#include "foundation/files/xlsx_writer.h"
#include "ui/editor/dialogs/spec_image.h"
#include "ui/widgets/look/qt_text.h"

#include <QImage>

using namespace orvedo;
using namespace orvedo::ui;

class SpecImage : public orvedo::ui::test::WidgetTest { };

TEST_F(SpecImage, DrawsEachCellOfTheRange)
{
    const auto workbook = data_.scratch() / "Preise.xlsx";
    XlsxWriter writer(workbook, "Sheet1", {"Artikel", "Preis"});
    writer.add_row({"Farbe", 12.5});
    writer.finish();
    const auto target = data_.scratch() / "Bereich.png";
    const QImage picture(to_qt(extract_excel_range_to_image(workbook, target, "Sheet1", "b1:C3")));
    // B to C is 2 columns of 120 and 1 to 3 is 3 rows of 24, each sum plus 1.
    EXPECT_EQ(picture.size(), QSize(241, 73));
    // Counts from the range's own corner, so (0, 1) is B2. The margin of 2 keeps the cell borders
    // out.
    const auto has_text = [&](int column, int row) {
        for (int y = row * 24 + 2; y < row * 24 + 22; ++y)
            for (int x = column * 120 + 2; x < column * 120 + 118; ++x)
                if (picture.pixelColor(x, y) != Qt::white)
                    return true;
        return false;
    };
    EXPECT_TRUE(has_text(0, 1)) << "12.5";
    EXPECT_FALSE(has_text(1, 1));
    // Without a range it is 6 columns and 31 rows.
    EXPECT_EQ(QImage(to_qt(extract_excel_range_to_image(workbook, target))).size(), QSize(721, 745));
}

TEST_F(SpecImage, AWorkbookThatCannotBeReadSaysSoInThePicture)
{
    const auto workbook = data_.scratch() / "Preise.xlsx";
    orvedo::test::write_text(workbook, "kein ZIP");
    const auto picture = import_spec_from_excel(workbook);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->filename(), "excel_spec.png");
    EXPECT_EQ(QImage(to_qt(*picture)).size(), QSize(800, 200));
    EXPECT_FALSE(import_spec_from_excel({}));
}
