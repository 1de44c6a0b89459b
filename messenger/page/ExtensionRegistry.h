// Lets a feature join the bridge without the bridge naming it. The program's start calls each such feature's
// registration before it makes the bridge, which reads the registry once. UI thread.
#pragma once

#include <QString>
#include <functional>
#include <map>
#include <utility>
#include <vector>

#include "messenger/page/Command.h"
#include "messenger/page/ICommandHandler.h"

class CTransferClient;
class CUploadChunkStore;
class CUserDirectory;

// For extensions that move files. All are there until the bridge has reset the handlers for the last time.
struct FileServices {
    CTransferClient& transfers;
    CUploadChunkStore& chunkStore;
    const CUserDirectory& people;
};

class CExtensionRegistry {
public:
    static CExtensionRegistry& Instance();

    // The handler gets the bridge and is reset with the others. It must outlive the bridge.
    void AddHandler(ICommandHandler* handler) { handlers_.push_back(handler); }

    // Replaces an earlier extension's command of the same name, never one of the bridge's own.
    void AddCommand(const QString& action, Command command) { commands_[action] = std::move(command); }

    // Called when the bridge is made.
    using FileHook = std::function<void(const FileServices& services)>;
    void AddFileHook(FileHook hook) { fileHooks_.push_back(std::move(hook)); }

    const std::vector<ICommandHandler*>& GetHandlers() const { return handlers_; }
    const std::map<QString, Command>& GetCommands() const { return commands_; }
    const std::vector<FileHook>& GetFileHooks() const { return fileHooks_; }

private:
    std::vector<ICommandHandler*> handlers_;
    std::map<QString, Command> commands_;
    std::vector<FileHook> fileHooks_;
};
