/* What the interface in C lacks: following the speaker, hearing recordings, and measuring the noise
   in the room. */

#ifndef FEED_H
#define FEED_H

#ifdef __cplusplus
extern "C" {
#endif

/* Attunes the recognizer to the speaker with every accepted utterance: call it once, after
   `orvInitialize`. Without it more words are misheard in noise. Set a confidence level too, or
   noise is learnt from. Who says two or three short words again and again may be heard better
   without it. */
void followSpeaker(void* handle);

/* Has the callback told of all that is said in a recording: WAV with 16-bit, mu-law or A-law
   samples, or 16-bit samples alone at 16 kHz in a file named "*.raw". After a pause of about a
   second, what follows is a line of its own in the result. Returns 0 when the recording can't be
   heard, after a line on stderr that says why. */
int feedFile(void* handle, const char* path);

/* Listens to the room for a moment, in which nobody should speak. Call it before `orvResume`, or
   quiet speech gets lost. A fan that is turned on later is an utterance of some seconds, and then
   no more. Leave it out beside a television or loud music: after it, less is heard there. Returns 0
   when it couldn't listen, for which the message log has the reason. */
int listenToRoom(void* handle);

/* The same for sound that you feed: some 16-bit samples from before anybody speaks, at least a
   tenth of a second. Call it before `OrvDsrsRecognizer::feedDataResume`. */
int listenToNoise(void* handle, const void* samples, int byteCount);

#ifdef __cplusplus
}
#endif

#endif
