#!/usr/bin/python3
"""Writes backups as versions 5 and 6.0 made them, to test whatever reads them, and reads them back.

    earliersets.py kiv5 LOCATION SOURCE... --password P [options]    a computer's folder, a bucket for each SOURCE
    earliersets.py kiv60 LOCATION SOURCE... [options]                a set of version 6.0, a volume for each SOURCE
    earliersets.py read5 LOCATION --password P                       reads a version-5 set: equal output, equal set
    earliersets.py records5 LOCATION --password P                    its commits and trees, as bytes and as JSON
    earliersets.py library HOME --target URL COMPUTER --password P   a user's version-5 settings
    earliersets.py vumsuite DIRECTORY SOURCE... --key-password K     the settings of the maker's other product
    earliersets.py selftest

The first two print what they made as JSON. Called again, they add a backup to the set that is there. It may have other
options, but those of the set itself (keys, settings, storage type) count only at its start. Versions must not go down.

This is also the documentation of both formats. Fields are those of backupset.py; all numbers are big-endian.


Version 5. In LOCATION, C is the computer's UUID, B that of a bucket: one backed-up folder, or a single file.

    C/computerinfo                            property list: userName, computerName
    C/encryptionv3.dat, ...v2.dat, ...v1.dat  the keys, locked with the password; the newest one counts
    C/salt                                    8 bytes, for encryption version 1
    C/chunker_version.dat                     how files are cut (INT32)
    C/buckets/B                               property list: the folder's settings; may be encrypted
    C/bucketdata/B/refs/heads/master          the name of the newest commit, then "Y" if its key is salted
    C/packsets/B-trees/                       packs of commits and trees
    C/packsets/B-blobs/                       packs of small blobs: content, extended attributes, ACLs
    C/objects/, C/objects2/                   blobs alone, below 0, 1 or 2 levels of directories: ab/cd/ef...

A bucket's storage type says where its blobs are, alone or in packs. 1: as above. 3: below glacier/C/ instead, those
alone in objects/ without levels; the indexes of packs stay below C/. 2: in a vault. There, each blob alone and each
pack is an archive, and only the packs' indexes are in C/packsets/B-glacierblobs/. Archives are written to
LOCATION.vaults/VAULT/ARCHIVE, from where a test uploads them. Their ids are MD5 sums, as in the stand-in "moto".

The road to a file: the head names a commit, the commit its parent and the root tree, a tree the trees and blobs of its
children. A directory's owner, times and attributes are in its own tree, not in its parent's node. If a single file is
backed up, the root tree has one child with the name ".".

Encryption. Without a dat file the version is 1, and the password is the master key.

    | version | dat file holds              | an object's name          | an object                                   |
    | 1       | the master key, as text     | SHA-1 of the stored bytes | AES-256-CBC; key and IV: see crypto_key()   |
    | 2       | encryption key and HMAC key | SHA-1 of C and plain data | the envelope "KIVO", as today               |
    | 3       | the same, and a salt        | ... of the salt and ...   | the same                                    |

Compression (0 none, 1 gzip, 2 LZ4 as today) is said by whoever names an object. Commits are never compressed.


Version 6.0. In LOCATION, P is the plan's UUID. Keys, configuration, nodes, trees (1 to 3) and packs are those of today.

    P/snapshots/00170/0000000.snapshot        one backup, made 001700000000 seconds after 1970: LZ4, then encrypted
    P/treepacks/, P/blobpacks/                packs
    P/blobs/, P/objects/, glacier/P/objects/  blobs alone; the last for class "GLACIER". If P ends in "-glacier",
                                              it has no such end there
"""

import argparse
import bisect
import ctypes
import datetime
import fnmatch
import functools
import glob
import hashlib
import hmac
import io
import json
import os
import plistlib
import sqlite3
import stat
import struct
import sys
import tempfile
import time
import uuid
from urllib.parse import urlsplit
from xml.sax.saxutils import escape, unescape

import backupset
from backupset import (BOOL, INT32, INT64, KEY_SET_HEADER, UINT32, UINT64, BackupSet, Data, List, Optional, Text,
                       aes_decrypt, aes_encrypt, attributes, blob_identifier, compress, decrypt, encrypt, exactly,
                       lock_key_set, names_in, read_xattrs, sign, uncompress, unlock_key_set, write_xattrs)

# ---- Version 5: fields. Commits and trees begin with their version, which says what fields there are. ----


class Versioned:
    """One after the other: (name, field), (name, field, first version) or (name, field, first version, last one)."""

    def __init__(self, *fields):
        self.fields = [(*field, *(0, 999)[len(field) - 2 :]) for field in fields]

    def read(self, file, version):
        return {name: field.read(file, version) for name, field, *has in self.fields if has[0] <= version <= has[1]}

    def write(self, value, version):
        fields = [(name, field) for name, field, *has in self.fields if has[0] <= version <= has[1]]
        return b"".join(field.write((value or {}).get(name), version) for name, field in fields)


class Counted:
    """Like a List, with a count of 32 bits."""

    def __init__(self, item):
        self.item = item

    def read(self, file, version):
        return [self.item.read(file, version) for _ in range(INT32.read(file))]

    def write(self, value, version):
        return INT32.write(len(value or [])) + b"".join(self.item.write(item, version) for item in value or [])


def each(names, *field):
    return [(name, *field) for name in names.split()]


MILLISECONDS = Optional(INT64)  # since 1970

BLOB_KEY = Versioned(
    ("sha1", Text()),  # the object's name; without it there is no object
    ("stretchEncryptionKey", BOOL, 14),  # encryption version 1: made with the salted key
    ("storageType", UINT32, 17),
    ("archiveId", Text(), 17),  # of a blob that is an archive by itself
    ("archiveSize", UINT64, 17),
    ("archiveUploadedDate", MILLISECONDS, 17),
)

NODE = Versioned(
    ("isTree", BOOL),
    ("treeContainsMissingItems", BOOL, 18),
    *each("dataCompressionType xattrsCompressionType aclCompressionType", BOOL, 12, 18),  # gzip or none
    *each("dataCompressionType xattrsCompressionType aclCompressionType", INT32, 19),
    ("dataBlobKeys", Counted(BLOB_KEY)),  # the pieces of the content, a link's target, or a directory's tree
    ("uncompressedDataSize", UINT64),
    *each("unused alsoUnused", BLOB_KEY, 0, 17),
    ("xattrsBlobKey", BLOB_KEY),
    ("xattrsSize", UINT64),
    ("aclBlobKey", BLOB_KEY),
    *each("uid gid mode", INT32),
    *each("mtime_sec mtime_nsec flags", INT64),
    *each("finderFlags extendedFinderFlags", INT32),
    *each("finderFileType finderFileCreator", Text()),
    ("isFileExtensionHidden", BOOL),
    *each("st_dev st_ino", INT32),
    ("st_nlink", UINT32),
    ("st_rdev", INT32),
    *each("ctime_sec ctime_nsec createTime_sec createTime_nsec st_blocks", INT64),
    ("st_blksize", UINT32),
)

CHILDREN = Counted(Versioned(("name", Text()), ("node", NODE)))

TREE_HEADER = b"TreeV"
TREE = Versioned(
    *each("xattrsCompressionType aclCompressionType", BOOL, 12, 18),
    *each("xattrsCompressionType aclCompressionType", INT32, 19),
    ("xattrsBlobKey", BLOB_KEY),
    ("xattrsSize", UINT64),
    ("aclBlobKey", BLOB_KEY),
    *each("uid gid mode", INT32),
    *each("mtime_sec mtime_nsec flags", INT64),
    *each("finderFlags extendedFinderFlags st_dev st_ino", INT32),
    ("st_nlink", UINT32),
    ("st_rdev", INT32),
    *each("ctime_sec ctime_nsec st_blocks", INT64),
    ("st_blksize", UINT32),
    ("aggregateSize", UINT64, 11, 16),
    *each("createTime_sec createTime_nsec", INT64, 15),
    ("missingNodes", CHILDREN, 18),  # their data could not be stored
    ("nodes", CHILDREN),
)

COMMIT_HEADER = b"CommitV"
COMMIT = Versioned(
    *each("author comment", Text()),
    ("parents", List(Versioned(("sha1", Text()), ("stretchEncryptionKey", BOOL, 4)))),  # only the first one counts
    ("treeSHA1", Text()),
    ("treeStretchEncryptionKey", BOOL, 4),
    ("treeCompressionType", BOOL, 8, 9),
    ("treeCompressionType", INT32, 10),
    ("location", Text()),  # file://COMPUTER/PATH
    ("commonAncestorSHA1", Text(), 0, 7),
    ("commonAncestorStretchEncryptionKey", BOOL, 4, 7),
    ("creationDate", MILLISECONDS),
    ("failedFiles", List(Versioned(("path", Text()), ("errorMessage", Text()))), 3),
    ("hasMissingNodes", BOOL, 8),
    ("isComplete", BOOL, 9),
    ("bucketXML", Data(), 5),
    ("kivVersion", Text(), 12),
)


def read_record(header, fields, data):
    if not data.startswith(header):
        raise ValueError(f"not a record of {header}: damaged, or a wrong password")
    file, start = io.BytesIO(data), len(header) + 3
    version = int(exactly(file, start)[len(header) :])
    record = fields.read(file, version)
    if file.read(1):
        raise ValueError("the record is longer than its fields")
    return record | {"version": version}


def write_record(header, fields, version, record):
    return header + b"%03d" % version + fields.write(record, version)


# ---- Version 5: keys. They have the form of today's key sets, so that a set that is taken over can keep them. ----

DAT_HEADER = b"ENCRYPTIONV2"  # of all versions


@functools.cache
def derived_key(password, salt):
    return hashlib.pbkdf2_hmac("sha1", password.encode(), salt, 200_000, 64)


def lock(header, data, password):
    """header | salt 8 | HMAC 32 | IV 16 | encrypted data; the HMAC is over all that follows it."""
    salt, iv = os.urandom(8), os.urandom(16)
    derived = derived_key(password, salt)
    body = iv + aes_encrypt(derived[:32], iv, data)
    return header + salt + sign(derived[32:], body) + body


def unlock(header, data, password):
    file = io.BytesIO(data)
    if exactly(file, len(header)) != header:
        raise ValueError("another header")
    salt, signature, body = exactly(file, 8), exactly(file, 32), file.read()
    derived = derived_key(password, salt)
    if not hmac.compare_digest(signature, sign(derived[32:], body)):
        raise ValueError("wrong password, or damaged keys")
    return aes_decrypt(derived[:32], body[:16], body[16:])


def bytes_to_key(digest, data, salt=b"", rounds=1):
    """OpenSSL's EVP_BytesToKey for AES-256-CBC: key and IV."""
    result = block = b""
    while len(result) < 48:
        block += data + salt
        for _ in range(rounds):
            block = hashlib.new(digest, block).digest()
        result += block
    return result[:32], result[32:48]


@functools.cache
def crypto_key(master, salt=None):
    """Encryption version 1 has two keys. Objects of old commits and trees are encrypted with the one without a salt."""
    if salt is None:
        return bytes_to_key("md5", master)
    return bytes_to_key("sha1", hashlib.pbkdf2_hmac("sha1", master.split(b"\0")[0], salt, 1000, 48), salt, 1000)


def seal(keys, data, stretch=True):
    if keys["version"] > 1:
        return encrypt(keys, data)
    return data and aes_encrypt(*crypto_key(keys["encryptionKey"], keys["blobIdSalt"] if stretch else None), data)


def unseal(keys, data, stretch=True):
    if keys["version"] > 1:
        return decrypt(keys, data)
    return data and aes_decrypt(*crypto_key(keys["encryptionKey"], keys["blobIdSalt"] if stretch else None), data)


def settings_keys(keys):
    """The keys for the settings of buckets, which have a salt of their own in encryption version 1."""
    return keys | {"blobIdSalt": b"FenlorQD"} if keys["version"] == 1 else keys


def object_name(keys, stored, data):
    return hashlib.sha1(stored).hexdigest() if keys["version"] == 1 else blob_identifier(keys, data, 1)


def read_keys(folder, password):
    computer = os.path.basename(folder)
    for version in 3, 2, 1:
        if os.path.exists(path := f"{folder}/encryptionv{version}.dat"):
            master = unlock(DAT_HEADER, read(path), password)
            break
    else:
        version, master = 1, password.encode()
    if version == 1:
        return {"version": 1, "encryptionKey": master, "hmacKey": b"", "blobIdSalt": read(f"{folder}/salt")}
    if len(master) != 32 * version:
        raise ValueError("keys of another length")
    salt = master[64:] or computer.encode()
    return {"version": version, "encryptionKey": master[:32], "hmacKey": master[32:64], "blobIdSalt": salt}


def read(path, offset=0, length=-1):
    with open(path, "rb") as file:
        file.seek(offset)
        return file.read() if length < 0 else exactly(file, length)


def write(path, data):
    os.makedirs(os.path.dirname(path), exist_ok=True)
    with open(path, "wb") as file:
        file.write(data if isinstance(data, (bytes, bytearray)) else json.dumps(data, indent=2).encode())


# ---- Version 5: packs. A pack and its index are named by the SHA-1 of the pack. ----

# "PACK" | UINT32 2 | UINT64 count (UINT32 in some packs) | records, in any order
PACK_RECORD = Versioned(("mimeType", Text()), ("downloadName", Text()), ("data", Data()))

# UINT32 0xFF744F63 | UINT32 2 | 256 UINT32: how many names begin with a byte up to this one | entries, ordered by name
# | in vaults, the archive's id, as Text; elsewhere, SHA-1 of all that
INDEX_START = struct.Struct(">II256I")
INDEX_ENTRY = struct.Struct(">QQ20s4x")  # offset of the record in the pack, length of its data, name


def read_pack(data):
    """Yields offsets and data."""
    file = io.BytesIO(data)
    if exactly(file, 8) != b"PACK\0\0\0\2":
        raise ValueError("not a pack")
    count = UINT64.read(file)
    if count >= 1 << 24:
        file.seek(8)
        count = UINT32.read(file)
    for _ in range(count):
        yield file.tell(), PACK_RECORD.read(file, 0)["data"]
    if file.read(1):
        raise ValueError("the pack is longer than its records")


def read_index(data, in_vault=False):
    """Returns {name: (offset, length)} and the archive's id."""
    if not data:
        return {}, None
    magic, version, *fan_out = INDEX_START.unpack_from(data)
    end = INDEX_START.size + fan_out[-1] * INDEX_ENTRY.size
    entries = [(sha1.hex(), place) for *place, sha1 in INDEX_ENTRY.iter_unpack(data[INDEX_START.size : end])]
    archive = Text().read(io.BytesIO(data[end:])) if in_vault else None
    if write_index(dict(entries), archive) != data:
        raise ValueError("the index is readable, but not written as it should be")
    return dict(entries), archive


def write_index(entries, archive=None):
    names = sorted(entries)
    fan_out = [bisect.bisect(names, f"{byte:02x}~") for byte in range(256)]
    data = INDEX_START.pack(0xFF744F63, 2, *fan_out)
    data += b"".join(INDEX_ENTRY.pack(*entries[name], bytes.fromhex(name)) for name in names)
    return data + (Text().write(archive) if archive else hashlib.sha1(data).digest())


def possible_contents(data):
    """An object doesn't say how it is compressed. Yields what it may be."""
    for kind in 2, 1, 0:
        try:
            yield uncompress(data, kind), kind
        except Exception:  # what isn't compressed can end in any error
            pass


# ---- Version 5: reading ----

OBJECT_DIRECTORIES = ["objects/1", "objects/0", "objects/2", "objects2/1", "objects2/0"]  # with their levels


def object_path(directory, sha1):
    directory, levels = directory.split("/")
    split = 2 * int(levels)
    return "/".join([directory, *(sha1[at : at + 2] for at in range(0, split, 2)), sha1[split:]])


class Bucket:
    def __init__(self, location, computer, keys, bucket):
        self.location, self.computer, self.keys, self.uuid = location, computer, keys, bucket
        self.folder = f"{location}/{computer}"
        self.settings = self.read_settings()
        self.type = int(self.settings.get("StorageType", 1))
        self.local_path = unescape(self.settings["LocalPath"])
        self.packed = {"trees": {}, "blobs": {}}  # name: (path, offset of the record, length of the data)
        for kind in self.packed:
            self.find_packed(kind)

    def read_settings(self):
        data = read(f"{self.folder}/buckets/{self.uuid}")
        if data.startswith(b"encrypted"):
            data = unseal(settings_keys(self.keys), data[9:])
        return plistlib.loads(data)

    def pack_places(self, kind):
        """Where packs and indexes are. Those of trees are the same for all storage types."""
        indexes = f"{self.folder}/packsets/{self.uuid}-{kind}"
        if kind == "trees" or self.type == 1:
            return indexes, indexes
        if self.type == 2:
            return self.vault(), f"{self.folder}/packsets/{self.uuid}-glacier{kind}"
        return f"{self.location}/glacier/{self.computer}/packsets/{self.uuid}-{kind}", indexes

    def is_in_vault(self, kind):
        """In a vault, all objects are encrypted with the stretched key, whatever their keys say."""
        return self.type == 2 and kind == "blobs"

    def vault(self):
        return f"{self.location}.vaults/{self.settings.get('VaultName')}"

    def find_packed(self, kind):
        packs, indexes = self.pack_places(kind)
        for index in glob.glob(f"{glob.escape(indexes)}/*.index"):
            entries, archive = read_index(read(index), packs == self.vault())
            pack = f"{packs}/{archive or os.path.basename(index).replace('.index', '.pack')}"
            self.packed[kind] |= {name: (pack, *place) for name, place in entries.items()}
        for pack in glob.glob(f"{glob.escape(packs)}/*.pack"):
            if os.path.exists(f"{indexes}/{os.path.basename(pack).replace('.pack', '.index')}"):
                continue
            for offset, stored in read_pack(read(pack)):
                data = stored if self.keys["version"] == 1 else next(possible_contents(decrypt(self.keys, stored)))[0]
                self.packed[kind][object_name(self.keys, stored, data)] = pack, offset, len(stored)

    def stored(self, kind, sha1, archive=None):
        """An object as it is stored, or None."""
        if archive:
            return read(f"{self.vault()}/{archive}")
        if sha1 in self.packed[kind]:
            path, offset, length = self.packed[kind][sha1]
            with open(path, "rb") as file:
                file.seek(offset)
                data = PACK_RECORD.read(file, 0)["data"]
            if len(data) != length:
                raise ValueError(f"{path}: the index has another length")
            return data
        paths = [f"{self.folder}/{object_path(directory, sha1)}" for directory in OBJECT_DIRECTORIES]
        if self.type == 3:
            paths = [f"{self.location}/glacier/{self.computer}/objects/{sha1}"]
        return next((read(path) for path in paths if kind == "blobs" and os.path.exists(path)), None)

    def plain(self, key, compression=0, kind="blobs"):
        stored = self.stored(kind, key["sha1"], key.get("archiveId"))
        if stored is None:
            raise FileNotFoundError(f"object {key['sha1']} is missing")
        stretch = key.get("stretchEncryptionKey") or self.is_in_vault(kind)
        data = uncompress(unseal(self.keys, stored, stretch), compression)
        if object_name(self.keys, stored, data) != key["sha1"]:
            raise ValueError(f"object {key['sha1']} has another content")
        return data

    def head(self):
        """The key of the newest commit, or None."""
        try:
            text = read(f"{self.folder}/bucketdata/{self.uuid}/refs/heads/master").decode()
        except FileNotFoundError:
            return None
        return {"sha1": text[:40], "stretchEncryptionKey": text[40:41] == "Y"}

    def commits(self):
        """The commits, newest first, each with its name, up to one that is missing."""
        key = self.head()
        while key and key["sha1"] in self.packed["trees"]:
            commit = read_record(COMMIT_HEADER, COMMIT, self.plain(key, kind="trees"))
            yield commit | {"sha1": key["sha1"]}
            key = commit["parents"][0] if commit["parents"] else None

    def files(self, commit):
        """Yields path, owner and times, content or None, extended attributes and ACL of all that a commit has."""
        key = tree_key(commit)
        yield from self.files_in(key, key["compressionType"], "")

    def files_in(self, key, compression, path):
        tree = read_record(TREE_HEADER, TREE, self.plain(key, compression, "trees"))
        if [child["name"] for child in tree["nodes"]] != ["."]:
            yield path, tree, None, *self.extras(tree)
        for child in tree["nodes"]:
            node, child_path = child["node"], f"{path}/{child['name']}"
            compression = node.get("dataCompressionType", 0)
            if node["isTree"]:
                yield from self.files_in(node["dataBlobKeys"][0], compression, child_path)
            else:
                keys = node["dataBlobKeys"] if node["uncompressedDataSize"] else []
                content = b"".join(self.plain(key, compression) for key in keys)
                if len(content) != node["uncompressedDataSize"]:
                    raise ValueError(f"{child_path}: another size")
                yield child_path, node, content, *self.extras(node)

    def extras(self, node):
        data = {}
        for kind in "xattrs", "acl":
            key = node[f"{kind}BlobKey"]
            data[kind] = key["sha1"] and self.plain(key, node.get(f"{kind}CompressionType", 0))
        return read_xattrs(data["xattrs"]) if data["xattrs"] else {}, data["acl"]


def tree_key(commit):
    """The name of a commit's root tree, as clients exchange it."""
    stretch, compression = commit.get("treeStretchEncryptionKey", False), int(commit.get("treeCompressionType", 0))
    key = {"sha1": commit["treeSHA1"], "stretchEncryptionKey": stretch, "compressionType": compression}
    return key | {"storageType": 1, "archiveSize": 0}


def open_buckets(location, computer, password):
    """Opens all buckets but those whose settings can't be read."""
    location = os.path.abspath(location)
    keys = read_keys(f"{location}/{computer}", password)
    for path in sorted(glob.glob(f"{glob.escape(location)}/{computer}/buckets/????????-*")):
        try:
            yield Bucket(location, computer, keys, os.path.basename(path))
        except plistlib.InvalidFileException:
            pass


def find_set(location, mark):
    """The folder of the only set that has such a file."""
    found = glob.glob(f"{glob.escape(os.path.abspath(location))}/*/{mark}")
    if len(found) > 1:
        raise ValueError("there are several sets: give a UUID")
    return os.path.basename(os.path.dirname(found[0])) if found else None


# ---- Version 5: writing ----


def describe(path):
    """What nodes and trees tell about a file itself."""
    status = os.lstat(path)
    about = {name: getattr(status, f"st_{name}") for name in ("uid", "gid", "mode")}
    for name in "st_dev", "st_ino", "st_rdev":  # only the low 32 bits have a place
        about[name] = ctypes.c_int32(getattr(status, name)).value
    about |= {name: getattr(status, name) for name in ("st_nlink", "st_blocks", "st_blksize")}
    times = {"mtime": status.st_mtime_ns, "ctime": status.st_ctime_ns, "createTime": status.st_mtime_ns}
    for name, nanoseconds in times.items():
        about[f"{name}_sec"], about[f"{name}_nsec"] = divmod(nanoseconds, 10**9)
    return about


def next_date(options, newest):
    """Each backup of a set has a second of its own."""
    return options.date or max(int(time.time()), newest + 1)


def start_computer(location, options):
    """Makes the folder of a computer, without buckets."""
    computer = options.uuid or str(uuid.uuid4()).upper()
    folder = f"{location}/{computer}"
    write(f"{folder}/computerinfo", plistlib.dumps({"userName": "anna", "computerName": escape("Anna & Otto's Mac")}))
    write(f"{folder}/chunker_version.dat", INT32.write(2))
    write(f"{folder}/salt", os.urandom(8))
    write(f"{folder}/buckets/.DS_Store", b"stray")
    if options.stray:
        write(f"{folder}/buckets/{str(uuid.uuid4()).upper()}", b"no property list")
    if options.keys:
        master = os.urandom(20).hex().encode() if options.keys == 1 else os.urandom(32 * options.keys)
        write(f"{folder}/encryptionv{options.keys}.dat", lock(DAT_HEADER, master, options.password))
    return computer


def start_bucket(location, computer, keys, source, options):
    """Writes the settings of a bucket. Their exclusions match nothing that tests are likely to have."""
    bucket = str(uuid.uuid4()).upper()
    text = "excluded (%d) [%d] & more"
    kinds = [(match, kind) for match in range(9) for kind in (1, 2)]
    conditions = [{"MatchTypeId": match, "ObjectTypeId": kind, "MatchText": escape(text % (match, kind))}
                  for match, kind in kinds]
    conditions.append({"MatchTypeId": 2, "ObjectTypeId": 2, "MatchText": ""})
    excludes = {"Conditions": conditions}
    if options.old_excludes:
        excludes = {"excludes": [{"type": kind, "text": escape(text % (kind, 0))} for kind in range(7)]}
    settings = {"ComputerUUID": computer, "BucketUUID": bucket, "BucketName": escape(os.path.basename(source))}
    settings |= {"LocalPath": escape(source), "LocalMountPoint": "/", "StorageType": options.type}
    settings |= {"Excludes": excludes, "IgnoredRelativePaths": ["/ignored", "ignored too"], "SkipDuringBackup": False}
    settings |= {"SkipIfNotMounted": False, "ExcludeItemsWithTimeMachineExcludeMetadataFlag": False}
    settings |= {"AnyDate": datetime.datetime(2014, 5, 6, 7, 8, 9), "AnyData": b"\0\1\2"}  # have no place in JSON
    if options.type == 2:
        settings |= {"VaultName": f"vault-{bucket[:8]}", "VaultCreatedTime": 400_000_000}  # seconds since 2001
    if options.settings == "binary":
        settings["StorageType"] = str(options.type)
    if options.old_excludes and options.type == 1:
        del settings["StorageType"]
    data = plistlib.dumps(settings, fmt=plistlib.FMT_BINARY if options.settings == "binary" else plistlib.FMT_XML)
    if options.settings == "encrypted":
        data = b"encrypted" + seal(settings_keys(keys), data)
    write(f"{location}/{computer}/buckets/{bucket}", data)
    return bucket


class BucketWriter(Bucket):
    """Adds backups to a bucket."""

    PACK = 10_000_000  # full above this size

    def __init__(self, bucket, options):
        super().__init__(bucket.location, bucket.computer, bucket.keys, bucket.uuid)
        self.options = options
        self.waiting = {"trees": {}, "blobs": {}}  # for a pack
        self.sizes = {"trees": 0, "blobs": 0}
        self.written = {}  # the keys of this run's objects
        # Old versions can't say that an object is compressed, later ones only that it is compressed with gzip.
        self.tree_compression = min(options.compression, (options.commit >= 8) + (options.commit >= 10))
        self.compression = min(options.compression, (options.tree >= 12) + (options.tree >= 19))
        if self.type != 1 and options.tree < 17:
            raise ValueError("before version 17, trees know no other storage type than 1")

    def back_up(self):
        """Returns the new commits, newest first."""
        previous = next(self.commits(), None)
        head = self.head()
        root = self.tree(self.local_path, self.tree_compression, self.options.commit >= 4)
        date = next_date(self.options, previous["creationDate"] // 1000 if previous else 0)
        made = []
        for age in reversed(range(self.options.backups)):
            made.insert(0, self.commit(root, head, date - age * 86400))
            head = {"sha1": made[0]["sha1"], "stretchEncryptionKey": self.options.head == "Y"}
        for kind in self.waiting:
            self.write_packs(kind)
        end = {"Y": "Y", "line": "\n", "bare": ""}[self.options.head]
        write(f"{self.folder}/bucketdata/{self.uuid}/refs/heads/master", (head["sha1"] + end).encode())
        return made

    def commit(self, root, parent, date):
        options = self.options
        if parent and parent["stretchEncryptionKey"] and self.keys["version"] == 1 and options.commit < 4:
            raise ValueError("before version 4, commits can't say that their parent's key is salted")
        parents = [parent] if parent else []
        if options.second_parent:
            parents.append({"sha1": "ab" * 20, "stretchEncryptionKey": True})
        commit = {"author": "anna", "comment": "", "parents": parents, "location": f"file://annas-mac{self.local_path}"}
        commit |= {"treeSHA1": root["sha1"], "treeStretchEncryptionKey": root["stretchEncryptionKey"]}
        commit |= {"treeCompressionType": root["compressionType"], "creationDate": date * 1000}
        commit |= {"failedFiles": [{"path": path, "errorMessage": message} for path, message in options.failed]}
        commit |= {"hasMissingNodes": self.misses_any(self.local_path), "isComplete": not options.incomplete}
        commit |= {"bucketXML": plistlib.dumps(self.settings), "kivVersion": "5.20.1"}
        data = write_record(COMMIT_HEADER, COMMIT, options.commit, commit)
        key = self.put(data, "trees", 0, options.head == "Y", options.lost)
        return {"sha1": key["sha1"], "creationDate": date, "treeBlobKey": tree_key(commit)}

    def tree(self, path, compression, stretch):
        if not os.path.isdir(path):
            tree = {"nodes": [{"name": ".", "node": self.node(path)}]}
        else:
            tree = self.changed(path, describe(path) | self.extras_of(path)) | {"nodes": [], "missingNodes": []}
            for name in sorted(names_in(path)):
                if self.is_missing(name):
                    lost = {"sha1": "ef" * 20, "stretchEncryptionKey": True, "storageType": 1}
                    node = describe(f"{path}/{name}") | {"dataBlobKeys": [lost]}
                    tree["missingNodes"].append({"name": name, "node": node})
                else:
                    tree["nodes"].append({"name": name, "node": self.node(f"{path}/{name}")})
        tree["aggregateSize"] = sum(child["node"]["uncompressedDataSize"] for child in tree["nodes"])
        return self.put(write_record(TREE_HEADER, TREE, self.options.tree, tree), "trees", compression, stretch)

    def is_missing(self, name):
        return bool(self.options.missing) and fnmatch.fnmatch(name, self.options.missing)

    def misses_any(self, path):
        return bool(self.options.missing) and any(
            self.is_missing(name) for _, directories, files in os.walk(path) for name in directories + files)

    def node(self, path):
        stretch = self.options.tree >= 14
        if os.path.isdir(path) and not os.path.islink(path):
            keys = [self.tree(path, self.compression, stretch)]
            node = {"isTree": True, "uncompressedDataSize": 0, "treeContainsMissingItems": self.misses_any(path)}
        else:
            keys, size = [], 0
            with io.BytesIO(os.readlink(os.fsencode(path))) if os.path.islink(path) else open(path, "rb") as file:
                while data := file.read(self.options.piece):
                    keys.append(self.put(data, "blobs", self.compression, stretch))
                    size += len(data)
            node = describe(path) | self.extras_of(path) | {"uncompressedDataSize": size, "finderFileType": "TEXT"}
            node = self.changed(path, node)
            if not (size or node["st_ino"]):  # as on Windows, where this object is never stored
                keys.append({"sha1": "ab" * 20, "stretchEncryptionKey": stretch, "storageType": 1, "compressionType": 0})
        kinds = {key["compressionType"] for key in keys}
        if len(kinds) > 1:
            raise ValueError(f"{path}: all pieces of a file are compressed alike; some are in the set already")
        node |= {"dataBlobKeys": keys, "dataCompressionType": max(kinds, default=0)}
        return node | {"unused": {"sha1": "cd" * 20, "stretchEncryptionKey": True}}

    def changed(self, path, about):
        """Replaces facts about a file by those that --change gives."""
        for pattern, change in self.options.change:
            field, value = change.split("=", 1)
            if fnmatch.fnmatch(os.path.basename(path), pattern):
                about |= self.blob_field("acl", value.encode()) if field == "acl" else {field: int(value)}
        return about

    def extras_of(self, path):
        values, _ = attributes(path)
        return self.blob_field("xattrs", write_xattrs(values)) if values else {}

    def blob_field(self, name, data):
        key = self.put(data, "blobs", self.compression, self.options.tree >= 14)
        return {f"{name}BlobKey": key, f"{name}CompressionType": key["compressionType"], f"{name}Size": len(data)}

    def put(self, data, kind, compression, stretch, lost=False):
        """Stores an object, unless it is there, and returns its key."""
        stored = seal(self.keys, compress(data, compression), stretch or self.is_in_vault(kind))
        stretch &= not self.is_in_vault(kind)  # a wrong value: in vaults, readers must not rely on it
        key = {"sha1": object_name(self.keys, stored, data), "stretchEncryptionKey": stretch, "storageType": 1}
        key |= {"compressionType": compression}
        if kind == "blobs":
            key["storageType"] = self.type
        if lost or (kind, key["sha1"]) in self.written:
            return self.written.get((kind, key["sha1"]), key)
        if earlier := self.stored(kind, key["sha1"]):
            if self.keys["version"] > 1:  # else equal names have equal bytes
                contents = possible_contents(decrypt(self.keys, earlier))
                key["compressionType"] = next(how for content, how in contents if content == data)
            if key["compressionType"] > compression:
                raise ValueError("versions went down: they can't say how an earlier object is compressed")
        elif kind == "trees" or len(stored) <= self.options.packed:
            self.waiting[kind][key["sha1"]] = stored
            self.sizes[kind] += len(stored)
            if self.sizes[kind] > self.PACK:
                self.write_packs(kind)
        elif self.type == 2:
            now = int(time.time()) * 1000
            key |= {"archiveId": self.archive(stored), "archiveSize": len(stored), "archiveUploadedDate": now}
        elif self.type == 3:
            write(f"{self.location}/glacier/{self.computer}/objects/{key['sha1']}", stored)
        else:
            write(f"{self.folder}/{object_path(self.options.objects, key['sha1'])}", stored)
        self.written[kind, key["sha1"]] = key
        return key

    def archive(self, data):
        name = hashlib.md5(data).hexdigest()
        write(f"{self.vault()}/{name}", data)
        return name

    def write_packs(self, kind):
        objects = list(self.waiting[kind].items())
        self.waiting[kind], self.sizes[kind] = {}, 0
        if not objects:
            return
        self.write_pack(kind, objects)
        if "twice" in self.options.packs:
            self.write_pack(kind, objects[::-1] + objects[:1])
        if "odd" in self.options.packs:
            self.write_pack(kind, [])
            if kind == "trees" or self.type != 2:  # in vaults, the index is needed for the archive's id
                self.write_pack(kind, objects[:1] * 3, empty_index=True)

    def write_pack(self, kind, objects, empty_index=False):
        features = self.options.packs
        count = UINT32 if "count4" in features and objects else UINT64
        pack = bytearray(b"PACK\0\0\0\2" + count.write(len(objects)))
        texts = {"mimeType": "text/plain", "downloadName": "notes.txt"} if "texts" in features else {}
        entries = {}
        for sha1, stored in objects:
            entries[sha1] = len(pack), len(stored)
            pack += PACK_RECORD.write(texts | {"data": stored}, 0)
        name = hashlib.sha1(pack).hexdigest()
        packs, indexes = self.pack_places(kind)
        archive = self.archive(pack) if packs == self.vault() else None
        if not archive:
            write(f"{packs}/{name}.pack", pack)
        if packs != indexes or "noindex" not in features:  # only packs beside their index can do without
            write(f"{indexes}/{name}.index", b"" if empty_index else write_index(entries, archive))


def write_kiv5(options):
    location = os.path.abspath(options.location)
    computer = options.uuid or find_set(location, "computerinfo")
    if not (computer and os.path.exists(f"{location}/{computer}")):
        computer = start_computer(location, options)
    keys = read_keys(f"{location}/{computer}", options.password)
    buckets = {bucket.local_path: bucket for bucket in open_buckets(location, computer, options.password)}
    result = []
    for source in map(os.path.abspath, options.source):
        if source not in buckets:
            buckets[source] = Bucket(location, computer, keys, start_bucket(location, computer, keys, source, options))
        bucket = buckets[source]
        commits = [] if options.head == "none" else BucketWriter(bucket, options).back_up()
        result.append({"bucketUUID": bucket.uuid, "localPath": source, "commits": commits})
    if options.migrated:
        migrate(location, computer, options)
    if options.damaged_keys:
        write(f"{location}/{computer}/encryptionv3.dat", DAT_HEADER + bytes(200))
    return {"computerUUID": computer, "buckets": result}


def read_kiv5(options):
    """The commits of all buckets, newest first, each with a digest of everything that it has."""
    result = {}
    computer = options.uuid or find_set(options.location, "computerinfo")
    for bucket in open_buckets(options.location, computer, options.password):
        result[bucket.uuid] = commits = []
        for commit in bucket.commits():
            digest = hashlib.sha256()
            for file in bucket.files(commit):
                digest.update(repr(file).encode())
            commits.append({"sha1": commit["sha1"], "creationDate": commit["creationDate"] // 1000})
            commits[-1] |= {"treeBlobKey": tree_key(commit), "digest": digest.hexdigest()}
    return result


def read_records5(options):
    """The plain bytes of all commits and trees, each with the JSON in which clients get it."""
    result = []
    computer = options.uuid or find_set(options.location, "computerinfo")
    for bucket in open_buckets(options.location, computer, options.password):
        for sha1 in bucket.packed["trees"]:
            data = plain_record(bucket, sha1)
            if data.startswith(TREE_HEADER):
                tree = read_record(TREE_HEADER, TREE, data)
                about = client_entry(tree, tree.pop("version"))
            else:
                about = client_commit(read_record(COMMIT_HEADER, COMMIT, data))
            result.append({"bytes": data.hex(), "json": about})
    return result


def plain_record(bucket, sha1):
    for stretch in True, False:
        try:
            for data, _ in possible_contents(unseal(bucket.keys, bucket.stored("trees", sha1), stretch)):
                if data.startswith((TREE_HEADER, COMMIT_HEADER)):
                    return data
        except ValueError:  # it was encrypted with the other key
            pass
    raise ValueError(f"{sha1} is neither a commit nor a tree")


def client_key(key, compression):
    if not key["sha1"]:
        return None
    about = {"storageType": 1, "archiveSize": 0, "stretchEncryptionKey": False, "compressionType": int(compression)}
    about |= {name: value for name, value in key.items() if value is not None}
    if "archiveUploadedDate" in about:
        about["archiveUploadedDate"] //= 1000
    return about


def client_entry(record, version):
    """A tree or a node as clients get it."""
    about = {"treeVersion": version, "createTime_sec": 0, "createTime_nsec": 0} | record
    for name in "unused", "alsoUnused", "aggregateSize":
        about.pop(name, None)
    compression = {kind: about.pop(f"{kind}CompressionType", 0) for kind in ("data", "xattrs", "acl")}
    for kind in "xattrs", "acl":
        about[f"{kind}BlobKey"] = client_key(record[f"{kind}BlobKey"], compression[kind])
    if "isTree" in record:
        about.setdefault("treeContainsMissingItems", False)
        about["dataBlobKeys"] = [client_key(key, compression["data"]) for key in record["dataBlobKeys"]]
    else:
        for kind in "nodes", "missingNodes":
            about[kind] = {child["name"]: client_entry(child["node"], version) for child in record.get(kind, [])}
    return {name: value for name, value in about.items() if value is not None}


def client_commit(commit):
    about = {name: commit.get(name) for name in ("author", "comment", "location", "kivVersion")}
    about |= {"creationDate": commit["creationDate"] // 1000, "treeBlobKey": tree_key(commit)}
    about |= {"commitFailedFiles": commit.get("failedFiles", []), "bucketXML": commit.get("bucketXML", b"").decode()}
    about |= {"hasMissingNodes": commit.get("hasMissingNodes", False), "isComplete": commit.get("isComplete", True)}
    if commit["parents"]:
        about["parentCommitBlobKey"] = {"stretchEncryptionKey": False} | commit["parents"][0]
    return {name: value for name, value in about.items() if value is not None}


def migrate(location, computer, options):
    """What the first run leaves after a set was taken over: records that only point to the trees of commits.

    "half": it was interrupted among the records of the last bucket."""
    folder = f"{location}/{computer}"
    buckets = list(open_buckets(location, computer, options.password))
    keys = read_keys(folder, options.password)
    locked = lock_key_set(keys, options.password)
    write(f"{folder}/encryptedkeyset.dat", locked)
    write(f"{folder}/keyset_history/encryptedkeyset_{time.time():.0f}.dat", locked)
    config = {"blobStorageClass": "unused", "blobIdentifierType": 1, "maxPackedItemLength": 65536, "chunkerVersion": 2}
    config |= {"computerName": "annas-mac", "computerSerial": "unused", "backupName": "Backup Plan", "isWORM": False}
    config |= {"isEncrypted": True, "containsGlacierArchives": any(bucket.type == 2 for bucket in buckets)}
    write(f"{folder}/backupconfig.json", config | {"additionalUnpackedBlobDirs": [f"/{computer}/objects"]})
    classes = {1: "STANDARD", 2: "GLACIER_VAULT", 3: "GLACIER"}
    for bucket in buckets:
        commits = list(bucket.commits())
        half = options.migrated == "half" and bucket is buckets[-1]
        place = {"localPath": bucket.local_path, "storageClass": classes[bucket.type]}
        for commit in commits[: len(commits) // 2] if half else commits:
            date = commit["creationDate"] // 1000
            path = backupset.record_path(computer, bucket.uuid, date)
            record = place | {"version": commit["version"], "backupFolderUUID": bucket.uuid, "backupPlanUUID": computer}
            record |= {"computerOSType": 1, "creationDate": date, "isComplete": bool(commit.get("isComplete", True))}
            record |= {"copiedFromCommit": True, "copiedFromSnapshot": False, "archived": False, "nodeTreeVersion": 4}
            errors = [{"errorMessage": file["errorMessage"], "localPath": file["path"], "severity": 3, "errorCode": 0,
                       "pathIsDirectory": False} for file in commit.get("failedFiles", [])]
            record |= {"kiv5TreeBlobKey": tree_key(commit), "backupRecordErrors": errors, "relativePath": path}
            if bucket.type == 2:
                record["vaultName"] = bucket.settings["VaultName"]
            if "bucketXML" in commit:
                record["kiv5BucketXML"] = commit["bucketXML"].decode()
            write(location + path, seal(keys, compress(json.dumps(record).encode())))
        if not half:
            about = place | {"uuid": bucket.uuid, "name": unescape(bucket.settings["BucketName"])}
            about |= {"localMountPoint": "/", "migratedFromKiv60": False, "migratedFromKiv5": True}
            write(f"{folder}/backupfolders/{bucket.uuid}/backupfolder.json", seal(keys, json.dumps(about).encode()))
    if options.migrated == "whole":
        classes = {"standard": "standard", "standardIA": "standardia", "onezoneIA": "onezoneia"}
        classes |= {"s3Glacier": "s3glacier", "s3DeepArchive": "s3deeparchive"}
        directories = {f"{key}ObjectDirs": [f"/{computer}/{name}objects"] for key, name in classes.items()}
        directories["standardObjectDirs"].append(f"/{computer}/objects")
        write(f"{folder}/backupfolders.json", directories | {"importedFrom": "5.x"})


# ---- Version 6.0 ----


class SnapshotWriter(backupset.Writer):
    """Adds a snapshot to a set. What differs from today's sets is only where blobs lie, and the record."""

    def __init__(self, location, plan, options):  # not that of Writer, which makes a whole new set
        self.root, self.plan, self.options = location, plan, options
        self.tree_version, self.compression, self.packs, self.locs = options.tree, 2, {}, {}
        self.keys = None
        if os.path.exists(path := f"{location}/{plan}/encryptedkeyset.dat"):
            self.keys = unlock_key_set(read(path), options.password)

    def start(self):
        if self.options.password:
            self.keys = {"version": 3} | {key: os.urandom(32) for key in ("encryptionKey", "hmacKey", "blobIdSalt")}
            self.write("encryptedkeyset.dat", lock_key_set(self.keys, self.options.password))
        config = {"blobStorageClass": self.options.storage_class, "blobIdentifierType": 2, "chunkerVersion": 3}
        config |= {"maxPackedItemLength": 256000, "computerName": "annas-mac", "computerSerial": "unused"}
        config |= {"backupName": "Old plan", "isWORM": False, "isEncrypted": bool(self.keys)}
        config["containsGlacierArchives"] = False
        self.write("backupconfig.json", json.dumps(config | {"additionalUnpackedBlobDirs": []}).encode())
        self.write("snapshots/.DS_Store", b"stray")

    def write(self, path, data):
        # An object of an earlier snapshot will do: it has the same length.
        if not os.path.exists(f"{self.root}/{self.plan}/{path}"):
            super().write(path, data)

    def put(self, data, kind=None):
        if kind is None:
            kind = "blobpacks" if len(data) <= self.options.packed else self.options.objects
            if kind == "objects" and (self.options.storage_class == "GLACIER" or self.plan.endswith("-glacier")):
                kind = f"../glacier/{self.plan.removesuffix('-glacier')}/objects"
        loc = super().put(data, kind)
        return loc | {"relativePath": os.path.normpath(loc["relativePath"])}

    def snapshot(self, date):
        options, plan = self.options, self.plan
        sources = [os.path.abspath(path) for path in options.source]
        disks = dict(zip(options.disk or [hashlib.md5(path.encode()).hexdigest() for path in sources], sources))
        volumes, errors = {}, []
        for disk, path in disks.items():
            node = self.node(path)
            volume = {"diskIdentifier": disk, "name": os.path.basename(path), "mountPoint": path}
            volume |= {"node": node | {"isTree": "treeBlobLoc" in node}, "isImportedFromKiv5": bool(options.imported)}
            volumes[disk] = volume
            errors += [{"errorMessage": message, "diskIdentifier": disk, "volumeName": volume["name"],
                        "relativePath": failed, "isDirectory": False} for failed, message in options.failed]
        while self.packs:
            self.write(*self.packs.popitem()[1])
        name = f"{date:012}"
        path = f"snapshots/{name[:5]}/{name[5:]}.snapshot"
        record = {"version": 1, "snapshotVolumesByDiskIdentifier": volumes, "creationDate": date, "name": name}
        record |= {"isComplete": not options.incomplete, "planUUID": plan, "isImportedFromKiv5": bool(options.imported)}
        record |= {"isArchived": options.archived, "kivVersion": "6.0.3", "computerOSType": 1, "snapshotErrors": errors}
        record |= {"relativePath": f"/{plan}/{path}", "planJSON": self.plan_json(list(disks))}
        if options.imported:
            record |= {"kiv5BucketUUID": options.imported, "kiv5BucketName": "Imported"}
        self.write(path, self.sealed(compress(json.dumps(record).encode())))
        self.write(f"snapshots/{name[:5]}/.DS_Store", b"stray")
        if options.damaged:
            name = f"{date + 1:012}"
            self.write(f"snapshots/{name[:5]}/{name[5:]}.snapshot", b"damaged")
        return {"planUUID": plan, "relativePath": record["relativePath"], "creationDate": date, "volumes": disks}

    def plan_json(self, disks):
        options = self.options
        days = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"]
        plan = {"planUUID": self.plan, "name": "Old plan", "active": True, "threadCount": 2, "cpuUsage": 100}
        plan |= {"scheduleJSON": {"type": "Manual", "everyHours": 1, "minutesAfterHour": 0, "daysOfWeek": days}}
        plan |= {"retainAll": False, "retainHours": 24, "retainDays": 30, "retainWeeks": 52, "retainMonths": 60}
        plan |= dict.fromkeys(("useAPFSSnapshots", "keepDeletedFiles", "wakeForBackup", "preventSleep", "notifyOnError",
                               "notifyOnSuccess", "pauseOnBattery", "includeNewVolumes", "useBuzhash"), False)
        plan |= {"transferRateJSON": {"enabled": False, "maxKBPS": 100, "scheduleType": "Always", "daysOfWeek": days,
                                      "startTimeOfDay": "08:00", "endTimeOfDay": "17:00"}}
        plan |= {"excludedNetworkInterfaces": [], "excludedWiFiNetworkNames": [], "emailReportJSON": {"when": "never"}}
        plan |= {"noBackupsAlertDays": 5, "excludeRules": ["*.excluded"], "skipTMExcludes": False}
        plan |= {"blobStorageClass": options.storage_class, "filesOption": 1 if options.all_drives else 2}
        plan["selectedKeys"] = [f"{disk}:{path}" for disk in disks for path in options.select or ["/"]]
        plan["encryption_password"] = "nobody may see this"
        if options.share:
            plan |= {"smbPath": options.share, "smbUsername": "anna", "smbPassword": "nobody may see this, too"}
        return plan


def write_kiv60(options):
    location = os.path.abspath(options.location)
    plan = options.uuid or find_set(location, "snapshots")
    is_new = not (plan and os.path.exists(f"{location}/{plan}"))
    writer = SnapshotWriter(location, plan or str(uuid.uuid4()).upper(), options)
    if is_new:
        writer.start()
    names = glob.glob(f"{glob.escape(location)}/{writer.plan}/snapshots/*/*.snapshot")
    dates = [int("".join(name.removesuffix(".snapshot").split("/")[-2:])) for name in names]
    return writer.snapshot(next_date(options, max(dates, default=0)))


# ---- A user's library of version 5, in HOME/Library/Kiv ----


def write_library(options):
    """Returns the body of the request that imports it."""
    library = f"{os.path.abspath(options.home)}/Library/Kiv"
    computers, secrets = {}, {}
    for url, computer in options.target:
        target = str(uuid.uuid4()).upper()
        computers[target], secrets[target] = computer, {"password": "the target's password"}
        schedule = {"type": 1, "numberOfHours": 1, "minutesAfterHour": 0, "backupHour": 7, "pauseDuringWindow": True}
        about = {"uuid": target, "endpointDescription": escape(url), "useS3IA": False}
        hour = (time.localtime().tm_hour + 12) % 24  # no test waits for its end
        schedule |= {"pauseFromHour": hour, "pauseToHour": (hour + 1) % 24}
        about |= {"targetSchedule": schedule, "budgetEnabled": True}
        about |= {"budgetDollars": 12.5, "budgetGB": 500}
        about |= {"runPreflightScript": False, "preflightScript": "/not/to/be/run"}
        about |= {"runPostflightScript": False, "postflightScript": "/not/to/be/run"}
        write(f"{library}/config/targets/{target}.target", plistlib.dumps(about, fmt=plistlib.FMT_BINARY))
        location = urlsplit(url).path
        if url.startswith("file:") and os.path.exists(f"{location}/{computer}"):
            for bucket in open_buckets(location, computer, options.password):
                write_cached_pack_set(bucket, f"{library}/cache.noindex/{target}/{computer}/packsets")
    config = {"preventSleepDuringBackup": True, "growlOnSuccessfulBackup": True, "thinBackups": True}
    config |= {"selectedThrottleIndex": 2, "throttleKBPS": 700, "pauseOnBattery": True, "emailEnabled": True}
    config |= {"emailErrorsOnly": True, "emailAuthenticationType": 4, "emailFromAddress": "anna@example.com"}
    config |= {"emailToAddress": "otto@example.com", "emailSubject": "Tom &amp; Jerry"}
    config |= {"emailSMTPHostname": "127.0.0.1", "emailSMTPPort": 587, "emailUseTLS": True, "emailUsername": "anna"}
    config |= dict.fromkeys(("useSpecificNetworkInterfaces", "useSpecificWirelessNetworks"), options.networks)
    write(f"{library}/config/app_config.plist", plistlib.dumps(config | {"computerUUIDsByTargetUUID": computers}))
    interface = {"bsdName": "en0", "displayName": "Wi-Fi", "interfaceType": "IEEE80211"}
    write(f"{library}/config/kivnetworkinterfaces.json", [interface])
    write(f"{library}/config/wirelessnetworks.json", ["at home"])
    history = [{"version": version, "install_date": f"{year}-01-02 03:04:05 +0000"}
               for version, year in (("5.2.1", 2016), ("5.20.1", 2020))]
    write(f"{library}/app_info.json", {"app_version": "5.20.1", "app_version_history": history})
    passwords = dict.fromkeys(computers.values(), options.password)
    return {"username": "anna", "homeDirectory": os.path.abspath(options.home), "secretsByTargetUUID": secrets,
            "encryptionPasswordsByComputerUUID": passwords, "smtpPassword": "the mail server's password"}


def write_cached_pack_set(bucket, directory):
    """The index of a bucket's trees, as a local database."""
    os.makedirs(directory, exist_ok=True)
    rows = [(name, os.path.basename(path)[:40], *place) for name, (path, *place) in bucket.packed["trees"].items()]
    with sqlite3.connect(f"{directory}/{bucket.uuid}-trees.db") as database:
        database.executescript("""
            CREATE TABLE packs (pack_sha1 TEXT NOT NULL PRIMARY KEY, pack_set_name TEXT NOT NULL);
            CREATE TABLE pack_index_entries (object_sha1 TEXT NOT NULL PRIMARY KEY, pack_sha1 TEXT NOT NULL,
                                             offset INTEGER NOT NULL, length INTEGER NOT NULL);
            CREATE TABLE packset_schema (version INTEGER NOT NULL PRIMARY KEY);
            CREATE INDEX pack_index_entries_pack_sha1 ON pack_index_entries (pack_sha1);
            INSERT INTO packset_schema VALUES (1);""")
        database.executemany("INSERT INTO pack_index_entries VALUES (?, ?, ?, ?)", rows)
        packs = {(pack, f"{bucket.uuid}-trees") for _, pack, *_ in rows}
        database.executemany("INSERT INTO packs VALUES (?, ?)", packs)
    database.close()


# ---- The maker's other product: its application-support directory ----


def write_vumsuite(options):
    """Secrets are in the envelope "KIVO". Their keys are locked like a dat file, under another header."""
    directory, plan, store = os.path.abspath(options.directory), str(uuid.uuid4()).upper(), str(uuid.uuid4()).upper()
    master = os.urandom(96)
    keys = {"encryptionKey": master[:32], "hmacKey": master[32:64]}
    write(f"{directory}/secrets/encrypted_secrets_keyset.dat", lock(KEY_SET_HEADER, master, options.key_password))
    secrets = {"account": "the account's password", f"{store}_secret_access_key": "an access key"}
    if options.password:
        secrets["encryption"] = options.password
    for name, secret in secrets.items():
        write(f"{directory}/secrets/{name}.secret", encrypt(keys, secret.encode()))

    sources = list(map(os.path.abspath, options.source))
    disks = ["/", *(str(uuid.uuid4()).upper() for _ in sources)]  # the first volume's identifier, and one more volume
    volumes = {disk: {"name": os.path.basename(path), "mountPoint": path, "included": path != "/not/included"}
               for disk, path in zip(disks, [*sources, "/not/included"])}
    shares = {path: {"path": path, "username": "anna", "password": "the share's password"} for path in options.share}
    about = {"uuid": plan, "name": "My plan", "pauseOnBattery": True, "preventSleep": True, "thinCommits": options.thin}
    about |= {"retentionMonths": options.months, "throttleEnabled": True, "throttleKBPS": 700, "parallelism": 4}
    about |= {"excludedNetworkInterfaces": [{"bsdName": "en7", "displayName": "Phone", "interfaceType": "Ethernet"}]}
    about |= {"excludedWiFiNetworkNames": ["on the train"], "backupPlanVolumesByDiskIdentifier": volumes}
    about |= {"includeNewVolumes": False, "networkSharesByDiskIdentifier": shares, "exclusionsAreDefaults": False}
    about["slashedIgnoredRelativePathArraysByDiskIdentifier"] = {disk: ["/ignored/"] for disk in [*disks, *shares]}
    about["exclusions"] = [{"type": kind, "text": f"excluded {kind}"} for kind in range(1, 8)]
    write(f"{directory}/plans/{plan}/{plan}.plan.json", about)
    schedule = {"scheduleType": options.schedule, "hourOfDay": 7}
    schedule = {"backupPlanUUID": plan, "storeUUID": store, "scheduleJSON": schedule}
    write(f"{directory}/backup_plan_schedules/{plan}.json", schedule)
    account = {"accountEmailAddress": "anna@example.com", "accountUUID": str(uuid.uuid4()).upper()}
    write(f"{directory}/app_config.json", account | {"bucketName": "bucket", "accessKeyId": "key", "logLevel": 3})
    return {"planUUID": plan}


# ---- Self-test ----


def listing(source):
    """What a backup of a folder has to bring back, by path."""
    found = {}

    def add(path, full):
        status = os.lstat(full)
        content = None
        if stat.S_ISLNK(status.st_mode):
            content = os.readlink(os.fsencode(full))
        elif stat.S_ISDIR(status.st_mode):
            for name in names_in(full):
                add(f"{path}/{name}", f"{full}/{name}")
        else:
            content = read(full)
        found[path] = status.st_mode, status.st_uid, status.st_mtime_ns, content, attributes(full)[0]

    add("", source) if os.path.isdir(source) else add("/.", source)
    return found


def stored_listing(bucket, commit):
    return {path: (node["mode"], node["uid"], node["mtime_sec"] * 10**9 + node["mtime_nsec"], content, values)
            for path, node, content, values, _ in bucket.files(commit)}


# Each line is a set, with a backup for each part between the bars. Together they have every variant of the format.
KIV5_SETS = """
    --keys 0 --commit 2 --tree 10 --head line | --commit 3 --tree 11 --head bare | --commit 4 --tree 12 --compression 1
    --keys 1 --commit 5 --tree 14 --packs noindex,count4 --settings encrypted | --commit 7 --tree 15 --second-parent
    --keys 2 --commit 7 --tree 16 --objects objects/0 --old-excludes | --commit 8 --tree 17 --objects objects/2
    --keys 2 --commit 9 --tree 18 --packs noindex --packed 0 | --commit 10 --tree 19 --objects objects2/1 --packs odd
    --keys 3 --settings binary --packs texts,twice,odd --stray | --incomplete --failed /x denied --missing s*l
    --keys 3 --settings encrypted --type 2 --packs texts,twice,odd | --packs count4
    --keys 0 --type 2 --packed 0 --tree 17 --commit 8 | --packed 1000000
    --keys 1 --type 3 --packs noindex,odd | --packed 0
"""
KIV60_SETS = """
    --tree 1 --objects blobs | --tree 2 --objects objects --damaged
    --tree 3 --objects objects --storage-class GLACIER --password p\u00e4ss | --date 1800000000 --archived --imported X
    --tree 3 --objects objects --uuid 01234567-0123-0123-0123-0123456789AB-glacier --all-drives | --share //host/share
"""


def call(*words):
    return run(parse(list(map(str, words))))


def refuses(*words):
    try:
        call(*words)
    except ValueError:
        return True
    return False


def test_kiv5(location, source, line):
    file, expected = f"{source}/directory/small", []
    for part in line.split("|"):
        with open(f"{source}/directory/a", "a") as changed:
            changed.write("more")
        made = call("kiv5", location, source, file, "--password", "p\u00e4ss", "--piece", 100_000, *part.split())
        expected.insert(0, listing(source))
        if "--missing" in part:
            del expected[0]["/directory/small"]
    buckets = {bucket.uuid: bucket for bucket in open_buckets(location, made["computerUUID"], "p\u00e4ss")}
    folder, single = (buckets[about["bucketUUID"]] for about in made["buckets"])
    assert [stored_listing(folder, commit) for commit in folder.commits()] == expected
    assert [stored_listing(single, commit) for commit in single.commits()] == [listing(file)] * len(expected)
    assert next(folder.commits())["sha1"] == made["buckets"][0]["commits"][0]["sha1"]
    assert refuses("read5", location, "--password", "wrong")


def test_kiv5_chain(location, source):
    """Commits that are missing, changed, damaged or taken over."""
    password = "--password", "p"
    call("kiv5", location, source, *password, "--backups", 5)
    call("kiv5", location, source, *password, "--lost")
    call("kiv5", location, source, *password, "--change", "a", "uid=70000", "--change", "a", "acl=!#acl 1")
    found = call("read5", location, *password)
    (bucket,) = open_buckets(location, find_set(location, "computerinfo"), "p")
    assert [len(commits) for commits in found.values()] == [1]
    changed = {path: (node["uid"], acl) for path, node, *_, acl in bucket.files(next(bucket.commits()))}
    assert changed["/directory/a"] == (70000, b"!#acl 1")

    other = f"{location}/directory"
    call("kiv5", other, source, f"{source}/directory", *password, "--backups", 4, "--migrated", "half")
    found = call("read5", other, *password)
    migrated = BackupSet(f"{other}/{find_set(other, 'computerinfo')}", "p")
    assert len(migrated.record_paths()) == 4 + 2 and len(migrated.paths("backupfolder.json")) == 1
    call("kiv5", other, source, *password, "--head", "none", "--migrated", "whole")
    assert len(migrated.record_paths()) == 4 + 4 and len(migrated.paths("backupfolder.json")) == 2
    assert {migrated.record(path)["kiv5TreeBlobKey"]["sha1"] for path in migrated.record_paths()} == {
        commit["treeBlobKey"]["sha1"] for commits in found.values() for commit in commits}
    assert call("read5", other, *password) == found
    call("kiv5", other, source, *password, "--head", "none", "--damaged-keys")
    assert refuses("read5", other, *password)


def test_kiv60(location, source, line):
    for part in line.split("|"):
        made = call("kiv60", location, source, f"{source}/directory", "--packed", 1000, *part.split(),
                    *(["--password", "p\u00e4ss"] if "--password" in line else []))
        stored = BackupSet(f"{location}/{made['planUUID']}", "p\u00e4ss")
        snapshot = json.loads(uncompress(stored.plain(stored.file(made["relativePath"]))))
        for volume in snapshot["snapshotVolumesByDiskIdentifier"].values():
            assert list(stored.compare(volume["node"], volume["mountPoint"])) == []


def test_settings(temp, source):
    computer = call("kiv5", f"{temp}/location", source, "--password", "p")["computerUUID"]
    body = call("library", temp, "--target", f"file://{temp}/location", computer, "--password", "p")
    assert body["encryptionPasswordsByComputerUUID"] == {computer: "p"}
    (cached,) = glob.glob(f"{temp}/Library/Kiv/cache.noindex/*/{computer}/packsets/*-trees.db")
    with sqlite3.connect(cached) as database:
        count = database.execute("SELECT COUNT(*) FROM pack_index_entries").fetchone()[0]
    assert count == 4  # a commit and three trees

    call("vumsuite", f"{temp}/other", source, "--password", "p", "--key-password", "k")
    master = unlock(KEY_SET_HEADER, read(f"{temp}/other/secrets/encrypted_secrets_keyset.dat"), "k")
    keys = {"encryptionKey": master[:32], "hmacKey": master[32:64]}
    assert decrypt(keys, read(f"{temp}/other/secrets/encryption.secret")) == b"p"


def selftest():
    # The same keys as OpenSSL makes.
    assert crypto_key(b"password")[1].hex() == "b7b4372cdfbcb3d16a2631b59b509e94"
    assert crypto_key(b"password", b"12345678")[1].hex() == "390991f7685041acd09190923e34edbc"
    tests = [(test_kiv5, line) for line in KIV5_SETS.strip().splitlines()]
    tests += [(test_kiv60, line) for line in KIV60_SETS.strip().splitlines()]
    for test, *line in [*tests, (test_kiv5_chain,), (test_settings,)]:
        print(test.__name__, *map(str.strip, line), flush=True)
        with tempfile.TemporaryDirectory() as temp:
            backupset.make_source(f"{temp}/Photos (old) [2]")
            test(f"{temp}/location" if test != test_settings else temp, f"{temp}/Photos (old) [2]", *line)


# ---- The command line ----


def parse(words):
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    commands = parser.add_subparsers(dest="command", required=True)
    kiv5, kiv60, read5, records5 = map(commands.add_parser, ("kiv5", "kiv60", "read5", "records5"))
    for command in kiv5, kiv60, read5, records5:
        command.add_argument("location", metavar="LOCATION")
        command.add_argument("--uuid", help="of the set: needed when LOCATION has several, or for another new one")
        command.add_argument("--password", required=command != kiv60)
    for command in kiv5, kiv60:
        command.add_argument("source", metavar="SOURCE", nargs="+")
        command.add_argument("--date", type=int, help="seconds since 1970; now")
        command.add_argument("--incomplete", action="store_true")
        command.add_argument("--failed", nargs=2, action="append", default=[], metavar=("PATH", "MESSAGE"))

    add = kiv5.add_argument_group("the computer and its buckets, when they are new").add_argument
    add("--keys", type=int, choices=[0, 1, 2, 3], default=3, help="the version of the dat file; 0: there is none")
    add("--stray", action="store_true", help="settings of a bucket that are no property list")
    add("--settings", choices=["xml", "binary", "encrypted"], default="xml")
    add("--old-excludes", action="store_true", help="the other form of exclusions, and no storage type 1")
    add("--type", type=int, choices=[1, 2, 3], default=1, help="storage type: 2 vault, 3 class GLACIER of S3")
    add = kiv5.add_argument_group("the backup").add_argument
    add("--commit", type=int, choices=[2, 3, 4, 5, 7, 8, 9, 10, 12], default=12, help="version")
    add("--tree", type=int, choices=[10, 11, 12, *range(14, 20), 22], default=22, help="version")
    add("--compression", type=int, choices=[0, 1, 2], default=2, help="at most, as far as the versions know it")
    add("--head", choices=["Y", "line", "bare", "none"], default="Y", help="what follows the digits; none: no backup")
    add("--piece", type=int, default=40_000_000, help="files are cut into pieces of this size")
    add("--packed", type=int, default=65536, help="larger blobs are stored alone")
    add("--objects", choices=OBJECT_DIRECTORIES, default=OBJECT_DIRECTORIES[0], help="where; with its levels")
    add("--packs", type=lambda words: words.split(","), default=[], metavar="WORD,...",
        help="noindex; count4: a count of 4 bytes; texts: records with both texts; twice: objects in two packs, and "
        "one twice in a pack; odd: also a pack without objects, and one whose index has no bytes")
    add("--backups", type=int, default=1, help="so many commits of the same content, a day apart")
    add("--second-parent", action="store_true")
    add("--lost", action="store_true", help="the commit itself is missing")
    add("--missing", metavar="NAME", help="files whose data could not be stored (tree versions from 18)")
    add("--change", nargs=2, action="append", default=[], metavar=("NAME", "FIELD=VALUE"),
        help="a field of the nodes and trees of some files: uid=70000, st_ino=0, acl=TEXT")
    add("--migrated", choices=["half", "whole"], help="add what the first run after taking the set over leaves")
    add("--damaged-keys", action="store_true", help="add a damaged dat file of version 3, as the last thing")

    add = kiv60.add_argument
    add("--storage-class", default="STANDARD", help="of a new set")
    add("--tree", type=int, choices=[1, 2, 3], default=3, help="version")
    add("--packed", type=int, default=256_000, help="larger blobs are stored alone")
    add("--objects", choices=["blobs", "objects"], default="blobs", help="where")
    add("--disk", action="append", help="the disk identifier of each SOURCE")
    add("--archived", action="store_true")
    add("--imported", metavar="BUCKET", help="the snapshot came from this bucket of version 5")
    add("--damaged", action="store_true", help="add a damaged snapshot, a second younger")
    add("--all-drives", action="store_true", help="what the plan inside selects, in place of paths")
    add("--select", action="append", metavar="PATH", help="what it selects of each volume; all")
    add("--share", metavar="//HOST/SHARE", help="the network share of the plan")

    library = commands.add_parser("library")
    library.add_argument("home", metavar="HOME")
    library.add_argument("--target", nargs=2, action="append", default=[], metavar=("URL", "COMPUTER"))
    library.add_argument("--password", required=True, help="of all sets")
    library.add_argument("--networks", action="store_true", help="back up in some networks only")

    vumsuite = commands.add_parser("vumsuite")
    vumsuite.add_argument("directory", metavar="DIRECTORY")
    vumsuite.add_argument("source", metavar="SOURCE", nargs="+")
    vumsuite.add_argument("--password", help="for encryption; none: the account's counts")
    vumsuite.add_argument("--key-password", required=True, help="of the secrets' keys: fixed text and serial number")
    vumsuite.add_argument("--share", action="append", default=[], metavar=r"\\HOST\SHARE")
    vumsuite.add_argument("--thin", action="store_true", help="thin old backups")
    vumsuite.add_argument("--months", type=int, default=60, help="how long backups are kept; 0: for ever")
    vumsuite.add_argument("--schedule", type=int, choices=[1, 2, 3], default=1, help="1 manual, 2 hourly, 3 daily")
    commands.add_parser("selftest")
    return parser.parse_args(words)


def run(options):
    return {"kiv5": write_kiv5, "kiv60": write_kiv60, "read5": read_kiv5, "records5": read_records5,
            "library": write_library, "vumsuite": write_vumsuite}[options.command](options)


def main():
    sys.setrecursionlimit(10_000)  # directories may be nested deeper than functions usually are
    options = parse(sys.argv[1:])
    if options.command == "selftest":
        return selftest()
    try:
        print(json.dumps(run(options), indent=2))
    except (OSError, ValueError) as error:
        sys.exit(f"earliersets.py: {error}")


if __name__ == "__main__":
    main()
