#include "platform/net/HttpReply.h"

HttpReply::HttpReply(HttpPool& pool, HttpRequest request)
    : pool_(pool), answer_([this, request = std::move(request)](Answer<HttpAnswer>::Callback onAnswer) {
          id_ = pool_.Send(request, std::move(onAnswer));
      }) {}
