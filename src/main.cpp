#include "ui/shell/main_window.h"

#include <QApplication>

using namespace orvedo;

int main(int argc, char** argv)
{
    QApplication application(argc, argv);
    const ui::TabFactories tabs;
    ui::App window(tabs);
    window.show();
    return QApplication::exec();
}
