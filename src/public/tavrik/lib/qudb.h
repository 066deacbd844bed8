#pragma once

// The hierarchical database. Begin with qudb/db.h and qudb/context.h.

#include <tavrik/lib/qudb/base64.h>
#include <tavrik/lib/qudb/callback.h>
#include <tavrik/lib/qudb/context.h>
#include <tavrik/lib/qudb/db.h>
#include <tavrik/lib/qudb/declare.h>
#include <tavrik/lib/qudb/memMap.h>
#include <tavrik/lib/qudb/navigate.h>
#include <tavrik/lib/qudb/path.h>
#include <tavrik/lib/qudb/print.h>
#include <tavrik/lib/qudb/query.h>
#include <tavrik/lib/qudb/result.h>
#include <tavrik/lib/qudb/schema.h>
#include <tavrik/lib/qudb/stats.h>
