#!/usr/bin/python3
"""Starts real agents and uses them as clients do:  agent.py PATH-OF-KivAgent [TEST...]"""
import filecmp
import json
import os
import pathlib
import signal
import socket
import subprocess
import sys
import tempfile
import threading
import time
import unittest
import uuid

import earliersets
from agentapi import SHARED_SECRET, Agent, AgentError
from backupset import BackupSet

PROGRAM = ""
DEADLINE = 180  # seconds; restores of large sets take long under a sanitizer
DAYS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"]


def free_port():
    """A port that nobody else gets until this program ends, also while no server is there."""
    holder = socket.socket()
    holder.bind(("127.0.0.1", 0))
    holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)  # all servers of the tests do so, and can share it
    port = holder.getsockname()[1]
    holder.detach()  # it stays open
    return port


def is_open(port):
    try:
        socket.create_connection(("127.0.0.1", port)).close()
        return True
    except OSError:
        return False


def wait_for(condition, what):
    end = time.monotonic() + DEADLINE
    while time.monotonic() < end:
        result = condition()
        if result:
            return result
        time.sleep(0.05)
    raise AssertionError(f"waited in vain for {what}")


class AgentTest(unittest.TestCase):
    """An agent of its own, and what clients and people do with it."""

    environment = {}  # more environment variables of the agent

    def setUp(self):
        directory = tempfile.TemporaryDirectory(prefix="kivagent")
        self.addCleanup(directory.cleanup)
        self.directory = pathlib.Path(directory.name).resolve()
        self.ports = free_port(), free_port()
        self.process = None
        self.source, self.store = self.directory / "source", self.directory / "store"
        self.source.mkdir()
        self.store.mkdir()
        self.addCleanup(self.end)
        self.start()

    # --- The agent ---

    def start(self):
        own = {"KIV_ROOT": str(self.directory / "root"), "KIV_API_PORT": str(self.ports[0]),
               "KIV_PUSH_PORT": str(self.ports[1])}
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as service_manager:
            service_manager.bind("")  # any name that is free
            service_manager.settimeout(DEADLINE)
            own["NOTIFY_SOCKET"] = "@" + service_manager.getsockname()[1:].decode()
            self.process = subprocess.Popen([PROGRAM], env=os.environ | own | self.environment)
            self.assertEqual(service_manager.recv(100), b"READY=1")
        self.agent = self.log_in()

    def log_in(self, password=None):
        agent = Agent(self.directory / "root", *self.ports, password=password)
        agent.post("/api/v1/login")
        return agent

    def end(self, with_signal=signal.SIGTERM):
        if self.process.poll() is None:
            self.process.send_signal(with_signal)
        return self.process.wait(60)

    # --- What a person does ---

    def make_files(self, count=20, folder=None):
        for number in range(count):
            path = (folder or self.source) / f"Ordner {number % 7}" / f"Fünf {number}.txt"
            path.parent.mkdir(parents=True, exist_ok=True)
            path.write_bytes(f"{number}\n".encode() * (number + 1))

    def add_location(self):
        return self.agent.post("/api/v1/addFolderStorageLocation", path=str(self.store), name="Store")

    def add_sftp_location(self):
        """A location in the same folder, but reached through a server."""
        folder, port = self.directory / "sftp", free_port()
        folder.mkdir()
        for key in ("host", "user"):
            subprocess.run(["ssh-keygen", "-q", "-t", "ed25519", "-N", "", "-f", folder / key], check=True)
        if os.geteuid() == 0:
            pathlib.Path("/run/sshd").mkdir(exist_ok=True)  # as the package's own service does
        (folder / "config").write_text(f"HostKey {folder}/host\nAuthorizedKeysFile {folder}/user.pub\nStrictModes no\n"
                                       "PermitRootLogin yes\nUsePAM no\nSubsystem sftp internal-sftp\nPidFile none\n")
        self.sftp_server = subprocess.Popen(["/usr/sbin/sshd", "-D", "-e", "-f", folder / "config", "-o",
                                             "ListenAddress=127.0.0.1", "-p", str(port)], stderr=subprocess.DEVNULL)
        self.addCleanup(self.sftp_server.wait)
        self.addCleanup(self.sftp_server.kill)
        wait_for(lambda: is_open(port), "the SFTP server")
        return self.agent.post("/api/v1/addSFTPStorageLocation", hostname="127.0.0.1", port=port, path=str(self.store),
                               username=subprocess.check_output(["id", "-un"], text=True).strip(),
                               privateKey=str(folder / "user"))

    def add_plan(self, password=None, folder=None, schedule=None, location=None, **fields):
        fields = {"threadCount": 4, "cpuUsage": 100, "retainAll": True} | fields
        if password:
            fields["encryptionPassword"] = password
        location = location or self.add_location()
        return self.agent.put("/api/v1/backups", active=True, name="Plan", storageLocationId=location["id"],
                              isEncrypted=bool(password), scheduleJSON=schedule or {"type": "Manual"},
                              backupFolderPlansByUUID={str(uuid.uuid4()).upper(): {"localPath": str(folder or self.source)}},
                              **fields)

    def start_backup(self, plan):
        self.agent.post("/api/v1/backups/start", backupPlanId=plan["id"], validate=False, applyRetentionRulesOnly=False,
                        cleanupOnly=False)

    def activities(self, plan=None):
        activities = self.agent.get("/api/v1/activities/all?limit=1000")
        return [each for each in activities if not plan or each.get("backupPlanDbId") == plan["id"]]

    def wait_for_end(self, activity_uuid):
        def ended():
            return next((each for each in self.activities() if each["uuid"] == activity_uuid and "finishedTime" in each), None)
        return wait_for(ended, "the end of an activity")

    def wait_for_backup(self, plan, number=1):
        """Waits until the plan has this number of activities, and the newest of them has ended well."""
        wait_for(lambda: len(self.activities(plan)) >= number, "the start of a backup")
        activity = self.wait_for_end(self.activities(plan)[0]["uuid"])
        self.assertFalse(activity.get("aborted"), activity)
        self.assertEqual(activity["errorCount"], 0, activity)
        return activity

    def back_up(self, plan):
        number = len(self.activities(plan))
        self.start_backup(plan)
        return self.wait_for_backup(plan, number + 1)

    def newest_record(self, plan, password=None):
        folder = next(iter(plan["backupFolderPlansByUUID"]))
        parameters = {"encryptionPassword": password} if password else {}
        return self.agent.post("/api/v1/backupRecords", storageLocationId=plan["storageLocationId"],
                               planUUID=plan["planUUID"], backupFolderUUID=folder, limit=1, **parameters)["backupRecords"][0]

    def restore(self, plan, destination, path="/", password=None):
        parameters = {"encryptionPassword": password} if password else {}
        activity = self.agent.post(
            "/api/v2/restore", storageLocationId=plan["storageLocationId"], planUUID=plan["planUUID"],
            backupRecordRelativePath=self.newest_record(plan, password)["relativePath"], selectedRelativePaths=[path],
            destinationParams={"path": str(destination), "restoreOption": "folder"}, overwriteExistingFiles=False,
            **parameters)
        ended = self.wait_for_end(activity["uuid"])
        self.assertEqual((ended["errorCount"], bool(ended.get("aborted"))), (0, False), ended)

    def assert_same_tree(self, a, b):
        def below(root):
            return sorted(str(path.relative_to(root)) for path in root.rglob("*"))
        self.assertEqual(below(a), below(b))
        files = [path for path in below(a) if (a / path).is_file()]
        self.assertEqual(filecmp.cmpfiles(a, b, files, shallow=False)[1:], ([], []))

    def assert_stored(self, plan, source=None, password=None):
        """Compares the newest backup with the source, by a reader that shares nothing with the agent."""
        backup_set = BackupSet(self.store / plan["planUUID"], password)
        record = backup_set.newest_complete_record()
        self.assertEqual(list(backup_set.compare(record["node"], str(source or self.source))), [])

    def assert_refused(self, code, call, *arguments, **parameters):
        with self.assertRaises(AgentError) as refused:
            call(*arguments, **parameters)
        self.assertEqual(refused.exception.code, code, refused.exception)


class Tests(AgentTest):
    def test_backup_and_restore(self):
        self.make_files()
        heard = []
        channel = self.agent.push()
        listener = threading.Thread(target=lambda: heard.extend(channel))
        listener.start()
        plan = self.add_plan()
        self.back_up(plan)
        self.assert_stored(plan)
        self.restore(plan, self.directory / "restored")
        self.assert_same_tree(self.source, self.directory / "restored")
        self.restore(plan, self.directory / "one.txt", "/Ordner 3/Fünf 3.txt")
        self.assertEqual((self.directory / "one.txt").read_bytes(), b"3\n" * 4)

        begin = time.monotonic()
        self.assertEqual(self.end(), 0)
        self.assertLess(time.monotonic() - begin, 10)
        listener.join(5)
        self.assertNotEqual(channel.closed, (1001, "authentication required"))
        channel.close()
        commands = {each["command"] for each in heard}
        self.assertLessEqual({"kivServerStorageLocationWasAdded", "kivServerBackupPlanWasAdded", "kivServerActivityDidUpdate",
                              "kivServerBackupRecordWasCreated"}, commands)

    def test_encrypted_backup(self):
        self.make_files()
        self.assert_refused(-1, self.agent.put, "/api/v1/backups", active=True, isEncrypted=True,
                            storageLocationId=self.add_location()["id"])
        plan = self.add_plan("old secret")
        self.assertTrue((self.store / plan["planUUID"] / "encryptedkeyset.dat").exists())
        self.back_up(plan)
        self.agent.post("/api/v1/backups/setEncryptionPassword", backupPlanId=plan["id"], encryptionPassword="new secret")
        (self.source / "more").write_text("more")
        self.back_up(plan)
        self.assert_stored(plan, password="new secret")
        self.restore(plan, self.directory / "restored")
        self.assert_same_tree(self.source, self.directory / "restored")

        # Without the plan only the password opens the set.
        self.agent.delete(f"/api/v1/backups/{plan['id']}")
        for password in ("old secret", None):
            self.assert_refused(-46, self.newest_record, plan, password)
        self.restore(plan, self.directory / "again", password="new secret")
        self.assert_same_tree(self.source, self.directory / "again")
        logs = "".join(path.read_text(errors="replace") for path in (self.directory / "root").rglob("*.log"))
        self.assertNotIn("secret\"", logs)
        self.assertNotIn("old secret", logs)

    def test_refuses_who_does_not_know_the_key(self):
        self.assert_refused(-46, Agent(self.directory / "root", *self.ports, password="lanterns").post, "/api/v1/login")
        late = self.log_in()
        late.clock_error = -400
        self.assert_refused(-46, late.post, "/api/v1/login")
        with self.assertRaises(ConnectionRefusedError):
            late.push()
        body = bytearray(self.agent.encrypt(b"{}"))
        headers = self.agent.signed_headers(bytes(body)) | {"X-Kiv-Shared-Secret": SHARED_SECRET}
        body[-1] ^= 1
        self.assertEqual(self.agent.send("POST", "/api/v1/login", bytes(body), headers)[0], 500)
        body[-1] ^= 1
        self.assertEqual(self.agent.send("POST", "/api/v1/login", bytes(body), headers)[0], 200)
        self.assertIn(b"-12", self.agent.send("POST", "/api/v1/login", bytes(body),
                                              headers | {"X-Kiv-Shared-Secret": "0" * 64})[2])

        def log_size():
            return sum(path.stat().st_size for path in (self.directory / "root/Library/Logs").rglob("*.log"))
        before = log_size()
        for _ in range(50):
            self.agent.send("POST", "/" + "x" * 7000, None, {"X-Kiv-Shared-Secret": SHARED_SECRET})
        self.assertLess(log_size() - before, 5000)

        with self.agent.push(DEADLINE) as channel:
            self.agent.post("/api/v1/settings/setAppPassword", newPassword="another")
            list(channel)
            self.assertEqual(channel.closed, (1001, "authentication required"))
        self.assert_refused(-46, self.agent.post, "/api/v1/login")
        self.assertFalse((self.directory / "root/Library/Application Support/KivAgent/clientkey").exists())
        self.log_in("another").post("/api/v1/settings/setAppPassword", newPassword="")
        self.assertIsNotNone(self.log_in())

    def test_schedule(self):
        """A plan whose hour came while there was no agent starts with the next one, once."""
        self.make_files()
        plan = self.add_plan(schedule={"type": "Hourly", "everyHours": 24, "minutesAfterHour": 0, "daysOfWeek": DAYS})
        self.back_up(plan)
        self.end()
        lasts = next((self.directory / "root").rglob(f"lasts/{plan['id']}.json"))
        values = json.loads(lasts.read_text())
        values["lastSessionEndDate"] -= 2 * 86400
        lasts.write_text(json.dumps(values))
        self.start()
        self.wait_for_backup(plan, 2)
        time.sleep(1)
        self.assertEqual(len(self.activities(plan)), 2)

    def test_pause_and_two_plans_at_once(self):
        self.make_files()
        other = self.directory / "other"
        self.make_files(30, other)
        plans = [self.add_plan(), self.add_plan(folder=other)]
        until = int(time.time()) + 3600
        self.agent.post("/api/v1/backups/pauseAll", resumeDate=until)
        self.assertEqual(self.agent.get("/api/v1/resumeDate"), {"resumeDate": until})
        for plan in plans:
            self.start_backup(plan)
            self.start_backup(plan)  # a second start does nothing
        wait_for(lambda: all(self.activities(plan) and "pauseReason" in self.activities(plan)[0] for plan in plans),
                 "both backups to pause")
        self.agent.post("/api/v1/backups/resumeAll")
        for plan, source in zip(plans, (self.source, other)):
            self.wait_for_backup(plan)
            self.assert_stored(plan, source)
            self.assertEqual(len(self.activities(plan)), 1)

    def test_interrupted_backups_start_again(self):
        """After a kill, after the end of the agent, and not after a stop by the user."""
        self.make_files(1500)
        slow = {"threadCount": 1, "cpuUsage": 25}
        plan = self.add_plan("secret", **slow)
        self.start_backup(plan)
        for number, end in enumerate((signal.SIGKILL, signal.SIGTERM), 1):
            wait_for(lambda: self.activities(plan) and self.activities(plan)[0]["countOfFiles"] > 100, "some progress")
            self.assertNotIn("finishedTime", self.activities(plan)[0], "too fast to be interrupted")
            self.end(end)
            self.start()
            wait_for(lambda: len(self.activities(plan)) == number + 1, "the backup to start again")
            cut_off = self.activities(plan)[1]
            self.assertEqual((cut_off["aborted"], cut_off["abortReason"]), (True, "Agent restarted"))
        self.wait_for_backup(plan, 3)
        self.assert_stored(plan, password="secret")

        (self.source / "new").write_text("new")
        self.start_backup(plan)
        wait_for(lambda: len(self.activities(plan)) == 4, "the start")
        self.agent.post("/api/v1/backups/stop", backupPlanId=plan["id"])
        self.wait_for_end(self.activities(plan)[0]["uuid"])
        self.end()
        self.start()
        self.assertEqual(len(self.activities(plan)), 4)

    def test_version_5_backups_are_shown(self):
        self.make_files()
        made = earliersets.call("kiv5", self.store, self.source, "--password", "secret", "--backups", 5)
        (bucket,) = made["buckets"]
        names = [commit["sha1"] for commit in bucket["commits"]]
        about = {"storageLocationId": self.add_location()["id"], "planUUID": made["computerUUID"]}
        about["encryptionPassword"] = "secret"

        def ask(request, **parameters):
            return self.agent.post(f"/api/v1/{request}", **about | parameters)
        self.assertEqual([each["LocalPath"] for each in ask("kiv5Buckets")], [str(self.source)])
        self.assert_refused(-46, ask, "kiv5Buckets", encryptionPassword="wrong")
        about["bucketUUID"] = bucket["bucketUUID"]
        self.assert_refused(-46, ask, "kiv5Commits", encryptionPassword=None)

        root = bucket["commits"][0]["treeBlobKey"]
        self.assert_refused(-2, ask, "kiv5Tree", blobKey=root)
        self.assertEqual(len(ask("kiv5Commits")["commits"]), 5)
        made = earliersets.call("kiv5", self.store, self.source, "--password", "secret")
        names.insert(0, made["buckets"][0]["commits"][0]["sha1"])
        for cached in (self.directory / "root").rglob("packsets/*.db"):
            cached.write_bytes(b"no database")
        ask("cacheTreeIndexes")
        wait_for(lambda: ask("treeIndexCachingStatus")["finished"], "the indexes of trees")
        self.assert_refused(-2, ask, "treeIndexCachingStatus")
        ask("cancelTreeIndexCaching")

        listed, page = [], {"nextCommitSHA1": None}
        while "nextCommitSHA1" in page:
            page = ask("kiv5Commits", startCommitSHA1=page["nextCommitSHA1"], limit=2)
            listed.append([commit["blobKey"]["sha1"] for commit in page["commits"]])
        self.assertEqual(listed, [names[:2], names[2:4], names[4:]])
        tree = ask("kiv5Tree", blobKey=root)
        self.assertEqual(set(tree["nodes"]), set(os.listdir(self.source)))
        files = ask("kiv5Tree", blobKey=tree["nodes"]["Ordner 3"]["dataBlobKeys"][0])["nodes"]
        self.assertEqual(files["Fünf 3.txt"]["uncompressedDataSize"], 8)

    def test_sets_of_earlier_versions_are_listed(self):
        self.make_files()
        location = self.add_location()["id"]

        def listing(backup_set, **parameters):
            about = {"storageLocationId": location, "backupSetUUID": backup_set, "encryptionPassword": "secret"}
            return self.agent.post("/api/v1/snapshotGroups", **about | parameters)
        sources = [self.source / "Ordner 3", self.source / "Ordner 1"]
        made = earliersets.call("kiv5", self.store, *sources, "--password", "secret")
        (key, buckets), = listing(made["computerUUID"]).items()
        self.assertEqual((key, [each["BucketName"] for each in buckets]), ("kiv5Buckets", ["Ordner 1", "Ordner 3"]))
        self.assert_refused(-46, listing, made["computerUUID"], encryptionPassword="wrong")

        more = "kiv60", self.store, self.source, "--password", "secret", "--uuid", str(uuid.uuid4()).upper()
        bucket = str(uuid.uuid4()).upper()
        for options in [], [], ["--imported", bucket]:
            made = earliersets.call(*more, *options)
        groups = listing(made["planUUID"])
        self.assertEqual({key: len(snapshots) for key, snapshots in groups.items()}, {"latestSnapshots": 2, bucket: 1})
        self.assertGreater(*[snapshot["creationDate"] for snapshot in groups["latestSnapshots"]])
        self.assertEqual(list(listing(made["planUUID"], limit=1)), [bucket])

    def test_one_agent_per_root(self):
        environment = os.environ | {"KIV_ROOT": str(self.directory / "root")}
        second = subprocess.run([PROGRAM], env=environment, capture_output=True, timeout=DEADLINE)
        self.assertEqual(second.returncode, 1)
        self.assertIn(b"Another KivAgent", second.stderr)


if __name__ == "__main__":
    PROGRAM = sys.argv.pop(1)
    unittest.main()
