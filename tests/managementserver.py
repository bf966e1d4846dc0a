"""Plays the service that manages groups of computers, and shares no code with the agent's client of it.

  with ManagementServer() as service:
      write_file("services.json", service.settings())
      group = service.add_group()
      write_file("credentials.json", group.credentials())   # for kivc setGroup
      group.reply["updatedBackupPlans"] = [...]             # comes with every synchronisation of the group's computers

A secret travels in an envelope: "KPEOV1" and Base64 of a length (4 bytes, big-endian), as many bytes of RSA-OAEP with
SHA-1 over initialisation vector and key, and the rest AES-256-CBC with PKCS #7 padding.
"""
import base64
import gzip
import hashlib
import http.server
import json
import secrets
import threading
import time
import uuid

from cryptography.exceptions import InvalidSignature
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import padding, rsa
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
from cryptography.hazmat.primitives.padding import PKCS7

OAEP = padding.OAEP(padding.MGF1(hashes.SHA1()), hashes.SHA1(), None)
MAGIC = "KPEOV1"


def seal(secret, public_key):
    iv, key = secrets.token_bytes(16), secrets.token_bytes(32)
    padder = PKCS7(128).padder()
    encryptor = Cipher(algorithms.AES(key), modes.CBC(iv)).encryptor()
    data = secret.encode() if isinstance(secret, str) else secret
    ciphertext = encryptor.update(padder.update(data) + padder.finalize()) + encryptor.finalize()
    key_block = public_key.encrypt(iv + key, OAEP)
    return MAGIC + base64.b64encode(len(key_block).to_bytes(4, "big") + key_block + ciphertext).decode()


def unseal(envelope, private_key):
    assert envelope.startswith(MAGIC), envelope
    payload = base64.b64decode(envelope[len(MAGIC):], validate=True)
    end = 4 + int.from_bytes(payload[:4], "big")
    material = private_key.decrypt(payload[4:end], OAEP)
    assert len(material) == 48
    decryptor = Cipher(algorithms.AES(material[16:]), modes.CBC(material[:16])).decryptor()
    unpadder = PKCS7(128).unpadder()
    return unpadder.update(decryptor.update(payload[end:]) + decryptor.finalize()) + unpadder.finalize()


def private_pem(key, passphrase=None, form=serialization.PrivateFormat.TraditionalOpenSSL):
    protection = serialization.BestAvailableEncryption(passphrase) if passphrase else serialization.NoEncryption()
    return key.private_bytes(serialization.Encoding.PEM, form, protection).decode()


def pkcs1_public_pem(key):
    return key.public_bytes(serialization.Encoding.PEM, serialization.PublicFormat.PKCS1).decode()


class Group:
    """Computers with one key, and what they are all told."""

    def __init__(self, form):
        self.uuid = str(uuid.uuid4()).upper()
        self.reply = {}
        self.key = rsa.generate_private_key(65537, 2048)
        self.passphrase = secrets.token_hex(16).encode()
        self.key_pem = private_pem(self.key, self.passphrase, form)
        self.script_id, self.script_key = "script-" + secrets.token_hex(4), rsa.generate_private_key(65537, 2048)

    def seal(self, secret):
        return seal(secret, self.key.public_key())

    def unseal(self, envelope):
        return unseal(envelope, self.key)

    def credentials(self):
        return {"scriptKeyId": self.script_id, "privateKeyPEM": private_pem(self.script_key), "groupUUID": self.uuid}


class Computer:
    """A computer, as the service knows it from its requests."""

    def __init__(self):
        self.requests = []  # synchronisations, oldest first
        self.group = self.passphrase = None
        self.commands = []  # without an answer yet, and repeated until there is one
        self.answers = {}  # all that came, by command: repeated answers must be the same
        self.statistics = []

    def command(self, name, **arguments):
        """Queues a command, and returns its identifier."""
        command = {"commandUUID": str(uuid.uuid4()).upper(), "props": {"command": name} | arguments}
        self.commands.append(command)
        return command["commandUUID"]

    def sent(self, member):
        """The newest version of each record that the computer sent in a list, by its UUID."""
        key = {"updatedBackupPlans": "planUUID"}.get(member, "uuid")
        return {record[key]: record for request in self.requests for record in request.get(member, [])}


class Refusal(Exception):
    def __init__(self, status, text):
        super().__init__(text)
        self.status = status


class ManagementServer(http.server.ThreadingHTTPServer):
    """trouble: a status that answers every request, or "silence". change_reply: may change each reply to a
    synchronisation. faults: errors in what the agent sent. This server takes logs for support, too."""

    daemon_threads = True

    def __init__(self, port=0):
        super().__init__(("127.0.0.1", port), Handler)
        self.shared_secret = secrets.token_hex(32)
        self.groups, self.computers, self.nonces, self.faults = [], {}, set(), []
        self.trouble, self.change_reply = None, lambda reply: reply
        self.foreign_key = None  # given out as that of every computer
        self.interval = 1  # seconds; the agent takes five
        self.logs, self.log_did_arrive = [], lambda: None
        self.silenced, self.is_ending = 0, threading.Event()
        self.lock = threading.RLock()  # guards all of it while a request is served

    def __enter__(self):
        threading.Thread(target=self.serve_forever, kwargs={"poll_interval": 0.05}).start()
        return self

    def __exit__(self, *_):
        self.is_ending.set()
        self.shutdown()
        self.server_close()

    def settings(self):
        """The agent's services.json."""
        url = f"http://127.0.0.1:{self.server_port}"
        return {"management": {"url": url, "sharedSecret": self.shared_secret},
                "online": {"url": url, "supportSecret": self.shared_secret}}

    def add_group(self):
        forms = serialization.PrivateFormat.TraditionalOpenSSL, serialization.PrivateFormat.PKCS8
        self.groups.append(Group(forms[len(self.groups) % 2]))
        return self.groups[-1]

    def handle_error(self, request, client_address):
        pass  # agents are killed in the middle of requests

    # --- Requests of computers ---

    def sync(self, body):
        computer = self.computers.setdefault(body["computerSerial"], Computer())
        computer.requests.append(body)
        computer.public_key = serialization.load_pem_public_key(body["publicKeyPEM"].encode())
        for answer in body.get("commandResponses", []):
            computer.answers.setdefault(answer["commandUUID"], []).append(answer)
            computer.commands = [each for each in computer.commands if each["commandUUID"] != answer["commandUUID"]]
        reply = {"lastSyncTime": time.time(), "updateIntervalSeconds": self.interval}
        if group := computer.group:
            reply |= {"encryptedGroupPrivateKeyPEM": group.key_pem, "proGroupUUID": group.uuid,
                      "encryptedGroupPrivateKeyPassphrase": computer.passphrase, "commands": list(computer.commands)}
            reply |= group.reply
        return self.change_reply(reply)

    def save_statistics(self, body):
        self.computers[body["computerSerial"]].statistics.append(body)

    # --- Requests that a group's script key signed ---

    def group_of(self, method, path, query, body, headers):
        group = next((each for each in self.groups if each.script_id == headers["X-Kivpro-Script-Key-Id"]), None)
        if not group:
            raise Refusal(403, "unknown script key")
        stamp, nonce = headers["X-Kivpro-Timestamp"], headers["X-Kivpro-Nonce"]
        if abs(time.time() - int(stamp)) > 300 or nonce in self.nonces or len(base64.b64decode(nonce)) != 16:
            raise Refusal(403, "not a new request")
        self.nonces.add(nonce)
        signed = "|".join([method, path, query, stamp, nonce, hashlib.sha256(body).hexdigest()])
        try:
            group.script_key.public_key().verify(base64.b64decode(headers["X-Kivpro-Signature"]), signed.encode(),
                                                 padding.PKCS1v15(), hashes.SHA256())
        except InvalidSignature:
            raise Refusal(403, "wrong signature")
        return group

    def computer(self, serial):
        if serial not in self.computers:
            raise Refusal(404, "unknown computer")
        return self.computers[serial]

    def bundle(self, group, serial):
        passphrase = group.script_key.public_key().encrypt(group.passphrase, OAEP)
        return {"encryptedGroupPassphraseForScript": base64.b64encode(passphrase).decode(),
                "computerPublicKey": pkcs1_public_pem(self.foreign_key or self.computer(serial).public_key)}

    def set_group(self, group, assignment):
        computer = self.computer(assignment["computerUUID"])
        computer.group, computer.passphrase = group, assignment["encryptedGroupPrivateKeyPassphrase"]
        return {}


class Handler(http.server.BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"

    def do_GET(self):
        self.answer("GET")

    def do_POST(self):
        self.answer("POST")

    def answer(self, method):
        body = self.rfile.read(int(self.headers.get("Content-Length", 0)))
        if self.server.trouble == "silence":
            self.server.silenced += 1
            self.server.is_ending.wait()
            return
        with self.server.lock:
            try:
                if self.server.trouble:
                    raise Refusal(self.server.trouble, "out of order")
                status, reply = 200, self.reply(method, body)
            except Refusal as refusal:
                status, reply = refusal.status, {"error": str(refusal), "errorCode": "Refused"}
            except Exception as fault:  # a test fails for it
                self.server.faults.append(fault)
                status, reply = 400, {"error": repr(fault)}
        data = reply if isinstance(reply, bytes) else json.dumps(reply).encode()
        self.send_response(status)
        self.send_header("Content-Type", "application/json; charset=utf-8")
        self.send_header("Content-Length", str(len(data)))
        self.end_headers()
        self.wfile.write(data)

    def reply(self, method, body):
        server, (path, _, query) = self.server, self.path.partition("?")
        if path.startswith("/kivpro/v1/script/"):
            assert "X-Kiv-Shared-Secret" not in self.headers
            group = server.group_of(method, path, query, body, self.headers)
            if (method, path) == ("GET", "/kivpro/v1/script/groupAssignBundle"):
                return server.bundle(group, query.removeprefix("computerUUID="))
            assert (method, path) == ("POST", "/kivpro/v1/script/setComputerGroup"), path
            return server.set_group(group, json.loads(body))
        if self.headers["X-Kiv-Shared-Secret"] != server.shared_secret:
            raise Refusal(403, "wrong shared secret")
        if path == "/api/v1/agentLogs":
            server.logs.append(body)
            return server.log_did_arrive() or b""
        assert self.headers["Content-Encoding"] == "gzip" and self.headers["x-computer-serial-number"]
        body = json.loads(gzip.decompress(body))
        if (method, path) == ("POST", "/computerapi/v1/backupPlanStats"):
            return server.save_statistics(body) or b""
        assert (method, path) == ("POST", "/computerapi/v1/sync"), path
        return server.sync(body)

    def log_message(self, *_):
        pass
