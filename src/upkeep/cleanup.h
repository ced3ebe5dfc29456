#pragma once

// Frees disk space in the program's folders. Each answers how much is gone; what cannot be deleted stays and
// is not counted.
namespace orvedo::upkeep {

// The log files that the program writes to are emptied.
int cleanup_logs();
int cleanup_temp(double max_age_hours = 24);

// Keeps that many of the newest backups, and always the last one made before a restore: it may hold the only
// copy of what the restore replaced. Deletes nothing while the database itself is missing or damaged.
int cleanup_old_backups(int retention = 10);

// What was derived from XRechnung bundles, except from the active one: without it no XRechnung can be
// written.
int cleanup_autogen();
int cleanup_bundle_cache();

}
