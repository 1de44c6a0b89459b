// The dialogs that Qt brings along: to print, to choose a file, to answer a question.
#pragma once

// Makes them Korean on any desktop, as everything else is here. UI thread; the application object exists.
void TranslateDialogs();
