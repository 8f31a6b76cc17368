#include <libaxo/axorpc/multi.h>
#include <libaxo/axothread_state.h>

#include <ostream>

namespace axo_rpc {

namespace {

constexpr int Patience = 500;  // milliseconds until the thread looks whether it is to stop

}  // namespace

Multi::Data::Data() : multi(curl_multi_init()) {
  if (!multi) throw Fail("init").set_report();
}

Multi::Data::~Data() {
  for (const auto& [handle, request] : running) curl_multi_remove_handle(multi.get(), handle);
}

void Multi::Data::Start(const HttpQuery& query, Transfer& transfer, std::ostream& out, const std::string& url) {
  const auto added = curl_multi_add_handle(multi.get(), transfer.get());
  if (added != CURLM_OK) throw Fail("multi_add", curl_multi_strerror(added)).set_report();
  running.insert({transfer.get(), {{query, &out, url}, &transfer}});
  int left = 0;
  curl_multi_perform(multi.get(), &left);
}

Multi::Result Multi::Data::Wait() {
  axo_err::Assert(!running.empty(), "no request is running");
  for (;;) {
    axo_thread::SetStateC("curl_multi_perform");
    int left = 0;
    curl_multi_perform(multi.get(), &left);
    if (const CURLMsg* message = curl_multi_info_read(multi.get(), &left)) {
      const CURLcode code = message->data.result;  // the message goes with the handle
      const auto request = running.extract(message->easy_handle).mapped();
      curl_multi_remove_handle(multi.get(), request.transfer->get());
      const auto& result = request.result;
      AXO_LOG(logger, EXT, "Got result %d for '%s', good = %s", code, WithoutSecrets(result.url).c_str(),
              result.out->good() ? "true" : "false");
      if (code != CURLE_OK) result.out->setstate(std::ios_base::failbit);
      request.transfer->Rethrow();
      return result;
    }
    const auto waited = curl_multi_poll(multi.get(), nullptr, 0, Patience, nullptr);
    if (waited != CURLM_OK) throw Fail("select", curl_multi_strerror(waited));
  }
}

Multi::Multi() : data_(std::make_shared<Data>()) {}

bool Multi::empty() const {
  return data_->running.empty();
}

Multi::Result Multi::Wait() {
  return data_->Wait();
}

}  // namespace axo_rpc
