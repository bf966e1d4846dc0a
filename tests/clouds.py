#!/usr/bin/python3
"""Real agents and rclone at the stand-in for the cloud providers:  clouds.py PATH-OF-KivAgent PATH-OF-testcloud [TEST...]

To add a provider, write a class like Dropbox.
"""
import contextlib
import http.server
import json
import os
import random
import signal
import sqlite3
import subprocess
import sys
import threading
import time
import unittest
import urllib.request
import uuid

import agent
import cloudproxy
import earliersets
from backupset import BackupSet, Checker

TESTCLOUD = ""


class Cloud:
    """The tests that each provider must pass. The class of a provider says:"""

    add = None  # the request that adds a location, and what it sends
    look_up = None  # the request for the account's e-mail address, and what it sends
    secrets = []  # none of these may stand in a log
    remote = None  # the location's folder, as rclone knows it, if it does
    rclone_settings = {}
    final = []  # statuses with which the service ends a backup
    place = "anna@example.com", "/Kiv Backup Data"  # name and path of a new location
    services = {}  # the agent's accounts at services: its services.json

    def setUp(self):
        self.cloud_port, proxy_port = agent.free_port(), agent.free_port()
        cloud = subprocess.Popen([TESTCLOUD, str(self.cloud_port)], stdout=subprocess.PIPE)
        self.addCleanup(lambda: (cloud.kill(), cloud.wait(), cloud.stdout.close()))
        cloud.stdout.readline()
        os.environ["KIV_CLOUD_URL"] = f"http://127.0.0.1:{self.cloud_port}"
        super().setUp()
        certificate = str(self.directory / "certificate")
        threading.Thread(target=cloudproxy.run, args=(proxy_port, self.cloud_port, certificate), daemon=True).start()
        agent.wait_for(lambda: agent.is_open(proxy_port), "the proxy")
        self.rclone_environment = os.environ | {
            "HTTPS_PROXY": f"http://127.0.0.1:{proxy_port}", "RCLONE_NO_CHECK_CERTIFICATE": "true",
            "RCLONE_CONFIG": str(self.directory / "rclone.conf")} | self.rclone_settings

    def start(self):
        settings = self.directory / "root/Library/Application Support/KivAgent/services.json"
        settings.parent.mkdir(parents=True, exist_ok=True)
        settings.write_text(json.dumps(self.services))
        super().start()

    def ask(self, method, path, value=None, **headers):
        url = f"http://127.0.0.1:{self.cloud_port}{path}"
        request = urllib.request.Request(url, json.dumps(value).encode(), {"Connection": "close"} | headers, method=method)
        with urllib.request.urlopen(request) as reply:
            return json.loads(reply.read() or "null")

    def rclone(self, *arguments):
        done = subprocess.run(["rclone", *map(str, arguments)], env=self.rclone_environment, capture_output=True, text=True)
        self.assertEqual(done.returncode, 0, done.stderr)

    def add_location(self):
        request, parameters = self.add
        return self.agent.post(f"/api/v1/{request}", **parameters)

    def make_large_files(self, seed):
        self.make_files()
        for number in range(30):
            (self.source / f"large {seed} {number}").write_bytes(random.Random(f"{seed} {number}").randbytes(3_000_000))

    def assert_restores(self, plan, name):
        self.restore(plan, self.directory / name, password="secret")
        self.assert_same_tree(self.source, self.directory / name)

    # --- Tests ---

    def test_backups_through_all_that_goes_wrong(self):
        self.agent.put("/api/v1/logLevel", logLevel=5)
        self.make_large_files(1)
        plan = self.add_plan("secret")
        self.ask("PUT", "/delay", 100)
        self.start_backup(plan)
        agent.wait_for(lambda: self.activities(plan) and self.ask("GET", "/count") > 15, "some uploads")
        self.assertNotIn("finishedTime", self.activities(plan)[0], "too fast to be interrupted")
        self.end(signal.SIGKILL)
        self.start()
        self.ask("PUT", "/delay", 0)
        self.wait_for_backup(plan, 2)
        self.assert_restores(plan, "restored")

        faults = [{"status": status} for status in (401, 429, 500, 503) if status not in self.final]
        faults += [{"kind": kind} for kind in ("cutBefore", "cutAfter", "cutBody")]
        self.ask("PUT", "/faults", [fault | {"first": 10 * number, "every": 10 * len(faults)}
                                    for number, fault in enumerate(faults, 1)])
        self.make_large_files(2)
        self.back_up(plan)
        self.assert_restores(plan, "restored again")
        self.assertEqual(self.ask("GET", "/unmet"), 0, "faults that nothing met")
        self.assertEqual(self.ask("GET", "/leftovers"), [])
        logs = "".join(path.read_text(errors="replace") for path in (self.directory / "root").rglob("*.log"))
        for secret in self.secrets:
            self.assertNotIn(secret, logs)

        # Another reader finds the same.
        if not self.remote:
            return
        self.ask("PUT", "/faults", [])
        self.rclone("copy", self.remote, self.store)
        self.rclone("check", self.store, self.remote)
        self.assert_stored(plan, password="secret")

    def test_restores_what_another_client_stored(self):
        if not self.remote:
            self.skipTest("rclone doesn't know the provider")
        self.make_files()
        plan = self.add_plan("secret", location=agent.AgentTest.add_location(self))
        self.back_up(plan)
        self.rclone("copy", self.store, self.remote)
        plan["storageLocationId"] = self.add_location()["id"]
        self.assert_restores(plan, "restored")

    def test_stops_at_once(self):
        self.make_files()
        plan = self.add_plan()
        for fault, attempts in ({"status": 503}, 3), ({"kind": "silent"}, 0):
            with self.subTest(fault):
                self.ask("PUT", "/faults", [fault | {"every": 1}])
                count = self.ask("GET", "/count")
                self.start_backup(plan)
                agent.wait_for(lambda: self.ask("GET", "/count") > count + attempts, "longer pauses")
                begin = time.monotonic()
                self.agent.post("/api/v1/backups/stop", backupPlanId=plan["id"])
                self.wait_for_end(self.activities(plan)[0]["uuid"])
                self.assertLess(time.monotonic() - begin, 3)

    def test_login(self):
        location = self.add_location()
        self.assertEqual((location["name"], location["path"]), self.place)
        if self.look_up:
            request, parameters = self.look_up
            self.assertEqual(self.agent.post(f"/api/v1/{request}", **parameters), {"emailAddress": "anna@example.com"})
        self.agent.delete(f"/api/v1/storageLocations/{location['id']}")
        self.ask("PUT", "/revoked", self.secrets)
        with self.assertRaises(agent.AgentError) as refused:
            self.add_location()
        self.assertIn("renew", refused.exception.description)
        self.assertEqual(len(self.agent.get("/api/v1/storageLocations/all")), 1, "the deleted one")


class RemembersListings(Cloud):
    def test_jobs_know_what_others_changed_since_somebody_looked(self):
        location = self.add_location()["id"]

        def look(path=""):
            items = self.agent.post("/api/v1/itemsByNameAtStorageLocation", storageLocationId=location, relativePath=path or "/")
            for name, item in items.items():
                if item["isDirectory"]:
                    look(f"{path}/{name}")

        def store(set_uuid):
            self.rclone("copy", self.store / set_uuid, f"{self.remote}/{set_uuid}")

        self.make_files()
        folders = self.source / "Ordner 1", self.source / "Ordner 3"

        def back_up_with_version_5(count):
            made = earliersets.call("kiv5", self.store, *folders[:count], "--password", "secret")
            store(made["computerUUID"])
            return made

        # Version 5 makes another backup after the first look, also of another folder.
        made = back_up_with_version_5(1)
        set_uuid = made["computerUUID"]
        about = {"storageLocationId": location, "planUUID": set_uuid, "encryptionPassword": "secret"}

        def commits():
            return len(self.agent.post("/api/v1/kiv5Commits", bucketUUID=made["buckets"][0]["bucketUUID"], **about)["commits"])
        self.assertEqual(commits(), 1)
        look()
        (folders[0] / "more").write_text("more")
        made = back_up_with_version_5(2)
        self.assertEqual(commits(), 2)
        self.agent.post("/api/v1/other_backups/adopt", **about)
        plan = next(each for each in self.agent.get("/api/v1/backups/all") if each["planUUID"] == set_uuid)
        plan = self.agent.put("/api/v1/backups", id=plan["id"], scheduleJSON={"type": "Manual"})
        agent.wait_for(lambda: all("finishedTime" in each for each in self.activities(plan)), "the end of one that has begun")
        self.back_up(plan)
        for bucket in made["buckets"]:
            records = self.agent.post("/api/v1/backupRecords", backupFolderUUID=bucket["bucketUUID"], limit=9, **about)
            self.assertGreater({record["creationDate"] for record in records["backupRecords"]},
                               {commit["creationDate"] for commit in bucket["commits"]})

        # Another computer backs up, and deletes its set.
        plan = self.add_plan(location=agent.AgentTest.add_location(self))
        set_uuid = plan["planUUID"]
        about = {"storageLocationId": location, "planUUID": set_uuid, "backupFolderUUID": next(iter(plan["backupFolderPlansByUUID"]))}
        for count, content in (1, "old"), (2, "new"):
            (self.source / "changing").write_text(content)
            self.back_up(plan)
            store(set_uuid)
            self.assertEqual(len(self.agent.post("/api/v1/backupRecords", limit=9, **about)["backupRecords"]), count)
            if content == "old":
                look()
        copy = self.directory / "copy"
        activity = self.agent.post("/api/v1/backupSets/download", storageLocationId=location, backupSetUUID=set_uuid,
                                   destination=str(copy))
        self.assertEqual(self.wait_for_end(activity["uuid"])["errorCount"], 0)
        self.assert_same_tree(self.store / set_uuid, copy / set_uuid)
        look()
        self.rclone("purge", f"{self.remote}/{set_uuid}")
        activity = self.agent.post("/api/v1/backupSets/upload", storageLocationId=location,
                                   backupSetPath=str(self.store / set_uuid))
        self.assertEqual(self.wait_for_end(activity["uuid"])["errorCount"], 0)
        self.rclone("check", self.store / set_uuid, f"{self.remote}/{set_uuid}")


class Dropbox(Cloud, agent.AgentTest):
    add = "addDropboxStorageLocation", {"secret": "dropbox-token"}
    look_up = "accountEmailAddressForDropboxAccessToken", {"accessToken": "dropbox-token"}
    secrets = ["dropbox-token"]
    remote = """:dropbox,batch_mode=off,token='{"access_token":"dropbox-token"}':Kiv Backup Data"""
    final = [401]


class B2(RemembersListings, agent.AgentTest):
    key = {"keyId": "b2-key-id", "applicationKey": "b2-application-key"}
    add = "addB2StorageLocation", key | {"bucketName": "kiv-backups", "createBucket": True}
    secrets = ["b2-application-key", "account-token-", "upload-token-"]
    remote = ":b2,account=b2-key-id,key=b2-application-key:kiv-backups"
    place = "kiv-backups", "/kiv-backups"

    def test_keeps_the_data_of_a_record_whose_upload_had_no_answer(self):
        self.make_files()
        plan = self.add_plan("secret")
        self.back_up(plan)
        for interrupt in "kill", "stop":
            (self.source / "changing").write_bytes(random.Random(interrupt).randbytes(100_000))
            self.ask("PUT", "/faults", [{"on": ".backuprecord", "kind": "silent"}])
            self.start_backup(plan)
            agent.wait_for(lambda: self.ask("GET", "/unmet") == 0, "a record")
            if interrupt == "kill":
                self.end(signal.SIGKILL)
                self.start()
                self.wait_for_backup(plan, 3)
            else:
                self.agent.post("/api/v1/backups/stop", backupPlanId=plan["id"])
                self.wait_for_end(self.activities(plan)[0]["uuid"])
            (self.source / "changing").write_text("something else")
            self.back_up(plan)
        self.rclone("copy", self.remote, self.store)
        checker = Checker(BackupSet(self.store / plan["planUUID"], "secret"))
        self.assertEqual(checker.problems, [])
        self.assertEqual(checker.complete_records, 5, "after the kill, nothing was left to do")

    def test_buckets(self):
        self.assertEqual(self.agent.post("/api/v1/b2Buckets", **self.key), [])
        self.add_location()
        self.assertEqual([each["bucketName"] for each in self.agent.post("/api/v1/b2Buckets", **self.key)], ["kiv-backups"])


class GoogleCloudStorage(Cloud, agent.AgentTest):
    add = "addGCSStorageLocation", {
        "emailAddress": "anna@example.com", "refreshToken": "google-refresh", "projectNumber": "7",
        "bucketName": "backups", "createBucket": True, "regionName": "EUR4", "storageClass": "STANDARD"}
    secrets = ["google-refresh", "google-access-1"]
    remote = """:gcs,token='{"access_token":"rclone"}',project_number=7:backups"""
    place = "backups", "/7/backups"
    services = {"googleCloudStorage": {"clientId": "id", "clientSecret": "secret"}}

    def make_bucket(self, **facts):
        headers = {"Host": "storage.googleapis.com", "Authorization": "Bearer test", "Content-Type": "application/json"}
        self.ask("POST", "/storage/v1/b?project=7", {"name": "backups"} | facts, **headers)

    def assert_recovers(self):
        self.make_files()
        plan = self.add_plan("secret")
        self.back_up(plan)
        logs = "".join(path.read_text(errors="replace") for path in (self.directory / "root").rglob("*.log"))
        self.assertRegex(logs, "Kiv Premium requests: [1-9]")
        self.rclone("delete", self.remote)
        activity = self.agent.post("/api/v1/other_backups/recover", storageLocationId=plan["storageLocationId"],
                                   backupSetUUID=plan["planUUID"])
        self.assertEqual(self.wait_for_end(activity["uuid"])["errorCount"], 0)
        self.assert_restores(plan, "restored")

    def test_recovers_a_deleted_set(self):
        self.make_bucket(versioning={"enabled": True})
        self.assert_recovers()

    def test_recovers_a_deleted_set_in_a_bucket_with_locks(self):
        self.make_bucket(versioning={"enabled": True}, objectRetention={"mode": "Enabled"})
        self.assert_recovers()

    def test_locked_objects_stay(self):
        self.make_bucket(versioning={"enabled": True}, objectRetention={"mode": "Enabled"})
        self.make_files()
        plan = self.add_plan("secret", objectLockDays=2, objectLockUpdateIntervalDays=1)
        self.back_up(plan)
        (self.source / "more").write_text("more")
        self.back_up(plan)
        self.agent.post("/api/v1/backups/thinBackupRecords", backupPlanId=plan["id"], days=2)  # all but the newest
        self.wait_for_backup(plan, 3)
        self.rclone("copy", self.remote, self.store)
        self.assertEqual(len(list(self.store.rglob("*.backuprecord"))), 2)
        self.assert_restores(plan, "restored")

    def test_buckets(self):
        self.add_location()
        buckets = self.agent.post("/api/v1/gcsBuckets", refreshToken="google-refresh", projectNumber="7")
        self.assertEqual([bucket["name"] for bucket in buckets], ["backups"])

class OneDrive(Cloud, agent.AgentTest):
    add = "addOneDriveStorageLocation", {"secret": "microsoft-refresh"}
    look_up = "accountEmailAddressForMSGraphRefreshToken", {"refreshToken": "microsoft-refresh"}
    secrets = ["microsoft-refresh", "microsoft-access", "microsoft-permission"]
    remote = """:onedrive,drive_id=drive,drive_type=business,token='{"access_token":"rclone"}':Kiv Backup Data"""
    services = {"microsoft": {"clientId": "id", "clientSecret": "secret", "redirectURI": "https://kiv"}}

    def test_keeps_the_newest_refresh_token(self):
        self.make_files()
        location = self.agent.post("/api/v1/addSharePointStorageLocation", secret="microsoft-refresh")
        plan = self.add_plan("secret", location=location)
        self.back_up(plan)
        self.ask("PUT", "/revoked", ["microsoft-refresh"])
        self.back_up(plan)
        self.end()
        self.start()
        self.back_up(plan)
        self.assert_restores(plan, "restored")


class GoogleDrive(RemembersListings, agent.AgentTest):
    add = "addGoogleStorageLocation", {"storageLocation": {"username": "anna@example.com"}, "password": "google-refresh"}
    secrets = ["google-refresh"] + [f"google-access-{number}" for number in range(1, 20)]
    place = "anna@example.com", "/me/Kiv Backup Data"
    services = {"googleDrive": {"clientId": "id", "clientSecret": "secret"}}
    # When the reply to a request for a new folder is lost, there are two of that name until the agent next lists them.
    # Without this setting, rclone copies only one of them.
    rclone_settings = {"RCLONE_FAST_LIST": "true"}
    remote = """:drive,token='{"access_token":"google-access-0","expiry":"2099-01-01T00:00:00Z"}':Kiv Backup Data"""

    def test_shared_drives(self):
        drives = self.agent.post("/api/v1/googleSharedDrives", emailAddress="anna@example.com", refreshToken="google-refresh")
        self.assertEqual([drive["name"] for drive in drives], ["Team"])
        # On a shared drive, where the agent may not delete, and while replies get lost.
        path = f"/{drives[0]['id']}/Kiv Backup Data"
        location = self.agent.post("/api/v1/addGoogleStorageLocation", password="google-refresh",
                                   storageLocation={"username": "anna@example.com", "path": path})
        self.make_files()
        self.ask("PUT", "/faults", [{"on": "POST www.googleapis.com/drive", "every": 2, "kind": "cutAfter"}])
        plan = self.add_plan("secret", location=location, retainAll=False)
        for number in range(1, 4):
            (self.source / "changing").write_text(str(number))
            self.agent.post("/api/v1/storageLocations/clearCache", storageLocationId=location["id"])
            self.back_up(plan)
        self.agent.post("/api/v1/backups/thinBackupRecords", backupPlanId=plan["id"], days=2)  # all but the newest
        self.wait_for_backup(plan, 4)
        self.assertEqual(self.record_count(plan), 1)
        self.assert_restores(plan, "restored")

    def record_count(self, plan):
        folder = next(iter(plan["backupFolderPlansByUUID"]))
        return len(self.agent.post("/api/v1/backupRecords", storageLocationId=plan["storageLocationId"], limit=100,
                                   planUUID=plan["planUUID"], backupFolderUUID=folder)["backupRecords"])

    def test_notices_that_a_set_is_in_the_trash(self):
        """In the trash, the set's keys can still be read, but what is stored beside them vanishes with the trash."""
        self.make_files()
        plan = self.add_plan("secret")
        self.back_up(plan)
        self.rclone("purge", f"{self.remote}/{plan['planUUID']}")
        self.start_backup(plan)
        agent.wait_for(lambda: len(self.activities(plan)) == 2, "the start")
        self.assertEqual(self.wait_for_end(self.activities(plan)[0]["uuid"])["errorCount"], 1)

    def test_late_listings(self):
        """New files are listed some seconds late, while a client looks at the sets and the agent is killed."""
        self.ask("PUT", "/lateness", 5000)
        plan = self.add_plan("secret")
        looks = f"/api/v1/backupSummariesByBackupSetUUID?storageLocationId={plan['storageLocationId']}"
        ended = threading.Event()

        def look():
            while not ended.wait(0.1):
                with contextlib.suppress(OSError, agent.AgentError):  # the agent is killed now and then
                    self.agent.get(looks)
        client = threading.Thread(target=look)
        client.start()
        self.addCleanup(lambda: (ended.set(), client.join()))
        for number in range(1, 6):
            self.make_large_files(number)
            self.back_up(plan)
            if number % 2:
                self.end(signal.SIGKILL)
                self.start()
        ended.set()
        self.assertEqual(self.record_count(plan), 5)
        self.assert_restores(plan, "restored")
        time.sleep(5)
        self.rclone("copy", self.remote, self.store)
        checker = Checker(BackupSet(self.store / plan["planUUID"], "secret"))
        self.assertEqual((checker.complete_records, checker.problems), (5, []))


class PCloud(Cloud, agent.AgentTest):
    add = "addPCloudStorageLocation", {"secret": "pcloud-token", "hostname": "api.pcloud.com"}
    look_up = "accountEmailAddressForPCloudAccessToken", {"accessToken": "pcloud-token", "hostname": "api.pcloud.com"}
    secrets = ["pcloud-token"]
    remote = """:pcloud,hostname=api.pcloud.com,token='{"access_token":"pcloud-token"}':Kiv Backup Data"""
    final = [401]


class AmazonDrive(Cloud, agent.AgentTest):
    add = "addAmazonDriveStorageLocation", {"refreshToken": "amazon-refresh"}
    services = {"amazonDrive": {"clientId": "id", "clientSecret": "secret"}}
    secrets = ["amazon-refresh"] + [f"amazon-access-{number}" for number in range(1, 20)]


class KivPremium(Cloud, agent.AgentTest):
    """Clients can't add a location like this one, so the test puts its row into the agent's database."""
    secrets = ["premium-credentials"]

    def setUp(self):
        test = self
        self.status = "active"
        self.reported = []  # what runs tell the online service

        class OnlineService(http.server.BaseHTTPRequestHandler):
            def do_POST(self):
                body = json.loads(self.rfile.read(int(self.headers["Content-Length"])))
                if self.path.endswith("/stats"):
                    test.reported.append(body)
                reply = json.dumps({"regionName": "US", "status": test.status}).encode()
                self.send_response(200)
                self.send_header("Content-Length", str(len(reply)))
                self.end_headers()
                self.wfile.write(reply)

            def log_message(self, *_):
                pass

        online = http.server.ThreadingHTTPServer(("127.0.0.1", 0), OnlineService)
        threading.Thread(target=online.serve_forever).start()
        self.addCleanup(lambda: (online.shutdown(), online.server_close()))
        self.services = {"online": {"url": f"http://127.0.0.1:{online.server_port}"},
                         "premium": {"url": "https://%@.storage.kiv.test"}}
        super().setUp()

    def add_location(self):
        self.end()
        location = {"active": True, "uuid": str(uuid.uuid4()).upper(), "name": "Premium", "providerType": "kivpremium",
                    "username": "anna@example.com", "path": "/bucket/computer"}
        database = sqlite3.connect(next((self.directory / "root").rglob("server.db")))
        with database:
            row = database.execute("INSERT INTO storage_locations (json) VALUES (?)", [json.dumps(location)]).lastrowid
        database.close()
        self.start()
        self.agent.post("/api/v1/storageLocations/updateCredentials", storageLocationId=row, password="premium-credentials")
        return next(each for each in self.agent.get("/api/v1/storageLocations/all") if each["id"] == row)

    def test_tells_the_service_what_is_stored(self):
        self.make_files()
        self.back_up(self.add_plan("secret"))
        report = self.reported[-1]
        self.assertEqual((report["planName"], len(report["backupRecords"])), ("Plan", 1))
        self.assertGreater(report["totalStoredSize"], 0)

    def test_login(self):
        location = self.add_location()
        for self.status, is_valid in (("active", True), ("removed", False)):
            answer = self.agent.post("/api/v1/oauthTokenIsValidForStorageLocationDbId", storageLocationId=location["id"])
            self.assertEqual(answer["isValid"], is_valid)


if __name__ == "__main__":
    agent.PROGRAM, TESTCLOUD = sys.argv.pop(1), sys.argv.pop(1)
    unittest.main()
