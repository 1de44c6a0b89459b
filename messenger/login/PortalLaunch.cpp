#include "messenger/login/PortalLaunch.h"

#include "messenger/common/Log.h"

namespace {

// The "t" of the query, still escaped.
QString FindTicket(const QString& query) {
    for (const QString& parameter : query.split('&')) {
        if (parameter.startsWith("t=")) return parameter.mid(2);
    }
    return {};
}

// Each "%41" becomes the one character of that code, so that a ticket's bytes arrive as the portal wrote
// them;
// "+" stays.
QString Unescape(const QString& text) {
    return QString::fromLatin1(QByteArray::fromPercentEncoding(text.toLatin1()));
}

}  // namespace

QString& PendingPortalTicket() {
    static QString ticket;
    return ticket;
}

bool ParsePortalLaunchUrl(const QString& url) {
    const qsizetype schemeEnd = url.indexOf("://");
    if (schemeEnd < 0) return false;

    const QString target = url.mid(schemeEnd + 3);
    if (!target.startsWith("open", Qt::CaseInsensitive)) {
        const QString host = target.section('?', 0, 0).left(16);
        DebugLog("[PortalLaunch] host != open — 무시 (host=" + host + ")");
        return false;
    }
    QString rest = target.mid(4);
    if (rest.startsWith('/')) rest.remove(0, 1);
    if (!rest.startsWith('?')) {
        DebugLog(QString("[PortalLaunch] 쿼리 없음 — 단순 실행 처리 (restLen=%1)").arg(rest.size()));
        return false;
    }
    const QString query = rest.mid(1);
    const QString ticket = FindTicket(query);
    if (ticket.isEmpty()) {
        DebugLog(QString("[PortalLaunch] t 파라미터 없음 (queryLen=%1)").arg(query.size()));
        return false;
    }
    PendingPortalTicket() = Unescape(ticket);
    DebugLog(QString("[PortalLaunch] ticket 수신 (len=%1) — FE checkPortalTicket 대기")
                 .arg(PendingPortalTicket().size()));
    return true;
}
