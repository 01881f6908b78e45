"""The network in front of a recognizer's Gaussians."""
import ctypes
import multiprocessing
import sys

import numpy
import torch

from frames import FIRST_READER, INPUTN, PHONE_STATEN

# Large arrays come and go with each step. If the C library gave their memory back, training would
# take twice as long. These are M_MMAP_THRESHOLD, M_TRIM_THRESHOLD and M_TOP_PAD.
for setting, size in ((-3, 1 << 30), (-1, (1 << 31) - 1), (-2, 1 << 28)):
    ctypes.CDLL(None).mallopt(setting, size)

# Values between layers are limited to this, so that the recognizer can store them in 16 bits.
GREATEST = 8
COST_SCALE = 256  # The scale of the costs that score-phones writes.
FRAMEN = 2  # The number of frames that are judged at once.


def parallel(work, processN):
    """Calls work(i) in `processN` processes. Results must be written to shared memory."""
    processes = [
        multiprocessing.get_context("fork").Process(target=work, args=(i,)) for i in range(processN)
    ]
    for process in processes:
        process.start()
    for process in processes:
        process.join()
    if any(process.exitcode for process in processes):
        sys.exit("a process has failed")


def state_of_models(names):
    """Returns the number of the phone's state for each model. Silence is the last state."""
    states = [name.rsplit(":", 1)[0] for name in names]
    order = {state: i for i, state in enumerate(dict.fromkeys(states))}
    return numpy.array([order[state] for state in states])


class Network(torch.nn.Module):
    """Has hidden layers, and behind them the values for the Gaussians, for both frames. It learns
    to tell states and models apart. A network that only teaches others also sees `beside` pairs of
    frames before and behind each pair."""

    def __init__(self, sizes, valueN, stateN, modelN, beside=0):
        super().__init__()
        self.sizes = sizes
        self.valueN = valueN
        self.beside = beside
        inputN = 3 * INPUTN if beside else INPUTN
        self.hidden = torch.nn.ModuleList(
            torch.nn.Linear(a, b) for a, b in zip([inputN, *sizes], sizes)
        )
        for layer in self.hidden:
            torch.nn.init.kaiming_normal_(layer.weight, nonlinearity="relu")
            torch.nn.init.zeros_(layer.bias)
        self.values = torch.nn.Linear(sizes[-1], FRAMEN * valueN)
        self.states = torch.nn.Linear(valueN, stateN)
        self.models = torch.nn.Linear(valueN, modelN)

    def forward(self, x):
        """Returns the values for each frame, and the outputs of the last hidden layer for each
        pair."""
        activities = []
        for layer in self.hidden:
            x = layer(x).clamp(0, GREATEST)
            activities.append(x)
        return self.values(x).view(-1, self.valueN), activities

    def places(self, i, first, last):
        """Returns the indices of all pairs that the network sees for the pairs i. They stay within
        the recording."""
        return (
            i,
            torch.maximum(i - self.beside, torch.as_tensor(first)),
            torch.minimum(i + self.beside, torch.as_tensor(last)),
        )

    def save(self, path):
        torch.save(
            {
                "sizes": self.sizes,
                "valueN": self.valueN,
                "stateN": self.states.out_features,
                "modelN": self.models.out_features,
                "beside": self.beside,
                "weights": self.state_dict(),
            },
            path,
        )


def grow(small, sizes, valueN, beside, state_of_model):
    """Makes a network with more units that tells the same states apart as `small`. Additional
    layers copy their inputs. Its models, which may be others, begin as their states."""
    network = Network(sizes, valueN, small.states.out_features, len(state_of_model), beside)
    last = small.sizes[-1]
    with torch.no_grad():
        below = INPUTN
        for i, layer in enumerate(network.hidden):
            unitN = small.sizes[i] if i < len(small.sizes) else last
            if i < len(small.sizes):
                weights, biases = small.hidden[i].weight, small.hidden[i].bias
            else:
                weights, biases = torch.eye(last), torch.zeros(last)
            layer.weight[:unitN] = 0
            layer.weight[:unitN, :below] = weights
            layer.bias[:unitN] = biases
            below = unitN
        network.values.weight.mul_(0.1)
        weights = network.values.weight.view(FRAMEN, valueN, -1)
        weights[:, : small.valueN, :last] = small.values.weight.view(FRAMEN, small.valueN, -1)
        biases = network.values.bias.view(FRAMEN, valueN)
        biases[:, : small.valueN] = small.values.bias.view(FRAMEN, small.valueN)
        states = small.states
        for layer, those in (network.states, slice(None)), (network.models, state_of_model):
            layer.weight.mul_(0.1)
            layer.weight[:, : small.valueN] = states.weight[those]
            layer.bias.copy_(states.bias[those])
    return network


def load(path):
    stored = torch.load(path)
    network = Network(
        *(stored[name] for name in ("sizes", "valueN", "stateN", "modelN")), stored.get("beside", 0)
    )
    network.load_state_dict(stored["weights"])
    return network


class Pairs:
    """The data that make-inputs wrote. A twentieth of the people is only used for tests."""

    def __init__(self, folder):
        with open(f"{folder}/models") as file:
            self.models = file.read().split()
        self.state = torch.from_numpy(state_of_models(self.models))
        self.modelN = len(self.models)
        self.stateN = int(self.state.max()) + 1
        # Read this at once, since processes that share the open file would disturb each other.
        self.front = dict(numpy.load(f"{folder}/front.npz"))
        self.read = read = lambda name, kind, width: numpy.memmap(
            f"{folder}/{name}", kind, "c"
        ).reshape(-1, width)
        self.inputs = torch.from_numpy(read("inputs", numpy.int8, INPUTN))
        self.targets = torch.from_numpy(read("targets", "<i2", FRAMEN))
        self.person, self.version = read("origins", "<i2", 2).T
        # Find out where each recording begins.
        with open(f"{folder}/recordings") as file:
            recordings = [line.split() for line in file]
        self.starts = torch.from_numpy(numpy.fromfile(f"{folder}/starts", "<i8"))
        self.corpus = {int(fields[0]): fields[6].split("-")[0] for fields in recordings}
        known = (self.targets.numpy() >= 0).all(1)
        judges = self.person % 20 == 7
        self.learnt = numpy.nonzero(known & ~judges)[0]
        self.judging = numpy.nonzero(known & judges)[0]

    def favor(self, weights):
        """Returns the pairs to learn from. `weights` tells how often those of some corpora are
        used: "librispeech=2,commonvoice=3". "quiet" stands for pairs without noise, "silence" for
        those where nobody speaks."""
        weights = dict(weight.split("=") for weight in weights.split(",") if weight)
        by_person = numpy.array(
            [float(weights.get(self.corpus[p], 1)) for p in range(len(self.corpus))]
        )
        times = by_person[self.person[self.learnt]]
        times = times * numpy.where(
            (self.version[self.learnt] < 2) | (self.version[self.learnt] >= FIRST_READER),
            float(weights.get("quiet", 1)),
            1,
        )
        silent = (self.targets.numpy()[self.learnt] == self.modelN - 1).all(1)
        times = times * numpy.where(silent, float(weights.get("silence", 1)), 1)
        chance = numpy.random.default_rng(0).random(len(times))
        return numpy.repeat(self.learnt, (times + chance).astype(int))

    def sounds(self, some, n):
        """Returns those of the pairs `some` that are followed by enough pairs of the same person,
        so that there are n."""
        some = some[some + n <= len(self.person)]
        return some[self.person[some] == self.person[some + n - 1]]

    def load(self, i, network=None, kind=torch.float32):
        scale = float(self.front["scale"])
        if not network or not network.beside:
            return self.inputs[i].to(kind) / scale
        i = torch.as_tensor(i)
        recording = torch.searchsorted(self.starts, i, right=True)
        places = network.places(i, self.starts[recording - 1], self.starts[recording] - 1)
        return torch.cat([self.inputs[p] for p in places], 1).to(kind) / scale


class Speech:
    """Knows how phones follow each other, and so computes what may be said in a whole sound."""

    def __init__(self, pairs, folder):
        labels = numpy.fromfile(f"{folder}/labels", "<i2")
        states = pairs.state.numpy()[labels[labels >= 0]]
        stateN = pairs.stateN
        counts = numpy.full((stateN, stateN), 1e-3)
        numpy.add.at(counts, (states[:-1], states[1:]), 1)
        # Words may follow each other in any order, so behind the end of a phone any other may come.
        first = numpy.arange(0, stateN, PHONE_STATEN)
        stay = counts.diagonal().copy()
        numpy.fill_diagonal(counts, 0)
        usual = counts[:, first].sum(0) / counts[:, first].sum()
        for state in {*range(PHONE_STATEN - 1, stateN, PHONE_STATEN), stateN - 1}:
            counts[state, first] = (counts[state, first] + counts[state].sum() * usual) / 2
        numpy.fill_diagonal(counts, stay)
        self.follow = torch.from_numpy(counts / counts.sum(1, keepdims=True)).float()
        self.back = self.follow.T.contiguous()
        known = numpy.bincount(states, minlength=stateN) + 5.0
        self.frequencies = torch.from_numpy(known / known.sum()).float()

    def likely(self, scores, scale):
        """Returns for each sound and frame the probability of each state, among all that may be
        said."""
        scores = scale * (torch.log_softmax(scores, 2) - torch.log(self.frequencies))
        fits = torch.exp(scores - scores.amax(2, keepdim=True)).transpose(0, 1).contiguous()
        found = torch.empty_like(fits)
        frames = list(zip(fits.unbind(), found.unbind()))
        now = self.frequencies.expand(fits.shape[1:])
        for t, (fit, here) in enumerate(frames):
            torch.mul(now @ self.follow if t else now, fit, out=here)
            if t % 8 == 7:  # This is often enough, since the values can't become too small before.
                here /= here.sum(1, keepdim=True)
            now = here
        later = torch.ones_like(now)
        for t, (fit, here) in reversed(list(enumerate(frames))):
            here *= later
            later = (later * fit) @ self.back
            if t % 8 == 7:
                later /= later.sum(1, keepdim=True)
        return (found / found.sum(2, keepdim=True)).transpose(0, 1)
