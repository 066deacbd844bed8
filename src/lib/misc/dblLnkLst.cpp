#include <tavrik/lib/dblLnkLst.h>

#include <utility>

void DblLnkLst_Init(DblLnkLst* link) {
   link->prev = link->next = link;
}

Bool DblLnkLst_IsLinked(DblLnkLst const* link) {
   return link->prev != link;
}

// Exchanging the predecessors joins two circles, or splits one in two.
void DblLnkLst_Link(DblLnkLst* l1, DblLnkLst* l2) {
   std::swap(l1->prev->next, l2->prev->next);
   std::swap(l1->prev, l2->prev);
}

void DblLnkLst_Unlink(DblLnkLst* l1, DblLnkLst* l2) {
   DblLnkLst_Link(l1, l2);
}

void DblLnkLst_Unlink1(DblLnkLst* link) {
   DblLnkLst_Unlink(link, link->next);
}

void DblLnkLst_LinkFirst(DblLnkLst* head, DblLnkLst* link) {
   DblLnkLst_Link(head->next, link);
}

void DblLnkLst_LinkLast(DblLnkLst* head, DblLnkLst* link) {
   DblLnkLst_Link(head, link);
}
