#include "messenger/store/StoreFactory.h"

#include <utility>

#include "messenger/store/AssistDB.h"
#include "messenger/store/AttachmentDB.h"
#include "messenger/store/ChatDB.h"
#include "messenger/store/MessageDB.h"
#include "messenger/store/NotiDB.h"
#include "messenger/store/OrgDB.h"
#include "messenger/store/ProjectDB.h"
#include "messenger/store/UserSettingDB.h"

namespace {

struct StoreClass {
    const char* fileName;
    StoreFactory factory = nullptr;
};

// In the order of StoreKind.
StoreClass g_classes[kStoreKinds] = {
    {"assist.db", OpenStore<CAssistDB>},
    {"chats.db", OpenStore<CChatDB>},
    {"message.db", OpenStore<CMessageDB>},
    {"noti.db", OpenStore<CNotiDB>},
    {"attachment.db", OpenStore<CAttachmentDB>},
    {"setting.db", OpenStore<CUserSettingDB>},
    {"org.db", OpenStore<OrgDB>},
    {"project.db", OpenStore<CProjectDB>},
};

StoreClass& ClassOf(StoreKind kind) {
    return g_classes[static_cast<int>(kind)];
}

}  // namespace

QString GetStoreFileName(StoreKind kind) {
    return ClassOf(kind).fileName;
}

bool HasStoreClass(StoreKind kind) {
    return ClassOf(kind).factory != nullptr;
}

std::unique_ptr<Database> MakeStore(StoreKind kind, const StoreLocation& location) {
    const StoreFactory factory = ClassOf(kind).factory;
    return factory ? factory(location) : nullptr;
}

StoreFactory SetStoreFactory(StoreKind kind, StoreFactory factory) {
    return std::exchange(ClassOf(kind).factory, factory);
}
