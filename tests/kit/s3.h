#pragma once
#include <string>

#include "kit/server.h"

namespace testkit {

/// Tests with an object storage of their own that speaks the S3 protocol and checks every signature. It answers at
/// Address in a moment or thirty seconds, depending on the machine's load; its keys are "tester" and "testing". Buckets
/// "one" and "two" also have hosts of their own. At the top of the file:
///
///   const testkit::Needs packages(testkit::S3Storage::Packages);
///
/// Inside a System, kit/s3.sh does the same.
class S3Storage : public Secluded {
 public:
  static constexpr char Packages[] =
      "swift-proxy swift-account swift-container swift-object memcached "
      "openssh-server rclone vsftpd";  // other storages: one set serves all tests
  static inline const std::string Address = "http://s3.test:8080";
  /// Not the one that clients assume.
  static inline const std::string Region = "eu-north-1";
  /// The beginning of a line of shell for another client. The header x-amz-content-sha256 is for the line to give.
  static inline const std::string Curl = "curl -sf --user tester:testing --aws-sigv4 aws:amz:" + Region + ":s3 ";

 protected:
  static void SetUpTestSuite() {
    if (!Enter()) return;
    WriteFile("hosts", "127.0.0.1 localhost s3.test one.s3.test two.s3.test\n");
    Cover("/etc/hosts", "hosts");
    server_ = std::make_unique<Server>(SourceDir() + "/tests/kit/s3.sh " + WorkDir() + "/s3 " + Region,
                                       "curl -s --fail-early 127.0.0.1:{6200,6201,6202} >/dev/null &&"
                                       "curl -sf 127.0.0.1:8080/healthcheck",
                                       SIGTERM);
  }
};

}  // namespace testkit
