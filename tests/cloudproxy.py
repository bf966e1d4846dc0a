#!/usr/bin/python3
"""Leads the HTTPS requests of other clients to a plain server on this computer, with their true "Host":

  build/testcloud 5000 & tests/cloudproxy.py 5001 5000 certificate &
  HTTPS_PROXY=http://127.0.0.1:5001 RCLONE_NO_CHECK_CERTIFICATE=true rclone ...

Each start writes a new certificate.
"""

import contextlib
import os
import socket
import ssl
import subprocess
import sys
import threading


def make_certificate(path):
    subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-days", "2", "-subj", "/CN=test",
                    "-keyout", path, "-out", path + ".crt"], check=True, capture_output=True)
    with open(path, "a") as both, open(path + ".crt") as certificate:
        both.write(certificate.read())
    os.remove(path + ".crt")


def copy(source, target):
    try:
        while data := source.recv(65536):
            target.sendall(data)
        target.shutdown(socket.SHUT_RDWR)
    except OSError:
        pass


def serve(client, context, target_port):
    # Clients give up connections that they needn't any more, even while they open.
    with contextlib.suppress(OSError), client, client.makefile("rb", buffering=0) as head:
        if not head.readline():
            return
        while head.readline().strip():  # after CONNECT host:443
            pass
        client.sendall(b"HTTP/1.1 200 OK\r\n\r\n")
        with context.wrap_socket(client, server_side=True) as inner, \
                socket.create_connection(("127.0.0.1", target_port)) as server:
            back = threading.Thread(target=copy, args=(server, inner), daemon=True)
            back.start()
            copy(inner, server)
            back.join()


def run(port, target_port, certificate):
    make_certificate(certificate)
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(certificate)
    listener = socket.create_server(("127.0.0.1", port))
    while True:
        client, _ = listener.accept()
        threading.Thread(target=serve, args=(client, context, target_port), daemon=True).start()


if __name__ == "__main__":
    run(int(sys.argv[1]), int(sys.argv[2]), sys.argv[3])
