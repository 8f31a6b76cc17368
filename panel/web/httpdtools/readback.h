#pragma once
#include <tvoapi/session.h>

/// What a site's Apache file says, for those who compare it with the database. Nothing is changed, and a site without a
/// file or a host in it gives nothing. The first two read the site `elid` from the file that the internal parameter
/// apache_path_filled names.
namespace tvopriv_httpdtools {

/// Sets the internal parameter apache_value_filled_FIELD for each field of the site's form that the file tells, and
/// then apache_filled.
void ReadFormValues(tvo_api::Session& ses);

/// Adds a row of `name` and `value` for "ssl_protocols" among the words of `params`, and for the first header among
/// those of `headers`; not for a name that has a row. With `ssl` on it reads the host for HTTPS.
void ReadConfigValues(tvo_api::Session& ses);

/// Adds an element `webdomain` for each site, with its names, addresses, error pages, redirects and protected folders.
void DescribeAllSites(tvo_api::Session& ses);

}  // namespace tvopriv_httpdtools
