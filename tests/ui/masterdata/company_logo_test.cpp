/*
 * Checks how company logos are stored in the data directory and found again. store_logo copies a
 * picture under a name made from the company and returns a path relative to the data directory.
 * find_logo_file takes such a path back and answers with the file, or with nothing.
 */
#include "ui/masterdata/company_logo.h"

#include "foundation/paths.h"
#include "support/app_data.h"

#include <QImage>
#include <gtest/gtest.h>

using namespace orvedo;
using namespace orvedo::ui;

namespace {

class CompanyLogo : public testing::Test {
protected:
    std::filesystem::path picture(const std::string& name, const std::string& content)
    {
        test::write_text(data_.scratch() / name, content);
        return data_.scratch() / name;
    }

    test::TemporaryAppData data_;
};

}

// Letters that were sent name the file of their day.
TEST_F(CompanyLogo, HasAFileOfItsOwnForEachPicture)
{
    const auto muller = store_logo(picture("a.PNG", "Müller"), "Müller & Söhne GmbH");
    // The run of blank, ampersand and blank becomes one underscore, and the ending PNG is written
    // small.
    EXPECT_EQ(muller, "assets/logos/Müller_Söhne_GmbH.png");
    const auto other = store_logo(picture("b.png", "neu"), "Müller Söhne GmbH");
    // This company's name shortens to the same file name, so a different picture gets "_2" and the
    // first one stays intact.
    EXPECT_EQ(other, "assets/logos/Müller_Söhne_GmbH_2.png");
    EXPECT_EQ(test::read_text(find_logo_file(muller).value()), "Müller");
    // The same picture for the same company gives the first path again, not a further number.
    EXPECT_EQ(store_logo(picture("a.png", "Müller"), "Müller & Söhne GmbH"), muller);
    EXPECT_THROW(store_logo(data_.scratch() / "missing.png", "Müller"), std::exception);
}

// Made for a printing press: red as cyan 0, magenta and yellow 255.
TEST_F(CompanyLogo, OfFourInksBecomesRedGreenAndBlue)
{
    const auto jpeg = QByteArray::fromBase64(
        "/9j/7gAOQWRvYmUAZAAAAAAA/9sAQwAbEhQXFBEbFxYXHhwbIChCKyglJShROj0wQmBVZWRfVV1baniZgWpxkHNbXYW1hpCeo6"
        "utq2eAvMm6pseZqKuk/8AAFAgACAAIBEMRAE0RAFkRAEsRAP/EABQAAQAAAAAAAAAAAAAAAAAAAAb/xAAUEAEAAAAAAAAAAAAAAA"
        "AAAAAA/9oADgRDAE0AWQBLAAA/AEwyMkz/2Q==");
    const auto logo = store_logo(picture("press.jpg", jpeg.toStdString()), "Druck");
    EXPECT_EQ(logo, "assets/logos/Druck.png");
    const QImage image(QString::fromStdString(find_logo_file(logo).value().string()));
    // JPEG is lossy, so the colour is held to bounds instead of exact values.
    EXPECT_GT(image.pixelColor(4, 4).red(), 200);
    EXPECT_LT(image.pixelColor(4, 4).green(), 60);
}

TEST_F(CompanyLogo, IsLookedUpInItsFolderOnly)
{
    const auto logo = store_logo(picture("a.png", "A"), "Nord");
    EXPECT_TRUE(find_logo_file("assets\\logos\\Nord.png"));
    // An absolute path is accepted too, as long as it leads into the logo folder.
    EXPECT_TRUE(find_logo_file((get_data_dir() / logo).string()));
    test::write_text(get_data_dir() / "secret.txt", "x");
    for (const auto& path : {std::string(), std::string("assets/logos"), std::string("assets/logos/Weg.png"),
             std::string("assets/logos/../../secret.txt"), picture("b.png", "B").string()})
        EXPECT_FALSE(find_logo_file(path)) << path;
}
