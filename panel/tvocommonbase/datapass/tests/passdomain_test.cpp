#include "transfers.h"

namespace {

using testing::HasSubstr;

class PassDomainQuota : public datapass::tests::Transfers<testkit::PanelTest> {};

TEST_F(PassDomainQuota, WantsASecondUserWhoIsWithinHisQuota) {
  const auto mounted = InPanel(
      "mknod /dev/loop-control c 10 237; for n in $(seq 0 63); do mknod /dev/loop$n b 7 $n; done; "
      "truncate -s 100M /tmp/homes && mkfs.ext4 -q /tmp/homes && mkdir -p /var/www && "
      "mount -o loop,usrquota,grpquota /tmp/homes /var/www && quotacheck -cugm /var/www && "
      "echo 'Option EnableQuota' >>etc/panvera.conf");
  ASSERT_EQ(mounted.code, 0) << mounted.text;
  Restart();
  const std::string form = "passdomain name=shop.example owner=ann ";
  AddUser("ann");
  EXPECT_EQ(Refusal(form), "datapass few_users");

  AddUser("bob");
  const std::string submit = form + "sok=ok new_owner=" + Value(form, "string(/doc/new_owner)");
  EXPECT_EQ(Refusal(submit), "missed domain");
  EXPECT_EQ(Refusal(submit + " webdomains=shop.example"), "datapass no_right");  // he may have no sites
  Must("user.edit sok=ok elid=bob limit_quota=3");
  InPanel("cd /var/www/bob/data && head -c 5M /dev/zero >file && chown bob: file; sync; quotacheck -ugm /var/www");
  Must("sysquotarenew");
  EXPECT_THAT(Call(submit).text, HasSubstr("lacks 2 MiB of disk space"));
}

}  // namespace
