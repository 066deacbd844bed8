#include <tavrik/requestContext.h>

#include <gtest/gtest.h>

#include <tavrik/exception.h>
#include <tavrik/xml/document.h>

namespace Tavrik {
namespace {

class TestContext : public RequestContextMixin, public System::LockableObjectImpl {};

TEST(RequestContext, KeepsAFragmentUntilItIsRemoved) {
   auto context = MakeRef<TestContext>();
   context->SetUserAgent("agent");
   Ref<Xml::ElementNode> first, second;
   Xml::CreateElementNode("", "a", first);
   Xml::CreateElementNode("", "a", second);
   Ref<Xml::Node> found = second;
   EXPECT_FALSE(context->LookupObject("a", found));
   EXPECT_FALSE(found);

   context->SetObject("a", nullptr);
   context->SetObject("a", first.Get());
   EXPECT_THROW(context->SetObject("a", second.Get()), AlreadyExistsException);
   EXPECT_TRUE(context->LookupObject("a", found));
   EXPECT_EQ(found, first);
   context->SetObject("a", nullptr);
   context->SetObject("a", second.Get());

   std::set<std::string> keys = {"mine"};
   context->GetObjectKeys(keys);
   EXPECT_EQ(keys, (std::set<std::string>{"a", "mine"}));
   context->Clear();
   EXPECT_FALSE(context->LookupObject("a", found));
   EXPECT_EQ(context->GetUserAgent(), "agent");
}

}
}
