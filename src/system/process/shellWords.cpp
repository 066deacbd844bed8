#include <utility>

#include <tavrik/stringUtil.h>

namespace Tavrik {

namespace {

// Splits a command line, byte by byte. A word goes on across its quoted parts.
class ShellWords {
public:
   explicit ShellWords(std::vector<std::string>& words) : _words(words) {}

   void Read(char c) {
      switch (c) {
         case '\\':
            return Backslash();
         case ' ':
         case '\t':
            return Blank(c);
         case '\n':
            return LineFeed();
         case '"':
         case '\'':
            return Quote(c);
         default:
            return Append(c);
      }
   }

   void Finish() {
      if (!_word.empty() || _quotedWord) EndWord();
   }

private:
   enum class State { BetweenWords, InWord, InQuotes };

   void Backslash() {
      if (_escape || (_state == State::InQuotes && !_doubleQuotes)) {
         Append('\\');
      } else {
         _escape = true;
      }
   }

   void Blank(char c) {
      bool kept = std::exchange(_escape, false) || _state == State::InQuotes;
      if (kept) _word += c;
      if (_state == State::BetweenWords ? _quotedWord : !kept) EndWord();
   }

   // An escaped one joins two lines.
   void LineFeed() {
      if (!std::exchange(_escape, false) && _state != State::BetweenWords) EndWord();
   }

   void Quote(char c) {
      if (_escape) return Append(c);
      if (_state == State::InQuotes) {
         _state = State::BetweenWords;
         _quotedWord = true;
      } else {
         _state = State::InQuotes;
         _doubleQuotes = c == '"';
      }
   }

   void Append(char c) {
      _escape = false;
      if (_state == State::BetweenWords) _state = State::InWord;
      _word += c;
   }

   void EndWord() {
      _words.push_back(std::exchange(_word, {}));
      _state = State::BetweenWords;
      _quotedWord = false;
   }

   std::vector<std::string>& _words;
   std::string _word;
   State _state = State::BetweenWords;
   bool _escape = false;
   bool _doubleQuotes = false;
   bool _quotedWord = false;  // a quoted part ended: the word counts even when it is empty
};

}

void StringUtil::ParseShellCommandInt(std::string const& command, std::vector<std::string>& words) {
   words.clear();
   ShellWords parser(words);
   for (char c : command) parser.Read(c);
   parser.Finish();
}

}
