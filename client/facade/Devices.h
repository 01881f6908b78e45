#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "client/facade/FacadeState.h"
#include "client/facade/PropertyList.h"
#include "client/recorder/IRecorder.h"
#include "client/segmenter/ISegmenter.h"

namespace ORV {

/// The recorder and the segmenter, and what the host chose for them. They are made anew when a
/// choice asks for it, but not while sound comes in. Except where said otherwise, callers hold the
/// API mutex.
class Devices {
public:
    explicit Devices(FacadeState& state) : state_(state) {}

    /// Sets who hears from all recorders and segmenters. Call it before the first of them is made;
    /// the listeners outlive them all.
    void setListeners(IRecorderListener* recorderListener, ISegmenterListener* segmenterListener) {
        recorderListener_ = recorderListener;
        segmenterListener_ = segmenterListener;
    }

    std::shared_ptr<IRecorder> allocateRecorder();
    std::shared_ptr<ISegmenter> allocateSegmenter();
    // Null while there is none. Any thread may ask.
    std::shared_ptr<IRecorder> getRecorder() const;
    std::shared_ptr<ISegmenter> getSegmenter() const;
    void dropRecorder();
    void dropSegmenter();
    /// Tells the log why a recorder doesn't start.
    void reportFailure(const IRecorder& recorder) const;
    /// Waits for the threads of recorders that were replaced, so call it without locks.
    void releaseUnusedRecorders();

    /// In samples a second; 0 for the rate that suits the recognizer.
    int setSamplesPerSec(int rate);
    int getSamplesPerSec() const { return samplesPerSec_; }
    /// Chooses the sampling rate, if the host left it open.
    void chooseRate();
    int setDeviceId(int id);
    int getDeviceId(const char* name) const;
    int setDeviceName(const char* name);
    const char* getDeviceName(int id) const;

    int setSegmenterType(const char* type);
    const std::string& getSegmenterType() const { return segmenterType_; }
    int setSegmenterProperties(const char* text);
    /// Limits the length of utterances to what a server takes, until its link ends or the host sets
    /// another limit.
    void limitUtterances(int ms);
    /// The segmenter's properties, with those that it will only take when its sound has ended.
    std::string getSegmenterProperties();
    int updateSegmenterProperties(const void* data, int byteCount);

private:
    bool isBusy() const { return state_.queue.getAudioState() != AudioState::Off; }
    /// The segmenter, unless the host has chosen another type since it was made.
    std::shared_ptr<ISegmenter> getLastingSegmenter() const;
    void addProperties(const std::string& text);
    /// Gives the segmenter the properties that wait, unless it is at work.
    void updateSegmenter();
    void update(ISegmenter& segmenter);
    /// Gives the segmenter the properties that wait, and warns of those that it refuses.
    void giveWaiting(ISegmenter& segmenter);

    FacadeState& state_;
    IRecorderListener* recorderListener_ = nullptr;
    ISegmenterListener* segmenterListener_ = nullptr;

    std::atomic<int> samplesPerSec_{0};
    int deviceId_ = -1;
    std::string deviceName_;
    std::string segmenterType_ = "G2";
    // As the host has set them. The segmenter may round them to what its rate allows.
    PropertyList properties_;
    /// Set while a segmenter was at work, which takes no properties.
    PropertyList waitingProperties_;
    std::string utteranceLimit_;  ///< The server's limit, as a property.
    bool segmenterIsOutdated_ = false;
    std::string noiseLevelProperties_[21];
    mutable std::string deviceNameAnswer_;

    mutable std::mutex mutex_;  ///< Guards these pointers.
    std::shared_ptr<IRecorder> recorder_;
    /// Recorders that were replaced: their threads may still be telling the host of their end, or
    /// have been the last to use them.
    std::vector<IRecorder*> unusedRecorders_;
    std::shared_ptr<ISegmenter> segmenter_;
};

}  // namespace ORV
