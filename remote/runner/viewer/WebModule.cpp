#include "remote/runner/viewer/WebModule.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QOpenGLContext>
#include <QSslCertificate>

#include "platform/Folders.h"
#include "remote/common/Log.h"
#include "remote/runner/line/ServerCertificate.h"

// Qt's own, in no public header. The web engine draws with what shares this context, and Qt itself makes one
// only at the start, for a price that every start would pay.
Q_GUI_EXPORT void qt_gl_set_global_share_context(QOpenGLContext* context);

namespace rc {

namespace {

// The engine has authorities of its own, and knows none of those that an organisation gives to this system.
bool IsGoodCertificate(const QString& host, const QList<QSslCertificate>& chain) {
    std::vector<std::string> pems;
    for (const QSslCertificate& certificate : chain) pems.push_back(certificate.toPem().toStdString());
    if (pems.empty()) return false;
    const std::string leaf = pems.front();
    pems.erase(pems.begin());
    return VerifyPemServerCertificate(leaf, pems, host.toStdString()).empty();
}

QOpenGLContext* sharedContext = nullptr;

void ShareOpenGl() {
    if (sharedContext) return;  // the engine couldn't be loaded the last time
    sharedContext = new QOpenGLContext;
    sharedContext->create();
    qt_gl_set_global_share_context(sharedContext);
    // Qt warns that this comes late, but without it pages never learn that they gain or lose the focus.
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    qAddPostRoutine([] {
        qt_gl_set_global_share_context(nullptr);
        delete sharedContext;
    });
}

// It stays loaded: what it has left with Qt is called to the very end.
PageHostFactory LoadEngine(int file) {
    ShareOpenGl();
    const std::string path = "/proc/self/fd/" + std::to_string(file);
    void* module = dlopen(path.c_str(), RTLD_NOW);
    void* function = module ? dlsym(module, "StartWebEngine") : nullptr;
    if (!function) {
        Log(LogLevel::Error, "the web engine can't be loaded: %s", dlerror());
        return {};
    }
    return reinterpret_cast<decltype(&StartWebEngine)>(function)(&IsGoodCertificate);
}

}  // namespace

WebModule::WebModule()
    : file_(open((GetProgramDir() + "/qz_remote_web.so").toUtf8().constData(), O_RDONLY | O_CLOEXEC)) {}

WebModule::~WebModule() {
    if (file_ >= 0) close(file_);
}

std::unique_ptr<PageHost> WebModule::CreatePage() {
    if (!createPage_) createPage_ = LoadEngine(file_);
    return createPage_ ? createPage_() : nullptr;
}

}  // namespace rc
