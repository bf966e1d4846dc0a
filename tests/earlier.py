#!/usr/bin/python3
"""A real agent and backups that earlier versions made:  earlier.py PATH-OF-KivAgent [TEST...]"""
import json
import os
import pathlib
import shutil
import signal
import sys
import time
import unittest
import uuid

import agent
import archives
import earliersets

PASSWORD = "pässword"


class EarlierTest(agent.AgentTest):
    """What people do with the backups of earlier versions."""

    def make(self, version, options="", password=PASSWORD, source=None):
        words = ["--password", password] if password else []
        return earliersets.call(version, self.store, source or self.source, *words, *options.split())

    def make_source(self):
        self.make_files()
        (self.source / "large").write_bytes(os.urandom(300_000))
        (self.source / "empty").write_bytes(b"")
        (self.source / "link").symlink_to("large")
        (self.source / "Ordner 3").chmod(0o750)
        os.utime(self.source / "Ordner 3", (1_400_000_000, 1_400_000_000))

    def ask_about(self, made, location, password=PASSWORD):
        """Sends requests about the first bucket of a version-5 computer."""
        about = {"storageLocationId": location["id"], "planUUID": made["computerUUID"], "encryptionPassword": password,
                 "bucketUUID": made["buckets"][0]["bucketUUID"]}
        return lambda request, **parameters: self.agent.post(f"/api/{request}", **about | parameters)

    def start_restore5(self, made, location, destination, path="/", password=PASSWORD, commit=0, **params):
        commit = made["buckets"][0]["commits"][commit]
        return self.ask_about(made, location, password)(
            "v2/kiv5Restore", restoreFromDate=commit["creationDate"], rootTreeBlobKey=commit["treeBlobKey"],
            selectedRelativePath=path, overwriteExistingFiles=True,
            destinationParams={"path": str(destination), "restoreOption": "folder"} | params)

    def errors(self, activity):
        """The errors of a restore, after its end."""
        ended = self.wait_for_end(activity["uuid"])
        lines = pathlib.Path(ended["activityLogPath"]).read_text().splitlines()
        errors = [line for line in lines if "Error: " in line or "Abort requested" in line]
        self.assertEqual(len(errors), ended["errorCount"])
        return errors

    def assert_restores5(self, made, location, source=None, **how):
        destination = self.directory / str(uuid.uuid4())
        self.assertEqual(self.errors(self.start_restore5(made, location, destination, **how)), [])
        self.assert_equal(source or self.source, destination)
        return destination

    def assert_equal(self, source, restored):
        if source.is_dir():
            self.assert_same_tree(source, restored)
        else:
            self.assertEqual(source.read_bytes(), restored.read_bytes())
        for path in [source, *source.rglob("*")]:
            wanted, found = path.lstat(), (restored / path.relative_to(source)).lstat()
            self.assertEqual((wanted.st_mode, wanted.st_mtime_ns), (found.st_mode, found.st_mtime_ns), path)
            if path.is_symlink():
                self.assertEqual(os.readlink(path), os.readlink(restored / path.relative_to(source)))


class Version5(EarlierTest):
    def test_all_kinds_of_keys(self):
        self.make_source()
        location = self.add_location()
        for options in ("--keys 0 --commit 5 --tree 14 --head Y", "--keys 1 --settings encrypted --packs noindex",
                        "--keys 2 --objects objects/2 --packs texts,count4", "--keys 3 --piece 100000"):
            with self.subTest(options):
                options += f" --uuid {uuid.uuid4()}".upper().replace("--UUID", "--uuid")
                first = self.make("kiv5", options)
                old, source = self.directory / options[-36:], self.source
                shutil.copytree(source, old, symlinks=True)
                (source / "Ordner 3/Fünf 3.txt").write_text(options)
                made = self.make("kiv5", options)
                self.check_listing(made, first, self.ask_about(made, location), source)

                self.assert_restores5(made, location)
                self.assert_restores5(first, location, old)
                for path in ("Ordner 3", "Ordner 3/Fünf 3.txt", "large"):
                    self.assert_restores5(made, location, source / path, path="/" + path)
                (error,) = self.errors(self.start_restore5(made, location, self.directory / "no", "/no"))
                self.assertIn("no not found in the backup record", error)
                if "--keys 0" in options:  # a wrong password shows only when an object is read
                    (error,) = self.errors(self.start_restore5(made, location, self.directory / "no", password="wrong"))
                    self.assertIn("bad decrypt", error)
                else:
                    self.assert_refused(-46, self.start_restore5, made, location, self.directory / "no", password="wrong")
                self.assertFalse((self.directory / "no").exists())

    def check_listing(self, made, first, ask, source):
        self.assertEqual([each["LocalPath"] for each in ask("v1/kiv5Buckets")], [str(source)])
        ask("v1/cacheTreeIndexes")
        agent.wait_for(lambda: ask("v1/treeIndexCachingStatus")["finished"], "the indexes of trees")
        written = made["buckets"][0]["commits"] + first["buckets"][0]["commits"]
        commits = ask("v1/kiv5Commits")["commits"]
        self.assertEqual([(each["blobKey"]["sha1"], each["creationDate"]) for each in commits],
                         [(each["sha1"], each["creationDate"]) for each in written])
        nodes = ask("v1/kiv5Tree", blobKey=commits[0]["treeBlobKey"])["nodes"]
        self.assertEqual(set(nodes), set(os.listdir(source)))

    def test_without_the_salt_file(self):
        """Settings have a salt of their own, and old trees and files need none."""
        self.make_source()
        location = self.add_location()
        for tree in 11, 22:
            made = self.make("kiv5", f"--keys 1 --settings encrypted --head bare --commit 3 --tree {tree} --uuid " +
                             str(uuid.uuid4()).upper())
            (self.store / made["computerUUID"] / "salt").unlink()
            self.assertEqual(len(self.ask_about(made, location)("v1/kiv5Buckets")), 1)
            if tree == 11:
                self.assert_restores5(made, location)
            else:
                errors = self.errors(self.start_restore5(made, location, self.directory / "no"))
                self.assertIn("the salt of the encryption key is lost", errors[0])
                self.assertFalse([path for path in (self.directory / "no").rglob("*") if path.is_file() and path.stat().st_size])
            self.assert_refused(-1, self.agent.post, "/api/v1/other_backups/adopt", storageLocationId=location["id"],
                                planUUID=made["computerUUID"], encryptionPassword=PASSWORD)

    def test_damage_is_an_error_of_its_file(self):
        self.make_source()
        made = self.make("kiv5")
        (stored,) = [path for path in (self.store / made["computerUUID"] / "objects").rglob("*") if path.is_file()]
        content = bytearray(stored.read_bytes())
        content[1000] ^= 1
        stored.write_bytes(content)
        (error,) = self.errors(self.start_restore5(made, self.add_location(), self.directory / "restored"))
        self.assertIn("/restored/large", error)
        self.assertFalse((self.directory / "restored/large").exists())
        (self.source / "large").unlink()
        os.utime(self.source, ns=(0, (self.directory / "restored").stat().st_mtime_ns))
        self.assert_equal(self.source, self.directory / "restored")

    def test_indexes_packs_and_jobs_may_go(self):
        self.make_files(300)
        made = self.make("kiv5", "--packs twice --packed 200 --backups 3")
        location = self.add_location()
        self.ask_about(made, location)("v1/cacheTreeIndexes")
        self.end(signal.SIGKILL)
        self.start()
        self.assert_restores5(made, location)

        indexes = next((self.directory / "root").rglob("kiv5/packsets"))
        self.end()
        shutil.rmtree(indexes)
        self.start()
        self.assert_restores5(made, location)

        for kind in ("trees", "blobs"):
            folder = self.store / made["computerUUID"] / f"packsets/{made['buckets'][0]['bucketUUID']}-{kind}"
            next(folder.glob("*.pack")).unlink()
        self.assert_restores5(made, location)

    def test_from_an_sftp_server(self):
        self.make_source()
        made = self.make("kiv5")
        location = self.add_sftp_location()
        self.assert_restores5(made, location)


class Version60(EarlierTest):
    def test_listed_and_restored(self):
        self.make_source()
        location = self.add_location()
        for password in (None, PASSWORD):
            with self.subTest(password):
                set_uuid = str(uuid.uuid4()).upper()
                first = self.make("kiv60", f"--uuid {set_uuid} --imported BUCKET", password)
                made = self.make("kiv60", f"--uuid {set_uuid} --damaged", password)
                about = {"storageLocationId": location["id"], "backupSetUUID": set_uuid, "planUUID": set_uuid}
                if password:
                    self.assert_refused(-46, self.agent.post, "/api/v1/snapshotGroups", **about)
                    about["encryptionPassword"] = password
                groups = self.agent.post("/api/v1/snapshotGroups", **about)
                self.assertEqual({name: [each["relativePath"] for each in group] for name, group in groups.items()},
                                 {"BUCKET": [first["relativePath"]], "latestSnapshots": [made["relativePath"]]})
                self.assertNotIn("nobody may see this", json.dumps(groups))
                (disk,) = made["volumes"]
                restored = self.directory / f"restored {password}"
                activity = self.agent.post(
                    "/api/v2/restore", snapshotRelativePath=made["relativePath"], selectedDiskIdentifier=disk,
                    selectedRelativePaths=["/"], destinationParams={"path": str(restored)}, **about)
                self.assertEqual(self.errors(activity), [])
                self.assert_equal(self.source, restored)


@unittest.skipUnless(shutil.which("moto_server"), "moto_server is missing")
class FromArchives(archives.MotoTest, EarlierTest):
    def setUp(self):
        super().setUp()
        self.make_source()

    def client(self, service):
        import boto3
        client = boto3.client(service, endpoint_url=self.url, aws_access_key_id="key", aws_secret_access_key="secret",
                              region_name="us-east-1")
        self.addCleanup(client.close)
        return client

    def upload(self):
        s3 = self.client("s3")
        s3.create_bucket(Bucket="backups")
        for path in filter(pathlib.Path.is_file, self.store.rglob("*")):
            name = str(path.relative_to(self.store))
            s3.put_object(Bucket="backups", Key=name, Body=path.read_bytes(),
                          StorageClass="GLACIER" if name.startswith("glacier/") else "STANDARD")
        return self.agent.post("/api/v1/addS3StorageLocation", accessKeyId="key", secretAccessKey="secret",
                               bucketName="backups", createBucket=False)

    def test_class_glacier(self):
        made = self.make("kiv5", "--type 3")
        location = self.upload()
        self.delay_copies(2)
        self.assert_restores5(made, location)

    def test_vault(self):
        made = self.make("kiv5", "--type 2 --packs texts --keys 1")
        location = self.upload()
        glacier, sns, sqs = map(self.client, ("glacier", "sns", "sqs"))
        (vault,) = os.listdir(f"{self.store}.vaults")
        glacier.create_vault(vaultName=vault)
        for name in os.listdir(f"{self.store}.vaults/{vault}"):
            content = pathlib.Path(f"{self.store}.vaults/{vault}/{name}").read_bytes()
            self.assertEqual(glacier.upload_archive(vaultName=vault, body=content)["archiveId"], name)

        def is_tidy():
            return not sns.list_topics()["Topics"] and not sqs.list_queues().get("QueueUrls")
        activity = self.start_restore5(made, location, self.directory / "stopped")
        self.wait_until_it_waits(activity)
        start = time.monotonic()
        self.agent.post("/api/v1/restore/abort", activityUUID=activity["uuid"])
        (error,) = self.errors(activity)
        self.assertLess(time.monotonic() - start, 2)
        self.assertIn("Abort requested", error)
        self.assertTrue(is_tidy())

        stopped = {job["JobId"] for job in glacier.list_jobs(vaultName=vault)["JobList"]}
        activity = self.start_restore5(made, location, self.directory / "restored")
        self.wait_until_it_waits(activity)
        (topic,) = sns.list_topics()["Topics"]
        sns.publish(TopicArn=topic["TopicArn"], Message="odd")
        for job in glacier.list_jobs(vaultName=vault)["JobList"]:
            if job["JobId"] not in stopped:
                notice = {"ArchiveId": job["ArchiveId"], "JobId": job["JobId"], "StatusCode": "Succeeded"}
                sns.publish(TopicArn=topic["TopicArn"], Message=json.dumps(notice))
        self.assertEqual(self.errors(activity), [])
        self.assert_equal(self.source, self.directory / "restored")
        self.assertTrue(is_tidy())

    def wait_until_it_waits(self, activity):
        def message():
            return next(each["message"] for each in self.activities() if each["uuid"] == activity["uuid"])
        agent.wait_for(lambda: message().startswith("Waiting for Glacier"), "a request")


if __name__ == "__main__":
    agent.PROGRAM = sys.argv.pop(1)
    agent.DEADLINE = 200  # an agent looks every 30 seconds whether an archive can be read
    unittest.main()
