// The two answers that pages get most. Any thread.
#pragma once

#include <json/value.h>

#include <QString>

// {"errorCode": 0}
Json::Value SuccessAnswer();

// {"errorCode": code, "errorMessage": message}, without the message when it is empty.
Json::Value ErrorAnswer(int code, const QString& message = {});
