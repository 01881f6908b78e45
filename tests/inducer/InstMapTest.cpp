/*
 * Checks how an inventory of units resolves names to attribute values, how units merge, and how
 * inventories survive storage. The tests get their data from inventory(), which builds one through
 * the API, from chainOf(), which writes one by hand as a stream, or from a few units added on the
 * spot. valueOf() goes from a unit's description to its index, then to a value index and its name,
 * and expectInventory() uses it to compare an inventory with fixed answers. The same answers are
 * asked before and after merging, extending and reloading, so a change to inventory() must be
 * matched there.
 */
#include <gtest/gtest.h>

#include <set>

#include "base/Exception.h"
#include "base/StreamBytes.h"
#include "inducer/ImmutableInstMap.h"
#include "inducer/InstMap.h"
#include "inducer/Registered.h"

namespace QEL {
namespace {

/// Has the attributes "place" (lips, teeth, palate) and "voiced", and the units p, t and v. v only
/// has a value for "voiced".
Ref<InstMap> inventory() {
    // Has to come before the attribute is read from a stream below.
    registerClasses();
    const Ref<AttribMap> attribs(new AttribMap);
    // The stream holds the name, the number of values, the values and the index of the default.
    // "lips" occurs twice on purpose: the repetition is dropped, so three values remain, lips 0,
    // teeth 1 and palate 2, and the default 1 is teeth.
    const std::string place = written([](ObjectOutputStream* out) {
        out->write("place");
        out->write(4);
        for (const char* name : {"lips", "teeth", "lips", "palate"}) out->write(name);
        out->write(1);
    });
    attribs->put("place",
                 Ref<Attrib>(AttribClass::readAndConstruct(streamOver(place).get()).get()));
    AttribBinary::newInstance("voiced", attribs.get());
    const Ref<InstMap> map(new InstMap(attribs.get()));
    // Members must already be in the map, because a set refers to them by index. The result is the
    // index of the set itself, which the symbols below take as their value.
    const auto set = [&](std::initializer_list<Ref<Inst>> units) {
        Array<unsigned short> members;
        for (const Ref<Inst>& u : units) members.pushBack(map->getIndex(u.get()));
        return map->getIndex(InstSet::newInstance(members, map.get()).get());
    };
    const auto lips = InstClass::newInstance("place", "lips", map.get());
    const auto palate = InstClass::newInstance("place", "palate", map.get());
    const auto voiceless = InstBinary::newInstance("voiced", false, map.get());
    const auto voiced = InstBinary::newInstance("voiced", true, map.get());
    InstSymbol::newInstance("p", set({lips, voiceless}), map.get());
    InstSymbol::newInstance("t", set({palate, voiceless}), map.get());
    InstSymbol::newInstance("v", set({voiced}), map.get());
    return map;
}

String valueOf(AbstractInstMap& map, const char* unit, const char* attrib) {
    // The value index only has a meaning together with its attribute, so the name is looked up
    // with both.
    const unsigned short a = map.getAttribIndex(attrib);
    return map.getAttribValueName(a, map.getAttribValue(map.forDesc(unit, ':'), a));
}

void expectInventory(InstMap& map) {
    EXPECT_EQ(valueOf(map, "p", "place"), "lips");
    EXPECT_EQ(valueOf(map, "t", "place"), "palate");
    EXPECT_EQ(valueOf(map, "p", "voiced"), "false");
    EXPECT_EQ(valueOf(map, "v", "place"), "teeth");  // This is the default value.
    // A joined description takes each attribute from the last unit that has a value for it. v has
    // none for "place", so lips of p stays, but its "voiced" replaces the false of p.
    EXPECT_EQ(valueOf(map, "p:v", "place"), "lips");
    EXPECT_EQ(valueOf(map, "p:v", "voiced"), "true");
}

TEST(InstMap, combinesUnits) {
    const Ref<InstMap> map = inventory();
    EXPECT_EQ(map->getAttribValueN(0), 3);
    expectInventory(*map);
    // Taken after "p:v" has been resolved once. Resolving it again must find the existing unit,
    // and the failing descriptions with an empty or unknown part must leave nothing behind, so the
    // size stays the same.
    const unsigned short size = map->getSize();
    expectInventory(*map);
    EXPECT_EQ(map->forDesc("p::v", ':'), InstIndexNULL);
    EXPECT_EQ(map->forDesc("p:x", ':'), InstIndexNULL);
    EXPECT_EQ(map->getSize(), size);

    const unsigned short p = map->forName("p"), t = map->forName("t");
    EXPECT_EQ(map->merge(p, InstIndexNULL), p);
    // The later unit wins: p has lips and t has palate, so the merged unit has the "place" of t.
    // Merging the same pair again gives the same index.
    const unsigned short merged = map->merge(p, t);
    EXPECT_EQ(map->merge(p, t), merged);
    EXPECT_EQ(map->getAttribValue(merged, 0), map->getAttribValue(t, 0));
    // An index beyond the end gives the null value here instead of an exception.
    EXPECT_EQ(map->getAttribValue(9999, 0), AttribValueNULL);
    // Names are split at runs of white space, and the space at either end makes no empty name. One
    // unknown name fails the whole list.
    EXPECT_EQ(map->getIndices(" p  t\n").size(), 2);
    EXPECT_THROW(map->getIndices("p x"), NoSuchElementException);

    // Attributes may be added after the units.
    AttribBinary::newInstance("late", map->getAttribMap().get());
    // p was made before the attribute existed and so gets its default, false.
    EXPECT_EQ(valueOf(*map, "p", "late"), "false");
    const Ref<Inst> late = InstBinary::newInstance("late", true, map.get());
    InstSymbol::newInstance("x", map->getIndex(late.get()), map.get());
    EXPECT_EQ(valueOf(*map, "p:x", "late"), "true");
    expectInventory(*map);
}

TEST(InstMap, findsTheValuesOfUnitsThatComeLater) {
    const Ref<AttribMap> attribs(new AttribMap);
    AttribBinary::newInstance("voiced", attribs.get());
    const Ref<InstMap> map(new InstMap(attribs.get()));
    // Indices are given in the order of creation: p is 0 and refers to the coming unit 2, while q
    // is 1 and refers to p. Until unit 2 exists, both lookups must fail, and the failure must not
    // be remembered, since the same lookups succeed afterwards.
    InstSymbol::newInstance("p", 2, map.get());
    InstSymbol::newInstance("q", 0, map.get());
    EXPECT_THROW(map->getAttribValue(0, 0), IndexOutOfBoundsException);
    EXPECT_THROW(map->getAttribValue(1, 0), IndexOutOfBoundsException);
    InstBinary::newInstance("voiced", true, map.get());
    EXPECT_EQ(map->getAttribValue(0, 0), 1);
    EXPECT_EQ(map->getAttribValue(1, 0), 1);

    const auto save = [&] {
        return written([&](ObjectOutputStream* out) { map->saveShallow(out); });
    };
    EXPECT_FALSE(save().empty());
    // The new symbol gets index 3 and so refers to itself. Looking up its value has to end with
    // the null value instead of going round forever, and such an inventory can't be saved.
    InstSymbol::newInstance("itself", 3, map.get());
    EXPECT_EQ(map->getAttribValue(3, 0), AttribValueNULL);
    EXPECT_THROW(save(), Exception);
}

TEST(Inst, hasAHashCodeForEachValue) {
    std::set<int> codes;  // The lower 16 bits, which inventories keep.
    for (unsigned short value = 0; value < 1000; ++value) {
        const Ref<Inst> unit(new InstClass(3, value));
        codes.insert(static_cast<unsigned short>(Type<Ref<Inst>>::hashCode(unit)));
    }
    // Allows some collisions: of the 1000 values, more than 900 must still differ in the lower 16
    // bits.
    EXPECT_GT(codes.size(), 900u);
}

TEST(Inst, loadsSingleUnits) {
    const Ref<InstMap> map = inventory();
    for (unsigned short i = 0; i < map->getSize(); ++i) {
        const Ref<Inst>& unit = map->getInst(i);
        // newInst() takes the name of a class, not of a unit, hence the failure for "p" at the
        // end. The new unit is still empty and must differ from the original; otherwise the
        // comparison after load() would prove nothing.
        const Ref<Inst> again = newInst(unit->getClass()->name);
        EXPECT_FALSE(*again == *unit);
        again->load(streamOver(written([&](ObjectOutputStream* out) { unit->save(out); })).get());
        EXPECT_TRUE(*again == *unit) << unit->toString().utf8();
    }
    EXPECT_THROW(newInst("p"), Exception);
}

TEST(InstMap, isStoredInBothForms) {
    const Ref<InstMap> map = inventory();
    const std::string whole = written([&](ObjectOutputStream* out) { map->write(out); });
    const Ref<InstMap> again = InstMap::readAndConstruct(streamOver(whole).get());
    EXPECT_EQ(again->getSize(), map->getSize());
    expectInventory(*again);

    const std::string shallow = written([&](ObjectOutputStream* out) { map->saveShallow(out); });
    // Starts with an empty attribute map, so the expected values can only be found if the shallow
    // form brings the attributes along.
    const Ref<InstMap> fresh(new InstMap(Ref(new AttribMap).get()));
    fresh->loadShallow(streamOver(shallow).get());
    expectInventory(*fresh);
    // Both objects go to one stream, because the refusal depends on what that stream already
    // contains.
    written([&](ObjectOutputStream* out) {
        map->saveShallow(out);
        map->getAttribMap()->save(out);
        // If it were stored a second time, there would only be references, which nothing can load.
        EXPECT_THROW(map->saveShallow(out), Exception);
        EXPECT_THROW(map->getAttribMap()->save(out), Exception);
    });

    // Each shortened copy, from zero bytes to one byte less than the whole, must be refused. A
    // copy with one changed byte may still load, but then looking up the values of its units must
    // end normally or with an Exception; other exceptions fail the test.
    for (std::size_t i = 0; i < whole.size(); ++i) {
        EXPECT_THROW(InstMap::readAndConstruct(streamOver(whole.substr(0, i)).get()), Exception);
        std::string changed = whole;
        changed[i] = static_cast<char>(changed[i] ^ 5);
        try {
            const Ref<InstMap> read = InstMap::readAndConstruct(streamOver(changed).get());
            for (unsigned short u = 0; u < read->getSize(); ++u) read->getAttribValue(u, 0);
        } catch (const Exception&) {
        }
    }

    // A symbol without a value is refused when writing the whole form, although reading accepts
    // one, as readsSymbolsWithoutValues shows.
    InstSymbol::newInstance("bare", InstIndexNULL, map.get());
    EXPECT_THROW(written([&](ObjectOutputStream* out) { map->write(out); }), Exception);
}

TEST(ImmutableInstMap, takesTheNamedUnitsOfAnInventory) {
    const Ref<InstMap> source = inventory();
    source->forDesc("p:v", ':');
    // Parts of a set that no joined name stands for are left out.
    InstSymbol::newInstance("part", source->merge(0, 1), source.get());
    InstSymbol::newInstance("bare", InstIndexNULL, source.get());
    source->merge(source->forName("part"), source->forName("v"));
    const Ref<ImmutableInstMap> map(new ImmutableInstMap(source.get()));
    // With a size of 3, the units p, t and bare are the whole content, so v and part have been
    // left out.
    ASSERT_EQ(map->getSize(), 3);
    for (const char* name : {"p", "t", "bare"}) {
        const unsigned short unit = map->forName(name);
        ASSERT_NE(unit, InstIndexNULL) << name;
        for (unsigned short a = 0; a < 2; ++a) {
            EXPECT_EQ(map->getAttribValue(unit, a),
                      source->getAttribValue(source->forName(name), a));
        }
    }
    EXPECT_EQ(map->getDefaultAttribValue(0), 1);
    // The index is 2, not 3, because the repeated "lips" doesn't count.
    EXPECT_EQ(map->getAttribValueName(0, 2), "palate");
    EXPECT_EQ(map->merge(InstIndexNULL, 1), 1);
    // A missing value isn't the same as the default value.
    const unsigned short bare = map->forName("bare");
    // merge() keeps bare when it comes first, since its missing values aren't filled from p.
    // forDesc() differs: it gives p for both orders of the two names.
    EXPECT_EQ(map->merge(bare, map->forName("p")), bare);
    EXPECT_EQ(map->forDesc("p:bare", ':'), map->forName("p"));
    EXPECT_EQ(map->forDesc("bare:p", ':'), map->forName("p"));

    // The two sides of the limit: an attribute with 254 values can be taken over, one with 255 is
    // refused. InstMap itself accepts both.
    for (const int valueN : {254, 255}) {
        const Ref<AttribMap> attribs(new AttribMap);
        const std::string bytes = written([&](ObjectOutputStream* out) {
            out->write("many");
            out->write(valueN);
            for (int v = 0; v < valueN; ++v) out->write(String::valueOf(v));
            out->write(0xFFFF);
        });
        attribs->put("many",
                     Ref<Attrib>(AttribClass::readAndConstruct(streamOver(bytes).get()).get()));
        const Ref<InstMap> many(new InstMap(attribs.get()));
        if (valueN == 254) {
            EXPECT_EQ(ImmutableInstMap(many.get()).getAttribValueN(0), 254);
        } else {
            EXPECT_THROW(ImmutableInstMap(many.get()), Exception);
        }
    }
}

/// An inventory with the unit 0, a value, and n further units. Each of them refers to the one
/// before.
template <class F>
Ref<InstMap> chainOf(int n, F writeUnit) {
    // The stream is written by hand, with the attributes first, then the number of units and the
    // units themselves. Unit 0 sets "voiced" to true; writeUnit then writes unit before + 1, which
    // refers to the unit before. With n = 2, unit 1 refers to 0 and unit 2 to 1.
    registerClasses();
    const Ref<AttribMap> attribs(new AttribMap);
    AttribBinary::newInstance("voiced", attribs.get());
    const std::string bytes = written([&](ObjectOutputStream* out) {
        out->write(8);
        out->writeReference(attribs);
        out->write(n + 1);
        out->write(String(InstBinary::classInfo()->name));
        out->write(0);
        out->write(1);
        for (int before = 0; before < n; ++before) writeUnit(out, before);
    });
    return InstMap::readAndConstruct(streamOver(bytes).get());
}

TEST(InstMap, readsSymbolsWithoutValues) {
    const Ref<InstMap> map = chainOf(1, [](ObjectOutputStream* out, int) {
        out->write(String(InstSymbol::classInfo()->name));
        out->write("bare");
        out->write(0xFFFF);
    });
    EXPECT_EQ(map->getAttribValue(map->forName("bare"), 0), AttribValueNULL);
}

TEST(InstMap, survivesUnitsThatAreNestedWithoutEnd) {
    // Close to the end of what an unsigned short index can hold, but with room for the unit that
    // merge() adds below at index 65001.
    constexpr int kLength = 65000;
    const Ref<InstMap> symbols = chainOf(kLength, [](ObjectOutputStream* out, int before) {
        out->write(String(InstSymbol::classInfo()->name));
        out->write(String::valueOf(before));
        out->write(before);
    });
    // The value comes from unit 0 through 65000 references, so a lookup with one nested call per
    // reference could exhaust the stack.
    EXPECT_EQ(symbols->getAttribValue(kLength, 0), 1);
    EXPECT_EQ(symbols->merge(kLength, kLength - 1), kLength + 1);
    written([&](ObjectOutputStream* out) { symbols->saveShallow(out); });

    // With two members, each set names the one before twice. Following both each time would double
    // the work at every level, so a lookup only ends in time if a unit's result is used again.
    for (int memberN : {1, 2}) {
        const Ref<InstMap> sets = chainOf(kLength, [&](ObjectOutputStream* out, int before) {
            out->write(String(InstSet::classInfo()->name));
            out->write(memberN);
            for (int i = 0; i < memberN; ++i) out->write(before);
            out->write(1);
            for (int x : {before, 0, 1}) out->write(x);
        });
        EXPECT_EQ(sets->getAttribValue(kLength, 0), 1);
        // Text for sets nested this deeply is refused with an Exception, while looking up a value
        // and saving still work.
        EXPECT_THROW(sets->toString(kLength), Exception);
        written([&](ObjectOutputStream* out) { sets->saveShallow(out); });
    }
}

}  // namespace
}  // namespace QEL
