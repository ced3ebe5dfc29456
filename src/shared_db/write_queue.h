#pragma once

#include "foundation/worker_queue.h"

namespace orvedo::shared_db {

using SharedWriteQueue = WorkerQueue; // the former name

}
