#include "client/vevezuroz.h"

#include <cstdio>

#include "base/os/linux/Thread.h"
#include "client/OrvDsrsRecognizer.h"
#include "client/facade/MessageLog.h"
#include "client/facade/Version.h"

namespace {

/// Does nothing without a handle. No exception reaches the host, which may be written in C.
template <class Result, class F>
Result call(void* handle, Result failed, F f) noexcept {
    if (!handle) return failed;
    auto& recognizer = *static_cast<OrvDsrsRecognizer*>(handle);
    try {
        return static_cast<Result>(f(recognizer));
    } catch (...) {
        recognizer.reportFailure();
        return failed;
    }
}

}  // namespace

#define ORV_CALL(failed, expression) \
    return call(handle, failed, [&](OrvDsrsRecognizer& r) { return expression; })

extern "C" {

void* orvInitialize(int multiThread, const char* characterTables, const char* messageLog) {
    try {
        return new OrvDsrsRecognizer(multiThread != 0, characterTables, messageLog);
    } catch (...) {
        // There is no message log yet.
        std::fprintf(stderr, "vevezuroz: can't start: %s\n",
                     ORV::MessageLog::currentMessage().c_str());
        return nullptr;
    }
}

int orvTerminate(void* handle) { ORV_CALL(0, r.release()); }
const char* orvGetVersion(void) { return ORV::kVersion; }
const char* orvGetInternalVersion(void) { return ORV::kInternalVersion; }
const char* orvGetEncoding(void* handle) { ORV_CALL("", r.getEncoding()); }

int orvSetResultEvent(void* handle, OrvResultEvent callback, void* user,
                      OrvResultEvent* previousCallback, void** previousUser) {
    ORV_CALL(0, r.setResultEvent(callback, user, previousCallback, previousUser));
}

int orvLoadRecognizer(void* handle, const char* file) { ORV_CALL(0, r.allocate(file)); }
int orvUnloadRecognizer(void* handle) { ORV_CALL(0, r.deallocate()); }
int orvResetRecognizer(void* handle) { ORV_CALL(0, r.resetRecognizer()); }
int orvSetGrammars(void* handle, const char* grammars) { ORV_CALL(0, r.setRuleGrammars(grammars)); }
int orvHasActiveGrammars(void* handle) { ORV_CALL(0, r.hasActiveRuleGrammars()); }

int orvSetSpeedVsAccuracy(void* handle, float value) { ORV_CALL(0, r.setSpeedVsAccuracy(value)); }
float orvGetSpeedVsAccuracy(void* handle) { ORV_CALL(-1.0f, r.getSpeedVsAccuracy()); }
int orvSetConfidenceLevel(void* handle, float value) { ORV_CALL(0, r.setConfidenceLevel(value)); }
float orvGetConfidenceLevel(void* handle) { ORV_CALL(-1.0f, r.getConfidenceLevel()); }
int orvSetMode(void* handle, int bits) { ORV_CALL(0, r.setMode(bits)); }
int orvGetMode(void* handle) { ORV_CALL(0, r.getMode()); }
int orvSetResultUpdatedInterval(void* handle, int ms) {
    ORV_CALL(0, r.setResultUpdatedInterval(ms));
}
int orvGetResultUpdatedInterval(void* handle) { ORV_CALL(0, r.getResultUpdatedInterval()); }

int orvSetAudioLogPathName(void* handle, const char* directory) {
    ORV_CALL(0, r.setAudioLogPathName(directory));
}
const char* orvGetAudioLogPathName(void* handle) { ORV_CALL("", r.getAudioLogPathName()); }
int orvSetAudioLogFileName(void* handle, const char* name) {
    ORV_CALL(0, r.setAudioLogFileName(name));
}
const char* orvGetAudioLogFileName(void* handle) { ORV_CALL("", r.getAudioLogFileName()); }
int orvSetAudioLogFormat(void* handle, int format) { ORV_CALL(0, r.setAudioLogFormat(format)); }
int orvGetAudioLogFormat(void* handle) { ORV_CALL(-1, r.getAudioLogFormat()); }
int orvSetRecordingAudioLogPathName(void* handle, const char* directory) {
    ORV_CALL(0, r.setRecordingAudioLogPathName(directory));
}
const char* orvGetRecordingAudioLogPathName(void* handle) {
    ORV_CALL("", r.getRecordingAudioLogPathName());
}
int orvSetRecordingAudioLogFileName(void* handle, const char* name) {
    ORV_CALL(0, r.setRecordingAudioLogFileName(name));
}
const char* orvGetRecordingAudioLogFileName(void* handle) {
    ORV_CALL("", r.getRecordingAudioLogFileName());
}
int orvSetRecordingAudioLogFormat(void* handle, int format) {
    ORV_CALL(0, r.setRecordingAudioLogFormat(format));
}
int orvGetRecordingAudioLogFormat(void* handle) { ORV_CALL(-1, r.getRecordingAudioLogFormat()); }
const char* orvGetSegmentedAudioLogFileName(void* handle) {
    ORV_CALL("", r.getSegmentedAudioLogFileName());
}
const char* orvGetRecordedAudioLogFileName(void* handle) {
    ORV_CALL("", r.getRecordedAudioLogFileName());
}

int orvSetServerProperties(void* handle, const char* text) {
    ORV_CALL(0, r.setServerProperties(text));
}
const char* orvGetServerProperties(void* handle) { ORV_CALL("", r.getServerProperties()); }
int orvConnect(void* handle, const char* grammars) { ORV_CALL(0, r.connect(grammars)); }
int orvDisconnect(void* handle) { ORV_CALL(0, r.disconnect(true)); }
int orvIsConnecting(void* handle) { ORV_CALL(0, r.isConnecting()); }
int orvIsConnected(void* handle) { ORV_CALL(0, r.isConnected()); }

int orvSetSamplesPerSec(void* handle, int rate) { ORV_CALL(0, r.setSamplesPerSec(rate)); }
int orvGetSamplesPerSec(void* handle) { ORV_CALL(0, r.getSamplesPerSec()); }
int orvSetDeviceId(void* handle, int id) { ORV_CALL(0, r.setDeviceId(id)); }
int orvGetDeviceId(void* handle, const char* name) { ORV_CALL(0, r.getDeviceId(name)); }
int orvSetDeviceName(void* handle, const char* name) { ORV_CALL(0, r.setDeviceName(name)); }
const char* orvGetDeviceName(void* handle, int id) {
    ORV_CALL(static_cast<const char*>(nullptr), r.getDeviceName(id));
}

int orvResume(void* handle) { ORV_CALL(0, r.resume()); }
int orvPause(void* handle, int cancel, int blocking) {
    ORV_CALL(0, r.pause(cancel != 0, blocking != 0));
}
int orvIsRecognizing(void* handle) { ORV_CALL(0, r.isRecognizing()); }
int orvIsActive(void* handle) { ORV_CALL(0, r.isActive()); }
int orvGetBufferedDataByteCount(void* handle) { ORV_CALL(-1, r.getBufferedDataByteCount()); }
int orvGetBufferedUtteranceCount(void* handle) { ORV_CALL(-1, r.getBufferedUtteranceCount()); }
int orvGetVolume(void* handle) { ORV_CALL(-1, r.getVolume()); }
int orvGetSNR(void* handle, int kind) { ORV_CALL(-1, r.getSNR(kind)); }
int orvGetThreshold(void* handle) { ORV_CALL(-1, r.getThreshold()); }
int orvDecode(void* handle) { ORV_CALL(0, r.decode()); }
int orvCancelRecognizing(void* handle) { ORV_CALL(0, r.cancelRecognizing()); }
int orvSleep(int ms) { return ms > 0 ? QEL::Thread::sleep(ms) : 0; }

}  // extern "C"
