// What can still be read of a damaged store.
#pragma once

#include "messenger/store/SqliteConnection.h"

// Copies the rows into a new store of the same schema, or of a later version. Counters stay behind: they
// would promise that nothing is missing. Throws SqliteException when the new store can't be written.
void CopyReadableRows(SqliteConnection& damaged, SqliteConnection& successor);
