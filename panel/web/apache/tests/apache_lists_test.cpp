#include <web/tests/lists.h>

using Lists = web::tests::ListsOn<web::tests::Apache>;

#include <web/tests/list_cases.h>
