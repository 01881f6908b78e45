// The interface for host applications: load a recognizer, give it grammars and sound, and take the
// words in a callback. All texts are UTF-8.
//
// Texts that a function returns stay valid until the same function is called again. Every function
// may be called in the callback, except that `orvTerminate`, `orvUnloadRecognizer` and a blocking
// `orvPause` are refused there, as they would wait for the callback itself. At
// `ORV_RECORDER_SUSPENDED` the recorder is still closing, so `orvResume` may fail.

#ifndef VEVEZUROZ_H
#define VEVEZUROZ_H

#ifdef __cplusplus
extern "C" {
#endif

enum {
    ORV_THREAD_STARTED = 0,
    ORV_THREAD_ENDED = 1,
    ORV_RECORDER_RESUMED = 2,
    ORV_RECORDER_SUSPENDED = 3, /* the recorder's error code */
    ORV_UTTERANCE_STARTED = 4,  /* the time in milliseconds */
    ORV_UTTERANCE_ENDED = 5,    /* the time in milliseconds */
    ORV_UTTERANCE_TOO_LONG = 6,
    ORV_UTTERANCE_TOO_LOUD = 7,
    ORV_RESULT_CREATED = 8,
    ORV_RESULT_UPDATED = 9,   /* what was heard so far */
    ORV_RESULT_ACCEPTED = 10, /* the result */
    ORV_RESULT_REJECTED = 11, /* the reason */
    ORV_SERVER_NOT_FOUND = 12,
    ORV_CANNOT_CONNECT = 13,
    ORV_VERSION_REFUSED = 14,
    ORV_CONNECTION_REFUSED = 15,
    ORV_CONNECTING_CANCELLED = 16,
    ORV_CONNECTED = 17,
    ORV_CANNOT_SEND = 18,
    ORV_CANNOT_RECEIVE = 19,
    ORV_DISCONNECTED = 20,
    ORV_NOTIFICATION = 21
};

/* The bits of `orvSetMode`: what is recognized and what results hold. */
enum {
    ORV_MODE_RECOGNIZE = 0x1,        /* else utterances are only cut and logged */
    ORV_MODE_RESULTS = 0x2,          /* else each result reads "dummy" */
    ORV_MODE_ALTERNATIVES = 0x4,     /* other words that it may have been */
    ORV_MODE_CONFIDENCES = 0x8,      /* of each word */
    ORV_MODE_TIMES = 0x40,           /* of each word */
    ORV_MODE_TAGS = 0x200,           /* of up to ten parses */
    ORV_MODE_FILTER = 0x400,         /* texts go through the result text filter */
    ORV_MODE_SPOKEN_FORMS = 0x1000,  /* of each word */
    ORV_MODE_UTTERANCE = 0x4000,     /* confidence and times of the whole utterance instead */
    ORV_MODE_UPDATED_FINAL = 0x8000, /* updated results tell which words stay as they are, */
    ORV_MODE_UPDATED_CONFIDENCES = 0x10000, /* how sure each word is, */
    ORV_MODE_UPDATED_TIMES = 0x20000,       /* when it was said, */
    ORV_MODE_UPDATED_TAGS = 0x200000        /* and what the grammar makes of them */
};

/* The kinds of sound that a host can feed. */
enum {
    ORV_DATA_PCM_LSB = 1, /* 16 bits, little-endian */
    ORV_DATA_PCM_MSB = 2, /* 16 bits, big-endian */
    ORV_DATA_MU_LAW = 3,
    ORV_DATA_A_LAW = 4,
    ORV_DATA_FRAMES = 5, /* feature frames */
    ORV_DATA_COMPRESSED_FRAMES = 6,
    ORV_DATA_SPEEX = 7
};

/* The text is valid until the callback returns. */
typedef struct OrvResult {
    int state;
    const char* body; /* may be null */
} OrvResult;

typedef void (*OrvResultEvent)(OrvResult* result, void* user);

/* Without multi-threading the host calls `orvDecode` for each utterance. The message log is a file
   name, or "-" or "--" for the standard streams. Null when it failed. */
void* orvInitialize(int multiThread, const char* characterTables, const char* messageLog);
int orvTerminate(void* handle);
const char* orvGetVersion(void);
const char* orvGetInternalVersion(void);
const char* orvGetEncoding(void* handle);
int orvSetResultEvent(void* handle, OrvResultEvent callback, void* user,
                      OrvResultEvent* previousCallback, void** previousUser);

/* A file like "models/en.tn.gz", whose name has only letters, digits, '-' and '_' before ".tn". */
int orvLoadRecognizer(void* handle, const char* file);
int orvUnloadRecognizer(void* handle);
int orvResetRecognizer(void* handle);
/* Grammar files or texts, separated by '|' or, when a text holds '|', by the byte 1. */
int orvSetGrammars(void* handle, const char* grammars);
int orvHasActiveGrammars(void* handle);

int orvSetSpeedVsAccuracy(void* handle, float value);
float orvGetSpeedVsAccuracy(void* handle);
int orvSetConfidenceLevel(void* handle, float value);
float orvGetConfidenceLevel(void* handle);
int orvSetMode(void* handle, int bits);
int orvGetMode(void* handle);
int orvSetResultUpdatedInterval(void* handle, int ms);
int orvGetResultUpdatedInterval(void* handle);

/* Logs of each utterance, and of each recording with its results in a ".dat" file. In names,
   %ymd% and %hms% stand for date and time, %rcnt% and %scnt% for the counts of recordings and
   utterances, %% for '%'. Formats: 0 samples alone, 1 WAV, 2 Speex. */
int orvSetAudioLogPathName(void* handle, const char* directory);
const char* orvGetAudioLogPathName(void* handle);
int orvSetAudioLogFileName(void* handle, const char* name);
const char* orvGetAudioLogFileName(void* handle);
int orvSetAudioLogFormat(void* handle, int format);
int orvGetAudioLogFormat(void* handle);
int orvSetRecordingAudioLogPathName(void* handle, const char* directory);
const char* orvGetRecordingAudioLogPathName(void* handle);
int orvSetRecordingAudioLogFileName(void* handle, const char* name);
const char* orvGetRecordingAudioLogFileName(void* handle);
int orvSetRecordingAudioLogFormat(void* handle, int format);
int orvGetRecordingAudioLogFormat(void* handle);
const char* orvGetSegmentedAudioLogFileName(void* handle);
const char* orvGetRecordedAudioLogFileName(void* handle);

int orvSetSamplesPerSec(void* handle, int rate);
int orvGetSamplesPerSec(void* handle);
int orvSetDeviceId(void* handle, int id);
int orvGetDeviceId(void* handle, const char* name);
int orvSetDeviceName(void* handle, const char* name);
const char* orvGetDeviceName(void* handle, int id);

/* While there is a recognition server, it takes the place of the recognizer. Its properties are
   "name=value name=value": serverName ("host:port"), serverName2 (when the first one fails),
   httpServerName and proxyServerName ("user:password@host:port"), timeout (ms), timeoutEnabled,
   serverAudioFormat (SPEEX, MSB, MULAW, ALAW, FEATUREFRAME, FEATUREXFRAME or FEATUREXPFRAME),
   speexQuality (0 to 10), uniqueId, terminalInfo, terminalId ("service:user"), password and
   extension. `orvConnect` returns when a server has accepted or none will. */
int orvSetServerProperties(void* handle, const char* properties);
const char* orvGetServerProperties(void* handle);
int orvConnect(void* handle, const char* grammars);
int orvDisconnect(void* handle);
int orvIsConnecting(void* handle);
int orvIsConnected(void* handle);

int orvResume(void* handle);
int orvPause(void* handle, int cancel, int blocking);
int orvIsRecognizing(void* handle);
int orvIsActive(void* handle);
int orvGetBufferedDataByteCount(void* handle);
int orvGetBufferedUtteranceCount(void* handle);
int orvGetVolume(void* handle);
int orvGetSNR(void* handle, int kind);
int orvGetThreshold(void* handle);
int orvDecode(void* handle);
int orvCancelRecognizing(void* handle);
int orvSleep(int ms);

#ifdef __cplusplus
}
#endif

#endif
