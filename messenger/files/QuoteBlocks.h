// A message that answers another one begins with a copy of it, in a block of HTML:
//
//     <div … data-quote-id="17" …> <div …>what is quoted</div> <div …></div> </div>
//
// What is in there was said by somebody else. Any thread.
#pragma once

#include <QString>

// The text without these blocks. However a text is made, this takes time only in proportion to its length.
QString StripQuoteBlocks(const QString& html);
