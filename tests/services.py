#!/usr/bin/python3
"""Real agents at a stand-in for the maker's online service:  services.py PATH-OF-KivAgent [TEST...]"""
import http.server
import json
import os
import pathlib
import signal
import subprocess
import sys
import threading
import unittest

import agent
from agentapi import AgentError
from backupset import uncompress

ACCOUNTS, SUPPORT, REPORTS = "a" * 64, "b" * 64, "c" * 64
IS_SANITIZED = False


class OnlineService(http.server.ThreadingHTTPServer):
    """Keeps what it gets, and answers what the test wants."""

    def __init__(self):
        super().__init__(("127.0.0.1", 0), Handler)
        self.requests, self.reply = [], (200, {}, b"")
        threading.Thread(target=self.serve_forever, daemon=True).start()

    @property
    def url(self):
        return f"http://127.0.0.1:{self.server_port}"

    def close(self):
        self.shutdown()
        self.server_close()


class Handler(http.server.BaseHTTPRequestHandler):
    def answer(self):
        body = self.rfile.read(int(self.headers.get("Content-Length") or 0))
        self.server.requests.append((f"{self.command} {self.path}", self.headers, body))
        status, headers, reply = self.server.reply
        self.send_response(status)
        for name, value in ({"Content-Length": str(len(reply))} | headers).items():
            self.send_header(name, value)
        self.end_headers()
        self.wfile.write(reply)

    do_GET = do_POST = answer

    def log_message(self, *_):
        pass


class Tests(agent.AgentTest):
    def setUp(self):
        self.service = OnlineService()
        self.addCleanup(self.service.close)
        super().setUp()

    def start(self):
        self.write_services({"online": {"url": self.service.url, "accountsSecret": ACCOUNTS, "supportSecret": SUPPORT,
                                        "reportsSecret": REPORTS}})
        super().start()

    def write_services(self, services):
        path = self.directory / "root/Library/Application Support/KivAgent/services.json"
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(json.dumps(services))

    def received(self, line, secret):
        """The body of the newest request, which may still be on its way."""
        agent.wait_for(lambda: self.service.requests and self.service.requests[-1][0] == line, line)
        _, headers, body = self.service.requests[-1]
        self.assertEqual(headers["X-Kiv-Shared-Secret"], secret)
        return body

    def send_cache_usage(self):
        environment = os.environ | {"KIV_ROOT": str(self.directory / "root"), "KIV_API_PORT": str(self.ports[0])}
        return subprocess.run([pathlib.Path(agent.PROGRAM).with_name("kivc"), "cacheUsage", "--send=anna@example.com"],
                              env=environment, capture_output=True, text=True, timeout=agent.DEADLINE)

    def test_accounts(self):
        address = {"emailAddress": "anna+kiv@example.com"}
        self.service.reply = 200, {"Content-Type": "application/json"}, b'{"emailVerificationRequired": true}'
        answer = self.agent.get("/api/v1/accounts/emailVerificationRequired?emailAddress=anna%2Bkiv@example.com")
        self.assertEqual(answer, {"emailVerificationRequired": True})
        self.received("GET /premiumapi/v1/accounts/emailVerificationRequired?emailAddress=anna%2Bkiv%40example.com", None)
        self.agent.post("/api/v1/accounts/setPassword", password="new", verificationCode="123", **address)
        self.assertEqual(json.loads(self.received("POST /premiumapi/v1/accounts/setPassword", ACCOUNTS)),
                         {"password": "new", "verificationCode": "123"} | address)
        self.agent.post("/api/v1/accounts/verifyPassword", password="new", twoFactorAuthenticationCode="45", **address)
        self.assertEqual(json.loads(self.received("POST /premiumapi/v1/accounts/verifyPassword", ACCOUNTS)),
                         {"password": "new", "twoFactorAuthenticationCode": "45"} | address)

        self.service.reply = 403, {"Content-Type": "application/json"}, b'{"error": "Wrong password."}'
        with self.assertRaisesRegex(AgentError, "^Wrong password"):
            self.agent.post("/api/v1/accounts/verifyPassword", password="old", **address)

        elsewhere = OnlineService()
        self.addCleanup(elsewhere.close)
        self.service.reply = 307, {"Location": elsewhere.url + "/"}, b""
        self.assert_refused(307, self.agent.post, "/api/v1/accounts/verifyPassword", password="new", **address)
        self.assertEqual(elsewhere.requests, [])

    def test_support(self):
        sent = self.send_cache_usage()
        self.assertEqual(sent.returncode, 0, sent.stderr)
        report = json.loads(self.received("POST /api/v1/cacheUsageReports", SUPPORT))
        self.assertEqual((report["emailAddress"], report["report"]["schemaVersion"]), ("anna@example.com", 8))
        self.assertTrue(report["summaryText"])

        self.agent.post("/api/v1/settings/sendLogFile", emailAddress="anna@example.com")
        upload = self.received("POST /api/v1/agentLogs", SUPPORT)

        def take(length):
            nonlocal upload
            taken, upload = upload[:length], upload[length:]
            return taken

        def data():
            return take(int.from_bytes(take(8), "big"))

        self.assertEqual([(take(1), data()) for _ in range(3)][:2], [(b"\1", b"anna@example.com"), (b"\1", b"unused")])
        self.assertEqual(take(1), b"\1")
        self.assertIn(b"KivServer", uncompress(data()))
        self.assertEqual(upload, b"\0")

    def test_crash(self):
        if IS_SANITIZED:
            self.skipTest("the sanitizer has handlers of its own")
        self.assertEqual(self.end(signal.SIGSEGV), -signal.SIGSEGV)
        report, = (self.directory / "root/Library/Logs/DiagnosticReports").iterdir()
        stack = report.read_bytes()
        self.start()
        agent.wait_for(lambda: not report.exists(), "the report to be sent")
        self.assertEqual(self.received("POST /api/v1/crashReports", SUPPORT), stack)
        self.assertRegex(stack, rb"^KivAgent [0-9.]+\nSIGSEGV\n")
        self.assertRegex(stack, rb"kiv.*MainQueue")

    def test_without_a_service(self):
        self.end()
        self.write_services({})
        super().start()
        sent = self.send_cache_usage()
        self.assertNotEqual(sent.returncode, 0)
        self.assertIn("does not use the service", sent.stderr)
        for path, parameters in {"settings/sendLogFile": {}, "kivPremiumStoredSize": {"planUUID": "x"},
                                 "accounts/setPassword": {"emailAddress": "a@b", "verificationCode": "1", "password": "p"},
                                 "accounts/verifyPassword": {"emailAddress": "a@b", "password": "p"},
                                 "testEmailSettings": {"emailReportJSON": {"type": "kivpremium"}}}.items():
            with self.subTest(path), self.assertRaisesRegex(AgentError, "does not use the service"):
                self.agent.post("/api/v1/" + path, **parameters)
        plan = self.add_plan(emailReportJSON={"when": "always", "type": "kivpremium"})
        self.start_backup(plan)
        activity = agent.wait_for(lambda: next(iter(self.activities(plan)), None), "the start of a backup")
        self.assertEqual(self.wait_for_end(activity["uuid"])["errorCount"], 1, "its report can't be sent")
        self.assertEqual(self.service.requests, [])


if __name__ == "__main__":
    agent.PROGRAM = sys.argv.pop(1)
    IS_SANITIZED = b"san_init" in pathlib.Path(agent.PROGRAM).read_bytes()
    unittest.main()
