#pragma once

#include <tavrik/lib/basicTypes.h>

// A link of a circular list, embedded in the element. A list's head is a link without an element.
struct DblLnkLst {
   DblLnkLst* prev;
   DblLnkLst* next;
};

extern "C" {

TAVRIK_API void DblLnkLst_Init(DblLnkLst* link);
TAVRIK_API Bool DblLnkLst_IsLinked(DblLnkLst const* link);

// Joins the circle of `l2` into that of `l1`, just before `l1`; Unlink splits it there again.
TAVRIK_API void DblLnkLst_Link(DblLnkLst* l1, DblLnkLst* l2);
TAVRIK_API void DblLnkLst_Unlink(DblLnkLst* l1, DblLnkLst* l2);

// Takes one link out of its circle.
TAVRIK_API void DblLnkLst_Unlink1(DblLnkLst* link);
TAVRIK_API void DblLnkLst_LinkFirst(DblLnkLst* head, DblLnkLst* link);
TAVRIK_API void DblLnkLst_LinkLast(DblLnkLst* head, DblLnkLst* link);
}
