# SQLite with encryption (SQLite3 Multiple Ciphers) as a library of its own: always optimised, never instrumented,
# and built without our warnings, since the source is not ours.

set(fetch ${CMAKE_SOURCE_DIR}/script/fetch-sqlite)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${fetch})
execute_process(COMMAND ${fetch} OUTPUT_VARIABLE source OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)

# A copy, in which the page cipher is ours (messenger/store/sqlite/PageCipher.h) and the source's own has another name.
file(READ ${source}/sqlite3.c code)
function(replace_in_code from to)
    string(FIND "${code}" "${from}" place)
    if(place EQUAL -1)
        message(FATAL_ERROR "${source}/sqlite3.c has no \"${from}\": look for how it ciphers pages now")
    endif()
    string(REPLACE "${from}" "${to}" code "${code}")
    set(code "${code}" PARENT_SCOPE)
endfunction()
replace_in_code("SQLITE_PRIVATE void chacha20_xor(" "void chacha20_xor(")
replace_in_code("SQLITE_PRIVATE\nvoid chacha20_xor(" "void chacha20_xor_plain(")
set(copy ${CMAKE_CURRENT_BINARY_DIR}/sqlite3.c)
file(WRITE ${copy}.new "${code}")
file(COPY_FILE ${copy}.new ${copy} ONLY_IF_DIFFERENT)
file(REMOVE ${copy}.new)

add_library(sqlite ${copy} ${CMAKE_SOURCE_DIR}/messenger/store/sqlite/PageCipher.cpp)
set_target_properties(sqlite PROPERTIES AUTOMOC OFF POSITION_INDEPENDENT_CODE ON COMPILE_OPTIONS "-O2;-w")
target_include_directories(sqlite SYSTEM PUBLIC ${source})
target_include_directories(sqlite PRIVATE ${CMAKE_SOURCE_DIR})
target_link_libraries(sqlite PRIVATE m OpenSSL::Crypto)
# SQLITE_DEFAULT_WAL_SYNCHRONOUS stays unset: a commit is on the disk when it returns. Temporary tables stay in
# memory: a file for them would not be encrypted.
target_compile_definitions(sqlite PRIVATE
    SQLITE_THREADSAFE=1
    SQLITE_ENABLE_FTS5
    SQLITE_TEMP_STORE=3
    SQLITE_DEFAULT_CACHE_SIZE=-16000
    SQLITE_DEFAULT_MEMSTATUS=0
    SQLITE_LIKE_DOESNT_MATCH_BLOBS
    SQLITE_OMIT_LOAD_EXTENSION
    SQLITE_OMIT_SHARED_CACHE
    HAVE_USLEEP=1)
