#include <QCoreApplication>

#include "bench/Account.h"
#include "bench/search/SearchBench.h"

int main(int argc, char** argv) {
    const QCoreApplication application(argc, argv);
    const BenchFolder folder;
    MeasureIndex();
    MeasureQueries();
    MeasureCollection();
}
