#include "grammar/W3cGrammar.h"

#include <cstring>

#include "base/ObjectOutputStream.h"
#include "grammar/RuleGrammarAbnf.h"
#include "grammar/RuleGrammarXml.h"
#include "xml/URLConnection.h"

namespace QEL {

namespace {

constexpr signed char kW3cVersion = 1;

/// The name of the grammar's root rule, if its kind can have one.
String rootRuleOf(const Ref<IRuleGrammar>& grammar) {
    if (const auto* xml = dynamicCast<IRuleGrammarXml>(grammar)) return xml->getRootRuleName();
    if (const auto* abnf = dynamicCast<IRuleGrammarAbnf>(grammar)) return abnf->getRootRuleName();
    return {};
}

Ref<IRuleGrammar> loadXml(const String& url, IGrammarSet* set) {
    return RuleGrammarXml::loadXml(url, false, set, false);
}

/// Names the document in errors, since the caller has asked for another one.
template <class Load>
Ref<IRuleGrammar> loadReferred(const URL& url, Load load) {
    const auto located = [&](const Exception& e) {
        return String(e.message() ? e.message() : "") + "    In " + url.toString();
    };
    try {
        return load();
    } catch (const OutOfMemoryError&) {
        throw;
    } catch (const IOException& e) {
        // The message of a file that can't be opened has the name already.
        if (e.message() && std::strstr(e.message(), url.getFile().utf8())) throw;
        QEL_THROW(IOException, located(e));
    } catch (const Exception& e) {
        QEL_THROW(GrammarException, located(e));
    }
}

}  // namespace

W3cGrammar::GrammarType W3cGrammar::typeOf(const String& mediaType) {
    if (mediaType == "application/srgs+xml") return TYPE_XML;
    return mediaType == "application/srgs" ? TYPE_ABNF : TYPE_UNSPECIFIED;
}

String W3cGrammar::nameOf(const URL& url) {
    String name = "";
    if (*url.getProtocol().utf8()) name = url.getProtocol() + ":";
    if (*url.getHost().utf8()) {
        name = name + ":" + url.getHost();
        if (url.getPort() != -1) name = name + ":" + String::valueOf(url.getPort());
    }
    return name + url.getFile();
}

Ref<URL> W3cGrammar::documentOf(URL* base, const String& reference) {
    const int colon = reference.indexOf(':');
    // In names of grammars, an address with a host has a second colon.
    const bool hasHost = colon >= 0 && reference.indexOf("::") == colon;
    const String address =
        hasHost ? reference.substring(0, colon) + "://" + reference.substring(colon + 2)
                : reference;
    return new URL(base, address, nullptr);
}

void W3cGrammar::loadReferences(IRuleGrammar* grammar, IGrammarSet* set,
                                DownloadTime::TimePoint end) {
    // One document has many relative names: only its whole address tells it from others.
    IndexSet<int, String> visited;
    visited.put(grammar->getGrammarName());
    Array<Ref<IRuleGrammar>> open{grammar};
    const auto follow = [&](const auto& from, auto load) {
        if (from.sourceUrl) visited.put(URL(from.sourceUrl.get(), "", nullptr).toString());
        for (const String& name : from.listGrammarReferences()) {
            const GrammarType type = from.getReferenceType(name);
            if (type != TYPE_UNSPECIFIED && type != TYPE_XML && type != TYPE_ABNF) {
                QEL_THROW(GrammarException, "Unsupported reference type for " + name);
            }
            const Ref<URL> url = documentOf(from.getBaseURI().get(), name);
            const String address = url->toString();
            if (visited.contains(address)) continue;
            if (std::chrono::steady_clock::now() > end) {
                QEL_THROW(IOException, "No time left to load " + address);
            }
            open.pushBack(loadReferred(*url, [&] { return load(url, address, type); }));
            visited.put(address);
        }
    };
    while (!open.empty()) {
        const Ref<IRuleGrammar> next = open.takeBack();
        if (const auto* xml = dynamicCast<RuleGrammarXml>(next)) {
            follow(*xml,
                   [&](const Ref<URL>& url, const String& address,
                       GrammarType type) -> Ref<IRuleGrammar> {
                       if (type != TYPE_ABNF) return loadXml(address, set);
                       // UTF-8, unless the document names another encoding.
                       return RuleGrammarAbnf::loadAbnf(url->openStream().get(), address, "UTF-8",
                                                        false, set, false);
                   });
        } else if (const auto* abnf = dynamicCast<RuleGrammarAbnf>(next)) {
            const String encoding = abnf->textEncoding;
            follow(*abnf,
                   [&](const Ref<URL>& url, const String& address,
                       GrammarType type) -> Ref<IRuleGrammar> {
                       const Ref<IInputStream> in = url->openStream();
                       if (type == TYPE_XML) {
                           // It names its own encoding, or is in UTF-8.
                           return RuleGrammarXml::loadXml(in.get(), address, String(), false, set,
                                                          false);
                       }
                       return RuleGrammarAbnf::loadAbnf(in.get(), address, encoding, false, set,
                                                        false);
                   });
        }
    }
}

template <class Interface>
void W3cRuleGrammar<Interface>::setRule(const String& name, const IRule* rule, bool isPublic) {
    if (name.isNull()) QEL_THROW(IllegalArgumentException, "null ruleName");
    this->rules_->setRule(name, rule, isPublic);
}

template <class Interface>
void W3cRuleGrammar<Interface>::addRule(const String& name, const IRule* rule, bool isPublic) {
    setRule(name, rule, isPublic);
    addedNodeCount_ += static_cast<std::uint64_t>(this->getRules().get(name)->nodes.size());
    if (addedNodeCount_ > RuleData::kMaxNodes) {
        QEL_THROW(GrammarException, "Too many repeats up to rule " + name);
    }
}

template <class Interface>
void W3cRuleGrammar<Interface>::deleteRule(const String& name) {
    if (this->rules_->isDefined(name)) this->rules_->deleteRule(name);
}

template <class Interface>
bool W3cRuleGrammar<Interface>::isRulePublic(const String& name) const {
    return this->rules_->isDefined(name) && this->rules_->isRulePublic(name);
}

template <class Interface>
bool W3cRuleGrammar<Interface>::isEnabled(const String& name) const {
    return this->rules_->isDefined(name) && this->rules_->isEnabled(name);
}

template <class Interface>
void W3cRuleGrammar<Interface>::setEnabled(const String& name, bool value) {
    if (this->rules_->isDefined(name)) this->rules_->setEnabled(name, value);
}

template <class Interface>
void W3cRuleGrammar<Interface>::setEnabled(bool value) {
    RuleGrammar& grammar = *this->rules_;
    grammar.requireUnlocked();
    const String root = getRootRuleName();
    if (!*root.utf8()) return grammar.setEnabled(value);
    if (!grammar.isDefined(root)) QEL_THROW(IllegalStateException, "No such root rule: " + root);
    bool changed = false;
    grammar.rules.forEach([&](unsigned int k) {
        RuleData& rule = *grammar.rules.valueAt(k);
        const bool wanted = value && grammar.rules.keyAt(k) == root;
        if (!rule.isPublic || rule.enabled == wanted) return;
        rule.enabled = wanted;
        changed = true;
    });
    if (changed) ++grammar.contentId;
}

template <class Interface>
Ref<IRuleName> W3cRuleGrammar<Interface>::resolve(const IRuleName* reference,
                                                  const IGrammarSet* set) {
    const String grammarName = reference->getGrammarName();
    const String ruleName = reference->getSimpleRuleName();
    const String& ownName = this->rules_->name;
    if (grammarName.isNull()) return RuleName::construct(ownName, ruleName);
    // Rule names may have dots, at which a stored reference is split.
    const String whole = reference->getRuleName();
    if (this->rules_->isDefined(whole)) return RuleName::construct(ownName, whole);

    String address;
    try {
        const Ref<URL> document = W3cGrammar::documentOf(getBaseURI().get(), grammarName);
        address = document->toString();
        if (!set->contains(address)) address = W3cGrammar::nameOf(*document);
    } catch (const Exception&) {
        return nullptr;  // Not an address, so it can't be the name of a grammar in the set.
    }
    const Ref<IRuleGrammar> grammar = set->getGrammar(address);
    if (!grammar) return nullptr;
    if (*ruleName.trim().utf8()) {
        if (!grammar->isRuleDefined(ruleName) || !grammar->isRulePublic(ruleName)) return nullptr;
        return RuleName::construct(address, ruleName);
    }
    const String root = rootRuleOf(grammar);
    return *root.utf8() ? RuleName::construct(address, root) : nullptr;
}

// version, name, rules
template <class Interface>
void W3cRuleGrammar<Interface>::write(ObjectOutputStream* out) const {
    out->write(kW3cVersion);
    out->write(this->rules_->name);
    this->rules_->write(out);
}

template <class Interface>
Ref<RuleGrammar> W3cRuleGrammar<Interface>::readRules(ObjectInputStream* in,
                                                      CFGTokenVocab* tokens) {
    if (in->readByte() != kW3cVersion) QEL_THROW(IOException, "Outdated file format.");
    const Ref<RuleGrammar> rules(new RuleGrammar(in->readString(), tokens));
    rules->read(in);
    return rules;
}

template <class Interface>
Array<String> W3cRuleGrammar<Interface>::listGrammarReferences() const {
    IndexSet<int, String> names;
    for (const String& text : this->rules_->listReferredNames()) {
        if (this->rules_->isDefined(text)) continue;
        const Ref<RuleName> name(new RuleName(text));
        if (!name->grammarName.isNull()) names.put(name->grammarName);
    }
    return names.getKeys();
}

template <class Interface>
void W3cRuleGrammar<Interface>::listReferences(const IRule* rule,
                                               IndexMap<int, String, int>& names) {
    if (const auto* name = dynamicCast<RuleName>(rule)) {
        if (!name->grammarName.isNull()) names.put(name->grammarName, 0);
    }
    for (const Ref<IRule>& child : Rule::getChildren(rule)) listReferences(child.get(), names);
}

template <class Interface>
W3cGrammar::GrammarType W3cRuleGrammar<Interface>::getReferenceType(
    const String& grammarName) const {
    const int i = referenceTypes_.getIndex(grammarName);
    return i == referenceTypes_.none ? W3cGrammar::TYPE_UNSPECIFIED : referenceTypes_.valueAt(i);
}

template <class Interface>
void W3cRuleGrammar<Interface>::place(W3cRuleGrammar* grammar, bool loadReferences,
                                      IGrammarSet* set, bool topLevel) {
    GrammarPlacement placement(set, grammar, topLevel);
    if (loadReferences) W3cGrammar::loadReferences(grammar, set);
    placement.keep();
}

template class W3cRuleGrammar<IRuleGrammarAbnf>;
template class W3cRuleGrammar<IRuleGrammarXml>;

}  // namespace QEL
