#include <web/tests/sites.h>

using Sites = web::tests::SitesOn<web::tests::Apache>;

#include <web/tests/site_cases.h>
