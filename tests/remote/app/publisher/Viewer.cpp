#include "tests/remote/app/publisher/Viewer.h"

#include <gtest/gtest.h>

#include <QRegularExpression>
#include <optional>

#include "tests/WaitUntil.h"

namespace {

constexpr char kPage[] = R"html(<!doctype html><canvas id="screen"></canvas><script>
const canvas = document.getElementById('screen');
const pen = canvas.getContext('2d', {willReadFrequently: true});
let connection = null, answer = '';
function look(track) {
    const reader = new MediaStreamTrackProcessor({track}).readable.getReader();
    (async () => {
        for (let next = await reader.read(); !next.done; next = await reader.read()) {
            canvas.width = next.value.displayWidth;
            canvas.height = next.value.displayHeight;
            pen.drawImage(next.value, 0, 0);
            next.value.close();
        }
    })();
}
async function take(offer, codec) {
    connection?.close();
    connection = new RTCPeerConnection();
    connection.ontrack = ({track}) => look(track);
    await connection.setRemoteDescription({type: 'offer', sdp: offer});
    const {codecs} = RTCRtpReceiver.getCapabilities('video');
    connection.getTransceivers()[0].setCodecPreferences(codecs.filter(({mimeType}) => mimeType.endsWith(codec)));
    await connection.setLocalDescription();
    while (connection.iceGatheringState !== 'complete') await new Promise((done) => setTimeout(done, 10));
    answer = connection.localDescription.sdp;
}
function getColour(x, y) {
    return Array.from(pen.getImageData(x, y, 1, 1).data);
}
</script>)html";

}  // namespace

Viewer::Viewer(std::unique_ptr<PageHost> page) : page_(std::move(page)) {
    server_.Serve("viewer", kPage);
    bool isLoaded = false;
    page_->SetNavigationCompletedHandler(
        [&](const NavigationResult& result) { isLoaded = result.IsSuccess(); });
    page_->Load(server_.GetUrl("viewer"));
    page_->ShowNetworkAddresses();
    EXPECT_TRUE(WaitUntil([&] { return isLoaded; }));
    page_->SetNavigationCompletedHandler({});
}

std::string Viewer::Answer(const std::string& offer) {
    return Answer(offer, "");
}

std::string Viewer::AnswerAsPeer(const std::string& offer) {
    QString answer = QString::fromStdString(Answer(offer, "/VP8"));
    const QString port =
        QRegularExpression("a=candidate:\\S+ 1 udp \\d+ [\\d.]+ (\\d+) typ host").match(answer).captured(1);
    answer.remove(QRegularExpression("a=(candidate|ice-options)\\N*\r\n"));
    return answer.toStdString() + "a=candidate:1 1 UDP 2130706431 127.0.0.1 " + port.toStdString() +
           " typ host\r\na=end-of-candidates\r\n";
}

std::string Viewer::Answer(const std::string& offer, const char* codec) {
    page_->RunScript(QString("answer = ''; take(%1, '%2'); 0").arg(rcjson::Serialize(offer).c_str(), codec));
    std::string answer;
    WaitUntil([&] { return !(answer = Ask("answer").AsString()).empty(); });
    return answer;
}

QSize Viewer::GetSize() {
    const rcjson::Value size = Ask("[canvas.width, canvas.height]");
    return size.AsArray().size() == 2 ? QSize(size.AsArray()[0].AsInt(), size.AsArray()[1].AsInt()) : QSize();
}

QColor Viewer::GetColour(QPoint place) {
    const rcjson::Value answer = Ask(QString("getColour(%1, %2)").arg(place.x()).arg(place.y()));
    const rcjson::Array& colour = answer.AsArray();
    return colour.size() == 4 ? QColor(colour[0].AsInt(), colour[1].AsInt(), colour[2].AsInt()) : QColor();
}

rcjson::Value Viewer::Ask(const QString& script) {
    std::optional<QString> json;
    page_->RunScript(script, [&](const QString& result) { json = result; });
    EXPECT_TRUE(WaitUntil([&] { return json.has_value(); }));
    rcjson::Value value;
    rcjson::Parse(json.value_or("").toStdString(), value);
    return value;
}
