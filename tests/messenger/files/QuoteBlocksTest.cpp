#include "messenger/files/QuoteBlocks.h"

#include <gtest/gtest.h>

#include <QRegularExpression>
#include <QStringList>
#include <random>

namespace {

const QString kQuote = R"(<DIV class="q" data-quote-id="17"> <div>인용 <a>x</a></div> <div></div> </DIV>)";

TEST(QuoteBlocks, LeaveTheSendersOwnWords) {
    EXPECT_EQ(StripQuoteBlocks("위 " + kQuote + "네" + kQuote + "!"), "위 네!");
    const QString cut = kQuote.chopped(6);
    EXPECT_EQ(StripQuoteBlocks(cut + "네"), cut + "네");
}

// What the scan does by hand, an expression says in a line, if one has the time.
TEST(QuoteBlocks, AreWhatTheExpressionForThemFinds) {
    const QRegularExpression block(
        R"(<div[^>]*data-quote-id="[^"]*"[^>]*>\s*<div[^>]*>[\s\S]*?</div>\s*<div[^>]*></div>\s*</div>)",
        QRegularExpression::CaseInsensitiveOption);
    const QStringList pieces = {"<div",
                                ">",
                                " data-quote-id=\"",
                                "\"",
                                "</div>",
                                "<div>",
                                "<div></div>",
                                " ",
                                "a",
                                "<div data-quote-id=\"1\">",
                                "</div><div></div></div>"};
    std::mt19937 chance(1);
    int blocks = 0;
    for (int i = 0; i < 100'000; ++i) {
        QString html;
        for (int length = 4 + chance() % 12; length > 0; --length) html += pieces[chance() % pieces.size()];
        const QString expected = QString(html).remove(block);
        blocks += expected != html;
        ASSERT_EQ(StripQuoteBlocks(html), expected) << html.toStdString();
    }
    EXPECT_GT(blocks, 1000);
}

// With one search through the rest for each beginning, a text like these would take minutes.
TEST(QuoteBlocks, TakeNoLongerForTextsMadeToHoldUp) {
    for (const char* piece : {"<div", "<div>", "<div data-quote-id=\"", "<div data-quote-id=\"1\"><div>",
                              "<div data-quote-id=\">", "<div data-quote-id=\"1\"><div></div><div",
                              "</div><div", "<div data-quote-id=\"1\"><div></div> "}) {
        const QString html = QString(piece).repeated(100'000);
        EXPECT_EQ(StripQuoteBlocks(html), html) << piece;
    }
}

}  // namespace
