// A page in the real web engine, and a server that it trusts.
#pragma once

#include <gtest/gtest.h>

#include <QSslCertificate>
#include <QWebEnginePage>
#include <functional>
#include <memory>
#include <vector>

#include "platform/web/LocalFileScheme.h"
#include "platform/web/PageHost.h"
#include "tests/WaitUntil.h"
#include "tests/platform/web/PageServer.h"

// Chooses the files of "morvane://private/". A test sets it.
inline LocalFileFinder findPrivateFile;

// Answers for "morvane://pictures/". A test sets it.
inline PictureSource showPicture;

// Whether a server of an unknown authority is good. A test sets it.
inline std::function<bool(const QString& host, const QList<QSslCertificate>& chain)> checkCertificate;

// The folder that "morvane://html/" stands for.
QString GetLocalFolder();

class PageTest : public ::testing::Test {
protected:
    PageTest();

    // In place of the one that there was.
    void MakePage();

    void Load(const QString& name) {
        page_->Load(server_.GetUrl(name));
        ASSERT_TRUE(WaitForResult());
    }

    // Whether a navigation ends, or has ended since the last call.
    bool WaitForResult();

    // There are things that only a page may do which the user has touched.
    void Click();

    // The engine's own page, to look into pages that the program doesn't talk to.
    QWebEnginePage& GetEnginePage();
    QString LookInto(const QString& expression);

    PageServer server_;
    std::unique_ptr<PageHost> page_;
    QStringList messages_;
    std::vector<NavigationResult> results_;  // since the last wait
    NavigationResult result_;                // of the last wait
};
