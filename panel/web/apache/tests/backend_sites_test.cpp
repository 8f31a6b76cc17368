#include <web/tests/sites.h>

using Sites = web::tests::SitesOn<web::tests::NginxBeforeApache>;

#include <web/tests/site_cases.h>
