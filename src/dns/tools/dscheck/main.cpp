// sbin/tvodns_dscheck tells the panel whether the parents of zones that aren't signed have DS records of them.
#include <dns/tools/tvodns_dnssec.h>
#include <launcher/tvomain.h>

#include <future>

// Takes the words three at a time and asks the resolver from the panel's settings for DS records
// of each zone, with at most ten lookups running at once. Each batch is reported to the panel
// before the next one starts.
int tvomain(int argc, char** argv) {
  axo_args::Args args("Looks for DS records of unsigned zones. Each is given as VIEW ZONE OWNER.");
  args.AddOption("manager", 'm', "manager name").SetRequired();
  if (args.Parse(argc, argv) % 3 != 0) args.Usage("");
  axo_log::Init("dnssec", axo_log::INFO);
  axo_client::Local client(args["manager"], "dscheck");
  const std::string resolver = client.Query("func=dnssec.settings").value("resolver");

  constexpr size_t AtOnce = 10;
  const auto& words = args->Args();
  for (size_t next = 0; next < words.size();) {
    std::map<size_t, std::future<std::optional<StringSet>>> answers;
    for (; next < words.size() && answers.size() < AtOnce; next += 3)
      answers[next] = std::async(std::launch::async, LookUpDs, resolver, words[next + 1]);
    // Only the lookups have threads of their own; the client is used from this one. An empty set
    // is still reported, as not found, while a lookup without a value is skipped.
    for (auto& [at, answer] : answers)
      if (const auto records = answer.get())
        client.Query("func=dnssec.ds.report&view=?&domain=?&owner=?&found=?", words[at], words[at + 1], words[at + 2],
                     str::OnOff(!records->empty()));
  }
  return 0;
}
