// Takes the contents out of disappearing messages before they reach a page that doesn't know how to make them
// disappear. Works on the JSON that answers and events carry. UI thread.
#pragma once

#include <json/value.h>

#include <QString>

#include "messenger/page/JsRequestContext.h"

// The text as this window's page may have it.
QString RedactBurnForWindow(WindowId window, const QString& json);

// The text as a page may have it that has declared nothing.
QString RedactBurnText(const QString& json);

// Whether it is worth while to parse a text. Every answer and event passes this test.
bool MayContainBurnContent(QStringView json);

// Redacts every disappearing message in the value, however deep. Whether there was one.
bool RedactBurnContents(Json::Value& value);
