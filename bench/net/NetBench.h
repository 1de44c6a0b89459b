// The network benchmarks. Each measures us and the bare library against the same server and prints its
// figure.
#pragma once

void MeasureFrames();
void MeasureWaitingFrames();
void MeasureRestCall();
