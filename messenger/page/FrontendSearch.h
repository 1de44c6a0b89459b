// Where a page of the front end is looked for. The settings name a server, a version and a skin; each of them
// may be wrong, and better ones come only with a sign-in, for which the page is needed. So whoever doesn't
// find it there loads it from the next place. What it is found without is forgotten then, and not before: a
// server that is being worked on has no page at all.
//
// Each window has one for its page. UI thread.
#pragma once

#include <QString>

class FrontendSearch {
public:
    // For the program's first page: on the installation's server, whatever the settings say. Only when that
    // one had no page last and theirs had, there: an old address behind a firewall would hold up each start.
    void BeginAtStart();
    // Anew on this server, where the settings have the page.
    void Begin(const QString& server);
    // For another try: at the other server, if there is one.
    void BeginElsewhere();

    QString GetUrl(const QString& page) const;

    // There is no such page, or another one in its place: goes on without the version, then without the skin,
    // too. False when there is nothing left to do without.
    bool LeaveOutNext();
    // Nobody answers: goes on at the other server. False when both have been asked.
    bool TurnToOtherServer();

    void OnFound();

private:
    enum class Without { Nothing, Version, VersionAndSkin };

    QString server_;
    Without without_ = Without::Nothing;
    bool hasTurned_ = false;
};
