#include <QCoreApplication>

#include "bench/net/NetBench.h"
#include "tests/local_server/Authority.h"

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    Authority::GetTrusted();
    MeasureFrames();
    MeasureWaitingFrames();
    MeasureRestCall();
}
