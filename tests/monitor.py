#!/usr/bin/python3
"""Uses real monitors of real agents as a person does:  desktop monitor.py KivAgent KivMonitor [TEST...]"""
import json
import os
import pathlib
import signal
import subprocess
import sys
import unittest

from gi.repository import Gio, GLib

import agent
from agent import wait_for

MONITOR = ""
PANEL = os.environ.get("PANEL", "xfce4")
AMBER = bytes((255, 217, 130, 43))


def call(name, path, method, *arguments, signature="()"):
    interface, method = method.rsplit(".", 1)
    return Gio.bus_get_sync(Gio.BusType.SESSION).call_sync(
        name, path, interface, method, GLib.Variant(signature, arguments), None, 0, 10_000).unpack()


def output(*command):
    return subprocess.run(command, check=True, capture_output=True, text=True).stdout


class MonitorTest(agent.AgentTest):
    def setUp(self):
        super().setUp()
        self.start_monitor()

    def start_monitor(self):
        self.monitor_environment = os.environ | {"KIV_ROOT": str(self.directory / "root"), "KIV_API_PORT": str(self.ports[0]),
                                                 "KIV_PUSH_PORT": str(self.ports[1])}
        self.monitor = subprocess.Popen([MONITOR], env=self.monitor_environment)
        self.addCleanup(self.end_monitor, self.monitor)

    @staticmethod
    def end_monitor(monitor):
        monitor.terminate()
        monitor.wait(20)

    def add_named_plan(self, name, **fields):
        plan = self.add_plan(notifyOnSuccess=True, **fields)
        return self.agent.put("/api/v1/backups", **plan | {"name": name})

    def answer_dialog(self, title, text):
        window = wait_for(lambda: subprocess.run(["xdotool", "search", "--onlyvisible", "--name", title],
                                                 capture_output=True, text=True).stdout.split(), f"the dialog {title}")[0]
        output("xdotool", "windowactivate", "--sync", window, "key", "ctrl+a", "type", text)
        output("xdotool", "key", "Return")


@unittest.skipUnless(PANEL == "xfce4", "the panel doesn't draw the menu")
class MenuTest(MonitorTest):
    """Reads the menu that the monitor hands to the panel."""

    def item_of_panel(self):
        items = call("org.kde.StatusNotifierWatcher", "/StatusNotifierWatcher", "org.freedesktop.DBus.Properties.Get",
                     "org.kde.StatusNotifierWatcher", "RegisteredStatusNotifierItems", signature="(ss)")[0]
        return items[0].split("/")[0] if items else None

    def menu(self):
        """What can be seen: (text, number, submenu)."""
        def visible(item):
            number, properties, children = item
            return properties.get("label", ""), number, [visible(each) for each in children if each[1].get("visible", True)]
        name = self.item_of_panel()
        if not name:
            return []
        layout = call(name, "/MenuBar", "com.canonical.dbusmenu.GetLayout", 0, -1, ["label", "visible"], signature="(iias)")
        return [each for each in visible(layout[1])[2] if each[0]]

    def texts(self):
        return [text for text, _, _ in self.menu()]

    def choose(self, *path):
        items = self.menu()
        for text in path:
            _, number, items = next(each for each in items if each[0] == text)
        call(self.item_of_panel(), "/MenuBar", "com.canonical.dbusmenu.Event", number, "clicked", GLib.Variant("s", ""), 0,
             signature="(isvu)")

    def wait_for_texts(self, *texts, and_more=False):
        """Waits until the lines of the menu begin with these texts, one for each line."""
        def shown():
            lines = self.texts()
            return (len(lines) == len(texts) or and_more and len(lines) > len(texts)) and all(
                line.startswith(text) for line, text in zip(lines, texts))
        try:
            wait_for(shown, texts)
        except AssertionError:
            self.fail(f"waited in vain for {texts}; there is {self.texts()}")

    def icon_warns(self):
        images = call(self.item_of_panel(), "/StatusNotifierItem", "org.freedesktop.DBus.Properties.Get",
                      "org.kde.StatusNotifierItem", "IconPixmap", signature="(ss)")[0]
        return AMBER in bytes(images[0][2])

    def test_backup(self):
        self.wait_for_texts("Pause Backups…", "No backup plans yet")
        self.make_files(5000)
        self.add_named_plan("Photographs", threadCount=1, cpuUsage=25)
        self.wait_for_texts("Pause Backups…", "Photographs", "Not started yet")
        self.choose("Photographs", "Back Up Now")
        self.wait_for_texts("Pause Backups…", "Photographs", "Scanned ", and_more=True)
        self.choose("Photographs", "Stop")
        self.wait_for_texts("Pause Backups…", "Photographs", "Aborted", "Next backup: none scheduled")

        # The agent dies and comes back; nothing appears twice.
        self.end(signal.SIGKILL)
        self.wait_for_texts("Pause Backups…", "Kiv's agent is not running")
        self.start()
        self.wait_for_texts("Pause Backups…", "Photographs", "Aborted", "Next backup: none scheduled")

        self.agent.post("/api/v1/backups/pauseAll", resumeDate=2_000_000_000)
        call(self.item_of_panel(), "/MenuBar", "com.canonical.dbusmenu.AboutToShow", 0, signature="(i)")
        self.wait_for_texts("Backup activity paused until ", "Photographs", "Aborted", "Next backup: ")
        self.choose(self.texts()[0])
        self.wait_for_texts("Pause Backups…", "Photographs", "Aborted", "Next backup: ")
        self.assertEqual(self.agent.get("/api/v1/resumeDate"), {})
        self.choose("Pause Backups…")
        self.answer_dialog("Pause Backups", "45")
        self.wait_for_texts("Backup activity paused until ", "Photographs", "Aborted", "Next backup: ")

    def test_errors(self):
        output("dunstctl", "close-all")
        self.wait_for_texts("Pause Backups…", "No backup plans yet")
        self.make_files()
        broken = self.add_named_plan("A & <b>", folder=self.directory / "missing")
        fine = self.add_named_plan("Fine")
        self.start_backup(broken)
        wait_for(self.icon_warns, "the warning")
        self.back_up(fine)

        def shown():
            output("dunstctl", "close-all")  # the first may have disappeared by itself
            newest = json.loads(output("dunstctl", "history"))["data"][0][:2]
            return {(each["summary"]["data"], each["body"]["data"]) for each in newest}
        wait_for(lambda: shown() == {("Kiv: A & <b>", "Backup finished with 1 error"),
                                     ("Kiv: Fine", "Backup finished successfully")}, "two notifications")
        self.assertTrue(self.icon_warns())

    def test_app_password(self):
        """A password that was typed once is still known to the next monitor."""
        self.wait_for_texts("Pause Backups…", "No backup plans yet")
        self.agent.post("/api/v1/settings/setAppPassword", newPassword="green apples")
        self.wait_for_texts("Pause Backups…", "Enter App Password…")
        self.choose("Enter App Password…")
        self.answer_dialog("Enter App Password", "green apples")
        self.wait_for_texts("Pause Backups…", "No backup plans yet")
        self.end_monitor(self.monitor)
        self.start_monitor()
        self.wait_for_texts("Pause Backups…", "No backup plans yet")
        self.log_in("green apples").post("/api/v1/settings/setAppPassword", newPassword="")
        self.wait_for_texts("Pause Backups…", "Enter App Password…")
        self.wait_for_texts("Pause Backups…", "No backup plans yet")


@unittest.skipUnless(PANEL == "trayer", "the panel draws the menu")
class IconTest(MonitorTest):
    """Without D-Bus between panel and icon: clicks the icon, and chooses by keys."""

    def test_backup(self):
        self.make_files()
        plan = self.add_plan()
        def started():
            output("xdotool", "mousemove", "990", "12", "click", "1")
            output("xdotool", "key", "--delay", "100", "Down", "Down", "Right", "Return")
            return self.activities(plan)
        wait_for(started, "the backup to start")
        self.wait_for_end(self.activities(plan)[0]["uuid"])  # which is a stop if the last click came late


@unittest.skipUnless(PANEL == "none", "there is a panel")
class WindowTest(MonitorTest):
    def test_comes_once_and_leaves_the_keyboard_alone(self):
        window = wait_for(lambda: subprocess.run(["xdotool", "search", "--onlyvisible", "--name", "^Kiv$"],
                                                 capture_output=True, text=True).stdout, "the window")
        active = subprocess.run(["xdotool", "getactivewindow"], capture_output=True, text=True).stdout
        self.assertNotEqual(active, window)
        for arguments, status in ([], 3), (["--help"], 0), (["--hlep"], 1):
            again = subprocess.run([MONITOR, *arguments], env=self.monitor_environment, capture_output=True, timeout=20)
            self.assertEqual(again.returncode, status, again)
        self.monitor.kill()
        self.monitor.wait()
        self.start_monitor()
        with self.assertRaises(subprocess.TimeoutExpired):
            self.monitor.wait(3)


if __name__ == "__main__":
    agent.PROGRAM, MONITOR = sys.argv[1:3]
    unittest.main(argv=sys.argv[:1] + sys.argv[3:])
