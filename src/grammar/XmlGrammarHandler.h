#pragma once

#include "base/StringBuffer.h"
#include "grammar/RuleGrammarXml.h"
#include "xml/ISAXParser.h"

namespace QEL {

/// Builds a grammar from the elements of an SRGS document.
class XmlGrammarHandler : public IContentHandler {
public:
    static Ref<XmlGrammarHandler> construct(URL* baseUrl, IGrammarSet* set) {
        return new XmlGrammarHandler(baseUrl, set);
    }

    /// The grammar, which is in no set yet. Null before the document has started.
    const Ref<RuleGrammarXml>& getRuleGrammar() const { return grammar_; }

    void characters(const String& text) override { text_->append(text); }
    void endDocument() override {}
    void endElement(const String& namespaceURI, const String& localName) override;
    void startDocument() override;
    void startElement(const String& namespaceURI, const String& localName,
                      const IndexMap<int, String, String>& attributes) override;
    void startCDATASection() override {}
    void endCDATASection() override {}
    void comment(const String&) override {}

private:
    enum XmlRuleType { Grammar, Rule, RuleRef, Token, Item, Tag, OneOf, Example, Meta, Lexicon };
    using Attributes = IndexMap<int, String, String>;

    struct Element {
        XmlRuleType type;
        int firstItem;  ///< Where the element's content starts in `items_`.
        // The attributes that are needed when the element closes. Null when it has none.
        String name;  ///< `id`, `special` or `repeat`.
        String uri;
        String mediaType;
        bool isPublic = false;
        String text;  ///< The text of a token or tag so far.
    };

    XmlGrammarHandler(URL* baseUrl, IGrammarSet* set) : baseUrl_(baseUrl), set_(set) {}

    static XmlRuleType typeOf(const String& localName);
    void startGrammar(const Attributes& attributes);
    void checkRule(const Element& rule, const String& scope) const;
    void commitBuffer();
    void addWords(const String& text);
    void push(const Ref<IRule>& rule, int height);
    /// Adds a tag to what stands before it in the same element.
    void pushTag(const String& tag, int firstItem);
    BuiltRule createItem(const Element& element);
    BuiltRule createRuleReference(const Element& element);
    BuiltRule repeat(const BuiltRule& body, const String& count) const;

    const Ref<URL> baseUrl_;
    const Ref<IGrammarSet> set_;
    Ref<RuleGrammarXml> grammar_;
    StringBuffer text_{256};
    Array<Element> elements_;  ///< The elements that are open.
    Array<BuiltRule> items_;   ///< The content of all open elements.
};

}  // namespace QEL
