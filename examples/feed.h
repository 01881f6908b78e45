/* What a host in C needs to feed sound: the interface in C records from the microphone only. */

#ifndef FEED_H
#define FEED_H

#ifdef __cplusplus
extern "C" {
#endif

/* Has the callback told of all that is said in a recording: WAV with 16-bit, mu-law or A-law
   samples, or 16-bit samples alone at 16 kHz in a file named "*.raw". Returns 0 when it can't be
   heard, after a line on stderr that says why. */
int feedFile(void* handle, const char* path);

#ifdef __cplusplus
}
#endif

#endif
