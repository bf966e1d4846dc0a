#!/usr/bin/python3
"""Has real agents take over the backups of others:  adoption.py PATH-OF-KivAgent [TEST...]

The sets come from earliersets.py, as versions 5 and 6.0 left them, or from another agent. All old backups must be there
afterwards, and nothing is uploaded that the set has.
"""
import os
import random
import shutil
import signal
import sys
import time
import unittest

import agent
import earliersets
from agent import wait_for

OLD = "old secret"


class Tests(agent.AgentTest):
    location = None  # its id, once there is one

    def make_source(self):
        self.make_files()
        (self.source / "large").write_bytes(random.Random(1).randbytes(3_000_000))

    def make_set(self, version, *options):
        """Returns the set's UUID and the dates of its backups."""
        self.make_source()
        made = earliersets.call(version, self.store, self.source, "--password", OLD, *options)
        if version == "kiv60":
            return made["planUUID"], [made["creationDate"]]
        return made["computerUUID"], [commit["creationDate"] for commit in made["buckets"][0]["commits"]]

    def adopt(self, uuid, password=OLD):
        self.location = self.location or self.add_location()["id"]
        self.agent.post("/api/v1/other_backups/adopt", storageLocationId=self.location, planUUID=uuid,
                        encryptionPassword=password)
        return self.without_schedule(uuid)

    def without_schedule(self, uuid):
        """Turns off the plan's schedule: at the full hour, its own run would take the place of the test's."""
        plan = self.agent.put("/api/v1/backups", id=self.plan(uuid)["id"], scheduleJSON={"type": "Manual"})
        wait_for(lambda: all("finishedTime" in each for each in self.activities(plan)), "the end of one that has begun")
        return plan

    def plan(self, uuid):
        return next(plan for plan in self.agent.get("/api/v1/backups/all") if plan["planUUID"] == uuid and plan["active"])

    def records(self, uuid, password=None):
        """The records of all folders, by date."""
        about = {"storageLocationId": self.location} | ({"encryptionPassword": password} if password else {})
        folders = self.agent.post("/api/v1/snapshotGroups", backupSetUUID=uuid, **about)["backupFolderInfos"]
        about |= {"planUUID": uuid, "limit": 1000}
        found = [record for folder in folders for record in self.agent.post(
            "/api/v1/backupRecords", backupFolderUUID=folder["uuid"], **about)["backupRecords"]]
        return {record["creationDate"]: record for record in found}

    def restore_record(self, uuid, record, password=None, path="/"):
        parameters = {"encryptionPassword": password} if password else {}
        destination = self.directory / f"restored {len(os.listdir(self.directory))}"
        activity = self.agent.post(
            "/api/v2/restore", storageLocationId=self.location, planUUID=uuid, selectedRelativePaths=[path],
            backupRecordRelativePath=record["relativePath"], overwriteExistingFiles=False,
            destinationParams={"path": str(destination), "restoreOption": "folder"}, **parameters)
        ended = self.wait_for_end(activity["uuid"])
        self.assertEqual((ended["errorCount"], bool(ended.get("aborted"))), (0, False), ended)
        return destination

    def stored_bytes(self, uuid):
        return sum(path.stat().st_size for path in (self.store / uuid).rglob("*") if path.is_file())

    # --- Sets of all kinds ---

    def take_over(self, uuid, dates):
        """Adopts the set and backs up twice. Returns the plan and the first run's record."""
        plan = self.adopt(uuid)
        before = self.stored_bytes(uuid)
        self.assertEqual(self.back_up(plan)["countOfFiles"], 21)
        self.assertLess(self.stored_bytes(uuid) - before, 200_000, "content was stored again")
        records = self.records(uuid)
        self.assertEqual(sorted(records)[: len(dates)], sorted(dates))
        self.back_up(plan)
        self.assertEqual(len(self.records(uuid)), len(records), "nothing had changed")
        return plan, records[max(records)]

    def check_restores(self, uuid, password=None):
        records = self.records(uuid, password)
        for date in (min(records), max(records)):
            restored = self.restore_record(uuid, records[date], password)
            self.assert_same_tree(self.source, restored)

    def test_version_5(self):
        uuid, dates = self.make_set("kiv5", "--backups", 5)
        self.assert_refused(-46, self.adopt, uuid, "wrong")
        self.assert_refused(-46, self.adopt, uuid, None)
        self.assertFalse((self.store / uuid / "encryptedkeyset.dat").exists())
        plan, _ = self.take_over(uuid, dates)
        self.check_restores(uuid)

        # Another agent knows only the new password.
        self.agent.post("/api/v1/backups/setEncryptionPassword", backupPlanId=plan["id"], encryptionPassword="new")
        self.agent.post("/api/v1/backups/clearCache", backupPlanId=plan["id"])
        self.back_up(plan)
        self.check_restores(uuid)
        self.end()
        shutil.rmtree(self.directory / "root")
        self.start()
        self.location = self.add_location()["id"]
        self.assert_refused(-46, self.records, uuid, OLD)
        self.check_restores(uuid, "new")
        self.back_up(self.adopt(uuid, "new"))
        self.check_restores(uuid)

    def test_version_6(self):
        uuid, dates = self.make_set("kiv60", "--disk", "ROOT", "--select", self.source)
        self.assert_refused(-46, self.adopt, uuid, "wrong")
        self.take_over(uuid, dates)
        self.check_restores(uuid)

    def test_another_computer(self):
        self.make_source()
        plan = self.add_plan(OLD)
        self.location, uuid = plan["storageLocationId"], plan["planUUID"]
        self.back_up(plan)
        dates = list(self.records(uuid))
        self.agent.delete(f"/api/v1/backups/{plan['id']}")
        self.take_over(uuid, dates)
        self.check_restores(uuid)

    def test_clean_up_and_search(self):
        uuid, dates = self.make_set("kiv5", "--backups", 5)
        plan = self.adopt(uuid)
        self.back_up(plan)
        folder = next(iter(self.plan(uuid)["backupFolderPlansByUUID"]))  # the folders exist since the first run
        for date in sorted(dates)[:2]:
            self.agent.delete(f"/api/v1/backupRecords/{self.location}/{uuid}/{folder}/{date}")
        self.agent.post("/api/v1/backups/start", backupPlanId=plan["id"], validate=False, applyRetentionRulesOnly=False,
                        cleanupOnly=True)
        self.wait_for_backup(plan, 2)
        self.assertEqual(sorted(self.records(uuid))[:3], sorted(dates)[2:])
        self.check_restores(uuid)

        self.agent.post("/api/v2/startSearch", searchText="large")
        found = []
        wait_for(lambda: found.append(self.agent.post("/api/v2/searchResults")) or found[-1]["isComplete"], "the search")
        results = [result for page in found for result in page["results"] if "backupRecord" in result]
        old = next(result for result in results if result["backupRecord"]["creationDate"] in dates)
        restored = self.restore_record(uuid, old["backupRecord"], path=old["relativePath"])
        self.assertEqual(restored.read_bytes(), (self.source / "large").read_bytes())

    def test_kills_cost_no_backup(self):
        """Kills the agent twenty times between the adoption and the end of the first run."""
        uuid, dates = self.make_set("kiv5", "--backups", 60)
        plan = self.adopt(uuid)
        self.start_backup(plan)
        conversion = next((self.directory / "root").rglob("cache.noindex")) / "kiv5import/kiv5importKILLED.db"
        conversion.parent.mkdir(exist_ok=True)
        conversion.write_text("what a kill in the middle of a conversion leaves")
        chance = random.Random(2)
        for _ in range(20):
            time.sleep(chance.uniform(0, 0.5))
            self.end(signal.SIGKILL)
            self.start()
            if not any("finishedTime" not in each for each in self.activities(plan)):
                self.start_backup(plan)  # after some kills in a row, the backup waits for its schedule
        wait_for(lambda: all("finishedTime" in each for each in self.activities(plan)), "the end of all backups")
        self.back_up(plan)
        self.assertEqual(sorted(self.records(uuid))[: len(dates)], sorted(dates))
        self.check_restores(uuid)
        self.assertFalse(conversion.exists())

    # --- Back to version 5 ---

    def test_revert(self):
        uuid, dates = self.make_set("kiv5", "--backups", 3)
        words = ("read5", self.store, "--password", OLD)
        before = earliersets.call(*words)
        plan = self.adopt(uuid)
        about = {"storageLocationId": self.location, "backupSetUUID": uuid}
        self.make_files(3000, self.source / "more")
        self.start_backup(plan)
        wait_for(lambda: self.activities(plan) and self.activities(plan)[0]["countOfFiles"] > 0, "some progress")
        self.assert_refused(-1, self.agent.post, "/api/v1/backupSets/revertToKiv5", **about)
        self.wait_for_backup(plan)
        self.agent.delete(f"/api/v1/backups/{plan['id']}")
        self.assert_refused(-46, self.agent.post, "/api/v1/backupSets/revertToKiv5", encryptionPassword="new", **about)
        self.agent.post("/api/v1/backupSets/revertToKiv5", encryptionPassword=OLD, **about)
        self.assertEqual(earliersets.call(*words), before)

        shutil.rmtree(self.source / "more")
        self.take_over(uuid, dates)
        self.check_restores(uuid)

    # --- What a user had in version 5 ---

    def test_library(self):
        uuid, dates = self.make_set("kiv5")
        other = self.directory / "other"
        other.mkdir()
        second = earliersets.call("kiv5", other, self.source, "--password", OLD)["computerUUID"]
        request = earliersets.call(
            "library", self.directory, "--password", OLD, "--target", f"file://{self.store}", uuid,
            "--target", f"file://{other}", second, "--target", "sftp://anna@127.0.0.1:1/backups", str(uuid)[::-1])
        for _ in range(2):
            answer = self.agent.post("/api/v1/loadKiv5Settings", **request)
            self.assertEqual(len(answer["errors"]), 1, answer)
            self.assertEqual(len(self.agent.get("/api/v1/storageLocations/all")), 3)
            plans = [plan for plan in self.agent.get("/api/v1/backups/all") if plan["active"]]
            self.assertEqual(len(plans), 2)
        plan = self.agent.put("/api/v1/backups", **self.without_schedule(uuid) | {"retainAll": True})
        self.location = plan["storageLocationId"]
        self.back_up(plan)
        self.assertEqual(sorted(self.records(uuid))[:1], dates)
        self.check_restores(uuid)


if __name__ == "__main__":
    agent.PROGRAM = sys.argv.pop(1)
    unittest.main()
