// Some things are different on GNOME. Any thread.
#pragma once

// Also where a distribution has given it another name, as Ubuntu has.
bool IsGnome();
