#include "messenger/net/MultipartForm.h"

#include <gtest/gtest.h>

#include <QTemporaryFile>

namespace {

std::string ReadBody(const HttpRequest& request, size_t piece) {
    std::string body;
    std::string buffer(piece, '\0');
    while (const size_t read = request.readBody(buffer.data(), buffer.size())) body.append(buffer, 0, read);
    return body;
}

}  // namespace

TEST(MultipartForm, HoldsTheFileWhateverThePiecesAndTheName) {
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    file.write("0123456789");
    file.flush();

    for (const size_t piece : {1, 7, 4096}) {
        HttpRequest request;
        int64_t sent = 0;
        SetMultipartForm(request, {{"userId", "u1"}},
                         {.name = "a\"\r\nb.txt", .path = file.fileName(), .size = 5, .offset = 3},
                         [&](int64_t bytes) { sent = bytes; });
        const std::string body = ReadBody(request, piece);
        EXPECT_EQ(body.size(), static_cast<size_t>(request.readBodySize));
        EXPECT_EQ(sent, 5);
        EXPECT_NE(body.find("name=\"userId\"\r\n\r\nu1\r\n"), std::string::npos);
        EXPECT_NE(body.find("filename=\"a%22%0D%0Ab.txt\"\r\n"), std::string::npos);
        EXPECT_NE(body.find("\r\n\r\n34567\r\n--"), std::string::npos);
    }
}

TEST(MultipartForm, OfASmallFileTellsItsTypeInOneLine) {
    const std::string body = MakeMultipartForm({}, "x", "bytes", "image/png\r\nX: y").body;
    EXPECT_NE(body.find("\r\nContent-Type: image/png%0D%0AX: y\r\n\r\nbytes\r\n--"), std::string::npos);
}

TEST(MultipartForm, EndsTooEarlyWhenTheFileHasBecomeShorter) {
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    HttpRequest request;
    SetMultipartForm(request, {}, {.name = "x", .path = file.fileName(), .size = 5});
    EXPECT_LT(ReadBody(request, 4096).size(), static_cast<size_t>(request.readBodySize));
}
