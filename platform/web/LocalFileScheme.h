// Answers requests for local files: "scheme://host/path" is a file of the folder that the host stands for,
// and nothing outside of it. UI thread.
#pragma once

#include <QString>
#include <QWebEngineUrlSchemeHandler>
#include <map>

class LocalFileScheme : public QWebEngineUrlSchemeHandler {
public:
    explicit LocalFileScheme(std::map<QString, QString> foldersByHost);

    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    std::map<QString, QString> foldersByHost_;
};
