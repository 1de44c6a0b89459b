#include "platform/update/Signature.h"

#include <gtest/gtest.h>

#include <QFile>
#include <QTemporaryDir>

#include "tests/platform/update/SigningKey.h"

TEST(Signature, HoldsForAnUntouchedFileOfTheSameKeyOnly) {
    const QTemporaryDir folder;
    const SigningKey key;
    const QString file = folder.filePath("package");
    const auto write = [&](const QByteArray& contents) {
        QFile out(file);
        ASSERT_TRUE(out.open(QIODevice::WriteOnly));
        out.write(contents);
    };
    const QByteArray package = key.Sign("the next version");
    QByteArray changed = package;
    changed[3] = '!';

    write(package);
    EXPECT_TRUE(VerifyFileSignature(file, key.GetPublicKey()));
    EXPECT_FALSE(VerifyFileSignature(file, SigningKey().GetPublicKey()));
    EXPECT_FALSE(VerifyFileSignature(file, {}));
    for (const QByteArray& broken : {changed, package.chopped(1), package.left(60), QByteArray()}) {
        write(broken);
        EXPECT_FALSE(VerifyFileSignature(file, key.GetPublicKey())) << broken.size();
    }
}
