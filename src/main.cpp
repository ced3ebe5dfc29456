#include "foundation/program/startup.h"
#include "pdf/export/render_job.h"
#include "tabs.h"
#include "ui/multiuser/team_desk.h"
#include "ui/shell/application.h"
#include "ui/shell/start/error_capture.h"

#include <cstdlib>

using namespace orvedo;

int main(int argc, char** argv)
{
    // Renders one document and ends, also while the program is open.
    if (const auto job = pdf::render_job_argument({argv, argv + argc}))
        return pdf::run_render_job(*job);
    if (!prepare_start())
        return 0;
    ui::install_error_capture();
    {
        ui::Application application(argc, argv);
        ui::run(tabs(), ui::install_team_desk);
    }
    // A worker may still be reading a long list: static objects that it uses must not end before it.
    std::_Exit(0);
}
