// The commands that nobody has built yet. Each refuses; whoever builds one takes it out of here.

#include "messenger/files/FileHandler.h"
#include "messenger/files/UploadChunkHandler.h"

#define UNBUILT(handler, command)                                                \
    void handler::command(const JsRequestContext& context, const Json::Value&) { \
        Refuse(context, -404, "not supported: " #command);                       \
    }

UNBUILT(CFileHandler, uploadFile)
UNBUILT(CFileHandler, uploadProfilePhoto)
UNBUILT(CFileHandler, deleteProfilePhoto)
UNBUILT(CFileHandler, uploadFileChunked)
UNBUILT(CFileHandler, pauseUpload)
UNBUILT(CFileHandler, resumeUpload)
UNBUILT(CFileHandler, cancelUpload)
UNBUILT(CFileHandler, pickFile)
UNBUILT(CFileHandler, resolveDroppedFiles)
UNBUILT(CFileHandler, getThumbnail)
UNBUILT(CFileHandler, getOriginalImage)

UNBUILT(CUploadChunkHandler, uploadChunkBegin)
UNBUILT(CUploadChunkHandler, uploadChunkPart)
UNBUILT(CUploadChunkHandler, uploadChunkCommit)
UNBUILT(CUploadChunkHandler, uploadChunkAbort)
