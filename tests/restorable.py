#!/usr/bin/python3
"""Checks with real agents that what was backed up stays restorable:  restorable.py PATH-OF-KivAgent [TEST...]

Much happens to the backup disk, to the files there, to the clock and to the agent. Damaged files are not believed.
"""
import contextlib
import fcntl
import grp
import json
import os
import pathlib
import pwd
import re
import shutil
import sqlite3
import struct
import subprocess
import sys
import time
import unittest
import uuid

import agent
import backupset
import earliersets
from agent import wait_for
from agentapi import Agent
from backupset import BackupSet
from plans import MAY_MOUNT, NOBODY, MountingTest, MovedClockTest, PlanTest


class Clones(MovedClockTest):
    def clone(self):
        """Makes a copy of the computer, on which another agent goes on with the same plans."""
        other = type(self)()
        other.directory, other.ports = self.directory / "clone", (agent.free_port(), agent.free_port())
        other.source, other.store, other.environment = self.source, self.store, self.environment
        self.end()
        shutil.copytree(self.directory / "root", other.directory / "root", symlinks=True)
        self.start()
        other.start()
        self.addCleanup(lambda: other.end())
        return other

    def change_and_run(self, computer, plan):
        self.write("file", os.urandom(100))
        return computer.run_plan(plan)

    def test_two_agents_that_write_one_set_remove_nothing(self):
        plan = self.add_plan(retainAll=False)
        self.assertEqual(self.change_and_run(self, plan), [])
        clone = self.clone()
        self.assertEqual(self.change_and_run(self, plan), [])
        for computer in clone, self, clone, self:
            self.assertIn("Another computer", *self.change_and_run(computer, plan))
            self.assertNotIn("Removing", self.log(computer.activities(plan)[0]))
        lasts = next((self.directory / "root").rglob(f"lasts/{plan['id']}.json"))
        for days in 0, 8:  # since the other's last backup was found
            values = json.loads(lasts.read_text())
            lasts.write_text(json.dumps(values | {"lastOtherAgentDate": values["lastOtherAgentDate"] - days * 86400}))
            self.assertEqual(self.change_and_run(self, plan), [])
            self.assertEqual("Removing" in self.log(self.activities(plan)[0]), days > 7)
            self.assertEqual(self.run_plan(plan, "thin"), [])  # a person asks for it
            self.assertIn("Removing", self.log(self.activities(plan)[0]))

    def test_disks_that_take_turns(self):
        """What was thinned on one is still on the other, and is no other computer's."""
        plan = self.add_plan()
        self.change_and_run(self, plan)
        shutil.copytree(self.store, self.directory / "other")
        self.delete_record(plan, *self.records(plan))
        new = self.clone()

        def exchange_disks():
            for disk, place in ("store", "hand"), ("other", "store"), ("hand", "other"):
                (self.directory / disk).rename(self.directory / place)
        self.assertEqual(self.change_and_run(new, plan), [])
        exchange_disks()
        self.assertEqual(self.change_and_run(new, plan), [])
        self.change_and_run(self, plan)  # the old computer goes on, too
        exchange_disks()
        self.move_clock(3)
        self.assertEqual(self.change_and_run(new, plan), [])
        exchange_disks()
        self.assertIn("Another computer", *self.change_and_run(new, plan))

    def test_an_agent_that_is_set_back_is_no_other(self):
        plan = self.add_plan()
        self.change_and_run(self, plan)
        self.end()
        shutil.copytree(self.directory / "root", self.directory / "earlier", symlinks=True)
        self.start()
        self.assertEqual(self.change_and_run(self, plan), [])
        self.end()
        shutil.rmtree(self.directory / "root")
        (self.directory / "earlier").rename(self.directory / "root")
        self.start()
        self.assertEqual(self.change_and_run(self, plan), [])
        self.agent.post("/api/v1/backups/clearCache", backupPlanId=plan["id"])
        self.assertEqual(self.change_and_run(self, plan), [])


@unittest.skipUnless(MAY_MOUNT, "no right to mount")
class BackupDisks(MountingTest):
    def mount_disk(self, name="disk"):
        """Mounts a disk in the place of the storage location."""
        image = self.directory / name
        if not image.exists():
            subprocess.run(["truncate", "-s", "1300M", image], check=True)
            subprocess.run(["mkfs.ext4", "-q", "-m0", "-E", "root_owner=0:0", image], check=True)
        self.mount("mount", "-o", "loop", image, self.store)

    def unmount_disk(self):  # while the agent looks at changes, the disk is busy for a moment
        wait_for(lambda: subprocess.run(["umount", self.store]).returncode == 0, "the unmount")

    def leave_free(self, size):
        with open(self.store / "filler", "wb") as filler:
            os.posix_fallocate(filler.fileno(), 0, shutil.disk_usage(self.store).free - size)

    def test_a_disk_that_is_mounted_later(self):
        self.write("file")
        plans = [(self.add_plan(password), password) for password in (None, "secret")]
        for plan, _ in plans:
            self.back_up(plan)
        self.mount_disk()
        for plan, password in plans:
            self.assertIn("hides them now", self.log(self.back_up(plan)))
            self.assert_stored(plan, password=password)
            self.back_up(plan)
        new = self.add_plan()
        self.unmount_disk()
        before = sorted(self.store.rglob("*"))
        ended = [self.wait_for_end(activity["uuid"]) for activity in [self.begin(plan), self.begin(new)]]
        self.assertEqual([each.get("abortReason") for each in ended], ["volume not found for storage location Store"] * 2)
        self.assertEqual(sorted(self.store.rglob("*")), before)

    def test_another_disk_in_the_same_place(self):
        self.make_files(200)
        self.mount_disk()
        plan, activity = self.begin_slowly({"localPath": str(self.source)})
        shutil.copytree(self.store, self.directory / "copy")
        self.unmount_disk()
        self.mount_disk("other")
        shutil.copytree(self.directory / "copy", self.store, dirs_exist_ok=True)
        self.resume()
        self.assertTrue(self.wait_for_end(activity["uuid"]).get("aborted"))
        self.assertEqual(self.records(plan), [])

    def test_a_backup_stays_due_while_the_disk_fails(self):
        self.write("file")
        self.mount_disk()
        plan = self.add_plan()
        self.back_up(plan)
        disk = os.open(self.store, os.O_RDONLY)
        fcntl.ioctl(disk, 0x8004587d, struct.pack("I", 2))  # all requests fail from now on, as if it were pulled out
        os.close(disk)
        ended = self.wait_for_end(self.begin(plan)["uuid"])
        self.assertEqual((ended["errorCount"], ended.get("aborted")), (1, True), ended)

    def overwrite_block(self, path, content=None):
        """Damages the directory at a path of the disk, or repairs it. Returns what was there."""
        image, directory = self.directory / "disk", f"/{path.relative_to(self.store)}"
        self.unmount_disk()
        answer = subprocess.check_output(["debugfs", "-R", f"blocks {directory}", image], text=True, stderr=subprocess.DEVNULL)
        with open(image, "r+b") as disk:
            disk.seek(int(answer.split()[0]) * 4096)
            before = disk.read(4096)
            disk.seek(-4096, os.SEEK_CUR)
            disk.write(content or os.urandom(4096))
        self.mount_disk()
        return before

    def test_a_damaged_directory_costs_what_lies_in_it(self):
        self.mount_disk()
        plan = self.add_plan()
        for name in "123":
            self.write(f"{name}/file", os.urandom(1000))
            self.back_up(plan)
        records = self.records(plan)
        for kind in "blobpacks", "treepacks":
            with self.subTest(kind):
                files = self.files(plan, "*packs/*/*")
                damaged = min(self.files(plan, f"{kind}/*/*"), key=lambda path: path.stat().st_mtime).parent
                content = self.overwrite_block(damaged)
                self.assertIn(f"damaged at {damaged}", "".join(self.run_plan(plan, "validate")))
                self.write("new", os.urandom(1000))
                self.assertEqual(self.run_plan(plan), [])
                newest = max(self.files(plan, "backupfolders/*/backuprecords/*/*"))
                self.assert_same_tree(self.source, self.restored(plan, f"/{newest.relative_to(self.store)}"))
                self.assertEqual(self.run_plan(plan, "cleanup"), [])
                self.overwrite_block(damaged, content)
                self.assertEqual(self.run_plan(plan), [])
                self.assertLessEqual(files, self.files(plan, "*packs/*/*"))
                for record in records:
                    self.restored(plan, record)

    def test_a_full_disk_gets_room_again(self):
        self.mount_disk()
        plan = self.add_plan()
        for _ in range(3):
            self.write("file", os.urandom(20_000_000))
            self.back_up(plan)
        self.leave_free(990_000_000)
        self.write("new")
        self.assertIn("Not enough free space", "".join(self.run_plan(plan)))
        self.assertEqual(len(self.records(plan)), 3)
        plan = self.agent.put("/api/v1/backups", **plan | {"budgetGB": 0.03})
        self.back_up(plan)
        self.assert_stored(plan)

    def test_a_full_disk_says_what_keeps_it_full(self):
        self.mount_disk()
        plan = self.add_plan(retainAll=False, retainHours=24, retainDays=0, retainWeeks=0, retainMonths=0)
        for number in range(3):
            self.write("directory/file", os.urandom(20_000_000))
            self.write("kept", b"kept")
            self.back_up(plan)
            if number == 0:
                (lost,) = self.records(plan)
        os.remove(self.store / lost[1:])
        self.run_plan(plan, "validate")
        self.leave_free(990_000_000)
        self.write("new")
        advice, full = self.run_plan(plan)
        self.assertIn(lost, advice)
        self.assertIn("Not enough free space", full)
        _, request, parameters = re.search(r"kivapi (\w+) (\S+) '(.*)'", advice).groups()
        self.agent.post(request, **json.loads(parameters))
        for path in self.files(plan, "**/*.pack"):
            os.utime(path, (0, 0))  # clean-up spares young files
        self.assertEqual(self.run_plan(plan, "validate"), [])
        self.assert_stored(plan)

    def test_a_disk_that_gets_full_has_no_complete_backup(self):
        self.mount_disk()
        self.leave_free(1_040_000_000)
        for number in range(14):
            self.write(f"{number}/file", os.urandom(10_000_000))
        plan = self.add_plan()
        for _ in range(2):
            self.assertIn("Not enough free space", "".join(self.run_plan(plan)))
            (record,) = self.records(plan)
            self.assertFalse(BackupSet(self.store / plan["planUUID"]).record(record)["isComplete"])
        self.assertEqual(self.activities(plan)[0]["countOfBytesUploaded"], 0)
        (self.store / "filler").unlink()
        self.back_up(plan)
        self.assert_stored(plan)

    def test_a_mount_that_sends_files_when_they_are_closed(self):
        """Its server gets full, which nobody hears of before."""
        served, port = self.directory / "served", agent.free_port()
        self.mount("mount", "-t", "tmpfs", "-o", "size=8M", "none", served)
        server = subprocess.Popen(["rclone", "serve", "webdav", served, "--addr", f"127.0.0.1:{port}"],
                                  stderr=subprocess.DEVNULL)
        self.addCleanup(server.wait)
        self.addCleanup(server.kill)
        wait_for(lambda: agent.is_open(port), "the server")
        self.mount("rclone", "mount", "--daemon", "--webdav-url", f"http://127.0.0.1:{port}", ":webdav:", self.store)
        plan = self.add_plan()
        self.write("file", os.urandom(1_000_000))
        self.back_up(plan)
        self.write("large", os.urandom(10_000_000))
        self.assertIn("Input/output error", "".join(self.run_plan(plan)))
        (self.source / "large").unlink()
        self.back_up(plan)
        self.assert_same_tree(self.source, self.restored(plan))

    def test_no_backups_of_backups(self):
        self.write("file")
        self.store = self.source / "backups"
        self.store.mkdir()
        self.write("backups/other")
        self.mount("mount", "--bind", self.store, self.source / "again")
        link = self.directory / "link"
        link.symlink_to(self.directory)
        self.location = self.add_location()["id"]
        for folder in self.source, link / "source":
            plan = self.add_plan(folder=folder)
            for _ in range(2):
                self.back_up(plan)
                self.assertEqual(self.newest_record(plan)["node"]["containedFilesCount"], 3)
            self.assertEqual(len(self.records(plan)), 1)

    def test_files_of_others_in_the_set(self):
        self.write("file")
        plan = self.add_plan()
        self.back_up(plan)
        self.delete_record(plan, *self.records(plan))
        folders = self.store / plan["planUUID"] / "backupfolders"
        for directory in folders, *folders.glob("*/backuprecords"):
            (directory / "desktop.ini").touch()
        self.assertEqual(self.run_plan(plan, "cleanup"), [])


class AbsentPacks(MovedClockTest):
    def test_clean_up_waits_for_trees_as_long_as_records_need_them(self):
        for comes_back in True, False:
            with self.subTest(comes_back):
                self.write("old/file", os.urandom(1000))
                plan = self.add_plan()
                self.back_up(plan)
                trees, data = self.files(plan, "treepacks/*/*"), self.files(plan, "blobpacks/*/*")
                self.write("new", os.urandom(1000))
                self.back_up(plan)  # its root is in another pack
                self.delete_record(plan, self.records(plan)[0])
                (record,) = self.records(plan)
                shutil.rmtree(self.source / "old")
                with self.away(trees):
                    self.assertEqual(self.run_plan(plan, "validate"), [])
                    self.clean_up(plan, data)
                if comes_back:
                    self.clean_up(plan, data)
                    self.assertTrue((self.restored(plan, record) / "old/file").exists())
                    self.assertNotIn("skipped", self.log(self.activities(plan)[0]))
                else:
                    os.remove(*trees)
                self.delete_record(plan, record)
                self.clean_up(plan, data)
                self.assertFalse(any(path.exists() for path in data))

    def clean_up(self, plan, old_files):
        for path in filter(pathlib.Path.exists, old_files):
            os.utime(path, (0, 0))  # clean-up spares young files anyway
        self.assertEqual(self.run_plan(plan, "cleanup"), [])

    def test_a_backup_that_lost_its_trees_stands_for_no_other(self):
        for mode in None, "validate":
            with self.subTest(mode):
                self.move_clock(days=0)
                plan = self.add_plan(retainAll=False, retainHours=0, retainDays=30, retainWeeks=0, retainMonths=0)
                self.write("file", b"1")
                self.back_up(plan)
                (record,), trees = self.records(plan), self.files(plan, "treepacks/*/*")
                self.write("file", b"2")
                self.back_up(plan)
                os.remove(*self.files(plan, "treepacks/*/*") - trees)
                self.move_clock(days=2)
                self.write("file", b"3")
                self.run_plan(plan, mode)
                self.assertEqual((self.restored(plan, record) / "file").read_bytes(), b"1")

    def test_files_whose_data_are_lost_are_stored_again(self):
        folders = {str(uuid.uuid4()).upper(): self.source / name for name in "ab"}
        plan = self.agent.put("/api/v1/backups", **self.add_plan() | {
            "backupFolderPlansByUUID": {key: {"localPath": str(folder)} for key, folder in folders.items()}})
        self.write("a/film", os.urandom(20_000_001))  # not in a pack
        cases = ("a", "a", 1, False), ("a", "b", 2, False), ("b", "a", 2, False), ("a", "a", 2, True)
        for day, (owner, finder, runs, all_are_lost) in enumerate(cases, 1):
            with self.subTest(f"{owner} {finder} {all_are_lost}"):
                content = os.urandom(1000)
                for name in "ab":
                    self.write(f"{name}/directory/{day}", content if name == owner else None)
                self.move_clock(days=day)  # young files would be read again anyway
                self.assertEqual(self.run_plan(plan), [])
                data = self.files(plan, "blobpacks/*/*") | self.files(plan, "standardobjects/*/*")
                with self.away([path for path in data if all_are_lost or content in path.read_bytes()]):
                    # The run finds the loss when it looks for this content. It may have read the other folder by then.
                    self.write(f"{finder}/copy", content)
                    self.assertIn("older backups may lack files", *self.run_plan(plan))
                    for _ in range(1, runs):
                        self.assertEqual(self.run_plan(plan), [])
                    for key, folder in folders.items():
                        newest = max(record for record in self.records(plan) if key in record)
                        self.assert_same_tree(folder, self.restored(plan, newest))
                records = self.records(plan)
                self.assertEqual(self.run_plan(plan), [])
                self.assertEqual(self.records(plan), records)

    def test_a_stop_while_lost_data_are_stored_again(self):
        self.make_files(60)
        plan = self.add_plan(threadCount=1, cpuUsage=5)
        for day in range(2):
            self.move_clock(days=day)  # young files would be read again anyway
            self.assertEqual(self.run_plan(plan), [])
        (pack,) = self.files(plan, "blobpacks/*/*")
        pack.unlink()
        self.write("copy", next(self.source.glob("*/*")).read_bytes())
        records = self.records(plan)
        activity = self.begin(plan)
        wait_for(lambda: self.records(plan) != records, "the second reading")
        self.agent.post("/api/v1/backups/stop", backupPlanId=plan["id"])
        self.assertTrue(self.wait_for_end(activity["uuid"])["aborted"])
        self.assertEqual(self.run_plan(plan), [])
        self.assert_same_tree(self.source, self.restored(plan))

    def test_trees_of_version_5(self):
        self.write("old/file", os.urandom(100_000))
        made = earliersets.call("kiv5", self.store, self.source, "--password", "p")
        plan = {"planUUID": made["computerUUID"]}
        trees, data = self.files(plan, "packsets/*-trees/*"), self.files(plan, "objects/**/*")
        self.write("new")
        earliersets.call("kiv5", self.store, self.source, "--password", "p")
        shutil.rmtree(self.source / "old")
        plan = self.adopt(plan["planUUID"], encryptionPassword="p")
        with self.away(trees):
            self.assertIn("is lost", *self.run_plan(plan))  # this is about the first commit
        self.clean_up(plan, data)
        self.assertNotIn("skipped", self.log(self.activities(plan)[0]))
        self.assertTrue((self.restored(plan, self.records(plan)[0]) / "old/file").exists())

    def test_kept_files_outlast_a_run_that_can_not_read_them(self):
        @contextlib.contextmanager
        def unreadable(paths):
            with self.away(paths):
                for path in paths:
                    path.mkdir()
                yield
                for path in paths:
                    path.rmdir()
        cases = [(trouble, "treepacks", mode) for trouble in (unreadable, self.away) for mode in (None, "validate")]
        for trouble, packs, mode in cases + [(self.away, "blobpacks", "validate")]:
            with self.subTest(f"{trouble.__name__} {packs} {mode}"):
                plan = self.plan_with_kept_files()
                with trouble(self.files(plan, f"{packs}/*/*")):
                    self.write("directory/meanwhile")
                    self.assertIn("the next run tries again", "".join(self.run_plan(plan, mode)))
                (self.source / "directory/meanwhile").unlink()
                self.assertEqual(self.run_plan(plan), [])
                for name in "kept", "directory/kept", "gone/kept", "directory/stays", "directory/meanwhile":
                    self.assertEqual(self.restored(plan, path=f"/{name}").read_text(), name)

    def test_kept_files_wait_some_days_for_a_pack_and_only_what_is_lost_is_given_up(self):
        for packs, number, lost in (("treepacks", 0, ["directory/inner/kept"]), ("blobpacks", 0, ["directory/inner/kept"]),
                                    ("blobpacks", 1, ["directory/later", "later"])):
            for comes_back in True, False:
                with self.subTest(f"{packs} {number} {comes_back}"):
                    self.move_clock(days=0)
                    shutil.rmtree(self.source)
                    self.write("directory/inner/kept")
                    plan = self.add_plan(keepDeletedFiles=True, retainAll=False, retainHours=1, retainDays=0, retainWeeks=0,
                                         retainMonths=0)
                    self.back_up(plan)
                    kept = ["directory/inner/kept", "directory/later", "later"]
                    for name in kept[1:]:
                        self.write(name)
                    self.back_up(plan)
                    pack = sorted(self.files(plan, f"{packs}/*/*"), key=os.path.getmtime)[number]
                    shutil.rmtree(self.source / "directory")
                    (self.source / "later").unlink()
                    self.write("stays")
                    self.back_up(plan)

                    with self.away([pack]):
                        self.assertIn("the next run tries again", "".join(self.run_plan(plan, "validate")))
                        self.assertEqual(self.run_plan(plan, "thin"), [])
                        self.move_clock(days=5)
                        self.assertIn("the next run tries again", "".join(self.run_plan(plan)))
                        self.assertEqual(self.run_plan(plan, "thin"), [])
                        if not comes_back:
                            self.move_clock(days=8)
                            self.assertIn("only earlier records have them", "".join(self.run_plan(plan)))
                            kept = [name for name in kept if name not in lost]
                            self.assertEqual(self.run_plan(plan), [])
                    self.run_plan(plan)  # this run may only learn that the pack is back
                    self.assertEqual(self.run_plan(plan), [])
                    self.assertEqual(self.newest_files(plan), {"stays", *kept})

    def test_kept_files_of_one_pack_do_not_wait_for_another(self):
        self.write("old")
        plan = self.add_plan(keepDeletedFiles=True)
        self.back_up(plan)
        self.write("later")
        self.back_up(plan)
        lost, back = sorted(self.files(plan, "blobpacks/*/*"), key=os.path.getmtime)
        for name in "old", "later":
            (self.source / name).unlink()
        self.write("stays")
        self.back_up(plan)
        with self.away([lost]):
            with self.away([back]):
                self.assertEqual(len(self.run_plan(plan, "validate")), 2)
            self.run_plan(plan)  # this run learns that the pack is back
            self.assertIn("/old: ", *self.run_plan(plan))
            self.assertEqual(self.newest_files(plan), {"later", "stays"})

    def newest_files(self, plan):
        """The names of all files in the newest record, deleted ones too. Their contents must be there."""
        backup_set = BackupSet(self.store / plan["planUUID"])

        def below(path, node):
            if not node.get("treeBlobLoc"):
                self.assertEqual(b"".join(map(backup_set.blob, node["dataBlobLocs"])), path.encode())
                return {path}
            _, children = backupset.read_tree(backup_set.blob(node["treeBlobLoc"]))
            return {file for name, child in children.items() for file in below(f"{path}/{name}".strip("/"), child)}
        return below("", backup_set.newest_complete_record()["node"])

    def plan_with_kept_files(self):
        shutil.rmtree(self.source)
        for name in "kept", "directory/kept", "directory/stays", "gone/kept":
            self.write(name)
        plan = self.add_plan(keepDeletedFiles=True)
        self.back_up(plan)
        shutil.rmtree(self.source / "gone")
        for name in "kept", "directory/kept":
            (self.source / name).unlink()
        self.back_up(plan)
        return plan


class Clocks(MovedClockTest):
    def setUp(self):
        super().setUp()
        self.ten_past = 3600 + 600 - int(time.time()) % 3600

    def set_clock(self, hour):
        Agent.clock_error = self.ten_past + hour * 3600
        self.clock.write(struct.pack("qq", time.time_ns(), Agent.clock_error * 10**9))

    def back_up_at(self, plan, hour):
        """Backs up at ten past the hour. Hour 0 is the next one."""
        self.set_clock(hour)
        known = {each["uuid"] for each in self.activities(plan)}  # some may have later dates than the new one
        self.start_backup(plan)
        (new,) = wait_for(lambda: {each["uuid"] for each in self.activities(plan)} - known, "the start of a backup")
        self.assertEqual(self.wait_for_end(new)["errorCount"], 0)

    def test_a_clock_that_is_set_back_by_hours_costs_no_backup(self):
        plan = self.add_plan(retainAll=False, retainHours=24)
        for number, hour in enumerate([0, 1, 2, 0, 1, 2, 3]):
            self.write("file", b"%d" % number)
            self.back_up_at(plan, hour)
        contents = [(self.restored(plan, record) / "file").read_bytes() for record in self.records(plan)]
        self.assertEqual(contents, [b"3", b"4", b"5", b"6"])

    def test_a_clock_that_was_years_behind_is_no_time_without_a_backup(self):
        plan = self.add_plan()
        self.back_up_at(plan, 0)
        dates = []
        for hour in 1, -5 * 365 * 24, 2:
            self.set_clock(hour)
            self.add_plan()  # makes the agent look at the schedules
            dates += [each["lastBackedUp"] for each in self.agent.get("/api/v1/backups/all") if each["id"] == plan["id"]]
        self.assertEqual(dates[2], dates[0])

    def test_a_record_from_years_ahead_is_the_newest_of_nothing(self):
        plan = self.add_plan(retainAll=False, retainHours=0, retainDays=0, retainWeeks=0, retainMonths=0,
                             keepDeletedFiles=True)
        for hour in 0, 100_000, 1, 2, 3:
            self.write("file", b"%d" % hour)
            self.write(f"only at {hour}")
            self.back_up_at(plan, hour)
            (self.source / f"only at {hour}").unlink()
        records = self.records(plan)
        self.assertEqual(len(records), 2, "the others are thinned out")
        self.assertEqual(self.newest_record(plan)["relativePath"], records[0])
        for path, content in ("/file", b"3"), ("/only at 1", b"only at 1"):
            self.assertEqual(self.restored(plan, records[0], path=path).read_bytes(), content)
        self.back_up_at(plan, 4)
        records = self.records(plan)
        self.back_up_at(plan, 5)
        self.assertEqual(self.records(plan), records, "nothing has changed")


class StillToCome(PlanTest):
    """What is not there now may be on its way: a set is copied, a disk of a pool is away, a file was put into the trash."""

    def back_up_twice(self):
        shutil.rmtree(self.source)
        plan = self.add_plan()
        for name in "old", "new":
            self.write(f"directory/{name}", os.urandom(100_000))
            self.back_up(plan)
            (self.source / "directory" / name).unlink()
        for path in self.files(plan, "*packs/*/*"):
            os.utime(path, (0, 0))  # clean-up spares young files anyway
        return plan

    def take_over(self, plan, **fields):
        self.agent.delete(f"/api/v1/backups/{plan['id']}")
        return self.agent.put("/api/v1/backups", **self.adopt(plan["planUUID"]) | fields)

    def assert_restorable(self, plan):
        for record, name in zip(self.records(plan), ("old", "new")):
            self.assertTrue((self.restored(plan, record) / "directory" / name).exists())

    def change_index(self, plan, sql):
        (path,) = self.directory.glob(f"root/**/{plan['planUUID']}/backupset.db")
        with contextlib.closing(sqlite3.connect(path)) as index:
            index.executescript(sql)

    def test_records(self):
        for modes in ("cleanup", None), ("validate", "cleanup"):
            with self.subTest(modes):
                plan = self.back_up_twice()
                with self.away([self.store / self.records(plan)[0][1:]]):
                    for mode in modes:
                        self.assertEqual(self.run_plan(plan, mode), [])
                        self.assertIn("Backup records missing at the storage location: 1", self.log(self.activities(plan)[0]))
                self.assert_restorable(plan)
                self.assertEqual(self.run_plan(plan), [])
                self.assertNotIn("records missing", self.log(self.activities(plan)[0]))
                self.assert_restorable(plan)

    def test_records_of_a_set_with_a_budget_that_is_taken_over(self):
        plan = self.back_up_twice()
        with self.away([self.store / self.records(plan)[0][1:]]):
            plan = self.take_over(plan, budgetGB=0.00015)
            self.assertEqual(self.run_plan(plan), [])
        self.assert_restorable(plan)

    def test_data_of_a_set_that_is_taken_over(self):
        plan = self.back_up_twice()
        with self.away(self.files(plan, "blobpacks/*/*")):
            plan = self.take_over(plan)
            self.run_plan(plan)
        for mode in None, "cleanup":
            self.assertEqual(self.run_plan(plan, mode), [])
            self.assertNotIn("skipped", self.log(self.activities(plan)[0]))
        self.assert_restorable(plan)

    def test_trees_when_an_earlier_release_built_the_index(self):
        plan = self.back_up_twice()
        with self.away(self.files(plan, "treepacks/*/*")):
            self.run_plan(plan, "validate")
            self.change_index(plan, "ALTER TABLE backup_records DROP COLUMN missing_since; DROP TABLE absent_trees; "
                                    "ALTER TABLE backup_records DROP COLUMN missing_seen; "
                                    "ALTER TABLE initialized DROP COLUMN date; UPDATE index_schema SET version = 19")
        for mode in None, "cleanup":
            self.assertEqual(self.run_plan(plan, mode), [])
        self.assert_restorable(plan)

    def test_the_index_of_a_later_release(self):
        plan = self.back_up_twice()
        self.change_index(plan, "DROP TABLE absent_trees; UPDATE index_schema SET version = 30")
        self.write("directory/latest")
        self.assertEqual(self.run_plan(plan), [])
        self.assert_restorable(plan)


class Budgets(PlanTest):
    def test_none(self):
        plan = self.add_plan(budgetGB=0)
        for number in range(3):
            self.write("file", b"%d" % number)
            self.back_up(plan)
        self.assertEqual(len(self.records(plan)), 3)

    def test_the_new_record_stays_after_a_clock_was_ahead_twice(self):
        self.write("old", os.urandom(100_000))
        plan = self.add_plan(budgetGB=0.00015)
        self.back_up(plan)
        record = BackupSet(self.store / plan["planUUID"]).record(self.records(plan)[0])
        for date in record["creationDate"] + 700, record["creationDate"] + 10**6:
            path = self.store / backupset.record_path(plan["planUUID"], record["backupFolderUUID"], date)[1:]
            path.parent.mkdir(exist_ok=True)
            path.write_bytes(backupset.compress(json.dumps(record | {"creationDate": date}).encode()))
        (self.source / "old").unlink()
        self.write("new", os.urandom(100_000))
        self.back_up(plan)
        self.assertTrue((self.restored(plan) / "new").exists())

    def test_a_budget_that_is_held_up(self):
        plan = self.add_plan(budgetGB=1)
        for _ in range(2):
            self.write("file", os.urandom(100_000))
            self.back_up(plan)
        (self.store / self.records(plan)[0][1:]).write_bytes(b"damaged")
        self.agent.post("/api/v1/backups/clearCache", backupPlanId=plan["id"])
        self.assertEqual(self.run_plan(plan), [])
        self.agent.put("/api/v1/backups", **plan | {"budgetGB": 0.00015})
        self.assertIn("The budget is exceeded", "".join(self.run_plan(plan)))


class Restores(PlanTest):
    def change_record(self, plan, change):
        """Changes the newest record of a set that is not encrypted."""
        path = self.records(plan)[-1]
        record = BackupSet(self.store / plan["planUUID"]).record(path)
        change(record)
        (self.store / path[1:]).write_bytes(backupset.compress(json.dumps(record).encode()))
        self.agent.post("/api/v1/backups/clearCache", backupPlanId=plan["id"])

    def test_a_plain_set_in_the_place_of_an_encrypted_one(self):
        self.write("file")
        plan = self.add_plan("secret")
        self.back_up(plan)
        shutil.rmtree(self.store / plan["planUUID"])
        backupset.Writer(self.store / plan["planUUID"], self.source)
        (self.store / plan["planUUID"] / "backupplan.json").write_text(json.dumps(plan | {"isEncrypted": False}))
        self.agent.post("/api/v1/backups/clearCache", backupPlanId=plan["id"])
        self.assert_refused(-1, self.start_restore, plan)
        self.agent.delete(f"/api/v1/backups/{plan['id']}")
        self.assert_refused(-1, self.start_restore, plan, encryptionPassword="secret")
        self.assert_refused(-1, self.adopt, plan["planUUID"], encryptionPassword="secret")
        self.assert_same_tree(self.source, self.restored(plan))
        self.adopt(plan["planUUID"])

    def test_a_validation_after_all_keys_were_lost(self):
        self.write("file")
        plan = self.add_plan("secret")
        self.back_up(plan)
        for path in self.files(plan, "**/encryptedkeyset*"):
            path.unlink()
        self.agent.post("/api/v1/backups/clearCache", backupPlanId=plan["id"])
        self.agent.post("/api/v1/storageLocations/clearCache", storageLocationId=plan["storageLocationId"])
        self.assertEqual(self.run_plan(plan, "validate"), [])
        self.assert_stored(plan, password="secret")

    def test_a_wrong_word_in_the_configuration(self):
        self.write("file")
        for password in None, "secret":
            plan = self.add_plan(password)
            self.back_up(plan)
            path = self.store / plan["planUUID"] / "backupconfig.json"
            path.write_text(json.dumps(json.loads(path.read_text()) | {"isEncrypted": not password}))
            self.assert_same_tree(self.source, self.restored(plan))

    def test_one_password_for_all_sets_of_version_5_settings(self):
        self.write("file")
        plain = str(uuid.uuid4()).upper()
        request = earliersets.call("library", self.directory, "--password", "p", "--target", f"file://{self.store}", plain)
        earliersets.call("kiv60", self.store, self.source, "--uuid", plain)
        self.assertEqual(self.agent.post("/api/v1/loadKiv5Settings", **request)["errors"], [])
        self.assertEqual([each["isEncrypted"] for each in self.agent.get("/api/v1/backups/all")], [False])

    def test_encrypted_objects_that_changed_places(self):
        for name in "a", "b":
            self.write(name, os.urandom(1000))
        plan = self.add_plan("secret")
        self.back_up(plan)
        (pack,) = self.files(plan, "blobpacks/*/*")
        content = pack.read_bytes()
        pack.write_bytes(content[len(content) // 2:] + content[:len(content) // 2])
        activity, destination = self.start_restore(plan)
        self.assertEqual(len(self.errors(activity)), 2)
        self.assertEqual(os.listdir(destination), [])

    def test_a_backup_that_never_finished(self):
        self.write("file")
        plan = self.add_plan()
        self.back_up(plan)
        for is_complete in True, False:
            self.change_record(plan, lambda record: record.update(isComplete=is_complete))
            activity, _ = self.start_restore(plan)
            self.assertEqual(self.errors(activity), [])
            self.assertEqual("never finished" in self.log(activity), not is_complete)

    @unittest.skipUnless(os.geteuid() == 0, "no right to give files away")
    def test_user_and_group_are_looked_up_each_on_its_own(self):
        self.write("file")
        plan = self.add_plan()
        self.back_up(plan)
        for user, group, owner in ((pwd.getpwuid(NOBODY).pw_name, "no such group", (NOBODY, 1235)),
                                   ("no such user", grp.getgrgid(NOBODY).gr_name, (1234, NOBODY))):
            self.change_record(plan, lambda record: record["node"].update(userName=user, groupName=group,
                                                                          mac_st_uid=1234, mac_st_gid=1235))
            status = self.restored(plan).stat()
            self.assertEqual((status.st_uid, status.st_gid), owner)

    def test_a_small_file_unpacks_to_no_more_than_a_chunk(self):
        self.write("file")
        plan = self.add_plan(folder=self.source / "file")
        self.back_up(plan)
        data = bytes(50_000_001)
        for kind in 1, 2:
            stored, path = backupset.compress(data, kind), f"/{plan['planUUID']}/large"
            (self.store / path[1:]).write_bytes(stored)
            self.change_record(plan, lambda record: record["node"]["dataBlobLocs"][0].update(
                blobIdentifier=backupset.blob_identifier(None, data), isPacked=False, relativePath=path, offset=0,
                length=len(stored), compressionType=kind))
            for size, errors in (10, 1), (len(data), 0):
                self.change_record(plan, lambda record: record["node"].update(itemSize=size))
                self.assertEqual(len(self.errors(self.start_restore(plan)[0])), errors)


class SmallFiles(PlanTest):
    def test_a_damaged_name_of_a_folder(self):
        self.write("file")
        for password in None, "secret":
            plan = self.add_plan(password)
            self.back_up(plan)
            (path,) = self.files(plan, "backupfolders/*/backupfolder.json")
            path.write_bytes(path.read_bytes()[:-5])
            groups = self.agent.post("/api/v1/snapshotGroups", storageLocationId=self.location, backupSetUUID=plan["planUUID"])
            self.assertEqual(groups, {"backupFolderInfos": [{"uuid": path.parent.name}]})

    def test_damaged_settings_of_a_folder_of_version_5(self):
        self.write("file")
        plan = self.adopt(earliersets.call("kiv5", self.store, self.source, "--password", "p")["computerUUID"],
                          encryptionPassword="p")
        self.back_up(plan)
        (path,) = self.files(plan, "buckets/*-*")
        for damage in lambda: path.write_bytes(b"damaged"), path.unlink:
            damage()
            self.assert_same_tree(self.source, self.restored(plan, self.records(plan)[0]))

    def test_version_6_without_its_configuration(self):
        self.write("file")
        made = earliersets.call("kiv60", self.store, self.source, "--password", "p")
        path = self.store / made["planUUID"] / "backupconfig.json"
        for damage in lambda: path.write_bytes(b"damaged"), path.unlink:
            damage()
            self.assert_same_tree(self.source, self.restored(
                made | {"storageLocationId": self.location}, snapshotRelativePath=made["relativePath"],
                selectedDiskIdentifier=next(iter(made["volumes"])), encryptionPassword="p"))

    def test_a_damaged_snapshot_of_version_6_is_an_error_of_the_takeover(self):
        self.write("file")
        made = earliersets.call("kiv60", self.store, self.source, "--disk", "ROOT", "--select", self.source, "--damaged")
        plan = self.adopt(made["planUUID"])
        self.assertIn(".snapshot is lost", "".join(self.run_plan(plan)))
        self.assertEqual(self.run_plan(plan), [])


if __name__ == "__main__":
    agent.PROGRAM = sys.argv.pop(1)
    unittest.main()
