// A window for text, in a field of Qt's own or, after the argument "page", of a web page. Its button prints
// the text.

#include <QApplication>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>
#include <QWebEngineView>
#include <iostream>

namespace {

void Print(const QString& text) {
    std::cout << text.toStdString() << std::flush;
    QApplication::quit();
}

}  // namespace

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    QWidget window;
    window.setWindowTitle("Field");
    window.resize(600, 400);
    auto* layout = new QVBoxLayout(&window);
    auto* button = new QPushButton("OK");
    if (QApplication::arguments().contains("page")) {
        auto* page = new QWebEngineView;
        layout->addWidget(page);
        page->setHtml(
            "<body style='margin: 0'><textarea style='box-sizing: border-box; width: 100%; height: 99vh'>");
        QObject::connect(button, &QPushButton::clicked, [page] {
            page->page()->runJavaScript("document.querySelector('textarea').value",
                                        [](const QVariant& text) { Print(text.toString()); });
        });
        QObject::connect(page, &QWebEngineView::loadFinished, &window, &QWidget::show);
    } else {
        auto* field = new QPlainTextEdit;
        layout->addWidget(field);
        QObject::connect(button, &QPushButton::clicked, [field] { Print(field->toPlainText()); });
        window.show();
    }
    layout->addWidget(button, 0, Qt::AlignRight);
    return QApplication::exec();
}
