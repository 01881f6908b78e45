#include <gtest/gtest.h>

#include <string>

#include "base/Exception.h"
#include "base/Ref.h"

namespace QEL {
namespace {

class IShape : public virtual RefObject {
    QEL_OBJECT("test/IShape", RefObject)

public:
    virtual int area() const = 0;
};

class IRound : public virtual IShape {
    QEL_OBJECT("test/IRound", IShape)

public:
    virtual int radius() const = 0;
};

class ShapeBase : public virtual IShape {
    QEL_OBJECT("test/ShapeBase", IShape)

public:
    ~ShapeBase() override { ++destroyed; }
    int area() const override { return 3; }

    static inline int destroyed = 0;
};

class Disc : public ShapeBase, public IRound {
    QEL_OBJECT("test/Disc", ShapeBase, IRound)

public:
    int radius() const override { return 1; }
};

TEST(Object, castsBetweenAllBasesOfOneObject) {
    const Ref<Disc> disc(new Disc);
    RefObject* const starts[] = {disc.get(), static_cast<IShape*>(disc.get()),
                                 static_cast<ShapeBase*>(disc.get()),
                                 static_cast<IRound*>(disc.get())};
    for (RefObject* start : starts) {
        EXPECT_EQ(dynamicCast<Disc>(start), disc.get());
        EXPECT_EQ(dynamicCast<IShape>(start), static_cast<IShape*>(disc.get()));
        EXPECT_EQ(dynamicCast<ShapeBase>(start), static_cast<ShapeBase*>(disc.get()));
        EXPECT_EQ(dynamicCast<IRound>(start), static_cast<IRound*>(disc.get()));
        EXPECT_EQ(dynamicCast<RefObject>(start), start);
    }
    EXPECT_EQ(dynamicCast<IRound>(static_cast<RefObject*>(nullptr)), nullptr);
    EXPECT_TRUE(disc->isA(IShape::classInfo()));
    EXPECT_FALSE(IShape::classInfo()->isA(Disc::classInfo()));
}

TEST(Object, refusesCheckedCastToAnotherClass) {
    const Ref<RefObject> plain(new RefObject);
    EXPECT_EQ(dynamicCast<Disc>(plain), nullptr);
    try {
        checkedCast<Disc>(plain.get());
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.message(),
                     "could not cast class com/velmorantigrix/tessaron/base/RefObject"
                     " to class test/Disc");
        EXPECT_EQ(e.getFile(), nullptr);
    }
}

TEST(Ref, sharesOneCountThroughAllBases) {
    ShapeBase::destroyed = 0;
    Ref<IRound> round(new Disc);
    Ref<IShape> shape = round;
    round = nullptr;
    EXPECT_EQ(ShapeBase::destroyed, 0);
    shape = *&shape;
    EXPECT_EQ(shape->area(), 3);
    shape = nullptr;
    EXPECT_EQ(ShapeBase::destroyed, 1);
}

TEST(Exception, keepsItsKindOnlyWithAThrowFunctionOfItsOwn) {
    EXPECT_THROW(QEL_THROW(EOFException, "x"), EOFException);
    try {
        QEL_THROW(IllegalStateException, std::string("Operation not permitted"));
    } catch (const IllegalStateException&) {
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.getName(), "Exception");
        EXPECT_STREQ(e.message(), "Operation not permitted");
        EXPECT_STREQ(e.getFile(), "tests/base/ObjectTest");
    }
}

TEST(Exception, assignsItself) {
    Exception e(7, "src/base/File", "text");
    Exception& same = e;
    e = same;
    EXPECT_STREQ(e.message(), "text");
    EXPECT_STREQ(e.getFile(), "src/base/File");
    EXPECT_EQ(e.getLine(), 7);
}

TEST(Exception, namesAFailedAssertion) {
    const int x = 0;
    try {
        QEL_ASSERT(x > 0);
        FAIL();
    } catch (const Exception& e) {
        EXPECT_STREQ(e.message(), "assertion failed: x > 0");
    }
}

}  // namespace
}  // namespace QEL
