#!/usr/bin/python3
"""Lets go wrong what can, and sees that no backup is lost:  chaos.py PATH-OF-KivAgent [SECONDS [SEED]]

One agent backs a folder up twice, plain and encrypted. Meanwhile the folder changes, the agent is killed, disks run
full, and older copies take the place of the storage location or of the agent's own files. Then all comes to rest: the
next backup must succeed and equal the folder, and nothing may be missing that any complete record needs. A seed repeats
what happens, though not to the millisecond.
"""
import contextlib
import os
import pathlib
import random
import shutil
import signal
import subprocess
import sys
import tempfile
import time

import agent
from agentapi import AgentError
from backupset import BackupSet, Checker

DISK_SIZE = 2_000_000_000  # with less than half of it free, no backup begins


class Chaos(agent.AgentTest):
    def __init__(self, seed):
        super().__init__()
        self.random = random.Random(seed)
        self.directory = pathlib.Path(tempfile.mkdtemp(prefix="kivchaos"))
        self.events = open(self.directory / "events", "w", buffering=1)
        self.ports = agent.free_port(), agent.free_port()
        self.source = self.directory / "source"
        self.disks = [self.directory / "root", self.directory / "disk"]
        for disk in self.disks:
            disk.mkdir()
            if os.geteuid() == 0:
                self.mount(disk)
        self.store = self.directory / "disk/store"
        self.store.mkdir()
        self.places = [self.store, self.directory / "root/Library"]  # that older copies can take
        for _ in range(10):
            self.change_source()
        self.start()

    def mount(self, disk):
        image = disk.with_suffix(".image")
        image.touch()
        os.truncate(image, DISK_SIZE)
        subprocess.run(["mkfs.ext4", "-q", "-m0", image], check=True)
        subprocess.run(["mount", "-o", "loop", image, disk])  # some containers can't, and then no disk runs full

    def keep(self):
        self.end(signal.SIGKILL)
        self.free_disks()
        kept = tempfile.mkdtemp(prefix="kivchaos-failed")
        subprocess.run(["cp", "-a", self.source, self.events.name, *self.disks, kept], check=True)
        print(f"What there is to look at is in {kept}", file=sys.stderr)

    def clean_up(self):
        self.end()
        for disk in filter(pathlib.Path.is_mount, self.disks):
            subprocess.run(["umount", disk], check=True)
        shutil.rmtree(self.directory)

    def note(self, text):
        print(f"{time.strftime('%T')} {text}", file=self.events)

    def live(self, seconds):
        end = time.monotonic() + seconds
        self.plans = [(self.add_plan(password, retainAll=False), password) for password in (None, "secret")]
        self.check()
        for place in self.places:
            self.copy(place)
        rounds = 0
        while time.monotonic() < end:
            rounds += 1
            for thing in self.random.choices(*zip(*THINGS.items()), k=self.random.randrange(2, 8)):
                self.note(thing.__name__)
                try:
                    thing(self)
                except AgentError as error:  # it may refuse
                    self.note(error)
                time.sleep(self.random.random() ** 3)
            self.check()
        print(f"{rounds} rounds without a fault")

    # --- What can happen ---

    def change_source(self):
        for _ in range(self.random.randrange(40)):
            self.random.choice(CHANGES)(self, self.some_path(), self.some_path())

    def start_runs(self):
        kinds = "validate", "applyRetentionRulesOnly", "cleanupOnly"
        for plan, _ in self.plans:
            kind = self.random.choice([None] * 6 + [*kinds])
            self.agent.post("/api/v1/backups/start", backupPlanId=plan["id"], **{each: each == kind for each in kinds})

    def stop_backup(self):
        self.agent.post("/api/v1/backups/stop", backupPlanId=self.random.choice(self.plans)[0]["id"])

    def thin(self):
        """Leaves the newest record only, and the data that it needs."""
        plan, _ = self.random.choice(self.plans)
        self.agent.post("/api/v1/backups/thinBackupRecords", backupPlanId=plan["id"], days=2)

    def delete_record(self):
        plan, _ = self.random.choice(self.plans)
        folder = next(iter(plan["backupFolderPlansByUUID"]))
        records = self.agent.post("/api/v1/backupRecords", storageLocationId=plan["storageLocationId"],
                                  planUUID=plan["planUUID"], backupFolderUUID=folder, limit=3)["backupRecords"]
        if records:
            date = self.random.choice(records)["creationDate"]
            self.agent.delete(f"/api/v1/backupRecords/{plan['storageLocationId']}/{plan['planUUID']}/{folder}/{date}")

    def end_agent(self):
        self.end(self.random.choice([signal.SIGKILL, signal.SIGTERM]))

    def restart(self):
        self.end_agent()
        self.start()

    def copy(self, place=None):
        place = place or self.random.choice(self.places)
        self.end_agent()
        self.free_disks()
        shutil.rmtree(f"{place}.copy", ignore_errors=True)
        shutil.copytree(place, f"{place}.copy")
        self.start()

    def swap(self):
        """A copy takes the place, and what was there is the copy."""
        place = self.random.choice(self.places)
        self.note(place)
        self.end_agent()
        place.rename(f"{place}.between")
        os.rename(f"{place}.copy", place)
        os.rename(f"{place}.between", f"{place}.copy")
        self.start()

    def fill_disk(self):
        disk = self.random.choice(self.disks)
        if disk.is_mount():
            with open(disk / "filler", "wb") as filler, contextlib.suppress(OSError):  # it may be full already
                os.posix_fallocate(filler.fileno(), 0, shutil.disk_usage(disk).free - self.random.randrange(10**6))

    def free_disks(self):
        for disk in self.disks:
            (disk / "filler").unlink(missing_ok=True)

    # --- What must be true ---

    def check(self):
        self.free_disks()
        try:
            self.agent.get("/api/v1/resumeDate")  # is answered when all runs that were asked for have begun
        except AgentError as error:  # it began on a full disk, and the service will start it again
            self.note(error)
            self.restart()
        agent.wait_for(lambda: all("finishedTime" in each for each in self.activities()), "the end of all jobs")
        for plan, password in self.plans:
            self.back_up(plan)
            self.assert_stored(plan, password=password)
            for backup_set in self.directory.glob(f"disk/*/{plan['planUUID']}"):
                checker = Checker(BackupSet(backup_set, password))
                self.note(f"{backup_set}: {checker.complete_records} complete records")
                self.assertEqual(checker.problems, [])

    # --- The source ---

    def some_path(self):
        """Few names, so that files take the places of directories, and the other way round."""
        return self.source.joinpath(*self.random.choices("abcdefgh", k=self.random.randint(1, 3)))

    def make_room(self, path):
        for each in path, *path.parents[:len(path.relative_to(self.source).parts) - 1]:
            if each.is_symlink() or each.is_file():
                each.unlink()
        if path.exists():
            shutil.rmtree(path)
        path.parent.mkdir(parents=True, exist_ok=True)

    @staticmethod
    def are_apart(path, other):
        return path != other and path not in other.parents and other not in path.parents

    def write(self, path, _):
        """Few contents, so that some come back after they were removed from the location."""
        self.make_room(path)
        content = random.Random(self.random.randrange(100))
        path.write_bytes(content.randbytes(content.choice([0, 10, 5000, 100_000, 300_000])))

    def change_in_place(self, path, _):
        if path.is_file() and path.stat().st_size:
            with open(path, "r+b") as file:
                file.write(self.random.randbytes(1))

    def remove(self, path, _):
        self.make_room(path)

    def rename(self, path, other):
        if path.exists() and self.are_apart(path, other):
            self.make_room(other)
            path.rename(other)

    def link(self, path, other):
        if path.is_file() and self.are_apart(path, other):
            self.make_room(other)
            other.hardlink_to(path)

    def symlink(self, path, other):
        self.make_room(path)
        path.symlink_to(f"nowhere/{other.name}")

    def replace_by_alike(self, path, _):
        """Another file of the same size and time."""
        if path.is_file() and not path.is_symlink():
            new, status = self.directory / "new", path.stat()
            new.write_bytes(self.random.randbytes(status.st_size))
            os.utime(new, ns=(status.st_atime_ns, status.st_mtime_ns))
            new.rename(path)


CHANGES = [Chaos.write] * 8 + [Chaos.change_in_place, Chaos.remove, Chaos.rename, Chaos.link, Chaos.symlink,
                               Chaos.replace_by_alike]
THINGS = {  # and how often
    Chaos.change_source: 5,
    Chaos.start_runs: 5,
    Chaos.restart: 3,
    Chaos.copy: 1,
    Chaos.swap: 2,
    Chaos.fill_disk: 1,
    Chaos.free_disks: 1,
    Chaos.thin: 1,
    Chaos.delete_record: 1,
    Chaos.stop_backup: 1,
}


def main(program, seconds=60, seed=None):
    seed = int(seed or random.randrange(10**6))
    print(f"seed {seed}", flush=True)
    agent.PROGRAM = program
    chaos = Chaos(seed)
    try:
        chaos.live(float(seconds))
    except BaseException:
        chaos.keep()
        raise
    finally:
        chaos.clean_up()


if __name__ == "__main__":
    own_mounts = ["unshare", "--mount"]  # which go with this program, however it ends
    if "KIV_OWN_MOUNTS" not in os.environ and subprocess.run([*own_mounts, "true"], capture_output=True).returncode == 0:
        os.environ["KIV_OWN_MOUNTS"] = "yes"
        os.execvp(own_mounts[0], [*own_mounts, sys.executable, *sys.argv])
    main(*sys.argv[1:])
