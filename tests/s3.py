#!/usr/bin/python3
"""Real agents and rclone at a real server that speaks S3:  s3.py PATH-OF-KivAgent DIRECTORY-OF-s3server [TEST...]"""
import datetime
import http.client
import http.server
import os
import pathlib
import random
import signal
import subprocess
import sys
import threading
import time
import unittest

import boto3

import agent

SERVER = ""  # "127.0.0.1:PORT"
HOST_ADDRESS = ""  # the same server's "http://127.0.0.1:PORT" for buckets named in the host
SLOW_DOWN = b"<Error><Code>SlowDown</Code><Message>Reduce your request rate.</Message></Error>"

WRONG_REGION = (b"<Error><Code>AuthorizationHeaderMalformed</Code><Message>The authorization header is malformed; the "
                b"region is wrong; expecting '%s'.</Message></Error>")


class Proxy(http.server.ThreadingHTTPServer):
    """Stands before the server, and delays or breaks requests as networks and servers do."""

    daemon_threads = True

    def __init__(self):
        super().__init__(("127.0.0.1", 0), Handler)
        self.lock = threading.Lock()
        self.count = 0
        self.delay = 0  # seconds
        self.has_faults = False
        self.region = None  # where signatures for another one are refused
        threading.Thread(target=self.serve_forever, daemon=True).start()

    def handle_error(self, request, client_address):
        pass  # a killed agent leaves its connections


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def handle_one_request(self):
        self.raw_requestline = self.rfile.readline(65537)
        if not self.raw_requestline or not self.parse_request():
            self.close_connection = True
            return
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        with self.server.lock:
            self.server.count += 1
            tens, rest = divmod(self.server.count, 10)
        fault = ("refuse", "cut before", "cut after")[tens % 3] if self.server.has_faults and rest == 0 else None
        time.sleep(self.server.delay)
        if fault == "cut before":
            self.close_connection = True
            return
        if fault == "refuse":
            return self.answer(503, {}, SLOW_DOWN)
        if self.server.region and f"/{self.server.region}/s3/" not in self.headers["Authorization"]:
            return self.answer(400, {}, WRONG_REGION % self.server.region.encode())
        server = http.client.HTTPConnection(SERVER)
        server.putrequest(self.command, self.path, skip_host=True, skip_accept_encoding=True)
        for name, value in self.headers.items():
            server.putheader(name, value)
        server.endheaders(body)
        reply = server.getresponse()
        content = reply.read()
        server.close()
        if fault == "cut after":
            self.close_connection = True
            return
        self.answer(reply.status, dict(reply.getheaders()), content)

    def answer(self, status, headers, content):
        headers = {name.lower(): value for name, value in headers.items()}
        for name in ("transfer-encoding", "connection"):
            headers.pop(name, None)
        if self.command != "HEAD":
            headers["content-length"] = str(len(content))
        lines = [f"HTTP/1.1 {status} x"] + [f"{name}: {value}" for name, value in headers.items()]
        self.wfile.write("\r\n".join(lines + ["", ""]).encode("latin-1") + (b"" if self.command == "HEAD" else content))


class S3Test(agent.AgentTest):
    def setUp(self):
        self.proxy = Proxy()
        self.addCleanup(self.proxy.server_close)
        self.addCleanup(self.proxy.shutdown)
        self.address = f"http://127.0.0.1:{self.proxy.server_address[1]}"
        self.bucket = f"agent-{random.randrange(10 ** 12)}"
        super().setUp()

    def add_location(self, folder="", create=True):
        return self.agent.post("/api/v1/addS3CompatibleStorageLocation", url=self.address, accessKeyId="test",
                               secretAccessKey="testsecret", bucketName=self.bucket + folder, createBucket=create)

    def make_large_files(self, seed):
        self.make_files()
        for number in range(10):
            (self.source / f"large {seed} {number}").write_bytes(random.Random(f"{seed} {number}").randbytes(3_000_000))

    def assert_restores(self, plan, name):
        self.restore(plan, self.directory / name, password="secret")
        self.assert_same_tree(self.source, self.directory / name)

    def fetch(self, folder=""):
        """Downloads the bucket with another client."""
        environment = {name: value for name, value in os.environ.items() if name != "AWS_CA_BUNDLE"}
        remote = (f":s3,provider=Ceph,access_key_id=test,secret_access_key=testsecret,endpoint='http://{SERVER}':"
                  f"{self.bucket}{folder}")
        environment["RCLONE_CONFIG"] = str(self.directory / "rclone.conf")
        done = subprocess.run(["rclone", "copy", remote, self.store], env=environment, capture_output=True, text=True)
        self.assertEqual(done.returncode, 0, done.stderr)

    def test_backups_through_all_that_goes_wrong(self):
        self.agent.put("/api/v1/logLevel", logLevel=5)
        self.make_large_files(1)
        plan = self.add_plan("secret")
        self.proxy.delay = 0.3
        before = self.proxy.count
        self.start_backup(plan)
        agent.wait_for(lambda: self.proxy.count > before + 20, "some uploads")
        self.assertNotIn("finishedTime", self.activities(plan)[0], "too fast to be interrupted")
        self.end(signal.SIGKILL)
        self.proxy.delay = 0
        self.start()
        self.wait_for_backup(plan, 2)
        self.assert_restores(plan, "restored")

        self.proxy.has_faults = True
        self.make_large_files(2)
        self.back_up(plan)
        self.assert_restores(plan, "restored again")
        logs = "".join(path.read_text(errors="replace") for path in (self.directory / "root").rglob("*.log"))
        self.assertIn("DEBUG", logs)
        for secret in ("testsecret", "AWS4-HMAC"):
            self.assertNotIn(secret, logs)

        self.fetch()
        self.assert_stored(plan, password="secret")

    def test_folder_in_a_bucket(self):
        self.make_files()
        plan = self.add_plan("secret", location=self.add_location("/a folder"))
        self.back_up(plan)
        self.assert_restores(plan, "restored")
        self.fetch("/a folder")
        self.assert_stored(plan, password="secret")

    def test_service_with_a_region_of_its_own(self):
        self.add_location()
        self.proxy.region = "home-1"
        self.address = " " + self.address.replace("http", "HTTP") + "\n"
        self.make_files()
        plan = self.add_plan("secret", location=self.add_location(create=False))
        self.back_up(plan)
        self.assert_restores(plan, "restored")
        self.assertIn(self.bucket, self.agent.post("/api/v1/s3BucketNames", url=self.address, accessKeyId="test",
                                                   secretAccessKey="testsecret", regionName=""))

    def test_bucket_in_the_host(self):
        """Tencent refuses requests that name the bucket in the path."""
        self.address = HOST_ADDRESS
        self.move_aws_here()
        self.make_files()
        tencent = {"url": "cos.ap-tokyo.myqcloud.com", "regionName": ""}
        plan = self.add_plan("secret", location=self.add_location_at("Tencent", **tencent, createBucket=True))
        self.back_up(plan)
        self.assert_restores(plan, "restored")
        with self.assertRaisesRegex(agent.AgentError, "missing.cos.ap-tokyo.myqcloud.com not found"):
            self.add_location_at("Tencent", **tencent, bucketName="missing")

    # --- At AWS, as far as the agent can tell ---

    def move_aws_here(self):
        self.end()
        os.environ["KIV_CLOUD_URL"] = self.address
        self.addCleanup(os.environ.pop, "KIV_CLOUD_URL")
        self.start()
        os.environ.pop("AWS_CA_BUNDLE", None)
        self.owner = boto3.client("s3", endpoint_url=f"http://{SERVER}", aws_access_key_id="test",
                                  aws_secret_access_key="testsecret", region_name="us-east-1")
        self.addCleanup(self.owner.close)

    def add_location_at(self, service, **parameters):
        return self.agent.post(f"/api/v1/add{service}StorageLocation", accessKeyId="test", secretAccessKey="testsecret",
                               **{"bucketName": self.bucket, "createBucket": False} | parameters)

    def keys(self):
        return [each["Key"] for each in self.owner.list_objects_v2(Bucket=self.bucket).get("Contents", [])]

    def test_adding(self):
        self.move_aws_here()
        self.owner.create_bucket(Bucket=self.bucket)
        self.owner.create_bucket(Bucket=self.bucket + "-locked", ObjectLockEnabledForBucket=True)
        for service, parameters, hostname, region in (
                ("S3", {"regionName": "eu-west-3"}, "s3.eu-west-3.amazonaws.com", "eu-west-3"),
                ("Wasabi", {"url": "", "regionName": "eu-south-1"}, "s3.eu-south-1.wasabisys.com", "eu-south-1"),
                ("Tencent", {"url": "https://x.example", "regionName": "ap-tokyo"}, "x.example", "ap-tokyo"),
                ("Filebase", {}, "s3.filebase.io", "us-east-1"),
                ("MegaS4", {"endpoint": "s3.eu-central-1.s4.mega.io"}, "s3.eu-central-1.s4.mega.io", "us-east-1"),
                ("Storj", {"endpoint": "https://gateway.storjshare.io"}, "gateway.storjshare.io", "us-east-1"),
                ("S3Compatible", {"url": "https://[::1]"}, "[::1]", "us-east-1"),
                ("S3Compatible", {"url": "http://box.example:9000"}, "box.example", "us-east-1")):
            with self.subTest(service):
                location = self.add_location_at(service, **parameters)
                self.assertEqual((location["hostname"], location["regionName"]), (hostname, region))
                self.assertEqual((location["path"], location["name"]), ("/" + self.bucket, self.bucket))
        self.assertEqual((location["port"], location["useSSL"]), (9000, False))

        def is_lock_enabled(location):
            return self.agent.post("/api/v1/storageLocations/isObjectLockEnabled", storageLocationId=location["id"])
        self.assertEqual(is_lock_enabled(location), {"objectLockEnabled": False})
        aws = self.add_location_at("S3", bucketName=self.bucket + "-locked", regionName="eu-west-3")
        self.assertEqual(is_lock_enabled(aws), {"objectLockEnabled": True})
        for dual, hostname in ((True, "s3.dualstack."), (True, "s3.dualstack."), (False, "s3.")):
            self.agent.post("/api/v1/storageLocations/setDualStackHostname", storageLocationId=aws["id"],
                            useDualStackHostname=dual)
            locations = {each["id"]: each for each in self.agent.get("/api/v1/storageLocations/all")}
            self.assertEqual(locations[aws["id"]]["hostname"], f"{hostname}{aws['regionName']}.amazonaws.com")
        self.assertIn(self.bucket, self.agent.post("/api/v1/s3BucketNames", url="https://x.example", accessKeyId="test",
                                                   secretAccessKey="testsecret", regionName="us-east-1"))

        for wrong in ({"bucketName": "missing-" + self.bucket}, {"secretAccessKey": "wrong"}, {"bucketName": ""}):
            with self.assertRaises(agent.AgentError):
                self.agent.post("/api/v1/addS3StorageLocation", **{
                    "accessKeyId": "test", "secretAccessKey": "testsecret", "bucketName": self.bucket,
                    "createBucket": False} | wrong)
        self.assertEqual(len(self.agent.get("/api/v1/storageLocations/all")), len(locations))

    def test_versions(self):
        self.move_aws_here()
        self.owner.create_bucket(Bucket=self.bucket)
        self.owner.put_bucket_versioning(Bucket=self.bucket, VersioningConfiguration={"Status": "Enabled"})
        self.make_files()
        plan = self.add_plan("secret", location=self.add_location_at("S3"))
        log = self.agent.exchange("GET", f"/api/v1/activities/log/{self.back_up(plan)['uuid']}").decode()
        self.assertIn("S3 bucket versioning: enabled", log)

        keys = self.keys()
        for key in keys + keys[::2]:
            self.owner.delete_object(Bucket=self.bucket, Key=key)
        activity = self.agent.post("/api/v1/other_backups/recover", storageLocationId=plan["storageLocationId"],
                                   backupSetUUID=plan["planUUID"])
        self.assertEqual(self.wait_for_end(activity["uuid"])["errorCount"], 0)
        self.assertEqual(self.keys(), keys)
        self.assert_restores(plan, "restored")

        self.agent.delete(f"/api/v1/backups/{plan['id']}")
        self.agent.delete(f"/api/v1/other_backups/{plan['storageLocationId']}/{plan['planUUID']}")
        agent.wait_for(lambda: not self.keys(), "the end of the backup set")

    def test_object_lock(self):
        self.move_aws_here()
        self.owner.create_bucket(Bucket=self.bucket, ObjectLockEnabledForBucket=True)
        self.make_files()
        plan = self.add_plan("secret", location=self.add_location_at("S3"), objectLockDays=2, objectLockUpdateIntervalDays=1)
        self.back_up(plan)
        (self.source / "more").write_text("more")
        plan = self.agent.put("/api/v1/backups", **plan | {"objectLockDays": 20})
        self.back_up(plan)
        soon = datetime.datetime.now(datetime.timezone.utc) + datetime.timedelta(days=20)
        records = [key for key in self.keys() if key.endswith(".backuprecord")]
        for key in self.keys():
            if "/keyset_history/" not in key and key != records[0]:  # the oldest one is needed only as long as its lock
                retention = self.owner.get_object_retention(Bucket=self.bucket, Key=key)["Retention"]
                self.assertGreater(retention["RetainUntilDate"], soon, key)
        self.agent.post("/api/v1/backups/thinBackupRecords", backupPlanId=plan["id"], days=2)  # all but the newest
        self.wait_for_backup(plan, 3)
        self.assertEqual([key for key in self.keys() if key.endswith(".backuprecord")], records)


if __name__ == "__main__":
    agent.PROGRAM = sys.argv.pop(1)
    address = pathlib.Path(sys.argv.pop(1)) / "url"
    if not address.exists():
        print("there is no server")
        sys.exit(77)
    SERVER = address.read_text().strip().removeprefix("http://")
    HOST_ADDRESS = address.with_name("hosturl").read_text().strip()
    unittest.main()
