#pragma once

namespace QEL {

/// A clock in a unit that the subclass chooses.
class TimerBase {
public:
    virtual ~TimerBase() = default;
    virtual long long unknownUnit2milliSecs(long long time) const = 0;
    virtual long long unknownUnit2nanoSecs(long long time) const = 0;
    virtual long long getTimeSinceX() const = 0;
};

/// Adds up the time between its starts and stops, by the wall clock in microseconds.
class Timer : public TimerBase {
public:
    explicit Timer(bool startNow);

    void start();
    void stop();
    long long getMilliSecs() const { return unknownUnit2milliSecs(getElapsed()); }
    long long getNanoSecs() const { return unknownUnit2nanoSecs(getElapsed()); }

    long long unknownUnit2milliSecs(long long time) const override { return time / 1000; }
    long long unknownUnit2nanoSecs(long long time) const override { return time * 1000; }
    long long getTimeSinceX() const override;

private:
    long long getElapsed() const;

    bool running_ = false;
    long long startTime_ = 0;
    long long elapsed_ = 0;
};

}  // namespace QEL
