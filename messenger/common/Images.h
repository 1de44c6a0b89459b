// Small pictures of large ones, for chats. Any thread.
#pragma once

#include <QSize>
#include <QString>

// By the name's extension: jpg, jpeg, png, gif or bmp.
bool IsImageFileName(const QString& name);

// False for a file that doesn't exist.
bool IsFileAtMost30MiB(const QString& path);

// Writes a JPEG of the picture, upright, on white, its longer side at most this long; never enlarged. False
// when the picture can't be read or the file not written. The size is that of the upright original.
bool MakeJpegThumbnail(const QString& sourcePath, const QString& targetPath, int longestSide, int quality,
                       QSize* originalSize = nullptr);
