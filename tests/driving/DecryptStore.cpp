// Takes the encryption off a copy of a store, so that a test can look at all of its bytes: those that SQLite
// has given free stay as they are.
//
//     decrypt_store FILE KEY
#include "messenger/store/SqliteConnection.h"

int main(int, char** arguments) {
    SqliteConnection store;
    store.OpenWithKey(arguments[1], arguments[2]);
    store.ExecDml("PRAGMA journal_mode = DELETE; PRAGMA rekey = '';");
}
