#pragma once
#include <libaxo/axorpc/curl.h>

#include <map>

namespace axo_rpc {

/// The requests of one Multi that have not been handed back.
struct Multi::Data {
  Data();
  ~Data();
  void Start(const HttpQuery& query, Transfer& transfer, std::ostream& out, const std::string& url);
  Result Wait();

  struct Running {
    Result result;
    Transfer* transfer;
  };
  Owner<CURLM, curl_multi_cleanup> multi;
  std::map<CURL*, Running> running;
};

}  // namespace axo_rpc
