/* Functions that the C interface lacks: they adapt to the speaker, recognise recordings, and
   measure the noise in the room. */

#ifndef FEED_H
#define FEED_H

#ifdef __cplusplus
extern "C" {
#endif

/* Lets the recognizer adapt to the speaker with every accepted utterance. Call it once, after
   `orvInitialize`. Without it, there are more errors in noise. Set a confidence level, too:
   otherwise the recognizer also learns from noise. If somebody only says two or three short words
   again and again, results may be better without it. */
void followSpeaker(void* handle);

/* Recognises a recording. The callback gets the results. The file must be a WAV file with 16-bit,
   mu-law or A-law samples, or have a name like "*.raw" and only contain 16-bit samples at 16 kHz.
   As with the microphone, each utterance has a result, and grammars can change in between. Leave a
   pause of a second between two commands: where noise fills it, both may share a result, in lines
   of their own. After `orvInitialize` with `multiThread` 0, call `orvDecode` for each utterance
   before the next recording, whose sampling rate may drop them. Returns 0 when the recording can't
   be used, and writes the reason to stderr. */
int feedFile(void* handle, const char* path);

/* Measures the noise in the room for a moment, in which nobody should speak. Call it before
   `orvResume`: otherwise quiet speech gets lost. If a fan is turned on later, it is taken for an
   utterance of some seconds, and then for noise. Beside a television or loud music, more speech is
   heard without it, but also more false commands. Returns 0 when it can't record; the message log
   has the reason. */
int listenToRoom(void* handle);

/* Does the same with samples, for hosts that feed audio themselves. Give it at least a tenth of a
   second of 16-bit samples in which nobody speaks. Call it before
   `OrvDsrsRecognizer::feedDataResume`. */
int listenToNoise(void* handle, const void* samples, int byteCount);

#ifdef __cplusplus
}
#endif

#endif
