#!/usr/bin/python3
"""A real agent at moto, a stand-in for AWS that has archives:  archives.py PATH-OF-KivAgent [TEST...]"""
import json
import os
import shutil
import subprocess
import sys
import unittest
import urllib.request
import uuid

import agent


class MotoTest(agent.AgentTest):
    """An agent whose AWS is moto."""

    def setUp(self):
        port = agent.free_port()
        self.moto = subprocess.Popen(["moto_server", "-p", str(port)], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        self.addCleanup(self.moto.wait)
        self.addCleanup(self.moto.kill)
        agent.wait_for(lambda: agent.is_open(port), "moto")
        self.url = os.environ["KIV_CLOUD_URL"] = f"http://127.0.0.1:{port}"
        self.addCleanup(os.environ.pop, "KIV_CLOUD_URL")
        super().setUp()

    def delay_copies(self, reads):
        transition = {"model_name": "s3::keyrestore", "transition": {"progression": "manual", "times": reads}}
        urllib.request.urlopen(self.url + "/moto-api/state-manager/set-transition", json.dumps(transition).encode())


class ArchiveTest(MotoTest):
    def test_restores_an_archived_set(self):
        self.make_files()
        (self.source / "large").write_bytes(os.urandom(1_000_000))
        location = self.agent.post("/api/v1/addS3StorageLocation", accessKeyId="key", secretAccessKey="secret",
                                   bucketName="backups", createBucket=True)
        folder = {"localPath": str(self.source), "blobStorageClass": "DEEP_ARCHIVE"}
        # moto fails when two threads write at once.
        plan = self.agent.put("/api/v1/backups", active=True, name="Plan", storageLocationId=location["id"], threadCount=1,
                              cpuUsage=100, retainAll=True, isEncrypted=False, scheduleJSON={"type": "Manual"},
                              backupFolderPlansByUUID={str(uuid.uuid4()).upper(): folder})
        self.back_up(plan)
        self.delay_copies(2)
        self.restore(plan, self.directory / "restored")
        self.assert_same_tree(self.source, self.directory / "restored")
        logs = "".join(path.read_text(errors="replace") for path in (self.directory / "root").rglob("*.log"))
        self.assertIn("waiting for object", logs)


if __name__ == "__main__":
    agent.PROGRAM = sys.argv.pop(1)
    agent.DEADLINE = 200  # an agent looks every 30 seconds whether it can go on
    if not shutil.which("moto_server"):
        print("moto_server is missing")
        sys.exit(77)
    unittest.main()
