#pragma once
#include <string>

namespace web {

/// A server's test and its reload read all sites. One of each for every site would take a day for 10,000 of them.
/// While this lives, the changes of its thread queue no reload and get a lesser test. Who makes one sees to a whole
/// test and a reload at the end.
class BulkChange {
 public:
  enum Tests {
    None,      // for taking sites away
    EachAlone  // a changed file is tested without the other sites
  };

  explicit BulkChange(Tests tests);
  ~BulkChange();
  BulkChange(const BulkChange&) = delete;
  BulkChange& operator=(const BulkChange&) = delete;

  static bool IsOn();

  /// Whether sites are taken away now, to come back on other servers.
  static bool IsTakingAway();

  /// Whether the change of this file needs no whole test now. It does when it fails by itself, for it may rely on what
  /// the administrator has written elsewhere.
  static bool SparesApacheTest(const std::string& file);
  static bool SparesNginxTest(const std::string& file);

 private:
  const Tests tests_;
  const BulkChange* const outer_;
};

/// Where a site's file is kept while the servers or its owner change: an administrator can have written into it, so the
/// new one begins with it. `server` is the name of a WebServer. The next such change replaces it.
std::string KeptFile(const std::string& server, const std::string& site);

}  // namespace web
