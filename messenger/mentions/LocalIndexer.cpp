#include "messenger/mentions/LocalIndexer.h"

CLocalIndexer::StepResult CLocalIndexer::Step(CChatDB&, CMessageDB*, CAssistDB&) {
    return {};
}

void CLocalIndexer::ForceCheckpointCheck() {}

const char* CLocalIndexer::GetIndexingState() const {
    return "building";
}
