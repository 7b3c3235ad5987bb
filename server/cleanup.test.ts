/*
 * Drives the hourly cleanup and the operator's commands and checks what they leave in the records.
 * Tests of the cleanup write through test devices, move the clock core.fate.now by hand and count
 * rows, so their numbers follow from the time limits in cleanup.ts. Tests of the commands keep
 * records.db in a temporary folder, because a command opens that file itself, at times while a
 * core has it open as well. Such a core notices the change at its next recheck.
 */
import { createHash } from "node:crypto";
import { mkdir, mkdtemp, readdir, rm, stat } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { Readable } from "node:stream";
import { afterEach, beforeEach, expect, it } from "vitest";
import { clockOfRevision, mayBeSetBack, revisionId } from "../shared/account/revision-names";
import { wasSetBack } from "../shared/account/share-records";
import { BlobFiles } from "./blobs/blob-files";
import { cleanUp } from "./cleanup";
import { COMMANDS, takeUpBackup } from "./commands";
import type { Mail } from "./mail/mail";
import { createRealWorld } from "./ports";
import { openRecords } from "./records/database";
import { REVISION_BYTES } from "./records/stream-records";
import { createTestCore, createTestVault, TEST_PASSWORD, type TestCore, TestDevice } from "./test-core";
import { ROOT, TestPerson } from "./test-shares";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/**
 * The spread draws all steps at once, without which a generator would do none of its work. Nothing
 * else gets a turn between the steps of one pass.
 */
const tidy = (core: TestCore) => cleanUp({ ...core, inTurns: async (steps) => void [...steps] });

/**
 * The table's name becomes part of the SQL, as SQLite binds values but no names, so pass fixed
 * names here. pluck gives the bare number instead of a row.
 */
const count = (core: TestCore, table: string) =>
  core.database.prepare(`SELECT count(*) FROM ${table}`).pluck().get() as number;

it("keeps what devices have, what was just replaced, and the last revisions of each path", async () => {
  const core = createTestCore();
  const { connect } = createTestVault(core);
  const [one, two] = [connect("one"), connect("two")];
  // The inner store runs first, so b.md is there before a.md. This write of the second device
  // becomes the oldest revision of a.md.
  const early = two.put("a.md", one.store("b.md", null, "b"), "early");
  if (early.type !== "file-revision-ack") throw new Error("refused");
  let base = early.revId;
  // Each edit is based on the one before, which gives a.md 701 revisions. With b.md that makes 702
  // contents, and all stay at first because none was replaced more than a day ago.
  for (let edit = 0; edit < 700; edit++) base = one.store("a.md", base, `edit ${edit}`);
  await tidy(core);
  expect(count(core, "contents")).toBe(702);
  // Two days are past the limit for replaced contents, so just the current text of both files
  // stays. Of the 701 revisions of a.md, 201 lie beyond the last 500. One of them is the second
  // device's, so 200 go and 502 of 702 are left.
  core.fate.now += 2 * DAY;
  await tidy(core);
  expect(count(core, "contents")).toBe(2);
  // The last 500, the other device's last, and the one of the other file.
  expect(count(core, "revisions")).toBe(502);
  // The bound leaves about 1,195 bytes for each of the 502 revisions, so usage has to shrink
  // together with the rows.
  expect(core.streams.usedBytes(1)).toBeLessThan(600_000);
  // The second device repeats its write, as after a lost answer. It must hear the old revId again,
  // which is why a device's last revision outlives the limit of 500.
  const again = { baseRevId: null, clientSeq: 1, encryptedMeta: "meta 1" };
  expect(two.put("a.md", null, "early", again)).toMatchObject({ type: "file-revision-ack", revId: early.revId });
  const { sessionToken } = core.accounts.login({ email: "anna@example.org", password: TEST_PASSWORD }, "here");
  expect(connect("three", { accountSessionToken: sessionToken }).frames[0]).toMatchObject({
    revisions: [{ path: "b.md" }, { path: "a.md" }],
  });
});

it("takes away blobs that nobody has referred to for a month, and all of a vault that is gone", async () => {
  const core = createTestCore();
  const { userId, vaultId, connect } = createTestVault(core);
  const device = connect("one");
  const [used, unused] = ["a".repeat(64), "b".repeat(64)];
  // A blob has bytes in the blob store and a record in its stream. The cleanup takes the record
  // first, then sweeps bytes that have none.
  for (const hash of [used, unused]) {
    await core.blobs.write(1, hash, 1, (async function* () {})());
    core.streams.addBlob(1, hash, 1, core.fate.now);
  }
  device.put("a", null, null, { deleted: false, blobRef: `vaults/${vaultId}/${used}`, blobSize: 1 });
  // 29 days are within the 30 that an unreferenced blob gets, and two more make 31. The used blob
  // stays even then, because a revision refers to it.
  core.fate.now += 29 * DAY;
  await tidy(core);
  expect(count(core, "blobs")).toBe(2);
  core.fate.now += 2 * DAY;
  await tidy(core);
  expect(await Promise.all([used, unused].map(async (hash) => (await core.blobs.read(1, hash)) !== null))).toEqual([
    true,
    false,
  ]);

  for (let more = 0; more < 300; more++) device.store(`${more}.md`, null, "text");
  core.vaults.remove(userId, vaultId);
  await tidy(core);
  // An upload may end after its vault is gone. Its record must not be taken, or the count of blobs
  // would be 1.
  core.streams.addBlob(1, unused, 1, core.fate.now);
  const left = ["streams", "revisions", "heads", "contents", "blobs"].map((table) => count(core, table));
  expect(left).toEqual([0, 0, 0, 0, 0]);
  expect(await core.blobs.read(1, used)).toBeNull();
});

// No cleanup runs here: room is made when a write meets a full account. After 2 minutes nothing is
// old enough, after 4 Anna's replaced text is past its 3 minutes, and after 4 hours more the
// replaced blob is past its 3 hours.
it("makes room in a full account of what was replaced there some time ago, and in no other", () => {
  const core = createTestCore();
  const { vaultId, connect } = createTestVault(core);
  const [anna, bert] = [connect("one"), createTestVault(core, "vault-2", "bert@example.org").connect("two")];
  const [used, replaced, unused] = ["a", "b", "c"].map((letter) => letter.repeat(64)) as [string, string, string];
  for (const hash of [used, replaced, unused]) core.streams.addBlob(1, hash, 1000, core.fate.now);
  const blobOf = (hash: string) => ({ deleted: false, blobRef: `vaults/${vaultId}/${hash}`, blobSize: 1000 });
  const first = anna.put("scan.pdf", null, null, blobOf(replaced));
  anna.put("scan.pdf", first.type === "file-revision-ack" ? first.revId : null, null, blobOf(used));
  // Two texts for each device make 4 contents, one of them replaced in each account.
  for (const device of [anna, bert]) device.store("a.md", device.store("a.md", null, "one"), "two");
  const fill = core.database.prepare("UPDATE streams SET used_bytes = ? WHERE stream_id = 1");
  // Usage is set to 20 GiB before each write, so room that an earlier call made doesn't count for
  // the next. The time in the path makes each write a new file.
  const whatIsLeft = () => {
    fill.run(20 * 1024 ** 3);
    core.fate.now += 2 * MINUTE;
    const { type } = anna.put(`${core.fate.now}.md`, null, "more");
    return [type, count(core, "contents"), count(core, "blobs")];
  };
  expect(whatIsLeft()).toEqual(["error", 4, 3]);
  // 3 and not 2, since Bert's replaced text stays. What Anna's frees is too little for the new
  // file.
  expect(whatIsLeft()).toEqual(["error", 3, 3]);
  core.fate.now += 4 * HOUR;
  // The first revision of the one that nobody has referred to may still come.
  expect(whatIsLeft()).toEqual(["file-revision-ack", 4, 2]);
  expect([used, replaced, unused].map((hash) => core.streams.blobSize(1, hash))).toEqual([1000, undefined, 1000]);
});

it("takes away what was in a folder that is no longer shared, and nothing of the others", async () => {
  const core = createTestCore();
  const anna = new TestPerson(core, "anna");
  anna.share();
  const metadata = { encryptedMetadataB64: "AAAA", keyGeneration: 1, acknowledgeAllMembersGainAccess: true };
  core.shares.addRoot(anna.userId, "share-1", { rootScopeId: `${ROOT}0`, ...metadata });
  const device = anna.connect();
  for (let file = 0; file < 300; file++) device.store(`${file}`, null, "text");
  device.put("kept", null, "kept", { rootScopeId: `${ROOT}0` });
  core.shares.removeRoot(anna.userId, "share-1", ROOT);
  // The clock jumps between two runs because files that are no longer shared are dealt with as of
  // the time of a run, while contents go a day after they were replaced.
  await tidy(core);
  core.fate.now += 2 * DAY;
  await tidy(core);
  expect([count(core, "heads"), count(core, "contents")]).toEqual([1, 1]);
});

/**
 * These hooks stand at the top level, so each test in the file gets a fresh folder, those above
 * included.
 */
let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-server-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

it("removes an account, lets one in, and says what it doesn't know", async () => {
  const core = createTestCore({ database: openRecords(path.join(folder, "records.db")) });
  const { sessionToken, connect } = createTestVault(core);
  const device = connect("one");
  core.database.prepare("UPDATE accounts SET sync_authorised = 0").run();
  expect(() => connect("two")).toThrow("waits to be let in");
  const mails: Mail[] = [];
  // The capital letter does no harm, as the command normalises the address. A mail goes out
  // because the account was still waiting.
  await COMMANDS["admit"]!(folder, "Anna@example.org", (mail) => mails.push(mail));
  expect(mails).toMatchObject([{ to: "anna@example.org" }]);
  connect("two");
  await COMMANDS["remove"]!(folder, "anna@example.org");
  // The command used its own connection to the file, so the open device is closed once the core
  // looks at the records again.
  core.lines.recheck();
  expect(device.closed).toBe("session_invalid");
  expect(() => core.accounts.authorise(sessionToken)).toThrow("sign in");
  // The command just disowns the stream. Its rows go with the next cleanup.
  await tidy(core);
  expect(count(core, "streams")).toBe(0);
  await expect(COMMANDS["remove"]!(folder, "anna@example.org")).rejects.toThrow("no account");
  await expect(COMMANDS["admit"]!(path.join(folder, "none"), "a")).rejects.toThrow("No server");
  core.database.close();
});

it("removes what an account shares, and takes it out of what others share", async () => {
  const core = createTestCore({ database: openRecords(path.join(folder, "records.db")) });
  const [anna, bert] = [new TestPerson(core, "anna"), new TestPerson(core, "bert")];
  anna.share("share-1");
  bert.share("share-2");
  for (const [owner, guest, share] of [
    [anna, bert, "share-1"],
    [bert, anna, "share-2"],
  ] as const) {
    core.invitations.accept(guest.userId, owner.invite(guest, "editor", share));
  }
  const device = bert.connect();
  device.store("a", null, "text");
  await COMMANDS["remove"]!(folder, anna.email);
  core.recheck();
  expect(device.closed).toBe("membership_ended");
  await tidy(core);
  expect([count(core, "streams"), count(core, "contents")]).toEqual([2, 0]);
  // Share-1 went with its owner. Share-2 stays with Bert alone and needs a new key, since a member
  // has left.
  expect(core.shares.list(bert.userId, null).shareSpaces).toMatchObject([
    { shareSpaceId: "share-2", memberCount: 1, keyState: { status: "rotation-required" } },
  ]);
  core.database.close();
});

it("gives no number of a key or revision twice after a backup was restored, nor once the same copy is", async () => {
  const restoredAt = async (now: number) => {
    const core = createTestCore();
    const anna = new TestPerson(core, "anna");
    anna.share();
    // Called directly rather than through the command, so that the test can set the time of
    // restoring.
    await takeUpBackup(core.database, async () => true, { ...createRealWorld(), now: () => now });
    const { nextGeneration } = core.rotations.prepare(anna.userId, "share-1");
    const { clock } = core.streams.clock(1)!;
    core.database.close();
    return { key: nextGeneration, revision: revisionId(clock, "x".repeat(16)) };
  };
  const before = { key: 1, revision: revisionId(1, "x".repeat(16)) };
  const first = await restoredAt(1000 * DAY);
  // Each call starts from a fresh core in the same state, so this stands for the same copy being
  // restored again a minute later. Its numbers must be clear of the first ones, too.
  const second = await restoredAt(1000 * DAY + MINUTE);
  for (const [last, next] of [[before, first] as const, [first, second] as const]) {
    expect(wasSetBack(last.key, next.key)).toBe(true);
    expect(mayBeSetBack(last.revision, next.revision)).toBe(true);
  }
});

it("writes a backup that nobody else can read, into whatever folder", async () => {
  createTestCore({ database: openRecords(path.join(folder, "records.db")) }).database.close();
  const bytes = Buffer.from("sealed");
  const hash = createHash("sha256").update(bytes).digest("hex");
  await new BlobFiles(path.join(folder, "blobs")).write(1, hash, bytes.length, Readable.from([bytes]));
  const backup = path.join(folder, "backup");
  // The folder is there already and others may read it, so privacy has to come from the rights of
  // what is put inside.
  await mkdir(backup, { mode: 0o755 });
  await COMMANDS["backup"]!(folder, backup);
  const rights = (await readdir(backup)).map(async (name) => {
    // The mask keeps the bits of group and others: 0o600 gives 0, while 0o644 would give 0o044.
    const { mode } = await stat(path.join(backup, name));
    return [name, mode & 0o077];
  });
  expect(await Promise.all(rights)).toEqual([
    ["blobs", 0],
    ["records.db", 0],
  ]);
});

it("goes on from a backup that was made while it ran, and asks again for files that aren't in it", async () => {
  const core = createTestCore({ database: openRecords(path.join(folder, "records.db")) });
  const device = createTestVault(core).connect("one");
  const [kept, lost] = ["a", "b"].map((letter) => letter.repeat(64)) as [string, string];
  const bytes = Buffer.from("sealed");
  const hash = createHash("sha256").update(bytes).digest("hex");
  await new BlobFiles(path.join(folder, "blobs")).write(1, hash, bytes.length, Readable.from([bytes]));
  const known: Record<string, string> = {};
  // Both names get a record and a file in the vault, but bytes were written for the hash alone.
  for (const name of [hash, lost]) {
    core.streams.addBlob(1, name, bytes.length, 0);
    const answer = device.put(name, null, null, { deleted: false, blobRef: `vaults/vault-1/${name}`, blobSize: 6 });
    if (answer.type === "file-revision-ack") known[name] = answer.revId;
  }
  const backup = path.join(folder, "backup");
  await COMMANDS["backup"]!(folder, backup);
  // VACUUM INTO refuses a file that has something in it, so an earlier backup isn't overwritten.
  await expect(COMMANDS["backup"]!(folder, backup)).rejects.toThrow("can't be written");
  known[kept] = device.store(kept, null, "after the backup");
  core.database.close();

  await COMMANDS["restored"]!(backup, "");
  // Both revisions are in the copy, but one blob of 6 bytes counts, as the record without a file
  // was dropped.
  const restored = createTestCore({ database: openRecords(path.join(backup, "records.db")), seed: 1 });
  // The lost blob takes no room, or the account would be full once it has come again.
  expect(restored.streams.usedBytes(1)).toBe(2 * REVISION_BYTES + bytes.length);
  // It may have been signed out since.
  expect(() => new TestDevice(restored, device.subscribe)).toThrow("sign in");
  const { sessionToken } = restored.accounts.login({ email: "anna@example.org", password: TEST_PASSWORD }, "here");
  // The device says which revisions it has. The server asks for lost because its blob was
  // forgotten, and for kept because its revision came after the copy.
  const back = new TestDevice(restored, { ...device.subscribe, accountSessionToken: sessionToken, known });
  expect(back.frames).toMatchObject([{ type: "file-sync-ok", changes: [], missingLocal: [lost, kept] }]);
  expect(clockOfRevision(back.store("new", null, "new"))).toBeGreaterThan(1_000_000_000);
  restored.database.close();
});
