// From text to a tree, and the tree's end: beside libxml2 where it is installed. Time should grow
// with a document's length and with nothing else.

#include <benchmark/benchmark.h>
#include <malloc.h>
#ifdef HAVE_LIBXML2
#include <libxml/parser.h>
#endif

#include <climits>
#include <string>

#include <tavrik/xml/document.h>
#include <tavrik/xml/parser.h>

namespace {

using namespace Tavrik;

// The heap keeps its pages, and a first round that isn't measured gets them. Else both parsers are
// measured by how fast the kernel clears memory.
[[maybe_unused]] int const heapKept = mallopt(M_TRIM_THRESHOLD, INT_MAX);

template <class F>
void Measure(benchmark::State& state, std::string const& text, F const& parse) {
   parse();
   for (auto _ : state) parse();
   state.SetBytesProcessed(state.iterations() * text.size());
}

// What configurations and requests look like.
std::string Records(size_t length) {
   std::string text = "<agent>\n";
   for (int i = 0; text.size() < length; ++i) {
      std::string const number = std::to_string(i);
      text += "  <server id=\"" + number + "\">\n    <name>host-" + number +
              ".example.com</name>\n    <port>" + number +
              "</port>\n    <comment>Answers requests &amp; logs them.</comment>\n"
              "  </server>\n";
   }
   return text + "</agent>\n";
}

std::string LineFeeds(size_t length) {
   return "<a>" + std::string(length, '\n') + "</a>";
}

std::string OneAttribute(size_t length) {
   return "<a b='" + std::string(length, 'x') + "'/>";
}

std::string Nested(size_t length) {
   std::string text, end;
   for (size_t i = 0; i < length / 7; ++i) {
      text += "<a>";
      end += "</a>";
   }
   return text + end;
}

void TavrikParser(benchmark::State& state, std::string (*make)(size_t)) {
   std::string const text = make(state.range(0));
   Ref<Xml::XMLHandler> builder;
   Xml::CreateXMLDocumentHandler(builder);
   Ref<Xml::XMLParser> parser;
   Xml::CreateXMLParser(builder.Get(), parser);
   Measure(state, text, [&] {
      Ref<Object> document;
      parser->Parse(text, document);
   });
}

#ifdef HAVE_LIBXML2
void Libxml2Parser(benchmark::State& state, std::string (*make)(size_t)) {
   std::string const text = make(state.range(0));
   Measure(state, text, [&] {
      xmlDocPtr document = xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr,
                                         nullptr, XML_PARSE_HUGE);
      if (!document) state.SkipWithError("refused");
      xmlFreeDoc(document);
   });
}
#endif

void Sizes(benchmark::internal::Benchmark* benchmark) {
   benchmark->Arg(2'000'000)->Arg(10'000'000)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(TavrikParser, records, Records)->Apply(Sizes);
BENCHMARK_CAPTURE(TavrikParser, lineFeeds, LineFeeds)->Apply(Sizes);
BENCHMARK_CAPTURE(TavrikParser, oneAttribute, OneAttribute)->Apply(Sizes);
BENCHMARK_CAPTURE(TavrikParser, nested, Nested)->Apply(Sizes);
#ifdef HAVE_LIBXML2
BENCHMARK_CAPTURE(Libxml2Parser, records, Records)->Apply(Sizes);
BENCHMARK_CAPTURE(Libxml2Parser, lineFeeds, LineFeeds)->Apply(Sizes);
#endif

}
