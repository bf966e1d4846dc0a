"""What tests with real agents do with plans: they run them, restore, mount disks and move the clock."""
import contextlib
import ctypes
import os
import pathlib
import struct
import subprocess
import tempfile
import time
import uuid

import agent
from agent import wait_for
from agentapi import Agent

NOBODY = 65534


def keep_mounts_to_ourselves():
    new_namespace = 0x20000
    return ctypes.CDLL(None).unshare(new_namespace) == 0 and subprocess.run(["mount", "--make-rprivate", "/"]).returncode == 0


MAY_MOUNT = keep_mounts_to_ourselves()


class PlanTest(agent.AgentTest):
    """An agent with one storage location."""

    def begin(self, plan, mode=None):
        number = len(self.activities(plan))
        self.agent.post("/api/v1/backups/start", backupPlanId=plan["id"], validate=mode == "validate",
                        applyRetentionRulesOnly=mode == "thin", cleanupOnly=mode == "cleanup")
        wait_for(lambda: len(self.activities(plan)) > number, "the start of a run")
        return self.activities(plan)[0]

    def begin_slowly(self, *folders, **fields):
        """Begins a run, and pauses it when it has opened its folders."""
        folders = {str(uuid.uuid4()).upper(): folder for folder in folders}
        plan = self.agent.put("/api/v1/backups", storageLocationId=self.location, scheduleJSON={"type": "Manual"},
                              threadCount=1, cpuUsage=5, backupFolderPlansByUUID=folders, **fields)
        return plan, self.begin_and_pause(plan)

    def begin_and_pause(self, plan):
        records = self.records(plan)
        activity = self.begin(plan)
        wait_for(lambda: self.activities(plan)[0]["countOfFiles"] > 0, "some progress")
        self.agent.post("/api/v1/backups/pauseAll", resumeDate=int(time.time()) + 3600)
        wait_for(lambda: "pauseReason" in self.activities(plan)[0], "the pause")
        self.assertEqual(self.records(plan), records, "too fast")
        return activity

    def resume(self):
        time.sleep(1.5)  # for the agent to hear of what was mounted
        self.agent.post("/api/v1/backups/resumeAll")

    def errors(self, activity):
        """Waits for the end, which must be no abort, and returns the errors of the log."""
        ended = self.wait_for_end(activity["uuid"])
        self.assertFalse(ended.get("aborted"), ended)
        lines = [line for line in self.log(ended).splitlines() if "Error: " in line]
        self.assertEqual(len(lines), ended["errorCount"], lines)
        return lines

    def run_plan(self, plan, mode=None):
        return self.errors(self.begin(plan, mode))

    def log(self, activity):
        return pathlib.Path(activity["activityLogPath"]).read_text()

    def start_restore(self, plan, record=None, path="/", **parameters):
        """Restores from the newest record by default. Returns the activity and the destination."""
        destination = self.directory / str(uuid.uuid4())
        if "snapshotRelativePath" not in parameters:
            parameters["backupRecordRelativePath"] = record or self.records(plan)[-1]
        return self.agent.post("/api/v2/restore", storageLocationId=plan["storageLocationId"], planUUID=plan["planUUID"],
                               selectedRelativePaths=[path], destinationParams={"path": str(destination)},
                               **parameters), destination

    def restored(self, plan, record=None, **parameters):
        activity, destination = self.start_restore(plan, record, **parameters)
        self.assertEqual(self.errors(activity), [])
        return destination

    def files(self, plan, pattern):
        return {path for path in (self.store / plan["planUUID"]).glob(pattern) if path.is_file()}

    def records(self, plan):
        """The paths of the plan's records, oldest first."""
        return sorted(f"/{path.relative_to(self.store)}" for path in self.files(plan, "**/*.backuprecord"))

    def delete_record(self, plan, record):
        _, _, _, folder, _, high, low = record.removesuffix(".backuprecord").split("/")
        self.agent.delete(f"/api/v1/backupRecords/{plan['storageLocationId']}/{plan['planUUID']}/{folder}/{int(high + low)}")

    def write(self, name, content=None):
        (self.source / name).parent.mkdir(parents=True, exist_ok=True)
        (self.source / name).write_bytes(content or name.encode())

    def script(self, commands):
        directory = self.enterContext(tempfile.TemporaryDirectory(dir=pathlib.Path.home()))  # not where all may write
        script = pathlib.Path(directory) / "script"
        script.write_text(f"#!/bin/sh\n{commands}\n")
        script.chmod(0o700)
        return str(script)

    @contextlib.contextmanager
    def away(self, paths):
        contents = {path: path.read_bytes() for path in paths}
        self.assertTrue(contents)
        for path in contents:
            path.unlink()
        yield
        for path, content in contents.items():
            path.write_bytes(content)

    def adopt(self, set_uuid, **parameters):
        self.agent.post("/api/v1/other_backups/adopt", storageLocationId=self.location, planUUID=set_uuid, **parameters)
        plan = next(each for each in self.agent.get("/api/v1/backups/all") if each["planUUID"] == set_uuid and each["active"])
        return self.agent.put("/api/v1/backups", **plan | {"scheduleJSON": {"type": "Manual"}})

    def setUp(self):
        super().setUp()
        self.location = self.add_location()["id"]

    def add_plan(self, *arguments, **fields):
        return super().add_plan(*arguments, location={"id": self.location}, **fields)


class MountingTest(PlanTest):
    def mount(self, *command, user=None):
        """The last argument is the mount point."""
        if not os.path.exists(command[-1]):
            os.mkdir(command[-1])
        if subprocess.run(command, user=user, group=user).returncode != 0:
            self.skipTest(f"{command[0]} can't mount")
        self.addCleanup(self.unmount, command[-1])

    def unmount(self, path):
        subprocess.run(["umount", "--lazy", path], stderr=subprocess.DEVNULL)

    def mount_disk(self, path, name="disk"):
        """Mounts a small disk, which keeps its files and its UUID from one time to the next."""
        image = self.directory / f"{name}.image"
        if not image.exists():
            subprocess.run(["truncate", "-s", "8M", image], check=True)
            subprocess.run(["mkfs.ext4", "-q", image], check=True)
        self.mount("mount", "-o", "loop", image, path)


class MovedClockTest(PlanTest):
    """The agent lives by a clock that the test moves."""

    def setUp(self):
        self.clock = self.enterContext(tempfile.NamedTemporaryFile(buffering=0))
        self.clock.truncate(10_000)
        self.environment = {"LD_PRELOAD": str(pathlib.Path(agent.PROGRAM).parents[1] / "libmovedclock.so"),
                            "MOVED_CLOCK": self.clock.name, "TZ": "UTC",
                            "ASAN_OPTIONS": "verify_asan_link_order=0"}  # otherwise the sanitizer wants to be loaded first
        self.addCleanup(setattr, Agent, "clock_error", 0)
        super().setUp()

    def move_clock(self, days):
        """Sets the agent's clock so many days ahead of this computer's."""
        self.clock.write(struct.pack("qq", time.time_ns(), days * 86_400 * 10**9))
        Agent.clock_error = days * 86_400
