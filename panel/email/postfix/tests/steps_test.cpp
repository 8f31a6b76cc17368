/*
 * Runs the shared step cases on a server with Postfix.
 */
#include <email/tests/steps.h>

const mailkit::Server mailkit::server = mailkit::Postfix;
