// A web server for a few small pages, on a free port of this machine. Several of them are so many origins.
#pragma once

#include <QTcpServer>
#include <QTcpSocket>
#include <QUrl>
#include <map>

class PageServer {
public:
    PageServer() {
        QObject::connect(&server_, &QTcpServer::newConnection, [this] {
            QTcpSocket* socket = server_.nextPendingConnection();
            QObject::connect(socket, &QTcpSocket::readyRead, socket, [this, socket] { Answer(*socket); });
            QObject::connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
        });
        server_.listen(QHostAddress::LocalHost);
    }

    // What "/name" answers, and with which first line and headers.
    void Serve(const QString& name, const QString& html, const QByteArray& head = "HTTP/1.1 200 OK") {
        answers_[name] = {head, html.toUtf8()};
    }

    QUrl GetUrl(const QString& name, const QString& host = "127.0.0.1") const {
        return QUrl(QString("http://%1:%2/%3").arg(host).arg(server_.serverPort()).arg(name));
    }

private:
    void Answer(QTcpSocket& socket) {
        const QString name = QString::fromUtf8(socket.readAll().split(' ').value(1).mid(1));
        const auto answer = answers_.find(name);
        const auto [head, body] = answer != answers_.end()
                                      ? answer->second
                                      : std::pair<QByteArray, QByteArray>("HTTP/1.1 404 Not Found", "");
        socket.write(head +
                     "\r\nContent-Type: text/html; charset=utf-8\r\nConnection: close\r\nContent-Length: " +
                     QByteArray::number(body.size()) + "\r\n\r\n" + body);
        socket.disconnectFromHost();
    }

    QTcpServer server_;
    std::map<QString, std::pair<QByteArray, QByteArray>> answers_;
};
