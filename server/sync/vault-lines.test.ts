/*
 * Lets test devices work on the vaults of a test core and checks the frames that they are given.
 * Each test builds a core of its own, so clocks and records start afresh. What a device sends
 * returns the answers to it, while its list of frames also gathers what others caused. A store
 * returns the id of the new revision, which the next store on that path names as its base. Time
 * and free space are set through the core's fate, and helpers shorten the frames to paths and
 * texts.
 */
import { describe, expect, it } from "vitest";
import { vaultCredential } from "../../shared/account/credentials";
import { clockOfRevision } from "../../shared/account/revision-names";
import { isVaultServerFrame, type VaultServerFrame } from "../../shared/account/vault-frames";
import { openRecords } from "../records/database";
import { createTestCore, createTestVault, TEST_VAULT_KEY, TestDevice } from "../test-core";

/**
 * Contents travel as base64. Null stays null, which is how a deletion shows in the expectations.
 */
const textOf = (encoded: string | null) => (encoded === null ? null : Buffer.from(encoded, "base64").toString());

/** What a device gets to know of files, shortened to what a test is about. */
function brief(frame: VaultServerFrame | undefined): unknown {
  // Each frame that is shortened is also checked for its form, so a test on its content fails on a
  // malformed frame too.
  expect(isVaultServerFrame(frame)).toBe(true);
  switch (frame?.type) {
    case "file-revision":
      return [frame.revision.path, textOf(frame.revision.encryptedContent)];
    case "file-revision-renamed":
      return [frame.fromRevision.path, frame.toRevision.path, textOf(frame.toRevision.encryptedContent)];
    // Gives null in last place both for a path that has no revision and for one whose head is a
    // deletion.
    case "file-revision-conflict":
      return ["conflict", frame.path, frame.current && textOf(frame.current.encryptedContent)];
    case "file-sync-catch-up":
      return frame.revisions.map(({ path, encryptedContent }) => [path, textOf(encryptedContent)]);
    case "file-sync-ok":
      return frame.missingLocal.length > 0 ? ["ok, missing", ...frame.missingLocal] : "ok";
    case "error":
      return frame.code;
    default:
      return frame?.type;
  }
}

const briefly = (frames: readonly VaultServerFrame[]) => frames.map(brief);

/** Everything that a device is given, which asks for page after page. */
function catchUp(device: TestDevice): readonly unknown[] {
  // Looks at the newest frame again after each ack. It stops once that is no page, which is the
  // closing frame when all went well.
  for (let page = device.frames.at(-1); page?.type === "file-sync-catch-up"; page = device.frames.at(-1)) {
    device.send({ type: "file-sync-catch-up-ack", vaultId: page.vaultId, catchUpId: page.catchUpId });
  }
  return briefly(device.frames);
}

describe("a put", () => {
  it("reaches the other devices, and replaces only the revision that it names", () => {
    const { connect } = createTestVault(createTestCore());
    const [one, two] = [connect("one"), connect("two")];
    const first = one.store("Road.md", null, "a");
    // The vault was empty when the second device connected, so it was told "ok" at once and hears
    // of the put as news.
    expect(briefly(two.frames)).toEqual(["ok", ["Road.md", "a"]]);
    const second = two.store("Road.md", first, "b");
    // The head is "b" by now. The put names the revision before it, so it is refused and brings
    // the head along.
    expect(brief(one.put("Road.md", first, "c"))).toEqual(["conflict", "Road.md", "b"]);
    const deletion = one.store("Road.md", second, null);
    // Whoever didn't know of the deletion learns of it first.
    expect(brief(two.put("Road.md", null, "d"))).toEqual(["conflict", "Road.md", null]);
    two.store("Road.md", deletion, "d");
    expect(brief(one.frames.at(-1))).toEqual(["Road.md", "d"]);
  });

  it("gets its first answer again when it comes again, and nothing new is stored", () => {
    const { connect } = createTestVault(createTestCore());
    const [one, two] = [connect("one"), connect("two")];
    // Fixes the counter and the meta, so that the second put is the same frame as the first.
    const sent = { clientSeq: 7, encryptedMeta: "same" };
    const answer = one.put("Road.md", null, "a", sent);
    if (answer.type !== "file-revision-ack") throw new Error("refused");
    // Moves the head on. Taken for a new put, the repeat would now end in a conflict, as it names
    // no base.
    two.store("Road.md", answer.revId, "b");
    const heard = two.frames.length;
    expect(one.put("Road.md", null, "a", sent)).toEqual(answer);
    // The repeat was answered to its sender alone.
    expect(two.frames).toHaveLength(heard);
    // A counter that starts over is no repeat.
    expect(brief(one.put("Road.md", null, "a", { ...sent, encryptedMeta: "other" }))).toEqual([
      "conflict",
      "Road.md",
      "b",
    ]);
  });

  it("may bring only what comes after the head's content, which the server puts together", () => {
    const { connect } = createTestVault(createTestCore());
    const [one, two] = [connect("one"), connect("two")];
    // Without capabilities this device can't be sent updates.
    const old = connect("old", { capabilities: [] });
    const isUpdate = true;
    // There is nothing yet that it could come after.
    expect(brief(one.put("Road.md", null, "a", { isUpdate }))).toEqual(["conflict", "Road.md", null]);
    const first = one.store("Road.md", null, "a");
    const update = { isUpdate, clientSeq: 7, encryptedMeta: "update" };
    // The head holds "a" and the update only "b". The device that takes updates hears "b", and the
    // old one hears "ab".
    const answer = one.put("Road.md", first, "b", update);
    expect([brief(answer), brief(two.frames.at(-1)), brief(old.frames.at(-1))]).toEqual([
      "file-revision-ack",
      ["Road.md", "b"],
      ["Road.md", "ab"],
    ]);
    expect(two.frames.at(-1)).toMatchObject({ revision: { isUpdate, parentRevId: first } });
    // Sent again, the update isn't appended a second time, or the head would read "abb" in the
    // conflict that follows.
    expect(one.put("Road.md", first, "b", update)).toEqual(answer);
    // Names the revision before the update. The conflict carries the whole content, although the
    // head came as an update.
    expect(brief(two.put("Road.md", first, "c", { isUpdate }))).toEqual(["conflict", "Road.md", "ab"]);
    // A device that connects later gets the contents put together, in a single page.
    expect(briefly(connect("three").frames)).toEqual([[["Road.md", "ab"]]]);
  });

  it("is refused while there is no room, and deletions go on", () => {
    const core = createTestCore();
    const device = createTestVault(core).connect("one");
    const base = device.store("Road.md", null, "a");
    core.fate.freeBytes = 500_000_000;
    core.fate.now += 1000;
    expect(brief(device.put("Other.md", null, "b"))).toBe("storageFull");
    // A put without content is a deletion, and it is acknowledged although the put before it was
    // refused.
    expect(brief(device.put("Road.md", base, null))).toBe("file-revision-ack");
  });
});

it("refuses what the disk has no room for, and keeps all else", () => {
  const core = createTestCore();
  const device = createTestVault(core).connect("one");
  const base = device.store("a", null, "a");
  const pages = core.database.pragma("page_count", { simple: true }) as number;
  // Lets the database grow by 10 pages at most. With pages of 4096 bytes that is 40,960 bytes, too
  // few for a text of 100,000 characters.
  core.database.pragma(`max_page_count = ${pages + 10}`);
  expect(brief(device.put("b", null, "b".repeat(100_000)))).toBe("storageFull");
  // The refused put must leave the database usable: a small one still fits under the same limit.
  const next = device.store("a", base, "A");
  // With the limit lifted, the file that was refused can be stored as if nothing had happened.
  core.database.pragma("max_page_count = 1000000");
  device.store("b", null, "b".repeat(100_000));
  expect(core.streams.head(1, "a")?.revId).toBe(next);
  // SQLite answers "ok" when it finds no damage in the file.
  expect(core.database.pragma("integrity_check", { simple: true })).toBe("ok");
});

it("stores what came together with something that has no room", () => {
  let store = () => {};
  // Keeps the work that is put off instead of running it, so that several puts wait together until
  // the test calls it.
  const core = createTestCore({ soon: (work) => (store = work) });
  const device = createTestVault(core).connect("one");
  const pages = core.database.pragma("page_count", { simple: true }) as number;
  core.database.pragma(`max_page_count = ${pages + 10}`);
  const file = { type: "file-revision-put", vaultId: "vault-1", baseRevId: null, deleted: false } as const;
  const put = (path: string, length: number) =>
    device.send({ ...file, path, clientSeq: 1, encryptedMeta: path, encryptedContent: "A".repeat(length) });
  // Each length is a multiple of four, as base64 without padding needs: 4 characters make 3 bytes,
  // and 200,000 make 150,000, more than the 10 pages hold at 4096 bytes each. The empty answers
  // show that nothing is stored yet.
  for (const [path, length] of Object.entries({ a: 4, b: 200_000, c: 4 })) expect(put(path, length)).toEqual([]);
  store();
  // Reads the variable anew, so that work put off during the first call runs as well.
  store();
  // The answers keep the order of the puts, and the refusal in the middle undoes neither
  // neighbour.
  expect(briefly(device.frames)).toEqual(["ok", "file-revision-ack", "storageFull", "file-revision-ack"]);
});

describe("a move", () => {
  // The counter is fixed and the metas follow from the paths, so two calls with the same arguments
  // send the same frame, which counts as a repeat.
  const move = (
    device: TestDevice,
    from: string,
    to: string,
    fromBaseRevId: string,
    toBaseRevId: string | null = null,
  ) =>
    device.send({
      type: "file-revision-rename",
      vaultId: "vault-1",
      fromPath: from,
      toPath: to,
      fromBaseRevId,
      toBaseRevId,
      clientSeq: 50,
      encryptedMeta: `to ${to}`,
      encryptedMetaDelete: `from ${from}`,
    })[0];

  it("takes the content along in one step, also when its answer got lost", () => {
    const { connect } = createTestVault(createTestCore());
    const [one, two] = [connect("one"), connect("two")];
    const base = one.store("a.md", null, "a");
    const answer = move(one, "a.md", "b.md", base);
    expect(move(one, "a.md", "b.md", base)).toEqual(answer);
    // The move is heard once although it was sent twice, as one frame that names both paths.
    expect(briefly(two.frames)).toEqual(["ok", ["a.md", "a"], ["a.md", "b.md", "a"]]);
    const moved = two.frames.at(-1);
    if (moved?.type !== "file-revision-renamed") throw new Error("not moved");
    // The new file and the deletion left behind both descend from the revision that was moved.
    expect([moved.toRevision.parentRevId, moved.fromRevision.parentRevId]).toEqual([base, base]);
    const lineage = { requestId: "r", path: "b.md", headRevId: moved.toRevision.revId, stopAtRevId: null };
    const [way] = two.send({ type: "file-revision-lineage-get", vaultId: "vault-1", ...lineage });
    // The way back from the new path leads to the revision under the old one. The head that was
    // asked about isn't among its own ancestors.
    expect(way).toMatchObject({ ancestors: [{ revId: base, parentRevId: null, deleted: false }] });
  });

  it("neither takes what isn't there nor replaces what it doesn't name", () => {
    const { connect } = createTestVault(createTestCore());
    const device = connect("one");
    const base = device.store("a.md", null, "a");
    device.store("b.md", null, "b");
    // Nothing was ever stored at the source, so the conflict names the source and has no current
    // revision.
    expect(brief(move(device, "c.md", "d.md", base))).toEqual(["conflict", "c.md", null]);
    // The move names no base for its target, which means that nothing should be there. The
    // conflict therefore names the target and brings its content.
    expect(brief(move(device, "a.md", "b.md", base))).toEqual(["conflict", "b.md", "b"]);
  });
});

describe("catching up", () => {
  it("brings what a device lacks in pages, and misses nothing that comes meanwhile", () => {
    const { connect } = createTestVault(createTestCore());
    const one = connect("one");
    const ids = ["a", "b", "c", "d", "e"].map((name) => one.store(name, null, name));
    // Of five files, "b" is known as it stands and "c" is suppressed. Knowing "e" as null doesn't
    // count as having it, so "a", "d" and "e" remain, which makes 3.
    const two = connect("two", { catchUpPageSize: 2, known: { b: ids[1]!, e: null }, suppressed: { c: ids[2]! } });
    expect(two.frames[0]).toMatchObject({ totalChanges: 3 });
    // The device waits with its first page unacknowledged, so this isn't sent to it as news. It
    // has to turn up in a later page.
    one.store("a", ids[0]!, "A");
    // Four revisions come although 3 were announced. "a" appears twice, since its old content had
    // gone out before the new one was stored.
    expect(catchUp(two)).toEqual([
      [
        ["a", "a"],
        ["d", "d"],
      ],
      [
        ["e", "e"],
        ["a", "A"],
      ],
      "ok",
    ]);
    one.store("f", null, "f");
    expect(brief(two.frames.at(-1))).toEqual(["f", "f"]);
  });

  it("goes on after the last page that was applied", () => {
    const { connect } = createTestVault(createTestCore());
    const one = connect("one");
    for (const name of ["a", "b", "c"]) one.store(name, null, name);
    // The first page holds "a" and "b" and is never acknowledged, as if the connection had broken
    // off after it.
    const page = connect("two", { catchUpPageSize: 2 }).frames[0];
    if (page?.type !== "file-sync-catch-up") throw new Error("no page");
    const { resumeCursor } = page;
    // The cursor is the id of "b", so only "c" is left.
    expect(catchUp(connect("two", { resumeCursor }))).toEqual([[["c", "c"]], "ok"]);
    // A cursor that names no stored revision is passed over, and all three files come in one page.
    expect(catchUp(connect("two", { resumeCursor: "9-aaaaaaaaaaaaaaaa" }))[0]).toHaveLength(3);
  });

  it("gives everything at once to a device that takes no pages, and hears of its files in several", () => {
    const { connect } = createTestVault(createTestCore());
    const one = connect("one");
    const [a, b] = [one.store("a", null, "a"), one.store("b", null, "b")];
    one.store("c", null, "c");
    const two = connect("two", { capabilities: [], known: { a }, inventoryPage: { index: 0, final: false } });
    // The inventory isn't complete yet, so the server keeps silent.
    expect(two.frames).toEqual([]);
    // The second page adds "b" to the "a" of the first, which leaves "c". It arrives in the
    // closing frame, since this device takes no pages.
    two.send({ ...two.subscribe, known: { b }, inventoryPage: { index: 1, final: true } });
    expect(two.frames).toMatchObject([{ type: "file-sync-ok", changes: [{ path: "c" }], capabilities: [] }]);
  });
});

describe("records that were set back", () => {
  it("cost nothing: lost files go up again, and no older one comes down", () => {
    const before = createTestCore();
    const { connect } = createTestVault(before);
    const one = connect("one");
    const [a, b] = [one.store("a", null, "a"), one.store("b", null, "b")];
    const backup = before.database.serialize();
    // Both are stored after the backup was taken, so the restored server knows neither of them.
    const [newer, fresh] = [one.store("a", a, "A"), one.store("c", null, "c")];

    const core = createTestCore({ database: openRecords(backup), seed: 1 });
    const vault = reconnect(core, one);
    const two = vault("two");
    // Its clock comes close to those of the lost revisions, and its ids must not be taken for theirs.
    const other = two.store("d", null, "d");
    // This device still names the lost revisions as what it has.
    const back = vault("one", { known: { a: newer, b, c: fresh } });
    // The older "a" of the server isn't sent down over the newer one. "a" and "c" are reported as
    // missing instead, so that the device can send them again.
    expect(catchUp(back)).toEqual([[["d", "d"]], ["ok, missing", "a", "c"]]);
    // The base is unknown here, yet the put goes through because the path has no head. Its clock
    // is lifted above that of the lost revision.
    expect(clockOfRevision(back.store("c", fresh, "c"))).toBeGreaterThan(clockOfRevision(fresh)!);
    // The backup ends at clock 2, so the lost revision and the one stored after the restore both
    // took clock 3. Only the rest of their ids tells them apart.
    expect(clockOfRevision(other)).toBe(clockOfRevision(newer));
    // Here the path has a head, the "a" of the backup. The lost revision isn't it, so the device
    // gets a conflict and nothing is overwritten.
    expect(brief(back.put("a", newer, "A"))).toEqual(["conflict", "a", "a"]);
  });

  it("can't be made believe that a made-up revision was lost again and again", () => {
    const core = createTestCore();
    const { connect } = createTestVault(core);
    // Claims to know a lost revision, then stores a file and returns the clock that it got. The
    // claim is part of the path, so each call stores a new file.
    const clockAfter = (lost: string) => {
      const device = connect("one", { known: { x: lost } });
      return clockOfRevision(device.store(`${core.fate.now}-${lost}`, null, "a"))!;
    };
    // A clock this far ahead isn't believed, and the first revision gets clock 1 as usual.
    expect(clockAfter("8000000000000000-aaaaaaaaaaaaaaaa")).toBe(1);
    const lifted = clockAfter("5000000000-aaaaaaaaaaaaaaaa");
    // A claim within bounds lifts the clock past the claimed one.
    expect(lifted).toBeGreaterThan(5_000_000_000);
    // A second, higher claim changes nothing, and the clock only goes on by one.
    expect(clockAfter("9000000000-aaaaaaaaaaaaaaaa")).toBe(lifted + 1);
  });
});

describe("blobs", () => {
  const hash = "a".repeat(64);
  const request = { type: "blob-upload-request", vaultId: "vault-1", fileId: "Film.mp4", hash, size: 5 } as const;

  it("are put once their bytes are there, and given for the newest revision alone", async () => {
    const core = createTestCore();
    const { connect } = createTestVault(core);
    const device = connect("one");
    const [offer] = device.send(request);
    if (offer?.type !== "blob-upload-response") throw new Error("refused");
    const blob = { encryptedContent: null, blobRef: offer.blobRef, blobSize: 5, deleted: false };
    // The blob was offered but its bytes haven't come, so no revision may name it.
    expect(brief(device.put("Film.mp4", null, null, blob))).toBe("blobMissing");
    // A proxy may keep a long upload for the better part of an hour before it passes it on.
    core.fate.now += 59 * 60_000;
    const grant = core.grants.find(offer.uploadUrl.split("/").at(-1)!, "upload")!;
    // Records the blob as an upload would, under the stream that the grant carries rather than one
    // the test chooses.
    core.streams.addBlob(grant.stream, hash, 5, 0);
    const answer = device.put("Film.mp4", null, null, blob);
    if (answer.type !== "file-revision-ack") throw new Error("refused");
    const { revId } = answer;
    const ask = { type: "blob-download-request", vaultId: "vault-1", fileId: "Film.mp4", revId } as const;
    expect(device.send({ ...ask, blobRef: offer.blobRef })[0]?.type).toBe("blob-download-response");
    // The hash is the same, but the name belongs to another vault, which is refused before the
    // head is looked at.
    expect(device.send({ ...ask, blobRef: `vaults/vault-2/${hash}` }).map(brief)).toEqual(["blobForbidden"]);
    // The deletion becomes the head, so the revision that named the blob is no longer the newest.
    device.store("Film.mp4", revId, null);
    expect(device.send({ ...ask, blobRef: offer.blobRef }).map(brief)).toEqual(["staleHead"]);
    expect(device.send({ ...request, size: 300_000_000 }).map(brief)).toEqual(["blobTooLarge"]);
  });
});

it("names a vault's files to whoever is about to connect a folder with it, and to nobody without its key", () => {
  const core = createTestCore();
  const { userId, vaultId, connect } = createTestVault(core);
  const device = connect("one");
  for (const path of ["b.md", "A/c.md", "a.md"]) device.store(path, null, "text");
  // The inner store returns the id that the outer one deletes. The file must not be listed
  // afterwards, although it has a head.
  device.store("gone.md", device.store("gone.md", null, "text"), null);
  const vaultKey = vaultCredential(TEST_VAULT_KEY);
  // Capitals sort before small letters, so "A/c.md" comes ahead of "a.md".
  expect(core.vaults.paths(userId, vaultId, { vaultKey, after: "" })).toEqual(["A/c.md", "a.md", "b.md"]);
  // The path given as the last one seen is itself left out, so a list can be fetched in parts
  // without repeats.
  expect(core.vaults.paths(userId, vaultId, { vaultKey, after: "a.md" })).toEqual(["b.md"]);
  expect(() => core.vaults.paths(userId, vaultId, { vaultKey: "guessed", after: "" })).toThrow("vault's key");
});

it("keeps each account's vaults to itself", () => {
  const core = createTestCore();
  const mine = createTestVault(core);
  const others = createTestVault(core, "vault-2", "bert@example.org");
  expect(() => mine.connect("one", { vaultId: "vault-2" })).toThrow("no such vault");
  expect(() => mine.connect("one", { vaultKey: "guessed" })).toThrow("vault's key");
  expect(() => mine.connect("one", { accountSessionToken: "guessed" })).toThrow("sign in");
  const device = mine.connect("one");
  others.connect("two").store("Secret.md", null, "secret");
  // The line was opened for another vault. The frame gets no answer, and the line ends.
  expect(device.send({ type: "file-heads-get", vaultId: "vault-2", paths: ["Secret.md"] })).toEqual([]);
  expect(device.closed).toBe("bad_request");
});

it("ends the lines of a session that ended, and those of a vault that was deleted", () => {
  const core = createTestCore();
  const { userId, sessionToken, connect } = createTestVault(core);
  const [one, two] = [connect("one"), connect("two")];
  core.vaults.remove(userId, "vault-1");
  // The lines are looked over again after the change, and both devices of the deleted vault are
  // told why they end.
  core.lines.recheck();
  expect([one.closed, two.closed]).toEqual(["not_found", "not_found"]);
  const other = createTestVault(core, "vault-3", "carl@example.org");
  const three = other.connect("three");
  // Logs out the account of the third device only. Its vault still exists, so the reason is the
  // session and not the vault.
  core.accounts.logout(core.accounts.authorise(other.sessionToken));
  core.lines.recheck();
  expect(three.closed).toBe("session_invalid");
  // The first account lost its vault but not its session.
  expect(core.accounts.authorise(sessionToken).userId).toBe(userId);
});

it.each([
  [
    "warns once when two programs keep putting back their own version",
    (turn: number) => (turn % 2 ? "{ a: 1 }" : "a"),
    1,
  ],
  ["says nothing while two people write in one note", (turn: number) => "word ".repeat(turn + 1), 0],
])("%s", (_, textOf, count) => {
  const { connect } = createTestVault(createTestCore());
  const devices = [connect("one"), connect("two")] as const;
  let base: string | null = null;
  // Of the 40 turns each device gets 20. Each put names the other's last revision, so none ends in
  // a conflict.
  for (let turn = 0; turn < 40; turn++) base = devices[turn % 2]!.store("a", base, textOf(turn));
  const warnings = devices[0].frames.filter(({ type }) => type === "file-rewrite-advisory");
  // With a count of 0 the expected list is empty, so a single warning would fail the second case.
  // In the first case one warning covers 10 revisions of one file from two devices.
  expect(warnings).toMatchObject(Array(count).fill({ revisionCount: 10, uniquePathCount: 1, uniqueSourceCount: 2 }));
});

/** The same devices, at a server whose records were set back. */
function reconnect(core: ReturnType<typeof createTestCore>, device: TestDevice) {
  // Takes over the device's own subscription, then sets the device id and whatever else the test
  // gives, which wins over both.
  return (deviceId: string, more = {}) => new TestDevice(core, { ...device.subscribe, deviceId, ...more });
}
