"""What a network sees of the recordings that make-frames wrote.

The recognizer takes the running mean off the cepstra. Of each cepstrum, the network sees some
cosines over the frames around one, and what it was like in the half second before them: that tells
noise from speech."""
import os
import re

import numpy


def constant(header, name):
    """Reads a constant from a C++ header, so that it has the same value here."""
    with open(f"{os.path.dirname(os.path.realpath(__file__))}/../{header}") as file:
        value = re.search(rf"constexpr \w+ {name} = ([\d.]+)f?;", file.read())[1]
    return float(value) if "." in value else int(value)


CEPSTRUM_SCALE = constant("People.h", "kFrameCepstrumScale")
CEPSTRUMN = constant("People.h", "kFrameCepstrumN")
AHEAD = 10
NEAR = 2 * AHEAD + 1
COSINEN = 8
# The network also gets the means of so many frames before these, the latest first.
BEFORE = (12, 28)
WINDOW = NEAR + sum(BEFORE)
FILTERN = COSINEN + len(BEFORE)
INPUTN = CEPSTRUMN * FILTERN
BANDN = constant("Corpus.h", "kBandN")
LOWEST_BAND = constant("Corpus.h", "kLowestBand")
HIGHEST_BAND = constant("Corpus.h", "kHighestBand")
# The settings of FeatNormMass: how many frames the first mean counts as, and after how many frames
# the mean is updated.
MEAN_MASS = constant("MakeRecognizer.h", "kFollowingMass")
MEAN_STEP = constant("MakeRecognizer.h", "kUpdateInterval")
# From the first of these versions of make-frames on, there is no noise; from the second on, there
# is no speech.
FIRST_READER = constant("Version.h", "kFirstReader")
FIRST_WITHOUT_SPEECH = constant("Version.h", "kFirstWithoutSpeech")
PHONE_STATEN = constant("PublicModel.h", "kStateN")
LIKELIHOOD_SCALE = constant("TrainedNetwork.h", "kLikelihoodScale")


def make_filters():
    place = numpy.arange(NEAR) - AHEAD
    taper = 0.54 + 0.46 * numpy.cos(numpy.pi * place / (AHEAD + 1))
    filters = numpy.zeros((FILTERN, WINDOW), numpy.float32)
    for k in range(COSINEN):
        filters[k, -NEAR:] = numpy.cos(numpy.pi * k * (place + AHEAD + 0.5) / NEAR) * taper
    end = WINDOW - NEAR
    for k, n in enumerate(BEFORE):
        filters[COSINEN + k, end - n : end] = 1
        end -= n
    return filters / numpy.sqrt((filters**2).sum(1, keepdims=True))


FILTERS = make_filters()


def make_warp(factor):
    """Changes cepstra as if the speaker's throat were shorter or longer by a factor."""
    mel = lambda hertz: 2595 * numpy.log10(1 + hertz / 700)
    hertz = lambda mels: 700 * (10 ** (mels / 2595) - 1)
    lowest, highest = mel(LOWEST_BAND), mel(HIGHEST_BAND)
    width = (highest - lowest) / (BANDN + 1)
    bands = numpy.arange(BANDN)
    heard = mel(hertz(lowest + (bands + 1) * width) * factor)
    heard = numpy.clip((heard - lowest) / width - 1, 0, BANDN - 1)
    waves = numpy.arange(CEPSTRUMN)[:, None]
    there = numpy.cos((bands + 0.5) * numpy.pi / BANDN * waves)
    back = numpy.cos((heard + 0.5) * numpy.pi / BANDN * waves) * numpy.where(waves, 2, 1) / BANDN
    return (back @ there.T).astype(numpy.float32)


def less_mean(cepstra, mean, mass):
    """Subtracts the mean of all frames before. At the beginning, `mean` counts as `mass` frames."""
    sums = numpy.cumsum(cepstra, 0)
    known = (numpy.arange(len(cepstra)) + 1) // MEAN_STEP * MEAN_STEP
    means = (sums[numpy.maximum(known - 1, 0)] + mean * mass) / (mass + known)[:, None]
    return cepstra - numpy.where((known > 0)[:, None], means, mean)


def filtered(cepstra, step=1):
    """Returns the network's inputs for every `step`th frame: first all of the first cepstrum, then
    all of the second one, and so on."""
    padded = numpy.pad(cepstra.astype(numpy.float32), ((WINDOW - 1 - AHEAD, AHEAD), (0, 0)), "edge")
    windows = numpy.lib.stride_tricks.sliding_window_view(padded, WINDOW, 0)[::step]
    return (windows.reshape(-1, WINDOW) @ FILTERS.T).reshape(-1, INPUTN)


class Recordings:
    """The recordings of make-frames. The arrays have an element for each recording. Version 0 is
    the original recording."""

    def __init__(self, folder):
        self.cepstra = numpy.memmap(f"{folder}/cepstra", "<i2", "r").reshape(-1, CEPSTRUMN)
        with open(f"{folder}/recordings") as file:
            fields = [line.split() for line in file]
        self.person, self.version, self.number, self.frameN, self.lead = (
            numpy.array([int(f[i]) for f in fields]) for i in range(5)
        )
        self.speed = numpy.array([float(f[5]) for f in fields])
        self.name = [f[6] for f in fields]
        self.starts = numpy.r_[0, numpy.cumsum(self.frameN)]
        self.as_they_are = numpy.nonzero(self.version == 0)[0]
        self.means = numpy.array([self.load(i).mean(0) for i in range(len(fields))])
        with open(f"{folder}/models") as file:
            self.models = file.read().split()
        self.silence = len(self.models) - 1
        self.labels = numpy.fromfile(f"{folder}/labels", "<i2")
        self.said = {}
        start = 0
        for i in self.as_they_are:
            self.said[self.person[i], self.number[i]] = start, start + self.frameN[i], self.lead[i]
            start += self.frameN[i]
        assert start == len(self.labels), "the labels are of other recordings"

    def load(self, i):
        frames = self.cepstra[self.starts[i] : self.starts[i + 1]]
        return frames.astype(numpy.float32) / CEPSTRUM_SCALE

    def moments_of(self, i):
        """Returns for each frame the index of its label, or -1 where nobody speaks. Labels belong
        to the original recording, which may begin earlier and have another speed."""
        if self.version[i] >= FIRST_WITHOUT_SPEECH:
            return numpy.full(self.frameN[i], -1)
        begin, end, lead = self.said[self.person[i], self.number[i]]
        if self.version[i] == 0:
            return numpy.arange(begin, end)
        place = numpy.rint((numpy.arange(self.frameN[i]) - self.lead[i]) * self.speed[i])
        found = begin + lead + place.astype(int)
        return numpy.where((place >= 0) & (found < end), found, -1)

    def labels_of(self, i):
        """Returns the model of each frame. All are -1 when the phones weren't found."""
        moments = self.moments_of(i)
        found = numpy.where(moments < 0, self.silence, self.labels[moments]).astype(numpy.int16)
        return numpy.full_like(found, -1) if (found < 0).any() else found
