/*
 * Runs the shared filter cases against Sendmail set up with filters.
 */
#include <email/tests/filter_cases.h>

const mailkit::Server mailkit::server = WithFilters("sendmail");
