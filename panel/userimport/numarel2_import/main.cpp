// numarel2_import: fills the panel's IP management from the database of Numarel. An administrator runs it by hand, and
// again after a failure.
#include <launcher/tvomain.h>
#include <libaxo/axoargs.h>
#include <libaxo/axolog.h>

#include <stdexcept>

#include "import.h"

namespace {

void Describe(axo_args::Args& args) {
  args.AddOption("manager", 'm', "manager name to import to")
      .SetRequired()
      .AddOption("dbhost", 'h', "hostname to import from")
      .SetDefault("localhost")
      .AddOption("dbname", 'n', "source database name")
      .SetDefault("numarel")
      .AddOption("dbuser", 'u', "user name to connect to source database")
      .SetDefault("root")
      .AddOption("dbpassword", 'p', "password to connect to source database")
      .SetParam()
      .SetSecret()
      .AddOption("user", 'U', "source user name. We will convert all user permissions to ip pool set")
      .SetDefault("admin")
      .AddOption("noip", 'I', "do not import information about physical networks and busy ip")
      .AddOption("nohistory", 'H', "do not import ip history information")
      .AddOption("force", 'F', "do not check ip range access");
}

std::string FindUser(axo_db::Connection& source, const std::string& name) {
  const std::string id = source.Query("SELECT id FROM axouser WHERE name=?", name)->Str();
  if (id.empty()) throw std::runtime_error("User '" + name + "' not found");
  return id;
}

}  // namespace

extern "C" int tvomain(int argc, char** argv) {
  using namespace numarel2_import;
  axo_log::Init("numarel2_import", axo_log::INFO);
  axo_args::Args args("Import ip database from Numarel to local database for Numarel2");
  Describe(args);
  args.Parse(argc, argv);

  axo_client::Local core(args["manager"], "numarel2_import");
  const auto core_db = axo_db::Connect(core);
  const axo_db::ConnectionParams params{.type = "mysql",
                                        .host = args["dbhost"],
                                        .db = args["dbname"],
                                        .user = args["dbuser"],
                                        .password = args->Param("dbpassword")};
  const auto source = axo_db::Connect(params);
  const std::string user_id = FindUser(*source, args["user"]);

  ImportDnsbl(core, *source);
  StringSet pools = ImportPools(core, *source, user_id);
  if (!args->Has("noip")) ImportAddresses(core, args["manager"], *source, pools, args->Has("force"));
  if (!args->Has("nohistory")) ImportHistory(*core_db, *axo_db::Connect(params));
  return 0;
}
