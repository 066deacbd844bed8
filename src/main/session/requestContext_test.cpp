/*
 * Checks how a request context keeps objects under string keys: a key in use refuses another
 * object, a null object frees it, and Clear drops the objects but not the user agent.
 */
#include <tavrik/requestContext.h>

#include <gtest/gtest.h>

#include <tavrik/exception.h>

namespace Tavrik {
namespace {

class TestContext : public RequestContextMixin, public System::LockableObjectImpl {};

// The test only compares the addresses of these nodes, so the methods do nothing.
class TestNode : public ObjectImpl, public virtual Xml::Node {
   Node* GetParent() override { return nullptr; }
   Node* GetFirstChild() override { return nullptr; }
   Node* GetLastChild() override { return nullptr; }
   Node* GetNextSibling() override { return nullptr; }
   Node* GetPrevSibling() override { return nullptr; }
   void AppendChild(Node*) override {}
   void InsertAfterChild(Node*, Node*) override {}
   void InsertBeforeChild(Node*, Node*) override {}
   void RemoveChild(Node*) override {}
   int GetNodeType() override { return 0; }
   void WriteNode(Writer*) override {}
   void PrettyWriteNode(Writer*) override {}
   Xml::ElementNode* GetChildElementByTag(std::string const&) override { return nullptr; }
   Xml::ElementNode* GetSiblingElementByTag(std::string const&) override { return nullptr; }
};

TEST(RequestContext, KeepsAFragmentUntilItIsRemoved) {
   auto context = MakeRef<TestContext>();
   context->SetUserAgent("agent");
   Ref<Xml::Node> const first = MakeRef<TestNode>(), second = MakeRef<TestNode>();
   // Starts with a node, so that the failed lookup is seen to clear it.
   Ref<Xml::Node> found = second;
   EXPECT_FALSE(context->LookupObject("a", found));
   EXPECT_FALSE(found);

   // Removing what isn't there is no error and leaves the key free.
   context->SetObject("a", nullptr);
   context->SetObject("a", first.Get());
   EXPECT_THROW(context->SetObject("a", second.Get()), AlreadyExistsException);
   EXPECT_TRUE(context->LookupObject("a", found));
   EXPECT_EQ(found, first);
   // Without this the key would still refuse the second node.
   context->SetObject("a", nullptr);
   context->SetObject("a", second.Get());

   // The key put in beforehand shows that GetObjectKeys adds to the set instead of replacing it.
   std::set<std::string> keys = {"mine"};
   context->GetObjectKeys(keys);
   EXPECT_EQ(keys, (std::set<std::string>{"a", "mine"}));
   context->Clear();
   EXPECT_FALSE(context->LookupObject("a", found));
   EXPECT_EQ(context->GetUserAgent(), "agent");
}

}
}
