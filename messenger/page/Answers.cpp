#include "messenger/page/Answers.h"

Json::Value SuccessAnswer() {
    return ErrorAnswer(0);
}

Json::Value ErrorAnswer(int code, const QString& message) {
    Json::Value answer;
    answer["errorCode"] = code;
    if (!message.isEmpty()) answer["errorMessage"] = message.toStdString();
    return answer;
}
