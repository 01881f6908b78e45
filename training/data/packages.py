"""What the scripts share that make recordings out of Debian's packages."""
import functools
import glob
import os
import subprocess
import tempfile

# Gone when the script ends.
scratch = tempfile.TemporaryDirectory()
# A filter of ffmpeg: a microphone hears the room before and after the words, and never complete
# silence.
IN_A_ROOM = "adelay=300:all=1, apad=pad_dur=0.3, aeval=val(0)+0.001*(2*random(0)-1)"


@functools.cache
def unpack(package):
    """Fetches a package without installing it, and returns its folder of data."""
    folder = f"{scratch.name}/{package}"
    os.mkdir(folder)
    subprocess.run(["apt-get", "-qq", "-o", "APT::Sandbox::User=root", "download", package],
                   cwd=folder, check=True)
    subprocess.run(["dpkg-deb", "-x", *glob.glob(f"{folder}/*.deb"), folder], check=True)
    return f"{folder}/usr/share"
