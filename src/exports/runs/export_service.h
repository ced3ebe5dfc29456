#pragma once

// Called by nothing yet: the window calls `open_export_source` of `exports/runs/export_job.h`.

#include "exports/runs/export_job.h"

namespace orvedo::exports {

// What exports work on when no window stands behind them: that repository, else the default database. They
// leave no trace in it.
ExportSource create_export_service(std::shared_ptr<sales::SalesRepository> repository = nullptr);

}
