#!/usr/bin/python3
"""Checks with real agents that a backup without errors has all that was there:  omissions.py PATH-OF-KivAgent [TEST...]

Files, folders and disks change, move, go and come back while the backup runs, or between two runs.
"""
import os
import pathlib
import shutil
import stat
import struct
import subprocess
import sys
import threading
import time
import unittest
import uuid

import agent
import earliersets
from agent import wait_for
from plans import MAY_MOUNT, NOBODY, MountingTest, MovedClockTest, PlanTest


class Changes(PlanTest):
    def test_what_the_script_writes_and_what_changes_in_a_pause(self):
        self.write("dumps/dump")
        self.write("other/file")
        plan = self.add_plan(preflightScript=self.script(f"date +%N >'{self.source}/dumps/dump'"))
        for _ in range(2):
            self.back_up(plan)
        self.agent.post("/api/v1/backups/pauseAll", resumeDate=int(time.time()) + 3600)
        activity = self.begin(plan)
        wait_for(lambda: "pauseReason" in self.activities(plan)[0], "the pause")
        self.write("other/file", b"in the pause")
        self.agent.post("/api/v1/backups/resumeAll")
        self.assertEqual(self.errors(activity), [])
        self.assert_stored(plan)

    def test_a_refused_login_and_a_changed_host_key_are_errors_of_one_try(self):
        self.location = self.add_sftp_location()["id"]
        plan = self.add_plan()
        (fingerprint,) = (self.directory / "root").rglob("sftp_fingerprints/*")
        for file in self.directory / "sftp/user.pub", fingerprint:
            self.end()  # and with it all connections
            file.write_text("")
            self.start()
            activity = self.wait_for_end(self.begin(plan)["uuid"])
            self.assertEqual(activity["errorCount"], 1)
            self.assertLess(activity["finishedTime"] - activity["createdTime"], 10)  # five tries take 12 seconds

    def test_exclusions_as_people_write_them(self):
        for name in "Downloads/file", "other/Downloads/file", "other/node_modules/file", "other/archive/file":
            self.write(name)
        plan = self.add_plan()
        (folder,) = plan["backupFolderPlansByUUID"].values()
        folder |= {"ignoredRelativePaths": ["Downloads"], "wildcardExcludes": ["node_modules/", "a*"]}
        self.back_up(self.agent.put("/api/v1/backups", **plan))
        restored = self.restored(plan)
        self.assertEqual([path.parent for path in restored.rglob("file")], [restored / "other/Downloads"])


class Moves(PlanTest):
    """A file that was there all the time is in the new record, whatever its name is by then; or there is no new record."""

    def setUp(self):
        super().setUp()
        for number in range(400):
            self.write(f"{number // 20:02}/inner/{number}")

    def test_directories_that_are_moved_while_the_folder_is_read(self):
        self.move_directories(self.source)

    def test_directories_that_are_moved_in_a_folder_behind_a_link(self):
        (self.directory / "link").symlink_to(self.directory)
        self.move_directories(self.directory / "link/source")

    def move_directories(self, folder):
        plan, activity = self.begin_slowly({"localPath": str(folder)})
        (self.source / "00/inner").rename(self.source / "19/from 00")  # from an unread place to a read one
        (self.source / "02").rename(self.source / "old")
        (self.source / "01").rename(self.source / "02")
        for number in range(3, 18):
            (self.source / f"{number:02}").rename(self.source / f"new {number}")
        self.resume()
        self.assertEqual(self.errors(activity), [])
        self.assert_stored(plan)
        self.assertEqual(len(self.records(plan)), 1)

    def test_a_folder_that_is_replaced(self):
        other = self.directory / "other"
        shutil.copytree(self.source, other)
        plan, activity = self.begin_slowly({"localPath": str(self.source)})
        self.source.rename(self.directory / "old")
        other.rename(self.source)
        self.resume()
        self.assertIn("moved, replaced or deleted", *self.errors(activity))
        self.assertEqual(self.records(plan), [])
        self.assertEqual(self.run_plan(plan), [])
        self.assert_stored(plan)

        self.source.rename(other)
        self.source.symlink_to(other)
        self.assertIn("It is a link", *self.run_plan(plan))
        self.assertEqual(len(self.records(plan)), 1)


@unittest.skipUnless(MAY_MOUNT, "no right to mount")
class Volumes(MountingTest):
    def test_a_disk_that_forgets_inode_numbers(self):
        image = self.directory / "image"
        subprocess.run(["truncate", "-s", "64M", image], check=True)
        subprocess.run(["mkfs.exfat", image], check=True, stdout=subprocess.DEVNULL)
        self.mount("mount", "-t", "exfat-fuse", "-o", "loop", image, self.source)
        for outer in range(4):
            for inner in range(300):  # more directories than stay open
                self.write(f"{outer}/{inner}/file")
        plan = self.add_plan()
        ended = threading.Event()

        def forget():
            while not ended.wait(0.02):
                subprocess.run(["mount", "-i", "-o", "remount", self.source], check=True)
        forgetting = threading.Thread(target=forget)
        forgetting.start()
        try:
            self.back_up(plan)
        finally:
            ended.set()
            forgetting.join()
        self.assertEqual(self.newest_record(plan)["node"]["containedFilesCount"], 1200)

    def test_a_volume_starts_its_backup_before_the_first_run(self):
        drive = self.directory / "media" / "drive"
        drive.mkdir(parents=True)

        def wait_until_known(is_mounted):
            volumes = "/api/v1/computer/volumes"
            wait_for(lambda: (str(drive) in [each["mountPoint"] for each in self.agent.get(volumes)]) == is_mounted, "the change")
            self.agent.get("/api/v1/resumeDate")  # is answered when all that the change starts has begun
        self.write("photos/file")
        self.mount("bindfs", self.source, drive)
        wait_until_known(True)
        plan = self.add_plan(folder=drive / "photos", schedule={"type": "Manual", "startWhenVolumeIsConnected": True})
        self.unmount(drive)
        wait_until_known(False)
        self.mount("bindfs", self.source, drive)
        self.wait_for_backup(plan)

        # Another volume above that of the folder holds something else. But a card may have been formatted.
        self.unmount(drive)
        wait_until_known(False)
        self.mount_disk(drive.parent)
        time.sleep(1.5)  # for the agent to hear of it
        self.unmount(drive.parent)
        self.assertEqual(len(self.activities(plan)), 1)
        self.mount_disk(drive)
        wait_for(lambda: len(self.activities(plan)) == 2, "a backup of the new disk")

    def test_a_new_backup_disk_starts_the_backup(self):
        plan = self.add_plan(schedule={"type": "Manual", "startWhenVolumeIsConnected": True})
        disk = self.directory / "new"
        self.agent.post("/api/v1/storageLocations/updateCredentials", storageLocationId=self.location, path=str(disk))
        self.mount_disk(disk)
        wait_for(lambda: self.activities(plan), "a backup")

    def test_a_run_that_waits_for_its_disk_goes_on_after_the_end_of_the_agent(self):
        self.write("file")
        drive = self.directory / "drive"
        self.mount("bindfs", self.store, drive)
        time.sleep(1.5)  # for the agent to hear of it
        self.location = self.agent.post("/api/v1/addFolderStorageLocation", path=str(drive), name="Drive")["id"]
        plan = self.add_plan()
        self.unmount(drive)
        time.sleep(1.5)
        self.begin(plan)
        wait_for(lambda: "reachable" in self.activities(plan)[0]["message"], "the first try")
        self.end()
        self.mount("bindfs", self.store, drive)
        self.start()
        self.wait_for_backup(plan, 2)

    def test_only_a_volume_that_is_read_ends_the_run(self):
        self.make_files(200)
        drive, late = self.directory / "drive", self.directory / "late"
        self.mount("bindfs", self.source, drive)
        others = [{"diskIdentifier": volume["diskIdentifier"]} for volume in self.agent.get("/api/v1/computer/volumes")
                  if volume["mountPoint"] != str(drive)]
        for goes in late, drive:
            _, activity = self.begin_slowly({"allDrives": True, "excludedDrives": others})
            self.mount("bindfs", self.store, late)
            time.sleep(1.5)
            self.unmount(late)
            self.unmount(goes)
            self.resume()
            ended = self.wait_for_end(activity["uuid"])
            self.assertEqual(ended.get("abortReason"), "aborted because drive unmounted" if goes == drive else None)

    def test_the_script_may_unmount_the_disks(self):
        self.write("file")
        disks = {self.directory / "drive": self.source, self.directory / "backups": self.store}
        for disk, folder in disks.items():
            self.mount("bindfs", folder, disk)
        time.sleep(1.5)  # for the agent to hear of it
        drive, backups = disks
        self.location = self.agent.post("/api/v1/addFolderStorageLocation", path=str(backups), name="Backups")["id"]
        self.back_up(self.add_plan(folder=drive, postflightScript=self.script(f"umount {drive} {backups} && sleep 1.5")))

    def test_the_volume_of_one_user_takes_only_its_folder_along(self):
        self.make_files(200)
        if subprocess.run(["test", "-x", agent.PROGRAM], user=NOBODY).returncode != 0:
            self.skipTest("users can't reach the programs")
        volume, device = self.directory / "volume", self.directory / "fuse"
        self.directory.chmod(0o755)
        volume.mkdir()
        os.chown(volume, NOBODY, NOBODY)
        # Not every computer lets its users mount; here they may.
        os.mknod(device, stat.S_IFCHR, os.makedev(10, 229))
        device.chmod(0o666)
        self.mount("mount", "--bind", device, "/dev/fuse")
        self.mount("bindfs", "--no-allow-other", self.source, volume, user=NOBODY)
        plan, activity = self.begin_slowly({"localPath": str(volume)}, {"localPath": str(self.source)})
        self.unmount(volume)
        self.resume()
        self.assertIn("Volume not mounted", self.errors(activity)[-1])
        self.assertEqual(len(self.records(plan)), 1)
        self.assert_stored(plan)

    def test_a_folder_whose_disk_is_away_is_not_empty(self):
        self.mount_disk(self.source, "around")
        self.mount_disk(self.source / "photos")
        self.write("photos/photo")
        plan = self.add_plan(folder=self.source / "photos")
        self.back_up(plan)
        self.unmount(self.source / "photos")
        for _ in range(2):
            self.assertIn("Volume not found", self.run_plan(plan)[0])
        self.assertEqual(len(self.records(plan)), 1)
        self.mount_disk(self.source / "photos")
        self.write("photos/new")
        self.back_up(plan)
        self.assertEqual(sorted(os.listdir(self.restored(plan))), ["lost+found", "new", "photo"])

    def test_a_computer_without_a_partition_for_home_takes_over(self):
        self.mount("mount", "-t", "tmpfs", "none", "/home")  # no volume, and without the files of whoever tests
        self.mount_disk("/home")
        plan = self.add_plan(folder="/home")
        self.back_up(plan)
        for is_there in True, False:
            self.agent.delete(f"/api/v1/backups/{plan['id']}")
            plan = self.adopt(plan["planUUID"])
            if is_there:
                self.unmount("/home")
            self.assertEqual(bool(self.run_plan(plan)), is_there, "a partition that was there is only away")

    def test_files_of_a_disk_below_the_folder_stay_while_it_is_away(self):
        photos = self.source / "photos"
        self.write("photos/own")  # the disk hides this file
        self.mount_disk(photos)
        for name in "old", "2025/a", "2025/b":
            self.write(f"photos/{name}")
        plan = self.add_plan()

        def check(*names, away):
            self.write("other", os.urandom(8))
            self.assertEqual(self.run_plan(plan), [])
            self.assertEqual("photos: The volume is not mounted" in self.log(self.activities(plan)[0]), away)
            restored = self.restored(plan)
            found = {str(path.relative_to(restored / "photos")) for path in restored.rglob("photos/**/*") if path.is_file()}
            self.assertEqual(found, set(names))
            self.assertEqual((restored / "other").read_bytes(), (self.source / "other").read_bytes())
        check("old", "2025/a", "2025/b", away=False)
        self.unmount(photos)
        check("old", "2025/a", "2025/b", "own", away=True)
        (photos / "own").unlink()
        check("old", "2025/a", "2025/b", away=True)
        self.end()
        self.start()
        # The clean-up of old records must know what the newest needs.
        for record in self.records(plan)[:-1]:
            self.delete_record(plan, record)
        self.assertEqual(self.run_plan(plan, "cleanup"), [])
        self.write("photos/2025/a", b"in its place")
        self.write("photos/2025/c")
        check("old", "2025/a", "2025/b", "2025/c", away=True)
        self.assertEqual((self.restored(plan) / "photos/2025/a").read_bytes(), b"in its place")

        self.mount_disk(photos)
        (photos / "old").unlink()
        self.write("photos/new")
        check("new", "2025/a", "2025/b", away=False)
        self.assertEqual((self.restored(plan) / "photos/2025/a").read_bytes(), b"photos/2025/a")
        self.unmount(photos)
        shutil.rmtree(photos)
        check(away=False)

    def test_files_of_an_absent_disk_outlast_the_newest_backup(self):
        disks = [self.source / "photos", self.source / "inner/card"]
        (self.source / "inner").mkdir()
        for disk in disks:
            self.mount_disk(disk, disk.name)
            (disk / "file").write_text("file")
        plan = self.add_plan()
        self.back_up(plan)
        old = self.files(plan, "treepacks/*/*")
        self.write("inner/new")
        self.back_up(plan)
        for disk in disks:
            self.unmount(disk)
        trees, (*_, newest) = self.files(plan, "treepacks/*/*") - old, sorted(self.files(plan, "**/*.backuprecord"))
        for away in [newest], trees:
            with self.subTest(away), self.away(away):
                self.assertEqual(self.run_plan(plan), [])
                restored = self.restored(plan)
                self.assertEqual([disk for disk in disks if not (restored / disk.relative_to(self.source) / "file").exists()], [])
            self.delete_record(plan, self.records(plan)[-1])
        os.truncate(newest, 0)
        self.assertEqual(self.run_plan(plan), [])
        self.assertTrue((self.restored(plan) / "photos/file").exists())

    def test_a_disk_that_goes_before_its_turn(self):
        self.make_files(200)
        for name in "0", "Z":
            self.mount_disk(self.source / name, name)
            self.write(f"{name}/file")
        plan, activity = self.begin_slowly({"localPath": str(self.source)})
        for name in "0", "Z":
            self.unmount(self.source / name)
        self.resume()
        self.assertIn("no backup has its files", "".join(self.errors(activity)))

    def test_directories_that_are_moved_before_their_disk_goes(self):
        disk = self.source / "disk"
        self.mount_disk(disk)
        for number in range(200):  # the run is paused after about half of them
            self.write(f"disk/{number // 10:02}/{number}")
        plan, activity = self.begin_slowly({"localPath": str(self.source)})
        self.resume()
        self.assertEqual(self.errors(activity), [])

        for path in disk.glob("*/*"):
            os.utime(path)
        self.write("disk/19/new")
        there = {path.read_text() for path in disk.glob("*/*")}
        activity = self.begin_and_pause(plan)
        (disk / "00").rename(disk / "other")  # from an unread place to a read one
        (disk / "18").rename(disk / "00")
        self.unmount(disk)
        self.resume()
        self.assertIn("some files may be missing", "".join(self.errors(activity)))
        for _ in range(2):
            restored = self.restored(plan)
            self.assertEqual({path.read_text() for path in (restored / "disk").glob("*/*")}, there)
            self.assertEqual(self.run_plan(plan), [])

    def test_only_the_disk_in_a_tmpfs(self):
        self.mount("mount", "-t", "tmpfs", "none", self.source / "run")
        self.write("run/passing")
        self.write("run/media/passing")
        self.mount_disk(self.source / "run/media/disk")
        self.write("run/media/disk/file")
        plan = self.add_plan()
        wait_for(lambda: "/run/media/disk" in str(self.agent.get("/api/v1/computer/volumes")), "the disk")
        self.back_up(plan)
        restored = self.restored(plan)
        self.assertEqual([path for path in restored.rglob("*") if path.is_file()], [restored / "run/media/disk/file"])

    def test_removable_disks_take_their_directories_along(self):
        for folder, gone in ("/media", "user/disk"), ("/run", "media"):
            with self.subTest(folder):
                folder = pathlib.Path(folder)
                disk = folder / ("user/disk" if folder.name == "media" else "media/user/disk")
                self.mount("mount", "-t", "tmpfs", "none", folder)
                disk.parent.mkdir(parents=True)
                (disk.parent / "file").write_text("file")
                self.mount_disk(disk)
                (disk / "photo").write_text("photo")
                plan = self.add_plan(folder=folder)
                self.back_up(plan)
                self.unmount(disk)
                shutil.rmtree(folder / gone)
                (disk.parent / "file").unlink(missing_ok=True)
                for _ in range(2):
                    self.back_up(plan)
                    restored = self.restored(plan)
                    self.assertEqual((restored / disk.relative_to(folder) / "photo").read_text(), "photo")

    def test_a_copy_of_a_disk_is_not_taken_for_it(self):
        disk, copy = self.directory / "a", self.directory / "b"
        self.mount_disk(disk)
        self.unmount(disk)
        shutil.copy(self.directory / "disk.image", self.directory / "copy.image")
        self.mount_disk(disk)
        (disk / "file").write_text("file")
        volume = wait_for(lambda: next((each for each in self.agent.get("/api/v1/computer/volumes")
                                        if each["mountPoint"] == str(disk)), None), "the disk")
        plan = self.agent.put("/api/v1/backups", storageLocationId=self.location, scheduleJSON={"type": "Manual"},
                              backupFolderPlansByUUID={str(uuid.uuid4()).upper(): {
                                  "useDiskIdentifier": True, "diskIdentifier": volume["diskIdentifier"], "relativePath": "/",
                                  "localPath": str(disk)}})
        self.assertEqual(self.run_plan(plan), [])
        self.mount_disk(copy, "copy")
        time.sleep(1.5)
        self.assertIn("are copies of one disk", self.run_plan(plan)[0])
        self.unmount(copy)
        time.sleep(1.5)
        self.assertEqual(self.run_plan(plan), [])

    def test_the_name_of_a_disk_excludes_no_folder_on_it(self):
        disk = self.directory / "Backup"
        self.mount_disk(disk)
        folder = disk / "Photos"
        folder.mkdir()
        (folder / "file").write_text("file")
        plan = self.add_plan(folder=folder)
        plan["backupFolderPlansByUUID"][next(iter(plan["backupFolderPlansByUUID"]))]["wildcardExcludes"] = ["Backup"]
        self.agent.put("/api/v1/backups", **plan)
        self.back_up(plan)
        self.assertEqual(os.listdir(self.restored(plan)), ["file"])

    def test_a_disk_without_the_only_directory_that_is_wanted(self):
        disk = self.directory / "Photos"
        self.mount_disk(disk)
        (disk / "DCIM").mkdir()
        plan = self.add_plan(folder=disk)
        (folder,) = plan["backupFolderPlansByUUID"].values()
        folder["regexExcludes"] = [f"^{disk}/(?!DCIM)"]
        self.back_up(self.agent.put("/api/v1/backups", **plan))
        (disk / "DCIM").rename(disk / "old")
        (error,) = self.run_plan(plan)
        self.assertIn("All that is in it is excluded", error)

    def test_a_snapshot_that_is_deleted(self):
        image = self.directory / "image"
        subprocess.run(["truncate", "-s", "200M", image], check=True)
        subprocess.run(["mkfs.btrfs", "-q", image], check=True, stdout=subprocess.DEVNULL)
        self.mount("mount", "-o", "loop", image, self.source)
        self.make_files(400)
        plan, activity = self.begin_slowly({"localPath": str(self.source)}, useAPFSSnapshots=True)
        (snapshot,) = self.source.glob("com_pellworth_kivagent_snapshots/*")
        subprocess.run(["btrfs", "subvolume", "delete", snapshot], check=True, stdout=subprocess.DEVNULL)
        self.resume()
        ended = self.wait_for_end(activity["uuid"])
        self.assertEqual(ended.get("abortReason"), "Our btrfs snapshot was removed by another process")
        self.assertGreater(ended["errorCount"], 0)
        self.assertEqual(self.records(plan), [])
        self.assertEqual(self.run_plan(plan), [])
        self.assert_stored(plan)

    def test_a_mount_point_is_no_pattern(self):
        self.write("file")
        self.mount("mount", "-t", "tmpfs", "none", self.source / "*")
        self.write("*/not kept")
        plan = self.add_plan()
        self.back_up(plan)
        self.assertEqual(os.listdir(self.restored(plan)), ["file"])

    def test_an_old_backup_that_cannot_be_read_yet(self):
        self.write("file")
        made = earliersets.call("kiv60", self.store, self.source, "--disk", "ROOT", "--select", self.source)
        packs = [path for path in (self.store / made["planUUID"] / "treepacks").rglob("*") if path.is_file()]
        self.assertTrue(packs)
        for pack in packs:
            self.mount("mount", "--bind", "/sys/bus/cpu/uevent", pack)  # even root can't read that
        plan = self.adopt(made["planUUID"])
        for _ in range(2):
            self.assertIn("the next run tries again", "".join(self.run_plan(plan)))
        for pack in packs:
            self.unmount(pack)
        self.assertEqual(self.run_plan(plan), [])

    def test_what_no_backup_can_hold_does_not_hold_up_thinning(self):
        self.directory.chmod(0o755)
        theirs, device, failing = self.source / "theirs", self.directory / "fuse", self.source / "failing"
        theirs.mkdir()
        os.chown(theirs, NOBODY, NOBODY)
        os.mknod(device, stat.S_IFCHR, os.makedev(10, 229))
        device.chmod(0o666)
        self.mount("mount", "--bind", device, "/dev/fuse")
        self.mount("bindfs", "--no-allow-other", self.store, theirs, user=NOBODY)
        os.close(os.open(os.fsencode(self.source) + b"/\xff", os.O_CREAT))
        plan = self.add_plan(retainAll=False)
        self.assertEqual(len(self.run_plan(plan)), 2)
        self.assertIn("Removing unreferenced data", self.log(self.activities(plan)[0]))

        self.mount("bindfs", "/sys/bus/cpu", failing)  # has files that even root can't read
        self.run_plan(plan)
        self.assertRegex(self.log(self.activities(plan)[0]), f"No old backups have been thinned since .* because of {failing}/")


class Schedules(MovedClockTest, MountingTest):
    def set_clock(self, date):
        """The date is in seconds since 1970."""
        now = time.time_ns()
        self.clock.write(struct.pack("qq", now, int(date * 10**9) - now))
        agent.Agent.clock_error = date - now / 10**9

    def look_at_the_schedules(self):
        self.add_plan()

    def test_what_is_due_while_the_network_is_away(self):
        """The backup is tried each hour, also after midnight, and only the first try of each day is an activity."""
        self.write("file")
        midnight = (time.time() // 86400 + 1) * 86400
        self.set_clock(midnight + 12 * 3600 - 2)
        plan = self.add_plan(schedule={"type": "Daily", "timeOfDay": "12:00"})
        self.wait_for_backup(plan)
        self.set_clock(midnight + 12 * 3600 + 90)
        self.look_at_the_schedules()
        time.sleep(1)
        self.assertEqual(len(self.activities(plan)), 1)

        self.agent.put("/api/v1/backups", **plan | {"includeNetworkInterfaces": True})  # the list is empty, so none will do
        self.set_clock(midnight + 36 * 3600 + 1)
        self.look_at_the_schedules()
        wait_for(lambda: len(self.activities(plan)) == 2, "the start")
        self.assertTrue(self.wait_for_end(self.activities(plan)[0]["uuid"])["aborted"])
        for hour, activities in (37, 2), (50, 2), (61, 3), (62, 3):
            tries = len(self.tries())
            self.set_clock(midnight + hour * 3600 + 2)
            self.look_at_the_schedules()
            wait_for(lambda: len(self.tries()) == tries + 1 and "ended" in self.tries()[-1].read_text(), "a retry")
            self.assertEqual(len(self.activities(plan)), activities)

        self.agent.put("/api/v1/backups", **plan)
        self.set_clock(midnight + 63 * 3600 + 3)
        self.look_at_the_schedules()
        self.wait_for_backup(plan, 4)
        self.set_clock(midnight + 65 * 3600)
        self.look_at_the_schedules()
        time.sleep(1)
        self.assertEqual(len(self.activities(plan)), 4)

    def test_a_server_with_another_key(self):
        """A weekly backup is tried each hour until the key is accepted, and one activity a day tells of the error."""
        midnight = (time.time() // 86400 + 1) * 86400
        self.set_clock(midnight + 12 * 3600 - 60)
        server = self.add_sftp_location()
        day = time.strftime("%a", time.gmtime(midnight))
        plan = agent.AgentTest.add_plan(self, location=server,
                                        schedule={"type": "Weekly", "dayOfWeek": day, "timeOfDay": "12:00"})
        (fingerprint,) = (self.directory / "root").rglob("sftp_fingerprints/*")
        self.end()  # and with it all connections
        fingerprint.write_text("")
        self.start()
        for hour, activities in (12, 1), (14, 1), (25, 2), (27, 2):
            tries = len(self.tries())
            self.set_clock(midnight + hour * 3600 + 2)
            self.look_at_the_schedules()
            wait_for(lambda: len(self.tries()) == tries + 1 and "ended" in self.tries()[-1].read_text(), "a try")
            wait_for(lambda: len(self.activities(plan)) == activities, "the activities")
        self.agent.post("/api/v1/storageLocations/acceptFingerprint", storageLocationId=server["id"])
        self.set_clock(midnight + 29 * 3600)
        self.look_at_the_schedules()
        self.wait_for_backup(plan, 3)

    @unittest.skipUnless(MAY_MOUNT, "no right to mount")
    def test_a_disk_that_is_pulled_out_in_the_middle(self):
        """A weekly backup is tried each hour until it is done, and one e-mail a day tells of the errors."""
        drive = self.directory / "drive"
        midnight = (time.time() // 86400 + 1) * 86400
        self.set_clock(midnight + 12 * 3600 - 60)
        self.mount("bindfs", self.store, drive)
        time.sleep(1.5)  # for the agent to hear of it
        self.location = self.agent.post("/api/v1/addFolderStorageLocation", path=str(drive), name="Drive")["id"]
        day = time.strftime("%a", time.gmtime(midnight))
        plan = self.add_plan(schedule={"type": "Weekly", "dayOfWeek": day, "timeOfDay": "12:00"}, threadCount=1, cpuUsage=5,
                             emailReportJSON={"when": "errors", "type": "smtp", "hostname": "127.0.0.1"})
        self.make_files(1500)
        os.close(os.open(os.fsencode(self.source) + b"/\xff", os.O_CREAT))  # an error of each run

        def start_at(hour):
            self.end()
            self.set_clock(midnight + hour * 3600)
            self.start()

        for number, (hour, mails) in enumerate([(12.01, 1), (14, 0), (27, 1)], 1):
            start_at(hour)
            wait_for(lambda: len(self.activities(plan)) == number and self.activities(plan)[0]["countOfFiles"] > 0, "a try")
            self.unmount(drive)
            ended = self.wait_for_end(self.activities(plan)[0]["uuid"])
            self.assertTrue(ended["aborted"])
            self.assertEqual(self.log(ended).count("send email"), mails, self.log(ended))
            next_time = self.agent.post("/api/v1/nextBackupTimeForBackupPlan", **plan)["nextBackupTime"]
            self.assertAlmostEqual(next_time, ended["createdTime"] + 3600, delta=2)
            self.mount("bindfs", self.store, drive)

        self.agent.put("/api/v1/backups", **plan | {"cpuUsage": 100})
        for hour in 29, 31:
            start_at(hour)
            wait_for(lambda: len(self.activities(plan)) == 4, "the last try")
            self.assertFalse(self.wait_for_end(self.activities(plan)[0]["uuid"]).get("aborted"))

    def tries(self):
        return sorted((self.directory / "root").rglob("logs/backup/backup-*"))


if __name__ == "__main__":
    agent.PROGRAM = sys.argv.pop(1)
    unittest.main()
