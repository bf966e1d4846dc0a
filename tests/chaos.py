#!/usr/bin/python3
"""Makes things go wrong, and checks that no backup is lost:  chaos.py BUILD-DIRECTORY [SECONDS [SEED [PROVIDER]]]

Or lives an ordinary life, and checks that a backup holds what was there and that old ones stay:
  chaos.py BUILD-DIRECTORY SECONDS SEED Ordinary [WHAT SHALL NOT HAPPEN...]    such as change_disks

One agent backs a folder up twice, plain and encrypted: to a disk, to an SFTP server, or to a provider of clouds.py.
Meanwhile the folder changes in every way that there is, the agent is killed, its clock moves, disks run full, its index
is damaged, older copies take the place of the storage location or of the agent's own files, plans change and go, and a
client looks at the backup sets all the time. Then all comes to rest: the next backup must succeed, it and its restore
must equal the folder, and nothing may be missing that any complete record needs. A seed repeats what happens,
though not to the millisecond.
"""
import contextlib
import ctypes
import http.client
import mmap
import os
import pathlib
import platform
import random
import shutil
import signal
import stat
import struct
import subprocess
import sys
import tempfile
import threading
import time
import types

import agent
import clouds
import earliersets
from agentapi import Agent, AgentError
from backupset import BackupSet, Checker

DISK_SIZE = 2_000_000_000  # with less than half of it free, no backup begins
CLOCK_MOVES = 4096
CLOCK = ""  # the library that moves the agent's clock
LEFT_OUT = ()  # names of things that must not happen


def write_asynchronously(descriptor, data, offset):
    """Writes as databases and virtual machines do. The kernel tells no watcher of such changes."""
    setup, destroy, submit, get_events = {"aarch64": (0, 1, 2, 4)}.get(platform.machine(), (206, 207, 209, 208))
    call = ctypes.CDLL(None, use_errno=True).syscall
    context, buffer, event = ctypes.c_ulong(), ctypes.create_string_buffer(data, len(data)), ctypes.create_string_buffer(32)
    write = struct.pack("QIIHhIQQqQII", 0, 0, 0, 1, 0, descriptor, ctypes.addressof(buffer), len(data), offset, 0, 0, 0)
    control = ctypes.create_string_buffer(write, len(write))
    call(setup, 1, ctypes.byref(context))
    submitted = call(submit, context, 1, (ctypes.c_void_p * 1)(ctypes.addressof(control)))
    assert submitted == 1 == call(get_events, context, ctypes.c_long(1), ctypes.c_long(1), event, None), ctypes.get_errno()
    call(destroy, context)


class Chaos(agent.AgentTest):
    names, sizes = "abcdefgh", [0, 10, 5000, 100_000, 300_000]  # few names, so that files take the places of directories

    def __init__(self, seed):
        super().__init__()
        self.random = random.Random(seed)
        self.plans, self.held = [], []
        self.copies = []  # of restores and downloads: the job, the folder, the set, the record or none, and the password
        self.index_is_damaged = self.copy_is_damaged = False

    def setUp(self):
        self.directory = pathlib.Path(tempfile.mkdtemp(prefix="kivchaos"))
        self.addCleanup(shutil.rmtree, self.directory)
        self.events = open(self.directory / "events", "w", buffering=1)
        self.ports = agent.free_port(), agent.free_port()
        self.source = self.directory / "source"
        self.disks = [self.directory / "root", self.directory / "disk"]
        for disk in *self.disks, self.source:  # disks of their own: the agent hears only of changes by this program
            disk.mkdir()
            if os.geteuid() == 0:
                self.mount(disk)
        self.addCleanup(self.held.clear)
        self.store = self.directory / "disk/store"
        self.store.mkdir()
        self.library = self.directory / "root/Library"
        self.places = [self.store, self.library]  # swap() puts older copies there
        # The C library guards tzset_internal() with a lock that the thread sanitizer doesn't see.
        (self.directory / "suppressions").write_text("race:tzset_internal\n")
        options = "abort_on_error=1 halt_on_error=1 print_stacktrace=1 verify_asan_link_order=0"
        self.environment = {"ASAN_OPTIONS": options, "UBSAN_OPTIONS": options,
                            "TSAN_OPTIONS": f"{options} suppressions={self.directory}/suppressions"}
        self.clock = open(self.directory / "clock", "wb", buffering=0)
        self.clock.truncate(CLOCK_MOVES * 16)
        if os.path.exists(CLOCK):
            self.environment |= {"LD_PRELOAD": CLOCK, "MOVED_CLOCK": self.clock.name}
        for _ in range(10):
            self.change_source()
        self.addCleanup(lambda: self.end())
        self.start()
        ended = threading.Event()
        looker = threading.Thread(target=self.look, args=(ended,))
        looker.start()
        self.addCleanup(lambda: (ended.set(), looker.join()))

    def mount(self, disk):
        image = disk.with_suffix(".image")
        image.touch()
        os.truncate(image, DISK_SIZE)
        subprocess.run(["mkfs.ext4", "-q", "-m0", image], check=True)
        # In some containers nothing can be mounted, and then no disk runs full.
        if subprocess.run(["mount", "-o", "loop", image, disk]).returncode == 0:
            self.addCleanup(subprocess.run, ["umount", disk], check=True)

    def keep(self):
        self.end(signal.SIGKILL)
        self.free_disks()
        kept = tempfile.mkdtemp(prefix="kivchaos-failed")
        subprocess.run(["cp", "-a", self.source, self.events.name, *self.disks, kept], check=True)
        print(f"What there is to look at is in {kept}", file=sys.stderr)

    def note(self, text):
        print(f"{time.strftime('%T')} {text}", file=self.events)

    def live(self, seconds):
        end = time.monotonic() + seconds
        location = self.add_location()
        self.plans = [(self.add_plan(password, location=location, retainAll=False), password) for password in (None, "secret")]
        self.check()
        for place in self.places:
            self.copy(place)
        rounds = 0
        while time.monotonic() < end:
            rounds += 1
            for thing in self.random.choices(*zip(*THINGS.items()), k=self.random.randrange(2, 8)):
                self.note(thing.__name__)
                try:
                    getattr(self, thing.__name__)()
                except AgentError as error:  # the agent may refuse the request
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

    def some_record(self):
        plan, _ = self.random.choice(self.plans)
        folder = next(iter(plan["backupFolderPlansByUUID"]))
        records = self.agent.post("/api/v1/backupRecords", storageLocationId=plan["storageLocationId"],
                                  planUUID=plan["planUUID"], backupFolderUUID=folder, limit=3)["backupRecords"]
        return plan, self.random.choice(records or [None])

    def delete_record(self):
        plan, record = self.some_record()
        if record:
            self.agent.delete(f"/api/v1/backupRecords/{plan['storageLocationId']}/{plan['planUUID']}/"
                              f"{record['backupFolderUUID']}/{record['creationDate']}")

    def start_restore(self):
        plan, record = self.some_record()
        if record:
            self.restore_record(plan, record["relativePath"])

    def restore_record(self, plan, path):
        folder = tempfile.mkdtemp(prefix="restored", dir=self.directory) + "/new"
        activity = self.agent.post(
            "/api/v2/restore", storageLocationId=plan["storageLocationId"], planUUID=plan["planUUID"],
            backupRecordRelativePath=path, selectedRelativePaths=["/"], overwriteExistingFiles=True,
            destinationParams={"path": folder, "restoreOption": "folder"})
        self.copies.append((activity["uuid"], folder, plan["planUUID"], path, None))

    def start_download(self):
        plan, password = self.random.choice(self.plans)
        folder = tempfile.mkdtemp(prefix="downloaded", dir=self.directory)
        activity = self.agent.post("/api/v1/backupSets/download", storageLocationId=plan["storageLocationId"],
                                   backupSetUUID=plan["planUUID"], destination=folder)
        self.copies.append((activity["uuid"], folder, plan["planUUID"], None, password))

    def edit_plan(self):
        """Changes a plan, perhaps while it runs."""
        number = self.random.randrange(len(self.plans))
        plan, password = self.plans[number]
        changes = {"keepDeletedFiles": [True, False], "useBuzhash": [True, False], "threadCount": [1, 4, 20],
                   "budgetGB": [None, 0.0001, 0.002], "retainHours": [0, 24], "retainAll": [True, False, False]}
        key = self.random.choice(sorted(changes))
        plan = plan | {key: self.random.choice(changes[key])}
        self.note(f"{key}: {plan[key]}")
        self.plans[number] = self.agent.put("/api/v1/backups", **plan), password

    def delete_plan(self):
        self.agent.delete(f"/api/v1/backups/{self.random.choice(self.plans)[0]['id']}")

    def find_plan(self, plan, password):
        """Returns the plan as the agent knows it, perhaps from older files. If it was deleted, a new one takes its set."""
        def find():
            return next((each for each in self.agent.get("/api/v1/backups/all")
                         if each["active"] and each["planUUID"] == plan["planUUID"]), None)
        if not find():
            self.agent.post("/api/v1/other_backups/adopt", storageLocationId=plan["storageLocationId"],
                            planUUID=plan["planUUID"], encryptionPassword=password or "")
        return find()

    def change_password(self):
        """The agent is killed meanwhile, and must know the keys all the same."""
        number, (plan, password) = self.random.choice([*enumerate(self.plans)])
        if not password:
            return
        self.calm_down()
        change = {"backupPlanId": plan["id"], "encryptionPassword": f"secret {self.random.random()}"}
        killer = threading.Timer(self.random.random() / 2, self.process.kill)
        killer.start()
        with contextlib.suppress(AgentError, OSError, ValueError, http.client.HTTPException):
            self.agent.post("/api/v1/backups/setEncryptionPassword", **change)
        killer.join()
        self.restart()
        self.agent.post("/api/v1/backups/setEncryptionPassword", **change)
        self.plans[number] = plan, change["encryptionPassword"]
        for place in self.places:  # older copies have other keys
            self.copy(place)

    def lose_store(self):
        """Somebody renames the store for a moment, or pulls a plug."""
        self.store.rename(f"{self.store}.lost")
        time.sleep(self.random.random())
        os.rename(f"{self.store}.lost", self.store)

    def end_agent(self):
        status = self.end(self.random.choice([signal.SIGKILL, signal.SIGTERM]))
        # 1 says that the agent could not begin, as on a full disk. Any other status is a crash, or a sanitizer's finding.
        self.assertIn(status, (0, 1, -signal.SIGKILL))

    def restart(self):
        self.end_agent()
        self.start()

    def copy(self, place=None):
        place = place or self.random.choice(self.places)
        self.end_agent()
        self.free_disks()
        shutil.rmtree(f"{place}.copy", ignore_errors=True)
        shutil.copytree(place, f"{place}.copy")
        if place == self.library:
            self.copy_is_damaged = self.index_is_damaged
        self.start()

    def swap(self):
        """Exchanges a place with its older copy."""
        place = self.random.choice(self.places)
        self.note(place)
        self.end_agent()
        place.rename(f"{place}.between")
        os.rename(f"{place}.copy", place)
        os.rename(f"{place}.between", f"{place}.copy")
        if place == self.library:
            self.index_is_damaged, self.copy_is_damaged = self.copy_is_damaged, self.index_is_damaged
        self.start()

    def swap_index(self):
        """Only the index comes from the older copy."""
        self.end_agent()
        self.free_disks()
        for copy in pathlib.Path(f"{self.library}.copy").rglob("backupset.db"):
            index = self.library / copy.relative_to(f"{self.library}.copy")
            index.parent.mkdir(parents=True, exist_ok=True)  # a client may have cleared the cache
            for suffix in "", "-wal", "-shm":
                pathlib.Path(f"{index}{suffix}").unlink(missing_ok=True)
                if os.path.exists(f"{copy}{suffix}"):
                    shutil.copy2(f"{copy}{suffix}", f"{index}{suffix}")
        self.index_is_damaged |= self.copy_is_damaged
        self.start()

    def damage_index(self):
        """Destroys some pages of the index, perhaps while it is in use."""
        is_in_use = self.random.random() < 0.5
        if not is_in_use:
            self.end_agent()
        for index in self.library.rglob("backupset.db"):
            with contextlib.suppress(FileNotFoundError), open(index, "r+b") as file:  # a client may clear the cache
                for _ in range(self.random.randrange(4)):
                    file.seek(4096 * self.random.randrange(1 + os.fstat(file.fileno()).st_size // 4096))
                    file.write(self.random.choice([bytes(4096), self.random.randbytes(4096)]))
        self.index_is_damaged = True
        if not is_in_use:
            self.start()

    def move_clock(self):
        if "MOVED_CLOCK" in self.environment:
            ahead = self.random.choice([0, 0, 3, -3, 700, -700, 90_000, -90_000, 10**6])
            self.note(f"{ahead} seconds")
            self.clock.write(struct.pack("qq", time.time_ns(), ahead * 10**9))
            Agent.clock_error = ahead

    def trouble_service(self):
        pass

    def fill_disk(self):
        disk = self.random.choice(self.disks)
        if disk.is_mount():
            with open(disk / "filler", "wb") as filler, contextlib.suppress(OSError):  # it may be full already
                os.posix_fallocate(filler.fileno(), 0, shutil.disk_usage(disk).free - self.random.randrange(10**6))

    def free_disks(self):
        for disk in self.disks:
            (disk / "filler").unlink(missing_ok=True)

    def look(self, ended):
        """Makes the requests of a client that shows the sets."""
        while not ended.wait(0.1):
            for plan, password in self.plans:
                about = {"storageLocationId": plan["storageLocationId"], "planUUID": plan["planUUID"]}
                folder = next(iter(plan["backupFolderPlansByUUID"]))
                with contextlib.suppress(AgentError, OSError, ValueError, http.client.HTTPException):
                    self.agent.get(f"/api/v1/backupSummariesByBackupSetUUID?storageLocationId={plan['storageLocationId']}")
                    self.agent.post("/api/v1/backupRecords", backupFolderUUID=folder, limit=10, **about)
                    if random.random() < 0.1:
                        self.agent.post("/api/v2/startSearch", searchText="a")
                    self.agent.post("/api/v2/searchResults")
                    if random.random() < 0.05:
                        self.agent.post("/api/v1/storageLocations/clearCache", storageLocationId=plan["storageLocationId"])

    # --- What must be true ---

    def fetch(self):
        """Brings what the provider has to self.store."""

    def back_up(self, plan, may_fail=False):
        known = {each["uuid"] for each in self.activities(plan)}
        self.start_backup(plan)
        new = agent.wait_for(lambda: {each["uuid"] for each in self.activities(plan)} - known, "the start of a backup")
        ended = self.wait_for_end(new.pop())
        if not may_fail:
            # A budget must wait when an older copy has taken the place and nobody knows any more what the new records need.
            waits = "The budget is exceeded, and can't be enforced" in pathlib.Path(ended["activityLogPath"]).read_text()
            self.assertEqual((ended["errorCount"], ended.get("aborted", False)), (int(waits), False), ended)

    @staticmethod
    def differences(backup_set, node, folder):
        """Leaves out whole seconds of changed times, which come from the agent's clock."""
        return [each for each in backup_set.compare(node, str(folder)) if "modificationTime_sec" not in each]

    def check_copies(self):
        """Checks what restores and downloads have made. Returns how many ended without an error."""
        ended = {each["uuid"] for each in self.activities() if not each["errorCount"] and not each.get("aborted")}
        good = [copy for copy in self.copies if copy[0] in ended]
        passwords = {plan["planUUID"]: password for plan, password in self.plans}
        for _, folder, set_uuid, path, password in good:
            if not path:
                self.assertEqual(Checker(BackupSet(f"{folder}/{set_uuid}", password)).problems, [])
            elif os.path.exists(f"{self.store}{path}"):
                backup_set = BackupSet(self.store / set_uuid, passwords[set_uuid])
                if node := backup_set.record(path).get("node"):  # earliersets.py checks records of version 5
                    self.assertEqual(self.differences(backup_set, node, folder), [])
        for _, folder, *_ in self.copies:
            shutil.rmtree(folder, ignore_errors=True)  # a failed restore may have made none
        self.note(f"{len(good)} of {len(self.copies)} copies are good")
        self.copies.clear()
        return len(good)

    def calm_down(self):
        self.free_disks()

    def check(self):
        self.calm_down()
        try:
            self.agent.get("/api/v1/resumeDate")  # the answer comes when all requested runs have begun
        except AgentError as error:  # the agent began on a full disk; its service would start it again
            self.note(error)
            self.restart()
        agent.wait_for(lambda: all("finishedTime" in each for each in self.activities()), "the end of all jobs")
        self.fetch()
        self.check_copies()
        self.plans = [(self.find_plan(plan, password), password) for plan, password in self.plans]
        for plan, password in self.plans:
            if self.index_is_damaged:  # a run may find that out only on its way
                self.back_up(plan, may_fail=True)
            self.fetch()
            own = self.store / plan["planUUID"]
            known = BackupSet(own, password).record_paths() if own.exists() else []
            self.back_up(plan)
            self.fetch()
            backup_set = BackupSet(own, password)
            # A run that finds nothing new stores no record.
            records = [path for path in backup_set.record_paths() if path not in known] or backup_set.record_paths()
            nodes = {path: record["node"] for path in records
                     if (record := backup_set.record(path))["isComplete"] and "node" in record}
            differences = [self.differences(backup_set, node, self.source) for node in nodes.values()]
            self.assertIn([], differences)
            path, *_ = nodes
            self.restore_record(plan, path)
            self.wait_for_end(self.copies[0][0])
            self.assertEqual(self.check_copies(), 1)
            for each in self.directory.glob(f"disk/*/{plan['planUUID']}"):
                checker = Checker(BackupSet(each, password))
                self.note(f"{each}: {checker.complete_records} complete records")
                self.assertEqual(checker.problems, [])
        self.index_is_damaged = False

    # --- The source ---

    def some_path(self, directory=None):
        return (directory or self.source).joinpath(*self.random.choices(self.names, k=self.random.randint(1, 3)))

    def some_file(self):
        files = [path for path in self.source.rglob("?") if path.is_file() and path.stat().st_size]
        return self.random.choice(sorted(files)) if files else None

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
        """There are few contents, so that some come back after they were removed from the location."""
        self.make_room(path)
        content = random.Random(self.random.randrange(100))
        path.write_bytes(content.randbytes(content.choice(self.sizes)))

    def change_in_place(self, *_):
        if path := self.some_file():
            status = path.stat()
            self.change_byte(path)
            if self.random.randrange(2):  # some programs put the time back
                os.utime(path, ns=(status.st_atime_ns, status.st_mtime_ns))

    def change_byte(self, path):
        with open(path, "r+b") as file:
            file.write(self.random.randbytes(1))

    def remove(self, path, _):
        self.make_room(path)

    def change_linked(self, _, other):
        """Changes a file through one of its names, which is then replaced or removed at once."""
        linked = [each for each in sorted(self.source.rglob("*")) if each.is_file() and each.lstat().st_nlink > 1]
        if linked:
            path = self.random.choice(linked)
            self.change_byte(path)
            self.random.choice([Chaos.write, Chaos.remove, Chaos.rename])(self, path, other)

    def hold(self, *_):
        """Keeps a file open, whatever becomes of its name."""
        if path := self.some_file():
            file = open(path, "r+b", buffering=0)
            self.held.append((file, mmap.mmap(file.fileno(), 0)))
        if len(self.held) > 5:
            del self.held[self.random.randrange(5)]

    def change_held(self, *_):
        if self.held:
            file, mapped = self.random.choice(self.held)
            at, byte = self.random.randrange(len(mapped)), self.random.randbytes(1)
            way = self.random.choice(["map", "descriptor", "asynchronous"])
            if way == "map":
                mapped[at:at + 1] = byte
            elif way == "descriptor":
                os.pwrite(file.fileno(), byte, at)
            else:
                write_asynchronously(file.fileno(), byte, at)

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
        """Another file of the same size and time takes the place."""
        if path.is_file() and not path.is_symlink():
            new, status = self.source / "new", path.stat()
            new.write_bytes(self.random.randbytes(status.st_size))
            os.utime(new, ns=(status.st_atime_ns, status.st_mtime_ns))
            new.rename(path)


class InCloud:
    """To be inherited before a provider's class and Chaos."""

    def setUp(self):
        super().setUp()
        self.places.remove(self.store)

    def lose_store(self):
        pass

    def trouble_service(self):
        kind = self.random.choice(["refuse", "cutBefore", "cutAfter", "cutBody"])
        self.ask("PUT", "/faults", [{"kind": kind, "every": self.random.randrange(2, 30)}])
        self.ask("PUT", "/delay", self.random.choice([0, 0, 50, 300]))
        self.ask("PUT", "/lateness", self.random.choice([0, 0, 2000, 10_000]))

    def fetch(self):
        self.rclone("sync", self.remote, self.store)

    def calm_down(self):
        self.ask("PUT", "/faults", [])
        self.ask("PUT", "/delay", 0)
        self.ask("PUT", "/lateness", 0)
        super().calm_down()


class SFTP(Chaos):
    add_location = Chaos.add_sftp_location

    def trouble_service(self):
        """Connections break."""
        server = self.sftp_server.pid
        for session in pathlib.Path(f"/proc/{server}/task/{server}/children").read_text().split():
            with contextlib.suppress(ProcessLookupError):  # the session has just ended
                os.kill(int(session), signal.SIGKILL)


class Earlier(Chaos):
    """Goes on with backup sets of versions 5 and 6.0."""

    def add_plan(self, password, location, **_):
        if password:
            made = earliersets.call("kiv5", self.store, self.source, "--password", password, "--backups", 5)
        else:
            made = earliersets.call("kiv60", self.store, self.source, "--disk", "ROOT", "--select", self.source)
        plan = {"planUUID": made.get("planUUID") or made["computerUUID"], "storageLocationId": location["id"]}
        # When the clock moves, the plan's own hourly run would take the place of one that is waited for.
        self.back_up(self.agent.put("/api/v1/backups", id=self.find_plan(plan, password)["id"], scheduleJSON={"type": "Manual"}))
        return self.find_plan(plan, password)  # after this backup, the plan has its folders


class Ordinary(Chaos):
    """An ordinary life of many months: plans start by themselves, old backups go by the rules of README.md, disks come and
    go, directories are moved, the power fails, the clock is wrong for a while. Time jumps to the next moment when a backup
    is due. Two promises are checked each time: a complete record without errors holds everything that was there all the time,
    and nothing that a rule keeps is gone.
    """
    names, sizes = "abcd", [0, 10, 5000]
    inner_disks = "card", "photos"

    def setUp(self):
        os.environ["TZ"] = self.random.choice(["UTC", "Europe/Berlin", "America/New_York"])
        time.tzset()
        self.devices = {}  # of the disks, by their places
        self.records = {}  # all complete ones that were ever seen, by the backup disk and their paths
        self.whole = {}  # by the backup disk, as last seen: records that still show the inner disks, and whole ones
        self.trees = {}
        self.states = []  # of the source, while a backup runs
        self.clock_error = self.calm_rounds = 0
        super().setUp()
        self.away = self.directory / "disk/away"

    def look(self, ended):
        pass

    def start(self):
        super().start()
        time.sleep(0.6)  # after a jump of the clock, requests would seem older than the agent, and be refused

    # --- Disks ---

    def make_disk(self, name):
        """Returns its device. The agent would take one that is called /dev/loop for a mounted image."""
        image = self.directory / f"{name}.image"
        image.touch()
        os.truncate(image, DISK_SIZE)
        subprocess.run(["mkfs.ext4", "-q", "-m0", image], check=True)
        loop = subprocess.check_output(["losetup", "--find", "--show", image], text=True).strip()
        self.addCleanup(subprocess.run, ["losetup", "--detach", loop], check=True)
        device = pathlib.Path(f"/dev/{self.directory.name}-{name}")
        os.mknod(device, stat.S_IFBLK | 0o600, os.stat(loop).st_rdev)
        self.addCleanup(device.unlink)
        return device

    def mount(self, place):
        self.devices[place] = self.make_disk(place.name)
        self.addCleanup(self.unplug, place)
        self.plug(place)
        if place == self.source:
            for inner in self.inner_disks:
                (place / inner).mkdir()
                self.mount(place / inner)

    def plug(self, place):
        subprocess.run(["mount", self.devices[place], place], check=True)

    def unplug(self, place):
        for each in sorted(self.devices, reverse=True):  # disks within it first
            if each.is_relative_to(place) and each.is_mount():
                subprocess.run(["umount", "--lazy", each], check=True)

    def source_disks(self):
        return [place for place in sorted(self.devices) if place.is_relative_to(self.source)]

    def present_disks(self):
        return [place for place in self.source_disks() if place.is_mount()]

    # --- Time ---

    def now(self):
        """By the agent's clock."""
        return time.time() + Agent.clock_error

    def set_clock(self, date):
        since = time.time_ns()
        ahead = int(date * 10**9) - since
        self.clock.write(struct.pack("qq", since, ahead))
        Agent.clock_error = ahead / 10**9

    def next_due(self, after):
        """Returns the next date when a plan is due, and the plans that are due then."""
        minute = int(after // 60) + 1
        while not (plans := [plan for plan, _ in self.plans if self.is_due(plan["scheduleJSON"], minute)]):
            minute += 1
        return minute * 60, plans

    @staticmethod
    def is_due(schedule, minute):
        if schedule["type"] == "Hourly":
            return minute % (60 * schedule["everyHours"]) == schedule["minutesAfterHour"]
        date = time.localtime(minute * 60)
        return (time.strftime("%H:%M", date) == schedule["timeOfDay"] and
                schedule.get("dayOfWeek") in (None, agent.DAYS[date.tm_wday]))

    # --- What can happen ---

    def change_source(self):
        """Changes something on each disk, so that every backup finds something new."""
        for disk in self.present_disks():
            for _ in range(self.random.randrange(4)):
                change = self.random.choice([Chaos.write] * 3 + [Chaos.link, Chaos.rename, Chaos.remove])
                change(self, self.some_path(disk), self.some_path(disk))
            (disk / "date").write_text(str(self.now()))

    def move_directories(self):
        """Moves a directory away, and sometimes another one into its place."""
        for disk in self.present_disks():
            directories = [path for path in sorted(disk.glob("?")) if path.is_dir()]
            if directories:
                old = self.random.choice(directories)
                shutil.rmtree(disk / "old", ignore_errors=True)
                old.rename(disk / "old")
                new = self.random.choice(directories)
                if new != old:
                    new.rename(old)

    def change_disks(self):
        for disk in self.source_disks():
            if disk.is_mount() and self.random.randrange(8 if disk == self.source else 3) == 0:
                self.unplug(disk)
            elif disk.is_dir() and not disk.is_mount():
                self.plug(disk)

    def change_backup_disk(self):
        disk = self.store.parent
        self.unplug(disk)
        self.devices[disk], self.other_device = self.other_device, self.devices[disk]
        self.plug(disk)
        self.look_at_backups()  # a record may have been stored just before this disk went, months ago

    def lose_power(self):
        self.end(signal.SIGKILL)
        self.start()

    def take_parts_away(self):
        """Takes away records and packs for a while: any, or the newest."""
        files = [path for path in sorted(self.files_in(self.store)) if path.endswith((".backuprecord", ".pack"))]
        files.sort(key=lambda path: os.path.getmtime(f"{self.store}{path}"))
        count = min(len(files), self.random.choice([1, 5, 50]))
        self.move(self.random.choice([self.random.sample(files, count), files[-count:]]), self.store, self.away)

    def bring_parts_back(self):
        files = self.files_in(self.away)
        self.move(files, self.away, self.store)
        return files

    @staticmethod
    def move(files, place, other):
        for path in files:
            os.makedirs(os.path.dirname(f"{other}{path}"), exist_ok=True)
            os.rename(f"{place}{path}", f"{other}{path}")

    def set_clock_wrong(self):
        error = self.random.choice([-20, -5, -1, 1, 5, 20]) * HOUR
        self.note(f"{error} seconds")
        self.correct_clock(error)

    def correct_clock(self, by):
        self.clock_error += by
        restarts = self.random.randrange(4) > 0
        if restarts:
            self.end()
        self.set_clock(self.now() + by)
        if restarts:
            self.start()
        else:
            time.sleep(11)  # until the agent has compared its clocks, and begun what is overdue now
        agent.wait_for(self.have_run, "overdue backups")

    def calm_down(self):
        for disk in self.source_disks():
            if not disk.is_mount():
                self.plug(disk)
        self.bring_parts_back()
        if self.clock_error:
            self.correct_clock(-self.clock_error)

    def is_calm(self):
        return self.present_disks() == self.source_disks() and not self.clock_error and not self.files_in(self.away)

    def happen(self, things):
        for thing in self.random.choices(*zip(*things.items()), k=self.random.choice([0, 0, 1, 1, 2])):
            if thing.__name__ not in LEFT_OUT:
                self.note(thing.__name__)
                thing(self)
                self.states.append(self.source_files())

    # --- What must be true ---

    def live(self, seconds):
        end = time.monotonic() + seconds
        location = self.add_location()
        rules = {rule: count for rule, (count, _) in RULES.items()}
        for folder in self.source, self.source / "photos":
            schedule = self.random.choice(SCHEDULES)
            self.note(f"{folder}: {schedule}")
            self.plans.append((self.add_plan(folder=folder, schedule=schedule, location=location, retainAll=False,
                                             threadCount=1, cpuUsage=self.random.choice([5, 100]), **rules), None))
            self.back_up(self.plans[-1][0])
        other = self.directory / "other"  # the second backup disk, which takes turns with the first
        other.mkdir()
        self.mount(other)
        shutil.copytree(self.store, other / "store")
        self.unplug(other)
        self.other_device = self.devices.pop(other)
        begin, rounds = self.now(), 0
        while time.monotonic() < end:
            rounds += 1
            self.live_on()
        self.calm_down()
        for folder in self.store.iterdir():
            self.assertEqual(Checker(BackupSet(folder)).problems, [])
        print(f"{rounds} backups in {(self.now() - begin) / DAY:.0f} days without a fault")

    def live_on(self):
        """Jumps to the next moment when a backup is due, and checks the backup."""
        self.happen(BETWEEN_BACKUPS)
        self.change_source()
        date, plans = self.next_due(self.now() + self.random.choice([0] * 6 + [8 * HOUR] * 3 + [2 * DAY, 15 * DAY]))
        self.note(time.strftime("%F %T", time.localtime(date)))
        self.look_at_backups()
        self.states = [self.source_files()]
        earlier = {each["uuid"] for each in self.activities()}
        self.calm_rounds = self.calm_rounds + 1 if self.is_calm() else 0
        self.set_clock(date - 0.05)
        if self.random.randrange(3) == 0:
            agent.wait_for(lambda: {each["uuid"] for each in self.activities()} - earlier, "the start of a backup")
            time.sleep(self.random.random() ** 2 * 0.5)
            self.process.send_signal(signal.SIGSTOP)  # the computer sleeps
            self.happen(DURING_BACKUPS)
            self.process.send_signal(signal.SIGCONT)
            self.calm_rounds = 0
        agent.wait_for(lambda: self.have_run(plans, date, earlier), f"the backups of {date}")

        self.states.append(self.source_files())
        had = self.whole[self.backup_disk()]
        new = self.look_at_backups()
        # A run that is tried again is no activity at first, and may last into the next round.
        begun = {each["backupSetUUID"]: each["createdTime"] for each in self.activities() if each["createdTime"] >= date - 1}
        for record in new.values():
            if not record.has_errors and record.made >= begun.get(record.path.split("/")[1], float("inf")):
                self.check_files(record, had)
        self.check_kept(had[1], self.whole[self.backup_disk()][1])
        if self.calm_rounds > 1:
            for plan in plans:
                ended = next(each for each in self.activities(plan) if each["uuid"] not in earlier)
                if ended["createdTime"] < date - 1:  # one that was tried again has read files while they changed
                    continue
                self.assertEqual((ended["errorCount"], ended.get("aborted", False)), (0, False), ended)
                self.assertIn(plan["planUUID"], [path.split("/")[1] for path in new])

    def activities(self, plan=None):
        activities = self.agent.get("/api/v1/activities/all?limit=50")  # those from a clock that was ahead come first
        return [each for each in activities if not plan or each.get("backupPlanDbId") == plan["id"]]

    def have_run(self, plans=(), date=0, earlier=()):
        self.agent.get("/api/v1/resumeDate")  # the answer comes when all requested runs have begun
        activities = self.activities()
        return all("finishedTime" in each for each in activities) and {plan["id"] for plan in plans} <= {
            each["backupPlanDbId"] for each in activities if each["uuid"] not in earlier and each["finishedTime"] >= date}

    def source_files(self):
        """The identity and content of each file, by its disk, if that is there, and by its path."""
        disks = {disk: {} for disk in self.present_disks()}
        for directory, _, names in os.walk(self.source):
            for path in (f"{directory}/{name}" for name in names):
                status = os.stat(path)
                identity = status.st_dev, status.st_ino, status.st_mtime_ns
                disks[self.disk_of(path)][path] = identity, pathlib.Path(path).read_bytes()
        return disks

    def disk_of(self, path):
        return [disk for disk in self.source_disks() if path.startswith(f"{disk}/")][-1]

    @staticmethod
    def files_in(place):
        return {f"{directory}/{name}".removeprefix(str(place)) for directory, _, names in os.walk(place) for name in names}

    def backup_disk(self):
        return self.devices[self.store.parent]

    def look_at_backups(self):
        """Returns the records that are new."""
        known, new = self.records.setdefault(self.backup_disk(), {}), {}
        away = self.bring_parts_back()
        for folder in self.store.iterdir():
            backup_set = BackupSet(folder)
            for path in backup_set.record_paths():
                if path not in known and (record := backup_set.record(path))["isComplete"]:
                    files, needed = self.read_tree(backup_set, record["node"])
                    disks = [child for name, child in backup_set.children(record["node"]).items() if name in self.inner_disks]
                    trees = {node["treeBlobLoc"]["relativePath"] for node in [record["node"], *disks]}
                    new[path] = types.SimpleNamespace(
                        path=path, made=record["creationDate"], folder=record["localPath"],
                        has_errors=bool(record["backupRecordErrors"]),
                        files={f"{record['localPath']}/{name}": data for name, data in files.items()},
                        needed=needed | {path}, needed_for_disks=trees | {path})
        self.move(away, self.store, self.away)
        known |= new
        there = self.files_in(self.store)
        self.whole[self.backup_disk()] = [
            {path: record for path, record in known.items() if record.needed_for_disks <= there},
            {path: record for path, record in known.items() if record.needed <= there | away}]
        return new

    def read_tree(self, backup_set, node):
        """The files below a directory, and all that is needed to read them."""
        loc = node["treeBlobLoc"]
        key = loc["relativePath"], loc["offset"]
        if key not in self.trees:
            files, needed = {}, {loc["relativePath"]}
            for name, child in backup_set.children(node).items():
                if child["treeBlobLoc"]:
                    inner, needed_inside = self.read_tree(backup_set, child)
                    files |= {f"{name}/{path}": data for path, data in inner.items()}
                    needed |= needed_inside
                else:
                    files[name] = b"".join(map(backup_set.blob, child["dataBlobLocs"]))
                    needed |= {each["relativePath"] for each in child["dataBlobLocs"]}
            self.trees[key] = files, needed
        return self.trees[key]

    def check_files(self, record, earlier):
        """A record has what was there all the time. Of a disk that was away, if only for a moment, it has what the latest
        record has. When that one doesn't tell, since parts of it are away, too, the backup goes on from older ones.
        """
        telling, whole = earlier
        records = [each for each in (telling | whole).values()  # records of a later hour come from a clock that was ahead
                   if each.folder == record.folder and each.made // HOUR <= self.now() // HOUR]
        records.sort(key=lambda each: each.made, reverse=True)
        first = next((number for number, each in enumerate(records) if each.path in telling), None)
        last = {} if first is None else dict(
            set.intersection(*(set(each.files.items()) for each in records[:first + 1])))
        for disk in self.source_disks():
            seen = [state[disk] for state in self.states if disk in state]
            files = seen[0] if seen else {path: (None, data) for path, data in last.items() if self.disk_of(path) == disk}
            for path, file in files.items():
                names = [{name for name in state if state[name] == file} for state in seen]
                if (path.startswith(f"{record.folder}/") and all(names) and
                        (len(seen) == len(self.states) or last.get(path) == file[1])):
                    # The file may have been moved.
                    paths = [path] if all(path in each for each in names) else set().union(*names)
                    self.assertTrue(any(record.files.get(each) == file[1] for each in paths), f"{record.path} lacks {paths}")

    def check_kept(self, had, have):
        """For each hour, day, week and month that a rule names and that had a backup, one is left. A record that is away stands
        for no other; packs may be, since the agent looks for them only when it needs them.
        """
        now, there = self.now(), self.files_in(self.store)
        for gone in (had[path] for path in had.keys() - have.keys()):
            left = [record.made for path, record in have.items() if record.folder == gone.folder and path in there]
            for rule, (count, number) in RULES.items():
                if 0 <= number(now) - number(gone.made) < count:
                    self.assertIn(number(gone.made), [number(made) for made in left], f"{rule}: {gone.path} is gone")


HOUR, DAY = 3600, 86400
RULES = {  # those of README.md, and the number of a date's hour, day, week or month
    "retainHours": (24, lambda date: date // HOUR),
    "retainDays": (30, lambda date: date // DAY),
    "retainWeeks": (52, lambda date: (date // DAY + 4) // 7),  # they begin on Sundays
    "retainMonths": (60, lambda date: time.gmtime(date).tm_year * 12 + time.gmtime(date).tm_mon),
}
SCHEDULES = [
    {"type": "Hourly", "everyHours": 1, "minutesAfterHour": 0, "daysOfWeek": agent.DAYS},
    {"type": "Hourly", "everyHours": 3, "minutesAfterHour": 20, "daysOfWeek": agent.DAYS},
    {"type": "Daily", "timeOfDay": "00:00"},
    {"type": "Daily", "timeOfDay": "21:30"},
    {"type": "Weekly", "dayOfWeek": "Sun", "timeOfDay": "12:00"},
]
BETWEEN_BACKUPS = {
    Ordinary.calm_down: 6,
    Ordinary.change_disks: 2,
    Ordinary.change_backup_disk: 1,
    Ordinary.take_parts_away: 1,
    Ordinary.set_clock_wrong: 1,
    Ordinary.lose_power: 1,
}
DURING_BACKUPS = {
    Ordinary.move_directories: 2,
    Ordinary.change_disks: 2,
    Ordinary.change_backup_disk: 1,
    Ordinary.lose_power: 1,
}


CHANGES = [Chaos.write] * 8 + [Chaos.link] * 2 + [Chaos.change_held] * 2 + [
    Chaos.change_in_place, Chaos.remove, Chaos.rename, Chaos.symlink, Chaos.replace_by_alike, Chaos.change_linked, Chaos.hold]
THINGS = {  # what can happen, and how often
    Chaos.change_source: 5,
    Chaos.start_runs: 5,
    Chaos.restart: 3,
    Chaos.copy: 1,
    Chaos.swap: 2,
    Chaos.swap_index: 1,
    Chaos.damage_index: 1,
    Chaos.move_clock: 1,
    Chaos.trouble_service: 2,
    Chaos.fill_disk: 1,
    Chaos.free_disks: 1,
    Chaos.thin: 1,
    Chaos.delete_record: 1,
    Chaos.start_restore: 2,
    Chaos.start_download: 1,
    Chaos.edit_plan: 1,
    Chaos.delete_plan: 1,
    Chaos.change_password: 1,
    Chaos.lose_store: 1,
    Chaos.stop_backup: 1,
}


def main(build, seconds=60, seed=None, provider="Chaos", *left_out):
    global CLOCK, LEFT_OUT
    LEFT_OUT = left_out
    seed = int(seed or random.randrange(10**6))
    print(f"seed {seed}", flush=True)
    agent.PROGRAM, clouds.TESTCLOUD, CLOCK = f"{build}/bin/KivAgent", f"{build}/testcloud", f"{build}/libmovedclock.so"
    cloud = getattr(clouds, provider, None)
    chaos = (type(provider, (InCloud, cloud, Chaos), {}) if cloud else globals()[provider])(seed)
    try:
        chaos.setUp()
        chaos.live(float(seconds))
    except BaseException:
        chaos.keep()
        raise
    finally:
        chaos.doCleanups()


if __name__ == "__main__":
    own_mounts = ["unshare", "--mount"]  # these mounts go with this program, however it ends
    if "KIV_OWN_MOUNTS" not in os.environ and subprocess.run([*own_mounts, "true"], capture_output=True).returncode == 0:
        os.environ["KIV_OWN_MOUNTS"] = "yes"
        os.execvp(own_mounts[0], [*own_mounts, sys.executable, *sys.argv])
    main(*sys.argv[1:])
