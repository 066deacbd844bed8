#pragma once

#include "lib/qudb/context/context.h"

// The steps of a walk through the tree as a context sees it, under the lock. Each replaces the
// canonical `path` by where it leads and gives 0, or leaves it and gives 1 or a failure.
namespace Tavrik::Qudb {

int QudbCtxGetFirstChild(QudbCtx* ctx, char* path);
int QudbCtxGetNextSibling(QudbCtx* ctx, char* path);
// The same, but behind an array's elements come all plain children, also those without a tuple.
int StepToNextChild(QudbCtx* ctx, char* path);

}
