#!/usr/bin/python3
"""Real agents, managed by the stand-in for the service:  management.py PATH-OF-KivAgent PATH-OF-kivc [TEST...]"""
import hashlib
import json
import os
import pathlib
import signal
import subprocess
import sys
import tempfile
import time
import unittest
import uuid

import agent
from agent import wait_for
from managementserver import ManagementServer
from plans import MAY_MOUNT, MountingTest

KIVC = ""


def new_uuid():
    return str(uuid.uuid4()).upper()


class ManagementTest(agent.AgentTest):
    is_registered = True  # the installation knows the service

    def setUp(self):
        self.service = self.enterContext(ManagementServer())
        super().setUp()
        # Plans of a group leave out /tmp.
        self.source = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory(prefix=".kiv", dir=pathlib.Path.home())))
        self.addCleanup(lambda: self.assertEqual(self.service.faults, []))

    def start(self):
        settings = self.directory / "root/Library/Application Support/KivAgent/services.json"
        settings.parent.mkdir(parents=True, exist_ok=True)
        settings.write_text(json.dumps(self.service.settings() if self.is_registered else {}))
        super().start()

    # --- What an administrator does ---

    def set_group(self, group):
        credentials = self.directory / "credentials.json"
        credentials.write_text(json.dumps(group.credentials()))
        environment = os.environ | {"KIV_ROOT": str(self.directory / "root"), "KIV_API_PORT": str(self.ports[0])}
        return subprocess.run([KIVC, "setGroup", f"--credentials={credentials}"], env=environment, capture_output=True,
                              text=True, timeout=agent.DEADLINE)

    def join(self, group):
        joined = self.set_group(group)
        self.assertEqual((joined.returncode, joined.stdout, joined.stderr),
                         (0, "computer assigned to group; it will take effect at the next sync\n", ""))

    def location_of(self, group, name="store", **fields):
        """A folder of this computer, from now on a storage location of the group."""
        (self.directory / name).mkdir(exist_ok=True)
        location = {"uuid": new_uuid(), "active": True, "name": name, "providerType": "folder",
                    "path": str(self.directory / name)} | fields
        group.reply.setdefault("updatedStorageLocations", []).append(location)
        return location

    def plan_of(self, group, location, **fields):
        folder = {"localPath": str(self.source), "name": "source", "wildcardExcludes": ["/home", "/etc", "/usr", "/var"]}
        plan = {"planUUID": new_uuid(), "active": True, "name": "From the group", "scheduleJSON": {"type": "Manual"},
                "storageLocationUUID": location["uuid"], "isEncrypted": False, "threadCount": 4, "cpuUsage": 100,
                "retainAll": True, "macBackupFolderPlansByUUID": {new_uuid(): folder}} | fields
        group.reply.setdefault("updatedBackupPlans", []).append(plan)
        return plan

    # --- What it looks like here, and there ---

    @property
    def computer(self):
        (computer,) = self.service.computers.values()
        return computer

    def wait_for_cycles(self, count=1):
        """Waits for whole cycles: a reply has been applied when the next request comes."""
        wanted = len(self.computer.requests) + count + 1
        wait_for(lambda: len(self.computer.requests) >= wanted, "the agent to synchronise")

    def wait_for_answer(self, command):
        return wait_for(lambda: self.computer.answers.get(command), "the answer to a command")[0]

    def wait_for_plan(self, plan):
        return wait_for(lambda: self.plans().get(plan["planUUID"]), "a plan of the group")

    def plans(self):
        return {plan["planUUID"]: plan for plan in self.agent.get("/api/v1/backups/all") if plan["active"]}

    def locations(self):
        return {each["uuid"]: each for each in self.agent.get("/api/v1/storageLocations/all") if each["active"]}

    def log(self):
        return "".join(path.read_text(errors="replace") for path in (self.directory / "root/Library/Logs").rglob("*.log"))


class Tests(ManagementTest):
    def test_group_brings_plans(self):
        self.make_files()
        own = self.add_plan()
        group = self.service.add_group()
        location = self.location_of(group, "shared")
        with_password = self.plan_of(group, location, isEncrypted=True, encryptedEncryptionPassword=group.seal("secret 1"))
        salt = os.urandom(8)
        key = hashlib.pbkdf2_hmac("sha256", b"secret 2", salt, 200_000, 64) + salt
        with_key = self.plan_of(group, location, isEncrypted=True, encryptedDerivedEncryptionKey=group.seal(key))
        self.assertEqual(self.service.computers, {}, "asked before anybody wished it")
        self.join(group)
        before = len(self.computer.requests)
        self.wait_for_plan(with_key)
        self.assertLessEqual(len(self.computer.requests) - before, 2)

        self.assertIn(location["uuid"], self.locations())
        self.store = self.directory / "shared"
        for plan, password in ((with_password, "secret 1"), (with_key, "secret 2")):
            here = self.plans()[plan["planUUID"]]
            self.assertEqual((here["managed"], here["proGroupUUID"]), (True, group.uuid))
            self.back_up(here)
            self.assert_stored(here, password=password)
            statistics = [each for each in self.computer.statistics if each["backupPlanUUID"] == plan["planUUID"]]
            self.assertTrue(statistics and statistics[-1]["managed"], statistics)
        wait_for(lambda: own["planUUID"] in self.computer.sent("updatedBackupPlans"), "the service to hear of own plans")
        self.assertNotIn("secret", self.log())

        # Another group takes the place of the first; in none, only the user's own is left.
        other = self.service.add_group()
        new = self.plan_of(other, self.location_of(other, "elsewhere"))
        self.join(other)
        self.wait_for_plan(new)
        self.assertEqual(self.plans().keys(), {own["planUUID"], new["planUUID"]})
        self.computer.group = None
        wait_for(lambda: len(self.locations()) == 1, "the group's locations to go")
        self.assertEqual(self.plans().keys(), {own["planUUID"]})
        self.store = self.directory / "store"
        self.back_up(own)
        self.assert_stored(own)

        # A computer that comes back to a group finds its old plan again.
        self.join(group)
        self.store = self.directory / "shared"
        here = self.wait_for_plan(with_key)
        (self.source / "new").write_text("new")
        self.back_up(here)
        self.assert_stored(here, password="secret 2")

    def test_refuses_a_foreign_key(self):
        """The group's passphrase is for this computer alone."""
        group = self.service.add_group()
        self.service.foreign_key = group.key.public_key()
        refused = self.set_group(group)
        self.assertEqual((refused.returncode, refused.stdout), (1, ""))
        self.assertIn("another public key", refused.stderr)
        self.assertIsNone(self.computer.group)
        self.service.trouble = 503
        self.assertIn("out of order", self.set_group(group).stderr)

    def test_without_a_service(self):
        self.end()
        self.is_registered = False
        self.start()
        self.assertIn("does not use the service", self.set_group(self.service.add_group()).stderr)
        self.assertEqual(list(self.directory.rglob("computerKeys.json")), [])

    def test_commands_run_once(self):
        self.make_files()
        group = self.service.add_group()
        location = self.location_of(group)
        plan = self.plan_of(group, location)
        self.join(group)
        computer = self.computer
        commands = [computer.command("backUpNow", backupPlanUUID=plan["planUUID"]),
                    computer.command("backUpNow", backupPlanUUID=new_uuid()), computer.command("dance")]
        self.assertEqual([self.wait_for_answer(each)["status"] for each in commands], ["success", "error", "error"])
        here = self.plans()[plan["planUUID"]]
        self.wait_for_backup(here)

        # The service repeats a restore until it gets an answer. The agent is killed before it has sent one.
        target = self.directory / "restored"
        restore = computer.command(
            "startRestoreJob", storageLocation=location, backupSetUUID=plan["planUUID"], selectedRelativePaths=["/"],
            backupRecordRelativePath=self.newest_record(here)["relativePath"], destinationPath=str(target),
            overwriteOption="overwrite", encryptedEncryptionPassword=group.seal("for all sets, also plain ones"))
        wait_for(lambda: any(each["type"] == "restore" and "finishedTime" in each for each in self.activities()),
                 "the restore to end")
        self.assertNotIn(restore, computer.answers, "too fast to be interrupted")
        self.end(signal.SIGKILL)
        self.assert_same_tree(self.source, target)
        (target / "Ordner 3/Fünf 3.txt").write_text("changed since")
        self.start()
        self.assertEqual(self.wait_for_answer(restore)["status"], "success")

        # Nobody knows how far the agent came with this one.
        self.service.log_did_arrive = lambda: self.process.kill()
        interrupted = computer.command("sendAgentLogToSupport", emailAddress="me@example.com")
        self.process.wait(agent.DEADLINE)
        self.service.log_did_arrive = lambda: None
        self.start()
        self.assertIn("agent ended", json.dumps(self.wait_for_answer(interrupted)))
        sent = computer.command("sendAgentLogToSupport", emailAddress="me@example.com")
        self.assertEqual(self.wait_for_answer(sent)["status"], "success")
        self.assertEqual(len(self.service.logs), 2)

        self.assertEqual((target / "Ordner 3/Fünf 3.txt").read_text(), "changed since")
        self.assertEqual(len(self.activities(here)), 1)
        for command, answers in computer.answers.items():
            self.assertEqual(len({json.dumps(answer) for answer in answers}), 1, command)

    def test_bad_plan_stops_nothing(self):
        group = self.service.add_group()
        location = self.location_of(group)
        first = self.plan_of(group, location)
        bad = self.plan_of(group, location, isEncrypted=True)
        last = self.plan_of(group, location)
        self.join(group)
        command = self.computer.command("backUpNow", backupPlanUUID=last["planUUID"])
        self.assertEqual(self.wait_for_answer(command)["status"], "success")
        self.wait_for_cycles(2)
        self.assertLessEqual({first["planUUID"], last["planUUID"]}, self.plans().keys())
        self.assertEqual(len(self.activities(self.plans()[last["planUUID"]])), 1)
        self.assertIn(bad["planUUID"], self.log())
        self.join(self.service.add_group())

    def test_log_of_a_run_that_could_not_begin(self):
        group = self.service.add_group()
        location = self.location_of(group)
        refused, damaged = self.plan_of(group, location, preflightScript="/bin/false"), self.plan_of(group, location)
        self.join(group)
        self.back_up(self.wait_for_plan(damaged))
        (self.store / damaged["planUUID"] / "backupconfig.json").write_text("damaged")
        for plan, number in (refused, 1), (damaged, 2):
            here = self.wait_for_plan(plan)
            self.start_backup(here)
            wait_for(lambda: len(self.activities(here)) == number, "the start")
            self.assertEqual(self.wait_for_end(self.activities(here)[0]["uuid"])["errorCount"], 1)
            self.assertEqual(len(list((self.store / plan["planUUID"] / "activitylogs").rglob("*.dat"))), number)

    def test_unchanged_plan_leaves_its_backup_alone(self):
        self.make_files(1500)
        group = self.service.add_group()
        plan = self.plan_of(group, self.location_of(group), threadCount=1, cpuUsage=5)
        self.join(group)
        here = self.wait_for_plan(plan)
        self.start_backup(here)
        wait_for(lambda: self.activities(here), "the backup to start")
        self.wait_for_cycles(2)
        (activity,) = self.activities(here)
        self.assertNotIn("finishedTime", activity, "too fast to be interrupted")
        self.computer.command("stopBackup", backupPlanUUID=plan["planUUID"])
        self.assertTrue(self.wait_for_end(activity["uuid"])["aborted"])

    def test_settings_changed_meanwhile(self):
        group = self.service.add_group()
        group.reply["settings"] = {"hideMenubarIcon": True}
        self.join(group)
        wait_for(lambda: "settings" in self.computer.requests[-1], "the settings")

        def change(reply):
            self.service.change_reply = lambda reply: reply
            self.agent.put("/api/v1/logLevel", logLevel=4)
            return reply
        self.service.change_reply = change
        wait_for(lambda: self.computer.requests[-1].get("settings", {}).get("logLevel") == 4, "the new log level")
        self.assertTrue(self.agent.get("/api/v1/settings")["hideMenubarIcon"])
        self.wait_for_cycles()
        self.assertNotIn("settings", self.computer.requests[-1])

        # The group's password holds for all that talk to the agent.
        with self.agent.push(agent.DEADLINE) as channel:
            group.reply["settings"]["encryptedAppPassword"] = group.seal("of the group")
            list(channel)
        self.assert_refused(-46, self.agent.post, "/api/v1/login")
        self.agent = self.log_in("of the group")
        self.end()
        self.computer.requests.clear()
        self.start_with("of the group")
        settings = wait_for(lambda: next((each["settings"] for each in self.computer.requests if "settings" in each), None),
                            "the settings")
        self.assertEqual(group.unseal(settings["encryptedAppPassword"]), b"of the group")

    def start_with(self, password):
        log_in, self.log_in = self.log_in, lambda: ManagementTest.log_in(self, password)
        self.start()
        self.log_in = log_in

    def test_service_is_down(self):
        self.make_files()
        group = self.service.add_group()
        plan = self.plan_of(group, self.location_of(group), retainAll=False, retainHours=1, retainDays=1, retainWeeks=1,
                            retainMonths=1)
        self.join(group)
        here = self.wait_for_plan(plan)
        self.service.trouble = 500
        self.back_up(here)
        (self.source / "new").write_text("new")
        activity = self.back_up(here)
        self.assert_stored(here)
        log = self.agent.exchange("GET", f"/api/v1/activities/log/{activity['uuid']}").decode()
        self.assertIn("out of order", log)
        self.assertNotIn("suspend", log)

        self.service.trouble = "silence"
        self.start_backup(here)
        wait_for(lambda: self.service.silenced >= 2, "the run and the synchronisation to wait for the service")
        begin = time.monotonic()
        self.assertEqual(self.end(), 0)
        self.assertLess(time.monotonic() - begin, 15)


@unittest.skipUnless(MAY_MOUNT, "no right to mount")
class Disks(ManagementTest, MountingTest):
    def test_location_that_is_a_whole_disk(self):
        """The agent must remember the disk: while it is away, backups would go to the folder where it is mounted."""
        group = self.service.add_group()
        disk = self.directory / "disk"
        self.mount("mount", "-t", "tmpfs", "disk", disk)
        location = self.location_of(group, disk.name)
        plan = self.plan_of(group, location)
        self.join(group)
        self.back_up(self.wait_for_plan(plan))
        self.wait_for_cycles()
        self.assertEqual(self.locations()[location["uuid"]]["path"], f"{disk}:/")


if __name__ == "__main__":
    agent.PROGRAM, KIVC = sys.argv.pop(1), sys.argv.pop(1)
    unittest.main()
