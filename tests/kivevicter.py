#!/usr/bin/python3
"""Talks to the program kivevicter as the agent does, and as it shouldn't:  kivevicter.py PROGRAM"""

import os
import pathlib
import pwd
import shutil
import struct
import subprocess
import sys
import tempfile

EVICT, EXIT = 0x100, 0xFFFF


def text(value):
    data = value.encode()
    return b"\1" + struct.pack(">Q", len(data)) + data


def number(value):
    return struct.pack(">I", value)


def error(domain, code, description):
    facts = text("NSLocalizedDescription") + number(1) + text(description) + b"\0"
    return b"\0\1" + text(domain) + struct.pack(">q", code) + text(description) + facts


def header(uid, level=5):
    return text(str(logs)) + number(level) + number(uid)


def run(data, **options):
    """What the program answers, and its exit status."""
    result = subprocess.run([program], input=data, capture_output=True, timeout=30, **options)
    return result.stdout, result.returncode


def log():
    return "".join(file.read_text() for file in logs.glob("com.pellworth.kivevicter *.log"))


def check_conversation():
    unknown = error("KivEvicterErrorDomain", -1, "unknown command ID: 0x0001")
    # Each part has a command, its answer, and whether the program waits for arguments after the command's number.
    parts = [(number(EVICT) + text("/no/cloud"), b"\1", True), (number(1), unknown, False),
             (number(EVICT) + b"\0", b"\1", True), (number(EXIT), b"", False)]
    start = header(os.getuid())
    assert run(start + b"".join(part[0] for part in parts) + number(1))[1] == 0
    assert "skipping evict: /no/cloud" in log()

    for length in range(len(start)):
        answer, status = run(start[:length])
        assert answer.startswith(b"\0\1") and status == 1, (length, answer, status)
    before, answers = start, b""
    for command, reply, has_arguments in parts:
        for length in range(len(command)):
            answer, status = run(before + command[:length])
            assert status == (1 if has_arguments and length >= 4 else 0), (command, length, status)
            assert answer == answers, (command, length, answer)
        before += command
        answers += reply
    assert "stdin closed" in log() and "failed to read path" in log()

    # The agent has gone, so that nobody reads the answer.
    reader, writer = os.pipe()
    os.close(reader)
    command = start + number(EVICT) + b"\0"
    assert subprocess.run([program], input=command, stdout=writer, timeout=30).returncode == 1
    os.close(writer)
    assert "write error" in log()


def check_user():
    nobody, is_root = pwd.getpwnam("nobody"), os.getuid() == 0
    as_nobody = {"user": nobody.pw_uid, "group": nobody.pw_gid, "extra_groups": []} if is_root else {}
    refused = error("NSPOSIXErrorDomain", 1, "setuid: Operation not permitted")
    assert run(header(0), **as_nobody) == (refused, 1)
    if not is_root:
        return

    shutil.rmtree(logs)
    with subprocess.Popen([program], stdin=subprocess.PIPE, stdout=subprocess.PIPE, extra_groups=[0, 4]) as process:
        process.stdin.write(header(nobody.pw_uid) + number(EVICT) + b"\0")
        process.stdin.flush()
        assert process.stdout.read(1) == b"\1"
        lines = pathlib.Path(f"/proc/{process.pid}/status").read_text().splitlines()
        state = dict(line.split(":\t", 1) for line in lines)
        assert state["Uid"].split() == [str(nobody.pw_uid)] * 4, state
        assert state["Gid"].split() == [str(nobody.pw_gid)] * 4, state
        assert set(state["Groups"].split()) == set(map(str, os.getgrouplist("nobody", nobody.pw_gid))), state
    assert process.returncode == 0
    assert logs.stat().st_uid == nobody.pw_uid


# After a change of user the leak checker can't look into its own process.
os.environ["ASAN_OPTIONS"] = "detect_leaks=0"
with tempfile.TemporaryDirectory() as directory:
    os.chmod(directory, 0o777)  # for every user
    logs = pathlib.Path(directory, "logs")
    program = shutil.copy(sys.argv[1], directory)
    check_conversation()
    check_user()
