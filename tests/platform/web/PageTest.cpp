#include "tests/platform/web/PageTest.h"

#include <QApplication>
#include <QDir>
#include <QMouseEvent>
#include <QWebEngineView>
#include <optional>

#include "platform/web/WebEngine.h"

namespace {

int trustedPort = 0;

// The one engine of this test process.
class Engine : public ::testing::Environment {
public:
    static inline std::optional<WebEngine> engine;

    void SetUp() override {
        engine.emplace(WebEngine::Settings{
            .storageFolder = QDir::home().filePath("storage"),
            .switches = "--disable-gpu --use-fake-device-for-media-stream",
            .localScheme = "morvane",
            .foldersByHost = {{"html", GetLocalFolder()}},
            .findersByHost = {{"private", [](const auto& request) { return findPrivateFile(request); }}},
            .picturesByHost = {{"pictures", [](const auto& address,
                                               const auto& answer) { showPicture(address, answer); }}},
            .launchSchemes = {"qzremote"},
            .isTrusted = [](const QUrl& address) { return address.port() == trustedPort; },
            .isGoodCertificate = [](const auto& host,
                                    const auto& chain) { return checkCertificate(host, chain); }});
    }
    void TearDown() override { engine.reset(); }
};

const auto* const kEngine = ::testing::AddGlobalTestEnvironment(new Engine);

}  // namespace

QString GetLocalFolder() {
    return QDir::home().filePath("html");
}

PageTest::PageTest() {
    MakePage();
}

void PageTest::MakePage() {
    page_ = Engine::engine->CreatePage();
    trustedPort = server_.GetUrl("").port();
    page_->SetMessageHandler([this](const QString& text) { messages_.append(text); });
    page_->SetNavigationCompletedHandler(
        [this](const NavigationResult& result) { results_.push_back(result); });
}

bool PageTest::WaitForResult() {
    const bool hasResult = WaitUntil([&] { return !results_.empty(); });
    if (hasResult) result_ = results_.back();
    results_.clear();
    return hasResult;
}

void PageTest::Click() {
    QWidget* target = page_->GetWidget()->focusProxy();
    const QPointF place(10, 10);
    for (const auto& [type, buttons] : {std::pair(QEvent::MouseButtonPress, Qt::LeftButton),
                                        std::pair(QEvent::MouseButtonRelease, Qt::NoButton)}) {
        QMouseEvent event(type, place, target->mapToGlobal(place), Qt::LeftButton, buttons, {});
        QApplication::sendEvent(target, &event);
    }
}

QWebEnginePage& PageTest::GetEnginePage() {
    return *qobject_cast<QWebEngineView*>(page_->GetWidget())->page();
}

QString PageTest::LookInto(const QString& expression) {
    std::optional<QString> value;
    GetEnginePage().runJavaScript(expression, [&](const QVariant& result) { value = result.toString(); });
    WaitUntil([&] { return value.has_value(); });
    return value.value_or("no answer");
}
