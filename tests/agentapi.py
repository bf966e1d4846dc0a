#!/usr/bin/python3
"""Talks to a running agent, independently of the C++ clients: only what travels over the wire is shared.

  agentapi.py METHOD PATH [JSON]    one request, e.g. GET /api/v1/backups/all
  agentapi.py push [SECONDS]        prints what the agent tells its clients

KIV_ROOT, KIV_API_PORT, KIV_PUSH_PORT and KIV_PASSWORD say which agent, as for every client. In a test:

  agent = Agent(root="/tmp/x", port=5001, push_port=5002)
  agent.post("/api/v1/backups/start", backupPlanId=1, validate=False, applyRetentionRulesOnly=False, cleanupOnly=False)

A request is signed with HMAC-SHA256 over its date and its encrypted body, and so is a reply. Bodies are AES-256-CBC,
the IV in front. The 64 bytes of both keys come from the app password, or from a file that only administrators can read.
"""
import base64
import hashlib
import hmac
import http.client
import json
import os
import pathlib
import secrets
import socket
import sys
import time
import uuid

from cryptography.hazmat.primitives import padding
from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

# Settings of a build; these are the defaults.
SALT = bytes.fromhex("b46f996d7b38d36b")
SHARED_SECRET = "dbe6b216e1676053e3d1d20309033f896b2ad92d543f765147a2a7969c903559"


class AgentError(Exception):
    def __init__(self, domain, code, description):
        super().__init__(f"{description} ({domain} {code})")
        self.domain, self.code, self.description = domain, code, description


class Agent:
    """key: the 64 bytes, instead of a password. clock_error: how many seconds this client's clock is ahead."""

    clock_error = 0

    def __init__(self, root=None, port=None, push_port=None, password=None, key=None):
        self.root = pathlib.Path(root or os.environ.get("KIV_ROOT") or "/")
        self.port = int(port or os.environ.get("KIV_API_PORT") or 49050)
        self.push_port = int(push_port or os.environ.get("KIV_PUSH_PORT") or 49051)
        self.client_uuid = str(uuid.uuid4()).upper()
        if key is None:
            password = os.environ.get("KIV_PASSWORD") if password is None else password
            key = self.key_of_password(password) if password is not None else self.administrators_key()
        self.key = key

    @staticmethod
    def key_of_password(password):
        return hashlib.pbkdf2_hmac("sha1", password.encode(), SALT, 200_000, 64)

    def administrators_key(self):
        return base64.b64decode((self.root / "Library/Application Support/KivAgent/clientkey").read_bytes().strip())

    # --- Cryptography ---

    def sign(self, date, body=b""):
        return base64.b64encode(hmac.digest(self.key[32:64], date.encode() + body, "sha256")).decode()

    def encrypt(self, plaintext):
        iv = secrets.token_bytes(16)
        padder = padding.PKCS7(128).padder()
        encryptor = Cipher(algorithms.AES(self.key[:32]), modes.CBC(iv)).encryptor()
        return iv + encryptor.update(padder.update(plaintext) + padder.finalize()) + encryptor.finalize()

    def decrypt(self, message):
        decryptor = Cipher(algorithms.AES(self.key[:32]), modes.CBC(message[:16])).decryptor()
        unpadder = padding.PKCS7(128).unpadder()
        return unpadder.update(decryptor.update(message[16:]) + decryptor.finalize()) + unpadder.finalize()

    def signed_headers(self, body=b""):
        date = str(int(time.time() + self.clock_error))
        return {"X-Kiv-ClientUUID": self.client_uuid, "X-Kiv-Date-Seconds": date, "X-Kiv-HMAC": self.sign(date, body)}

    # --- Requests ---

    def send(self, method, path, body, headers):
        """The bare exchange: (status, headers, body). For requests that no honest client makes."""
        connection = http.client.HTTPConnection("127.0.0.1", self.port)
        try:
            connection.request(method, path, body, headers)
            response = connection.getresponse()
            return response.status, response.headers, response.read()
        finally:
            connection.close()

    def exchange(self, method, path, parameters=None):
        """The decrypted reply."""
        body = b"" if method == "GET" else self.encrypt(json.dumps(parameters or {}).encode())
        headers = self.signed_headers(body) | {"X-Kiv-Shared-Secret": SHARED_SECRET}
        status, headers, reply = self.send(method, path, body or None, headers)
        if status != 200:
            error = json.loads(reply)
            description = error["userInfo"].get("NSLocalizedDescription", {}).get("value", "")
            raise AgentError(error["domain"], error["code"], description)
        if not hmac.compare_digest(headers["X-Kiv-HMAC"], self.sign(headers["X-Kiv-Date-Seconds"], reply)):
            raise ValueError("the reply is not signed by the agent")
        return self.decrypt(reply)

    def request(self, method, path, parameters=None):
        """The decoded reply; None when it is empty."""
        reply = self.exchange(method, path, parameters)
        return json.loads(reply) if reply else None

    def get(self, path):
        return self.request("GET", path)

    def post(self, path, /, **parameters):
        return self.request("POST", path, parameters)

    def put(self, path, /, **parameters):
        return self.request("PUT", path, parameters)

    def delete(self, path):
        return self.request("DELETE", path)

    def push(self, timeout=None):
        return PushChannel(self, timeout)


class PushChannel:
    """The messages that the agent sends its clients, to iterate over. They end when the agent closes, and `closed` is
    its (code, reason). Silence for longer than the timeout raises TimeoutError."""

    def __init__(self, agent, timeout):
        self.closed = None
        self.socket = socket.create_connection(("127.0.0.1", agent.push_port), timeout)
        self.stream = self.socket.makefile("rb")
        key = base64.b64encode(secrets.token_bytes(16)).decode()
        headers = agent.signed_headers() | {
            "Host": f"127.0.0.1:{agent.push_port}",
            "Upgrade": "websocket",
            "Connection": "Upgrade",
            "Sec-WebSocket-Key": key,
            "Sec-WebSocket-Version": "13",
        }
        lines = ["GET / HTTP/1.1", *(f"{name}: {value}" for name, value in headers.items()), "", ""]
        self.socket.sendall("\r\n".join(lines).encode())
        status = int(self.stream.readline().split()[1])
        accepted = http.client.parse_headers(self.stream)["Sec-WebSocket-Accept"]
        if status != 101:
            self.close()
            raise ConnectionRefusedError(f"the push channel answered with status {status}")
        assert accepted == base64.b64encode(
            hashlib.sha1((key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11").encode()).digest()).decode()

    def close(self):
        self.stream.close()
        self.socket.close()

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def __iter__(self):
        message = b""
        while True:
            head = self.stream.read(2)
            if len(head) < 2:
                return
            length = head[1] & 127
            if length > 125:
                length = int.from_bytes(self.stream.read(2 if length == 126 else 8), "big")
            payload, opcode = self.stream.read(length), head[0] & 15
            if opcode == 8:
                self.closed = int.from_bytes(payload[:2], "big"), payload[2:].decode()
                self.answer(0x88, payload)
                return
            if opcode == 9:
                self.answer(0x8A, payload)
            elif opcode < 3:
                message += payload
                if head[0] & 0x80:
                    yield json.loads(message)
                    message = b""

    def answer(self, head, payload):
        """What a client sends is masked; a mask of zeros will do."""
        self.socket.sendall(bytes([head, 0x80 | len(payload)]) + bytes(4) + payload)


def main(arguments):
    if arguments[:1] == ["push"] and len(arguments) <= 2:
        try:
            for message in Agent().push(float(arguments[1]) if arguments[1:] else None):
                print(json.dumps(message, ensure_ascii=False), flush=True)
        except TimeoutError:
            pass
    elif len(arguments) in (2, 3):
        method, path, *parameters = arguments
        reply = Agent().exchange(method, path, json.loads(parameters[0]) if parameters else None)
        sys.stdout.write(reply.decode(errors="replace") + "\n")
    else:
        sys.exit(__doc__)


if __name__ == "__main__":
    try:
        main(sys.argv[1:])
    except (AgentError, OSError) as error:
        sys.exit(str(error))
