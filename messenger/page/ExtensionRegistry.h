// Lets a feature join the bridge without the bridge naming it. The program's start calls each such feature's
// registration before it makes the bridge, which reads the registry once. UI thread.
#pragma once

#include <QString>
#include <map>
#include <vector>

#include "messenger/page/Command.h"
#include "messenger/page/ICommandHandler.h"

class CExtensionRegistry {
public:
    static CExtensionRegistry& Instance();

    // The handler gets the bridge and is reset with the others. It must outlive the bridge.
    void AddHandler(ICommandHandler* handler) { handlers_.push_back(handler); }

    // Replaces an earlier extension's command of the same name, never one of the bridge's own.
    void AddCommand(const QString& action, Command command) { commands_[action] = std::move(command); }

    const std::vector<ICommandHandler*>& GetHandlers() const { return handlers_; }
    const std::map<QString, Command>& GetCommands() const { return commands_; }

private:
    std::vector<ICommandHandler*> handlers_;
    std::map<QString, Command> commands_;
};
