#!/usr/bin/python3
"""How fast an agent is with a backup set of version 5, beside one of today with the same files.

    earlier_sets.py KIVAGENT [--files 20000] [--megabytes 2000] [--backups 100] [--rounds 3]

Restores all files from both, in turn. Then it takes the old set over, which is compared with a first backup.
"""

import argparse
import os
import pathlib
import shutil
import statistics
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parent.parent / "tests"))
import agent as tests
import earliersets

PASSWORD = "secret"


def stored_bytes(directory):
    return sum(path.stat().st_size for path in directory.rglob("*") if path.is_file())


class Comparison(tests.AgentTest):
    def make_content(self):
        size = options.megabytes * 1_000_000 // options.files
        for number in range(options.files):
            path = self.source / f"{number % 200}" / f"{number}"
            path.parent.mkdir(exist_ok=True)
            path.write_bytes(os.urandom(size // 2) + f"{number}\n".encode() * (size // 2 // 7))

    def timed(self, work):
        start = time.monotonic()
        work()
        return time.monotonic() - start

    def restore_old(self, location, made, destination):
        bucket = made["buckets"][0]
        commit = bucket["commits"][0]
        activity = self.agent.post(
            "/api/v2/kiv5Restore", storageLocationId=location["id"], planUUID=made["computerUUID"],
            bucketUUID=bucket["bucketUUID"], restoreFromDate=commit["creationDate"],
            rootTreeBlobKey=commit["treeBlobKey"], encryptionPassword=PASSWORD, selectedRelativePath="/",
            overwriteExistingFiles=False, destinationParams={"path": str(destination), "restoreOption": "folder"})
        ended = self.wait_for_end(activity["uuid"])
        self.assertEqual(ended["errorCount"], 0, ended)

    def runTest(self):
        self.make_content()
        location = self.add_location()
        plan = self.add_plan(PASSWORD, location=location, threadCount=os.cpu_count())
        first_backup = self.timed(lambda: self.back_up(plan))
        first_bytes = stored_bytes(self.store)
        made = earliersets.call("kiv5", self.store, self.source, "--password", PASSWORD, "--backups", options.backups)

        today, old = [], []
        for _ in range(options.rounds):
            for times, restore in ((today, lambda to: self.restore(plan, to)),
                                   (old, lambda to: self.restore_old(location, made, to))):
                destination = self.directory / "restored"
                times.append(self.timed(lambda: restore(destination)))
                self.assertEqual(sum(path.is_file() for path in destination.rglob("*")), options.files)
                shutil.rmtree(destination)
        if today:
            medians = statistics.median(today), statistics.median(old)
            print(f"restore: today {medians[0]:.1f} s, version 5 {medians[1]:.1f} s, ratio {medians[1] / medians[0]:.2f}")

        before = stored_bytes(self.store)
        self.agent.post("/api/v1/other_backups/adopt", storageLocationId=location["id"], planUUID=made["computerUUID"],
                        encryptionPassword=PASSWORD)
        adopted = next(each for each in self.agent.get("/api/v1/backups/all") if each["planUUID"] == made["computerUUID"])
        adopted = self.agent.put("/api/v1/backups", **adopted | {"threadCount": os.cpu_count(), "cpuUsage": 100})
        taking_over = self.timed(lambda: self.back_up(adopted))
        added = stored_bytes(self.store) - before
        print(f"first backup {first_backup:.1f} s, {first_bytes / 1e6:.1f} MB; first run after taking over "
              f"{options.backups} backups {taking_over:.1f} s, {added / 1e6:.1f} MB: "
              f"ratios {taking_over / first_backup:.2f} and {added / first_bytes:.4f}")


if __name__ == "__main__":
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("program")
    for name, default in ("files", 20_000), ("megabytes", 2000), ("backups", 100), ("rounds", 3):
        parser.add_argument(f"--{name}", type=int, default=default)
    options = parser.parse_args()
    tests.PROGRAM, tests.DEADLINE = options.program, 3600
    result = tests.unittest.TextTestRunner().run(Comparison())
    sys.exit(not result.wasSuccessful())
