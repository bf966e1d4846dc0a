#!/usr/bin/python3
"""Reads and writes backup sets without any of our other code.

This is also the format's documentation for whoever has only the storage left. With Python 3, the packages
python3-cryptography and python3-lz4, the set's folder and its password, this file alone brings the data back:

    backupset.py restore SETDIR TARGET [--password P]     writes the newest complete backup into a new folder, and
                                                          says how to get the set's other folders
    backupset.py compare SETDIR SOURCE [--password P]     says where that backup differs from a folder
    backupset.py check SETDIR [--password P]              reads everything that complete backups need
    backupset.py write SETDIR SOURCE [--password P] ...   makes a new set of a folder, to test other readers with
    backupset.py selftest

A password that is needed and not given is asked for, so that no list of commands shows it.

A backup set is a folder named by the UUID of its plan. In it:

    backupconfig.json                               is it encrypted, which digest makes the identifiers
    backupfolders.json                              where standalone objects may lie
    encryptedkeyset.dat                             the keys, locked with the password (encrypted sets only)
    keyset_history/                                 the same file each time it was written
    backupfolders/{UUID}/backupfolder.json          the name of one folder that is backed up
    backupfolders/{UUID}/backuprecords/00170/0000000.backuprecord
                                                    one backup of it, made 001700000000 seconds after 1970
    treepacks/, blobpacks/, largeblobpacks/         packs: objects one after the other, without an index
    standardobjects/                                standalone objects, each one a file

The road to a file: the newest record whose "isComplete" is true has the "node" of the backed-up folder. The node of
a directory says where its tree lies, and the tree has a node for every name. The node of a file says where the pieces
of its content lie. So every object is found by a location (BLOB_LOC below), and by nothing else.

Objects (pieces of files, trees, extended attributes, ACL texts) and records are compressed and then, in an encrypted
set, encrypted. An object's identifier is the digest of the key set's salt, if there is one, and its plain bytes.
"""

import argparse
import ctypes
import errno
import getpass
import glob
import grp
import gzip
import hashlib
import hmac
import io
import json
import os
import pwd
import shlex
import shutil
import stat
import struct
import sys
import tempfile
import time
import unicodedata
import unittest.mock
import uuid

try:
    import lz4.block
    from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes
except ImportError as error:
    sys.exit(f"{error}. Install what is missing, and run this with /usr/bin/python3:\n"
             "  sudo apt install python3-cryptography python3-lz4")

# ---- Fields. All numbers are big-endian. `version` is that of the tree around the field. ----


class Number:
    def __init__(self, code):
        self.struct = struct.Struct(">" + code)

    def read(self, file, version=4):
        return self.struct.unpack(exactly(file, self.struct.size))[0]

    def write(self, value, version=4):
        return self.struct.pack(value or 0)


BOOL, INT32, UINT32, INT64, UINT64 = map(Number, "?iIqQ")


class Data:
    """A count of bytes, and the bytes."""

    def read(self, file, version=4):
        return exactly(file, UINT64.read(file))

    def write(self, value, version=4):
        return UINT64.write(len(value)) + value


class Optional:
    """A byte that says whether the value follows."""

    def __init__(self, item):
        self.item = item

    def read(self, file, version=4):
        return self.item.read(file, version) if BOOL.read(file) else None

    def write(self, value, version=4):
        return BOOL.write(False) if value is None else BOOL.write(True) + self.item.write(value, version)


class Text:
    """Optional data in UTF-8."""

    def read(self, file, version=4):
        data = Optional(Data()).read(file)
        return None if data is None else data.decode()

    def write(self, value, version=4):
        return Optional(Data()).write(None if value is None else value.encode())


class List:
    """A count, and the items."""

    def __init__(self, item):
        self.item = item

    def read(self, file, version=4):
        return [self.item.read(file, version) for _ in range(UINT64.read(file))]

    def write(self, value, version=4):
        return UINT64.write(len(value or [])) + b"".join(self.item.write(item, version) for item in value or [])


class Fields:
    """One after the other: (name, field) or (name, field, first tree version that has it)."""

    def __init__(self, *fields):
        self.fields = [(*field, 1)[:3] for field in fields]

    def read(self, file, version=4):
        return {name: field.read(file, version) for name, field, since in self.fields if version >= since}

    def write(self, value, version=4):
        return b"".join(f.write(value.get(name), version) for name, f, since in self.fields if version >= since)


def exactly(file, count):
    data = file.read(count)
    if len(data) != count:
        raise ValueError("the data end too early")
    return data


# ---- What the fields make up. The same names are the keys of the JSON form inside backup records. ----

BLOB_LOC = Fields(
    ("blobIdentifier", Text()),
    ("isPacked", BOOL),
    ("isLargePack", BOOL, 2),
    ("relativePath", Text()),  # of the pack or standalone object; begins with "/" and the name of the set's folder
    ("offset", UINT64),
    ("length", UINT64),  # as stored
    ("stretchEncryptionKey", BOOL),  # matters only for key sets of version 1
    ("compressionType", UINT32),  # 0 none, 1 gzip, 2 LZ4
)

NODE = Fields(
    ("treeBlobLoc", Optional(BLOB_LOC)),  # directories only; JSON has "isTree" as well
    ("computerOSType", UINT32),  # 1: the mac_ fields count (macOS and Linux)
    ("dataBlobLocs", List(BLOB_LOC)),  # joined, they are the file's content, or the target of a symbolic link
    ("aclBlobLoc", Optional(BLOB_LOC)),  # UTF-8 text
    ("xattrsBlobLocs", List(BLOB_LOC)),  # joined, they are XATTRS
    ("itemSize", UINT64),  # of a directory: the sum of its tree
    ("containedFilesCount", UINT64),  # 1, or the sum of the tree
    ("modificationTime_sec", INT64),
    ("modificationTime_nsec", INT64),
    ("changeTime_sec", INT64),
    ("changeTime_nsec", INT64),
    ("creationTime_sec", INT64),
    ("creationTime_nsec", INT64),
    ("userName", Text()),
    ("groupName", Text()),
    ("deleted", BOOL),  # was gone from the source already, and kept from an earlier backup
    ("mac_st_dev", INT32),
    ("mac_st_ino", UINT64),
    ("mac_st_mode", UINT32),
    ("mac_st_nlink", UINT32),
    ("mac_st_uid", UINT32),
    ("mac_st_gid", UINT32),
    ("mac_st_rdev", INT32),
    ("mac_st_flags", UINT32),
    ("winAttrs", UINT32),
    ("reparseTag", UINT32, 3),
    ("reparsePointIsDirectory", BOOL, 3),
    ("addedTime_sec", INT64, 4),
    ("addedTime_nsec", INT64, 4),
    ("documentID", UINT32, 4),
    ("hasDocumentID", BOOL, 4),
    ("isSparse", BOOL, 4),
    ("sparseLogicalSize", UINT64, 4),
    ("holes", List(Fields(("offset", UINT64), ("length", UINT64))), 4),  # the content has zeros there
)

CHILDREN = List(Fields(("name", Text()), ("node", NODE)))
XATTRS_HEADER = b"XAttrSetV002"
XATTRS = List(Fields(("name", Text()), ("value", Data())))
KEY_SET = Fields(("version", UINT32), ("encryptionKey", Data()), ("hmacKey", Data()), ("blobIdSalt", Data()))


def read_tree(data):
    file = io.BytesIO(data)
    version = UINT32.read(file)
    return version, {child["name"]: child["node"] for child in CHILDREN.read(file, version)}


def write_tree(version, nodes):
    # Ordered by the UTF-16 units of the decomposed names, so that equal directories have equal trees.
    names = sorted(nodes, key=lambda name: (unicodedata.normalize("NFD", name).encode("utf-16-be"), name.encode()))
    return UINT32.write(version) + CHILDREN.write([{"name": name, "node": nodes[name]} for name in names], version)


def read_xattrs(data):
    if not data.startswith(XATTRS_HEADER):
        raise ValueError("not a set of extended attributes")
    return {item["name"]: item["value"] for item in XATTRS.read(io.BytesIO(data[len(XATTRS_HEADER):]))}


def write_xattrs(values):
    return XATTRS_HEADER + XATTRS.write([{"name": name, "value": value} for name, value in values.items()])


def record_path(plan, folder, seconds):
    digits = f"{seconds:012}"
    return f"/{plan}/backupfolders/{folder}/backuprecords/{digits[:5]}/{digits[5:]}.backuprecord"


# ---- Compression and encryption ----


def compress(data, kind=2):
    if kind == 2:
        return UINT32.write(len(data)) + lz4.block.compress(data, store_size=False) if data else b""
    return gzip.compress(data, mtime=0) if kind == 1 else data


def uncompress(data, kind=2):
    if kind == 2:
        size = UINT32.read(io.BytesIO(data)) if data else 0
        result = lz4.block.decompress(data[4:], uncompressed_size=size) if data else b""
        if len(result) != size:
            raise ValueError("not compressed with LZ4, or damaged")
        return result
    return {0: bytes, 1: gzip.decompress}[kind](data)


def aes_encrypt(key, iv, data):
    """AES-256-CBC with PKCS#7 padding."""
    padding = 16 - len(data) % 16
    cipher = Cipher(algorithms.AES(key), modes.CBC(iv)).encryptor()
    return cipher.update(data + bytes([padding]) * padding) + cipher.finalize()


def aes_decrypt(key, iv, data):
    cipher = Cipher(algorithms.AES(key), modes.CBC(iv)).decryptor()
    data = cipher.update(data) + cipher.finalize()
    return data[:-data[-1]]


def sign(key, data):
    return hmac.digest(key, data, "sha256")


KEY_SET_HEADER = b"KIV_ENCRYPTED_MASTER_KEYS"


def lock_key_set(keys, password):
    """header | salt 8 | HMAC 32 | IV 16 | encrypted KEY_SET; the HMAC is over all that follows it."""
    salt, iv = os.urandom(8), os.urandom(16)
    derived = hashlib.pbkdf2_hmac("sha256", password.encode(), salt, 200_000, 64)
    body = iv + aes_encrypt(derived[:32], iv, KEY_SET.write(keys))
    return KEY_SET_HEADER + salt + sign(derived[32:], body) + body


def unlock_key_set(data, password):
    file = io.BytesIO(data)
    if exactly(file, len(KEY_SET_HEADER)) != KEY_SET_HEADER:
        raise ValueError("not a key set")
    salt, signature, body = exactly(file, 8), exactly(file, 32), file.read()
    derived = hashlib.pbkdf2_hmac("sha256", password.encode(), salt, 200_000, 64)
    if not hmac.compare_digest(signature, sign(derived[32:], body)):
        raise ValueError("wrong password, or a damaged key set")
    keys = KEY_SET.read(io.BytesIO(aes_decrypt(derived[:32], body[:16], body[16:])))
    if keys["version"] == 1:
        raise ValueError("key sets of version 1 are not supported here")
    return keys


def encrypt(keys, data):
    """"KIVO" | HMAC 32 | IV 16 | encrypted (data IV 16, session key 32) 64 | encrypted data"""
    iv, data_iv, session_key = os.urandom(16), os.urandom(16), os.urandom(32)
    body = iv + aes_encrypt(keys["encryptionKey"], iv, data_iv + session_key) + aes_encrypt(session_key, data_iv, data)
    return b"KIVO" + sign(keys["hmacKey"], body) + body


def decrypt(keys, data):
    signature, body = data[4:36], data[36:]
    if data[:4] != b"KIVO" or not hmac.compare_digest(signature, sign(keys["hmacKey"], body)):
        raise ValueError("damaged, or encrypted with other keys")
    session = aes_decrypt(keys["encryptionKey"], body[:16], body[16:80])
    return aes_decrypt(session[16:], session[:16], body[80:])


def blob_identifier(keys, data, kind=2):
    digest = {1: hashlib.sha1, 2: hashlib.sha256}[kind](keys["blobIdSalt"] if keys else b"")
    digest.update(data)
    return digest.hexdigest()


# ---- The source: what a set keeps of a file system ----


def describe(path):
    """The fields of a node that tell about the file itself. In JSON, what is absent is 0 or empty."""
    status = os.lstat(path)
    node = {"computerOSType": 1, "dataBlobLocs": [], "xattrsBlobLocs": [], "holes": []}
    node |= {"itemSize": status.st_size, "containedFilesCount": 1, "deleted": False}
    times = {"modificationTime": status.st_mtime_ns, "changeTime": status.st_ctime_ns}
    times["creationTime"] = status.st_mtime_ns  # Python can't ask for the time of birth
    for field, nanoseconds in times.items():
        node[field + "_sec"], node[field + "_nsec"] = divmod(nanoseconds, 10**9)
    for field in "ino", "mode", "uid", "gid":
        node["mac_st_" + field] = getattr(status, "st_" + field)
    for field in "dev", "rdev":  # only the low 32 bits have a place
        node["mac_st_" + field] = ctypes.c_int32(getattr(status, "st_" + field)).value
    return node | {"mac_st_nlink": min(status.st_nlink, 0xFFFF)}


def attributes(path):
    """The extended attributes, and whether there is an ACL: Linux keeps it among them, a set does not."""
    try:
        names = os.listxattr(path, follow_symlinks=False)
    except OSError as error:
        if error.errno != errno.ENOTSUP:
            raise
        names = []
    kept = [name for name in names if not name.startswith("system.posix_acl_")]
    return {name: os.getxattr(path, name, follow_symlinks=False) for name in kept}, len(kept) < len(names)


def names_in(directory):
    """Only files, directories and symbolic links are backed up."""
    entries = os.scandir(directory)
    return {entry.name for entry in entries if entry.is_symlink() or entry.is_dir() or entry.is_file()}


def find_holes(file, size):
    end = 0
    while end < size:
        start = os.lseek(file.fileno(), end, os.SEEK_HOLE)
        try:
            end = os.lseek(file.fileno(), start, os.SEEK_DATA)
        except OSError:  # no data up to the end
            end = size
        if start < end:
            yield {"offset": start, "length": end - start}


# ---- Reading ----


def key_set_files(folder):
    """The key-set file and its latest copy: older ones open with earlier passwords. Only an encrypted set has any."""
    file, copies = (glob.glob(f"{glob.escape(folder)}/{name}") for name in ("encryptedkeyset.dat", "keyset_history/*.dat"))
    return file + sorted(copies)[-1:]


class BackupSet:
    def __init__(self, folder, password=None):
        self.root, self.plan = os.path.split(os.path.abspath(folder))
        self.keys = None
        self.restored = {}  # where the first name of a file with several names is
        failure = None
        for path in key_set_files(folder):
            if password is None:
                raise ValueError("the set is encrypted: give its password")
            try:
                with open(path, "rb") as file:
                    self.keys = unlock_key_set(file.read(), password)
                return
            except Exception as error:  # damaged data can end in any error
                failure = error
        if failure:
            raise failure

    def file(self, path, offset=0, length=-1):
        with open(self.root + path, "rb") as file:
            file.seek(offset)
            return file.read() if length < 0 else exactly(file, length)

    def paths(self, pattern):
        found = glob.glob(f"{glob.escape(self.root)}/{self.plan}/backupfolders/*/{pattern}")
        return [path[len(self.root) :] for path in found]

    def record_paths(self):
        """The records of all folders, newest first. Those of a clock that was ahead by hours or years come last."""
        def order(path):
            date = int("".join(path.removesuffix(".backuprecord").split("/")[-2:]))
            return date // 3600 <= time.time() // 3600, date
        return sorted(self.paths("backuprecords/*/*.backuprecord"), key=order, reverse=True)

    def plain(self, data):
        return decrypt(self.keys, data) if self.keys else data

    def blob(self, loc):
        stored = self.file(loc["relativePath"], loc["offset"], loc["length"])
        return uncompress(self.plain(stored), loc["compressionType"])

    def children(self, node):
        """The nodes of a directory by name, without those that were deleted from the source."""
        _, nodes = read_tree(self.blob(node["treeBlobLoc"]))
        return {name: child for name, child in nodes.items() if not child["deleted"]}

    def attributes(self, node):
        """Extended attributes by their names on Linux: the names of a Mac have no namespace in front."""
        data = b"".join(map(self.blob, node["xattrsBlobLocs"]))
        values = read_xattrs(data) if data else {}
        spaces = "user.", "trusted.", "security.", "system."
        return {name if name.startswith(spaces) else "user." + name: value for name, value in values.items()}

    def folder_name(self, path):
        return json.loads(self.plain(self.file(path)))["name"]  # encrypted like an object, but not compressed

    def record(self, path):
        try:
            return json.loads(uncompress(self.plain(self.file(path))))
        except Exception as error:  # damaged data can end in any error
            raise ValueError(f"{self.root}{path} can't be read, but --record takes another one: {error!r}") from error

    def newest_complete_record(self):
        for record in map(self.record, self.record_paths()):
            if record["isComplete"]:
                return record
        raise ValueError("no complete backup is here. The directory of a set has a UUID for its name")

    def other_folders(self, record):
        """Yields the newest complete record of each folder but this record's, after its path."""
        done = {record["backupFolderUUID"]}
        for path in self.record_paths():
            folder = path.split("/")[-4]
            if folder not in done and (other := self.record(path))["isComplete"]:
                done.add(folder)
                yield path, other

    def restore(self, node, target):
        """Writes a node and all below it, and yields what went wrong."""
        if node.get("treeBlobLoc"):
            os.mkdir(target)
            for name, child in self.children(node).items():
                try:
                    if "/" in name or name in ("", ".", ".."):
                        raise ValueError(f"bad name: {name!r}")
                    yield from self.restore(child, f"{target}/{name}")
                except Exception as error:  # whatever it is, the other files are still wanted
                    yield f"{target}/{name}: {error!r}"
        elif stat.S_ISLNK(node["mac_st_mode"]):
            os.symlink(self.blob(node["dataBlobLocs"][0]), os.fsencode(target))
        else:
            key = node["mac_st_nlink"] > 1 and (node["mac_st_dev"], node["mac_st_ino"], str(node["dataBlobLocs"]))
            if key in self.restored:
                try:
                    return os.link(self.restored[key], target)
                except OSError:  # on FAT and exFAT, each name needs a file of its own
                    pass
            self.write_content(node, target)
            if key:  # only now: where the content is damaged, each name must be reported
                self.restored[key] = target
        if node["computerOSType"] != 1:
            return
        if os.geteuid() == 0:
            try:
                os.chown(target, *self.owner(node), follow_symlinks=False)
            except OSError as error:  # on FAT and exFAT, everything belongs to one user
                yield f"{target}: owner: {error}"
        for name, value in self.attributes(node).items():
            try:
                os.setxattr(target, name, value, follow_symlinks=False)
            except OSError as error:
                yield f"{target}: attribute {name}: {error}"
        if node.get("aclBlobLoc"):
            yield f"{target}: has an ACL, which is for you to set: {self.blob(node['aclBlobLoc']).decode()}"
        if not stat.S_ISLNK(node["mac_st_mode"]):
            try:
                os.chmod(target, stat.S_IMODE(node["mac_st_mode"]))
            except OSError as error:  # there, all files have the same rights, too
                yield f"{target}: rights: {error}"
        modified = node["modificationTime_sec"] * 10**9 + node["modificationTime_nsec"]
        os.utime(target, ns=(modified, modified), follow_symlinks=False)

    def write_content(self, node, target):
        with open(target, "xb") as file:
            for data in map(self.blob, node["dataBlobLocs"]):
                for start in range(0, len(data), 65536):
                    part = data[start : start + 65536]
                    if node.get("holes") and not part.strip(b"\0"):
                        file.seek(len(part), os.SEEK_CUR)
                    else:
                        file.write(part)
            file.truncate()

    @staticmethod
    def owner(node):
        """User and group, found by their names, since numbers differ between computers."""
        user, group = node["mac_st_uid"], node["mac_st_gid"]
        try:
            user = pwd.getpwnam(node.get("userName") or "").pw_uid
        except KeyError:
            pass
        try:
            group = grp.getgrnam(node.get("groupName") or "").gr_gid
        except KeyError:
            pass
        return user, group

    def compare(self, node, source):
        """Yields where a node and all below it differ from a file or folder."""
        here = describe(source)
        for field in "mac_st_mode", "mac_st_uid", "mac_st_gid", "modificationTime_sec", "modificationTime_nsec":
            if node[field] != here[field]:
                yield f"{source}: {field} is {here[field]}, in the set {node[field]}"
        values, has_acl = attributes(source)
        if self.attributes(node) != values:
            yield f"{source}: other extended attributes"
        if bool(node.get("aclBlobLoc")) != has_acl:
            yield f"{source}: an ACL only {'here' if has_acl else 'in the set'}"
        if stat.S_IFMT(node["mac_st_mode"]) != stat.S_IFMT(here["mac_st_mode"]):
            return
        if node.get("treeBlobLoc"):
            children, names = self.children(node), names_in(source)
            for name in sorted(names ^ children.keys()):
                yield f"{source}/{name}: only {'here' if name in names else 'in the set'}"
            for name in sorted(names & children.keys()):
                yield from self.compare(children[name], f"{source}/{name}")
        elif stat.S_ISLNK(node["mac_st_mode"]):
            if self.blob(node["dataBlobLocs"][0]) != os.readlink(os.fsencode(source)):
                yield f"{source}: another target"
        else:
            yield from self.compare_content(node, source)

    def compare_content(self, node, source):
        with open(source, "rb") as file:
            for loc in node["dataBlobLocs"]:
                start, data = file.tell(), self.blob(loc)
                if file.read(len(data)) != data:
                    yield f"{source}: other content after byte {start}"
                    return
                for hole in node.get("holes") or []:
                    first = max(hole["offset"] - start, 0)
                    if data[first : max(hole["offset"] + hole["length"] - start, 0)].strip(b"\0"):
                        yield f"{source}: data in a hole at {hole['offset']}"
            if file.read(1):
                yield f"{source}: longer than in the set"


class Checker:
    """Reads every object that the complete records of a set need, each one once."""

    def __init__(self, backup_set):
        self.set, self.lengths = backup_set, {}
        self.config = json.loads(backup_set.file(f"/{backup_set.plan}/backupconfig.json"))  # restoring does without it
        self.complete_records, self.unread_records, self.problems = 0, 0, []
        self.todo = [(f"/{backup_set.plan}/backupfolders.json", lambda path: json.loads(backup_set.file(path)))]
        self.todo += [(path, backup_set.folder_name) for path in backup_set.paths("backupfolder.json")]
        self.todo += [(path, self.check_record) for path in backup_set.record_paths()]
        while self.todo:
            path, check, *arguments = self.todo.pop()
            try:
                check(path, *arguments)
            except Exception as error:  # damaged data can end in any error
                self.problems.append(f"{path}: {error!r}")

    def check_record(self, path):
        record = self.set.record(path)
        if "kiv5TreeBlobKey" in record:
            self.unread_records += 1
        elif record["isComplete"]:
            self.complete_records += 1
            self.todo.append((path, self.check_node, record["node"]))
        if path != record_path(self.set.plan, record["backupFolderUUID"], record["creationDate"]):
            raise ValueError("this is not the record's path")

    def check_node(self, path, node):
        if node.get("aclBlobLoc"):
            self.read(node["aclBlobLoc"])
        for loc in node["xattrsBlobLocs"]:
            self.read(loc)
        self.set.attributes(node)
        if node.get("treeBlobLoc"):
            if node["dataBlobLocs"]:
                raise ValueError("a directory with a file's content")
            self.read(node["treeBlobLoc"], lambda data: self.check_tree(path, node, data))
        elif sum(map(self.read, node["dataBlobLocs"])) != node["itemSize"]:
            raise ValueError(f"the content is not {node['itemSize']} bytes long")

    def check_tree(self, path, node, data):
        version, children = read_tree(data)
        self.todo += [(f"{path}/{name}", self.check_node, child) for name, child in children.items()]
        if write_tree(version, children) != data:
            raise ValueError("the tree is readable, but not written as it should be")
        for total in "itemSize", "containedFilesCount":
            if node[total] != sum(child[total] for child in children.values()):
                raise ValueError(f"{total} is not the sum of the tree")

    def read(self, loc, check=lambda data: None):
        """Returns the object's length."""
        key = loc["blobIdentifier"], loc["relativePath"], loc["offset"], loc["length"]
        if key not in self.lengths:
            data = self.set.blob(loc)
            if blob_identifier(self.set.keys, data, self.config["blobIdentifierType"]) != loc["blobIdentifier"]:
                raise ValueError(f"content and identifier disagree: {loc}")
            self.lengths[key] = len(data)
            check(data)
        return self.lengths[key]


# ---- Writing ----


class Writer:
    """Makes a new set with one backup of one folder."""

    PIECE = 40_000_000  # files are cut into pieces of this size
    PACKS = {"blobpacks": 5_000_000, "largeblobpacks": 40_000_000, "treepacks": 4_000_000}  # full above this size

    def __init__(self, folder, source, password=None, standalone=False, tree_version=4, compression=2):
        self.root, self.plan = os.path.split(os.path.abspath(folder))
        self.standalone, self.tree_version, self.compression = standalone, tree_version, compression
        self.keys = None
        self.packs = {}  # kind: (path, bytes)
        self.locs = {}  # where stored objects are, by kind and identifier
        os.makedirs(folder)
        if password is not None:
            self.keys = {"version": 3} | {key: os.urandom(32) for key in ("encryptionKey", "hmacKey", "blobIdSalt")}
            locked = lock_key_set(self.keys, password)
            self.write("encryptedkeyset.dat", locked)
            self.write(f"keyset_history/encryptedkeyset_{time.time():.0f}.dat", locked)
        classes = {"standard": "standard", "standardIA": "standardia", "onezoneIA": "onezoneia"}
        classes |= {"s3Glacier": "s3glacier", "s3DeepArchive": "s3deeparchive"}
        directories = {f"{key}ObjectDirs": [f"/{self.plan}/{name}objects"] for key, name in classes.items()}
        self.write("backupfolders.json", json.dumps(directories).encode())
        config = {"blobStorageClass": "STANDARD", "blobIdentifierType": 2, "maxPackedItemLength": 256000}
        config |= {"chunkerVersion": 3, "computerName": "", "computerSerial": "unused", "backupName": "test"}
        config |= {"isWORM": False, "isEncrypted": bool(self.keys), "containsGlacierArchives": False}
        self.write("backupconfig.json", json.dumps(config | {"additionalUnpackedBlobDirs": []}).encode())
        self.write_backup(os.path.abspath(source))

    def write(self, path, data):
        path = os.path.join(self.root, self.plan, path)
        os.makedirs(os.path.dirname(path), exist_ok=True)
        with open(path, "xb") as file:
            file.write(data)

    def sealed(self, data):
        return encrypt(self.keys, data) if self.keys else data

    def write_backup(self, source):
        node = self.node(source)
        while self.packs:
            self.write(*self.packs.popitem()[1])
        folder, now = str(uuid.uuid4()).upper(), int(time.time())
        about = {"storageClass": "STANDARD", "localPath": source}
        more = {"uuid": folder, "name": os.path.basename(source), "migratedFromKiv60": False, "migratedFromKiv5": False}
        self.write(f"backupfolders/{folder}/backupfolder.json", self.sealed(json.dumps(about | more).encode()))
        path = record_path(self.plan, folder, now)
        record = about | {"version": 101, "backupPlanUUID": self.plan, "backupFolderUUID": folder, "creationDate": now}
        record |= {"isComplete": True, "copiedFromSnapshot": False, "copiedFromCommit": False, "archived": False}
        record |= {"computerOSType": 1, "nodeTreeVersion": self.tree_version, "backupRecordErrors": []}
        record |= {"relativePath": path, "node": node | {"isTree": "treeBlobLoc" in node}}
        self.write(path.removeprefix(f"/{self.plan}/"), self.sealed(compress(json.dumps(record).encode())))

    def node(self, path):
        node = describe(path)
        values, _ = attributes(path)
        if values:
            node["xattrsBlobLocs"] = [self.put(write_xattrs(values))]
        if stat.S_ISDIR(node["mac_st_mode"]):
            children = {name: self.node(f"{path}/{name}") for name in names_in(path)}
            node["treeBlobLoc"] = self.put(write_tree(self.tree_version, children), "treepacks")
            for total in "itemSize", "containedFilesCount":
                node[total] = sum(child[total] for child in children.values())
        elif stat.S_ISLNK(node["mac_st_mode"]):
            node["dataBlobLocs"] = [self.put(os.readlink(os.fsencode(path)))]
        else:
            with open(path, "rb") as file:
                while data := file.read(self.PIECE):
                    node["dataBlobLocs"].append(self.put(data))
                holes = list(find_holes(file, node["itemSize"]))
            if sum(hole["length"] for hole in holes) >= 65536:
                node |= {"isSparse": True, "sparseLogicalSize": node["itemSize"], "holes": holes}
        return node

    def put(self, data, kind=None):
        """Stores an object and returns its location."""
        identifier = blob_identifier(self.keys, data)
        if kind is None:
            kind = "blobpacks" if len(data) <= 256_000 else "largeblobpacks"
            if self.standalone or len(data) > 20_000_000:
                kind = "standardobjects"
        if (kind, identifier) in self.locs:
            return self.locs[kind, identifier]
        stored = self.sealed(compress(data, self.compression))
        loc = {"blobIdentifier": identifier, "offset": 0, "length": len(stored), "compressionType": self.compression}
        loc |= {"isPacked": kind in self.PACKS, "isLargePack": kind == "largeblobpacks", "stretchEncryptionKey": True}
        if loc["isPacked"]:
            name = str(uuid.uuid4()).upper()
            path, pack = self.packs.setdefault(kind, (f"{kind}/{name[:2]}/{name[2:]}.pack", bytearray()))
            loc["offset"] = len(pack)
            pack += stored
            if len(pack) > self.PACKS[kind]:
                self.write(*self.packs.pop(kind))
        else:
            path = f"{kind}/{identifier[:2]}/{identifier[2:]}"
            self.write(path, stored)
        loc["relativePath"] = f"/{self.plan}/{path}"
        self.locs[kind, identifier] = loc
        return loc


# ---- Self-test ----


def make_source(folder):
    os.makedirs(f"{folder}/directory/empty")
    # For the order of names: one letter in two forms, and two characters that UTF-16 puts the other way round.
    for name in "small", "b", "a", "C", "\u00e9", "e\u0301", "\uff5e", "\U0001f600":
        with open(f"{folder}/directory/{name}", "w") as file:
            file.write(name)
    for name in "large", "larger":
        with open(f"{folder}/{name}", "wb") as file:
            file.write(os.urandom(256_001))
    with open(f"{folder}/sparse", "wb") as file:
        file.write(b"start")
        file.seek(2_000_000)
        file.write(b"end")
    open(f"{folder}/nothing", "w").close()
    os.link(f"{folder}/large", f"{folder}/directory/linked")
    os.symlink("no such file", f"{folder}/link")
    os.mkfifo(f"{folder}/pipe")
    os.chmod(f"{folder}/large", 0o4750)
    os.utime(f"{folder}/large", ns=(0, -1_500_000_001))
    try:
        os.setxattr(f"{folder}/large", "user.empty", b"")
        os.setxattr(f"{folder}/directory", "user.bytes", bytes(range(256)))
    except OSError as error:
        print(f"not tested: extended attributes ({error})")


def selftest():
    # Small limits, so that small files reach everything.
    Writer.PIECE = 300_000
    Writer.PACKS = dict.fromkeys(Writer.PACKS, 1000)
    with tempfile.TemporaryDirectory() as temp:
        source = f"{temp}/source"
        make_source(source)
        for number in range(16):
            options = {"password": "p\u00e4ssword" if number & 1 else None, "standalone": bool(number & 2)}
            options |= {"tree_version": number // 4 + 1, "compression": number % 3}
            print(options)
            folder = f"{temp}/{uuid.uuid4()}"
            Writer(folder, source, **options)
            backup_set = BackupSet(folder, options["password"])
            node = backup_set.newest_complete_record()["node"]
            checker = Checker(backup_set)
            assert not checker.problems, checker.problems
            assert checker.complete_records == 1
            assert list(backup_set.compare(node, source)) == []
            if number < 15:
                shutil.rmtree(folder)

        target = f"{temp}/target"
        assert list(backup_set.restore(node, target)) == []
        assert list(backup_set.compare(node, target)) == []
        assert os.path.samefile(f"{target}/large", f"{target}/directory/linked")
        assert os.stat(f"{target}/sparse").st_blocks < 1000

        # On a USB stick, with a damaged key set.
        with open(f"{folder}/encryptedkeyset.dat", "r+b") as file:
            file.write(bytes(100))
        backup_set = BackupSet(folder, options["password"])
        refuse = unittest.mock.Mock(side_effect=PermissionError)
        with unittest.mock.patch.multiple(os, link=refuse, chown=refuse, chmod=refuse):
            problems = list(backup_set.restore(node, f"{temp}/stick"))
        assert all(": owner: " in problem or ": rights: " in problem for problem in problems), problems
        assert all(": mac_st_mode is " in difference for difference in backup_set.compare(node, f"{temp}/stick"))

        # What must be noticed: other content, though time and size are the same; a wrong password; a damaged object.
        times = os.stat(f"{target}/directory/small")
        with open(f"{target}/directory/small", "w") as file:
            file.write("SMALL")
        os.utime(f"{target}/directory/small", ns=(0, times.st_mtime_ns))
        assert list(backup_set.compare(node, target)) == [f"{target}/directory/small: other content after byte 0"]
        try:
            BackupSet(folder, "wrong")
            raise AssertionError("a wrong password opens the set")
        except ValueError:
            pass
        damaged = backup_set.children(node)["large"]["dataBlobLocs"][0]["relativePath"]
        with open(f"{temp}{damaged}", "r+b") as file:
            file.seek(-16, os.SEEK_END)
            file.write(bytes(16))
        assert Checker(backup_set).problems
        problems = list(BackupSet(folder, options["password"]).restore(node, f"{temp}/rest"))
        assert len(problems) == 2, problems  # for both names of the file

        # What must not matter: a lost configuration; a record of a clock that was ahead.
        os.remove(f"{folder}/backupconfig.json")
        ahead = os.path.dirname(temp + backup_set.record_paths()[0]) + "/../99999"
        os.mkdir(ahead)
        open(f"{ahead}/0000000.backuprecord", "w").close()
        assert BackupSet(folder, options["password"]).newest_complete_record()["node"] == node


def run(options):
    """Yields what is wrong."""
    if options.command == "write":
        variant = options.standalone, options.tree_version, options.compression
        Writer(options.set, options.folder, options.password, *variant)
        return
    if options.password is None and key_set_files(options.set):
        options.password = getpass.getpass("Password of the backup set: ")
    backup_set = BackupSet(options.set, options.password)
    if options.command == "check":
        checker = Checker(backup_set)
        print(f"{checker.complete_records} complete records")
        if checker.unread_records:
            print(f"Not checked: {checker.unread_records} records of version 5")
        yield from checker.problems
        return
    if options.record:
        record = backup_set.record("/" + os.path.relpath(options.record, backup_set.root))
    else:
        record = backup_set.newest_complete_record()
    action = {"restore": backup_set.restore, "compare": backup_set.compare}[options.command]
    yield from action(record["node"], options.folder)
    if options.command == "restore":
        print(f"That was {record.get('localPath')}.")
        for path, other in backup_set.other_folders(record):
            print(f"The set also has {other.get('localPath')}. For that, give another target and:")
            print(f"  --record {shlex.quote(backup_set.root + path)}")


def main():
    sys.setrecursionlimit(10_000)  # directories may be nested deeper than functions usually are
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    commands = parser.add_subparsers(dest="command", required=True)
    for name in "restore", "compare", "check", "write":
        command = commands.add_parser(name)
        command.add_argument("set", metavar="SETDIR")
        if name != "check":
            command.add_argument("folder", metavar="TARGET" if name == "restore" else "SOURCE")
        command.add_argument("--password")
        if name in ("restore", "compare"):
            command.add_argument("--record", help="a record's file, to take instead of the newest complete one")
    command.add_argument("--standalone", action="store_true", help="no packs but those of trees")
    command.add_argument("--tree-version", type=int, choices=[1, 2, 3, 4], default=4)
    command.add_argument("--compression", type=int, choices=[0, 1, 2], default=2, help="none, gzip or LZ4")
    commands.add_parser("selftest")
    options = parser.parse_args()

    if options.command == "selftest":
        return selftest()
    sys.stdout.reconfigure(errors="backslashreplace")  # for names that are not UTF-8
    failed = False
    try:
        for problem in run(options):
            failed = True
            print(problem)
    except Exception as error:  # damaged data can end in any error
        sys.exit(f"{options.set}: {error if isinstance(error, (OSError, ValueError)) else repr(error)}")
    return failed


if __name__ == "__main__":
    sys.exit(main())
