/*
 * Checks what a host keeps when its recognizer is unloaded, and what its log says when loading
 * fails or falls back to another file. The tests judge by return values (1 for success, 0 for
 * refusal), by the log and by files in a temporary directory. Their steps depend on each other,
 * since files and settings from one step shape the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "base/TempDir.h"
#include "client/facade/Host.h"

namespace {

using testing::HasSubstr;
using testing::Not;

TEST(RecognizerLoaderTest, KeepsOnlyTheRateOfAnUnloadedRecognizer) {
    Host host(false);
    const QEL::TempDir directory;
    orvSetAudioLogPathName(host.handle, directory.path().c_str());
    orvSetAudioLogFileName(host.handle, "utterance");
    orvSetAudioLogFormat(host.handle, 1);
    orvSetRecordingAudioLogPathName(host.handle, directory.path().c_str());
    orvSetRecordingAudioLogFileName(host.handle, "recording.dat");
    orvSetSamplesPerSec(host.handle, 8000);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1);
    ASSERT_EQ(orvSetGrammars(host.handle, "#JSGF V1.0; grammar g; public <r> = one;"), 1);
    ASSERT_EQ(orvUnloadRecognizer(host.handle), 1);
    orvSetMode(host.handle, 0);
    host.hear(std::string(3200, '\0'));
    // Bytes 24 to 27 of a WAV header hold the sample rate, lowest byte first: 0x3E80 is 16000, not
    // the 8000 set above. The length 4 is needed because the literal contains zeros.
    EXPECT_EQ(directory.read("utterance.wav").substr(24, 4), std::string("\x80\x3E\0\0", 4));
    EXPECT_THAT(directory.read("recording.dat"), HasSubstr("# grammarFileNames=\r\n"));

    // Grammars refused here must not turn up once a recognizer is loaded again.
    EXPECT_EQ(orvSetGrammars(host.handle, "refused"), 0);
    ASSERT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 1);
    host.hear(std::string(3200, '\0'));
    EXPECT_THAT(directory.read("recording.dat"), Not(HasSubstr("refused")));
}

TEST(RecognizerLoaderTest, SaysWhyARecognizerIsNotFound) {
    Host host(true);
    const QEL::TempDir directory;
    const std::string missing = directory / "none.tn.gz";
    EXPECT_EQ(orvLoadRecognizer(host.handle, missing.c_str()), 0);
    EXPECT_THAT(host.log(), HasSubstr("[" + missing + ": No such file or directory]\n"));
    // This has to stand before the cases below, which do log warnings.
    EXPECT_THAT(host.log(), Not(HasSubstr("WARNING")));
    EXPECT_EQ(orvLoadRecognizer(host.handle, directory.write("en.v2.tn.gz", "").c_str()), 0);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: a recognizer needs a name like en-2.tn.gz ["));
    EXPECT_EQ(orvLoadRecognizer(host.handle, directory.write("en.tn", "<html>").c_str()), 0);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: this is no recognizer of this version, or damag"));
    // Now en.tn.gz exists, so asking for the empty en.v2.tn.gz, which failed above, succeeds with
    // this file instead.
    std::filesystem::copy_file(kRecognizer, directory / "en.tn.gz");
    EXPECT_EQ(orvLoadRecognizer(host.handle, (directory / "en.v2.tn.gz").c_str()), 1);
    EXPECT_THAT(host.log(), HasSubstr("WARNING: loaded " + (directory / "en.tn.gz") +
                                      " instead of " + (directory / "en.v2.tn.gz") + " ["));

    orvUnloadRecognizer(host.handle);
    // Since en.tn is a regular file, no directory can exist below it, and even a good recognizer
    // fails to load.
    host.facade().setProfilePathName((directory / "en.tn/profiles").c_str());
    EXPECT_EQ(orvLoadRecognizer(host.handle, kRecognizer), 0);
    EXPECT_THAT(host.log(), HasSubstr("or choose another directory by setProfilePathName]"));
}

}  // namespace
