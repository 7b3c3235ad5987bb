/*
 * Tries out shared folders against a whole server core in the same process, without sockets. Every
 * test starts from `people()`, then acts through the devices of `TestPerson` or calls the core's
 * services directly. What a device has received shows in its `frames` and `files`, and `closed`
 * tells why its line ended. Time is moved by hand through `core.fate.now`. Key rotations follow
 * one order: `beginRotation`, a device connected with the next generation that stores the files
 * anew, then `completeRotation`.
 */
import { describe, expect, it } from "vitest";
import type { ShareServerFrame } from "../../shared/account/share-frames";
import {
  isCallerShareWrapping,
  isShareKeyRotationPreparation,
  isShareSpaceDetails,
  isShareWorkspaceControl,
} from "../../shared/account/share-records";
import { openRecords } from "../records/database";
import { createTestCore } from "../test-core";
import { ROOT, TestPerson, type TestShareDevice, testBundle, wrapFor } from "../test-shares";

const SHARE = "share-1";
/**
 * Without the prefix that `outcomeOf` takes away. Where a whole frame is compared, `share-file-`
 * is put in front again.
 */
const MISMATCH = "key-generation-mismatch";

/** Anna shares a folder. Bert may write in it, Cleo may read, and Dora isn't in it. */
function people() {
  const core = createTestCore();
  const [anna, bert, cleo, dora] = ["anna", "bert", "cleo", "dora"].map((name) => new TestPerson(core, name));
  const all = { core, anna: anna!, bert: bert!, cleo: cleo!, dora: dora! };
  // The share has to exist before somebody can be let in. The order also shows later: members are
  // listed as Anna, Bert, Cleo.
  all.anna.share();
  all.anna.letIn(all.bert, "editor");
  all.anna.letIn(all.cleo, "viewer");
  return all;
}

/**
 * Makes one word of an answer: an error gives its code, such as "forbidden", and any other frame
 * its type without the prefix, so "share-file-revision-ack" becomes "revision-ack".
 */
function outcomeOf(answer: ShareServerFrame): string {
  return answer.type === "share-file-error" ? answer.code : answer.type.replace("share-file-", "");
}

describe("a shared folder", () => {
  it("brings what one writes to all who are in it, also to those who come later", () => {
    const { anna, bert, cleo, dora } = people();
    const [mine, his] = [anna.connect(), bert.connect()];
    // `store` gives back the id of the new revision, which the next write names as its base. `put`
    // gives back the server's answer instead, for writes that may be refused.
    const first = mine.store("a", null, "one");
    expect(his.files).toEqual({ a: "one" });
    his.store("a", first, "two");
    expect(mine.files).toEqual({ a: "two" });
    expect(mine.frames.at(-1)).toMatchObject({ revision: { authorRole: "editor", parentRevId: first } });
    // Bert's revision has taken the place of `first`, so a write that still builds on `first` is a
    // conflict and changes nothing.
    expect(mine.put("a", first, "three")).toMatchObject({ type: "share-file-revision-conflict" });
    expect(cleo.connect().files).toEqual({ a: "two" });
    anna.letIn(dora, "viewer");
    expect(dora.connect().files).toEqual({ a: "two" });
  });

  it("comes in pages, and goes on after the last one that was stored", () => {
    const { anna, bert } = people();
    const mine = anna.connect();
    // 250 files make two full pages of 100 and a last one of 50, the only one that says `done`.
    for (let file = 0; file < 250; file++) mine.store(`file ${file}`, null, String(file));
    const his = bert.connect();
    const pages = his.frames.filter((frame) => frame.type === "share-file-sync-catch-up");
    expect(pages.map(({ revisions, done }) => [revisions.length, done])).toEqual([
      [100, false],
      [100, false],
      [50, true],
    ]);
    his.leave();
    mine.store("new", null, "new");
    // Connects anew with the cursor of one of those pages, as a device does that stored everything
    // up to there.
    const again = (page: number) => bert.connect({ resumeCursor: pages[page]!.nextCursor! });
    expect(again(2).files).toEqual({ new: "new" });
    // The second page ends at file 200, so the last 50 and the new one are left, which makes 51.
    expect(Object.keys(again(1).files)).toHaveLength(51);
    // A cursor that the server doesn't know starts from the beginning: 250 files and the new one.
    expect(Object.keys(bert.connect({ resumeCursor: "1-unknown" }).files)).toHaveLength(251);
  });

  it("tells each what they may know, in the form that clients take", () => {
    const { core, anna, bert, dora } = people();
    const { shares } = core;
    const details = shares.details(anna.userId, SHARE);
    expect(isShareSpaceDetails(details)).toBe(true);
    expect(details).toMatchObject({ shareSpace: { rootCount: 1, memberCount: 3, callerRole: "owner" } });
    expect(isShareWorkspaceControl(shares.control(bert.userId, SHARE))).toBe(true);
    expect(isCallerShareWrapping(shares.wrapping(bert.userId, SHARE))).toBe(true);
    expect(shares.list(bert.userId, null).shareSpaces).toMatchObject([{ shareSpaceId: SHARE, callerRole: "editor" }]);
    // Details are for the owner alone. Bert, who is in the share, gets the same answer as Dora,
    // who isn't, so the answer doesn't give away that the share exists.
    for (const person of [bert, dora]) expect(() => shares.details(person.userId, SHARE)).toThrow("no such share");
    expect(() => shares.control(dora.userId, SHARE)).toThrow("no such share");
    // The line opens just long enough to say why it ends: one frame with the reason, then it is
    // closed.
    expect(dora.connect()).toMatchObject({ closed: "membership_ended", frames: [{ reason: "membership-ended" }] });
  });

  it("keeps what was in a folder that is no longer shared to those who had it", () => {
    const { core, anna, bert, cleo } = people();
    const mine = anna.connect();
    const his = bert.connect();
    const revId = mine.store("a", null, "one");
    core.shares.removeRoot(anna.userId, SHARE, ROOT);
    // Bert's line stays open after the folder is taken out of the share, but a write into that
    // folder no longer finds its root.
    expect(outcomeOf(his.put("a", revId, "two"))).toBe("unknown-root");
    expect(cleo.connect().files).toEqual({});
    expect(() => core.shares.remove(bert.userId, SHARE)).toThrow("no such share");
    core.shares.remove(anna.userId, SHARE);
    // Taking away the whole share, unlike one folder, ends the lines of everybody, the owner's
    // too.
    expect([mine.closed, his.closed]).toEqual(["membership_ended", "membership_ended"]);
  });
});

describe("what somebody may do", () => {
  // One thing that a device tries. `revId` is the newest revision of file "a", for those that need
  // a valid base.
  type Act = (device: TestShareDevice, revId: string) => ShareServerFrame;
  const base = (baseRevId: string | null) => ({ baseRevId, mergeParentRevId: null, encryptedMeta: "AAAA" });
  const blob = { encryptedMeta: "AAAA", ciphertextSize: 9, ciphertextHash: "a".repeat(64) };
  const unknown = { rootScopeId: "elsewhere" };
  // The last part is the same hash as in `blob`, and the part before it names the share. `foreign`
  // differs from it in the share alone.
  const blobRef = `shares/${SHARE}/${"a".repeat(64)}`;
  const foreign = { ...base(null), blobRef: `shares/share-2/${"a".repeat(64)}` };

  // Each row has a name, the act, and what an editor and a viewer get for it. The viewer's column
  // also shows which check comes first: a wrong key generation or another share's blob is reported
  // even to a viewer, while an unknown root or a blob that isn't there is hidden behind
  // "forbidden".
  it.each<[string, Act, string, string]>([
    ["write", (device, revId) => device.put("a", revId, "two"), "revision-ack", "forbidden"],
    ["delete", (device, revId) => device.ask("revision-delete", "a", base(revId)), "revision-ack", "forbidden"],
    ["read", (device) => device.askForHead("a"), "head", "head"],
    ["send a blob", (device) => device.ask("blob-upload-request", "b", blob), "blob-upload", "forbidden"],
    [
      "use a blob that isn't there",
      (device) => device.ask("blob-put", "b", { ...base(null), blobRef }),
      "blob-missing",
      "forbidden",
    ],
    ["use another share's blob", (device) => device.ask("blob-put", "b", foreign), "blob-missing", "blob-missing"],
    [
      "fetch a blob that isn't there",
      (device, revId) => device.ask("blob-download-request", "a", { revId, blobRef }),
      "blob-missing",
      "blob-missing",
    ],
    ["write elsewhere", (device) => device.put("a", null, "two", unknown), "unknown-root", "forbidden"],
    ["speak of another key", (device) => device.put("a", null, "two", { keyGeneration: 2 }), MISMATCH, MISMATCH],
  ])("%s", (_, act, asEditor, asViewer) => {
    const { anna, bert, cleo } = people();
    const revId = anna.connect().store("a", null, "one");
    // Bert acts before Cleo in the same share, so his write may already have replaced `revId` when
    // her turn comes. She is still told "forbidden" and not of a conflict, since her role is
    // looked at first.
    expect([bert, cleo].map((person) => outcomeOf(act(person.connect(), revId)))).toEqual([asEditor, asViewer]);
  });

  it("changes under way", () => {
    const { core, anna, bert } = people();
    const his = bert.connect();
    const revId = his.store("a", null, "one");
    core.shares.setRole(anna.userId, SHARE, bert.userId, "viewer");
    // The new role reaches the line that is already open, without a new connection, and holds for
    // the next write.
    expect(his.frames.at(-1)).toMatchObject({ type: "share-file-sync-status", role: "viewer", keyStatus: "active" });
    expect(outcomeOf(his.put("a", revId, "two"))).toBe("forbidden");
    expect(() => core.shares.setRole(bert.userId, SHARE, bert.userId, "editor")).toThrow("no such share");
    // The owner can neither be removed nor leave, as the share would then have nobody who could
    // give it a new key.
    expect(() => core.shares.removeMember(anna.userId, SHARE, anna.userId)).toThrow("owner");
    expect(() => core.shares.leave(anna.userId, SHARE)).toThrow("owner");
  });

  it("is there for every folder on every device", () => {
    const { anna } = people();
    const devices = Array.from({ length: 600 }, () => anna.connect());
    // Compares the closed lines themselves and not their number, so that a failure shows why they
    // were closed.
    expect(devices.filter(({ closed }) => closed !== null)).toEqual([]);
  });

  it("ends over a frame of another share, and over one that no client sends", () => {
    const { bert } = people();
    // One device for each bad frame, because the first one already ends its line.
    const devices = [bert.connect(), bert.connect(), bert.connect()] as const;
    devices[0].send({ type: "share-file-heads-get" });
    devices[1].put("a", null, "one", { shareSpaceId: "share-2" });
    devices[2].put("a", null, "one", { path: "../a" });
    expect(devices.map(({ closed }) => closed)).toEqual(Array(3).fill("bad_request"));
  });

  it("is bounded for guests, whose flood would keep all devices busy", () => {
    const { core, anna, bert } = people();
    const [mine, his, hisOther] = [anna.connect(), bert.connect(), bert.connect()];
    const write = (device: TestShareDevice, count: number) =>
      Array.from({ length: count }, (_, file) => outcomeOf(device.put(`${file}`, null, "a", { clientSeq: file })));
    // The clock stands still meanwhile, so all 2000 writes come out of one allowance. The set
    // shrinks their answers to the different ones among them.
    expect(new Set(write(his, 2000))).toEqual(new Set(["revision-ack"]));
    expect(his.put("one", null, "a")).toMatchObject({ type: "share-file-rate-limited", retryAfterMs: 50 });
    // After the 50 ms that the refusal named, there is room for another write.
    core.fate.now += 50;
    expect(outcomeOf(his.put("one", null, "a"))).toBe("revision-ack");
    // The owner isn't held up by what a guest has used up.
    expect(outcomeOf(mine.put("two", null, "a"))).toBe("revision-ack");
    const before = mine.frames.length;
    const { keyGeneration, shareSpaceId } = his.subscribe;
    const notice = { shareSpaceId, keyGeneration, rootScopeId: ROOT, encryptedPresence: "AAAA" };
    for (let count = 0; count < 100; count++) his.send({ type: "share-file-presence", ...notice });
    // Of 100 notices only 20 are passed on. The others are dropped without ending Bert's line or
    // telling Anna.
    expect(mine.frames.slice(before)).toEqual(Array(20).fill({ type: "share-file-presence", ...notice }));
    // He isn't somebody else on his other computer.
    expect(hisOther.frames).not.toContainEqual(expect.objectContaining({ type: "share-file-presence" }));
  });
});

describe("an invitation", () => {
  it("gives nothing until it is accepted, and can be taken back until then", () => {
    const { core, anna, dora } = people();
    const { invitations } = core;
    const inviteId = anna.invite(dora, "editor");
    expect(invitations.received(dora.userId)).toMatchObject([{ inviteId, ownerEmail: anna.email, role: "editor" }]);
    // Being invited doesn't let Dora connect yet: she is turned away like any stranger.
    expect(dora.connect().closed).toBe("membership_ended");
    invitations.revoke(anna.userId, SHARE, inviteId);
    expect(() => invitations.accept(dora.userId, inviteId)).toThrow("no longer good");
    expect(invitations.received(dora.userId)).toEqual([]);
    const second = anna.invite(dora, "viewer");
    const accepted = invitations.accept(dora.userId, second);
    // The answer may have got lost.
    expect(invitations.accept(dora.userId, second)).toEqual(accepted);
    expect(() => invitations.revoke(anna.userId, SHARE, second)).toThrow("accepted already");
    expect(dora.connect().closed).toBeNull();
  });

  it("is for one person, for their newest key, and for some days", () => {
    const { core, anna, bert, cleo, dora } = people();
    const { invitations } = core;
    const inviteId = anna.invite(dora, "editor");
    expect(() => invitations.accept(bert.userId, inviteId)).toThrow("somebody else");
    const forCleo = wrapFor(cleo.key, SHARE);
    const wrong = { inviteeUserId: dora.userId, role: "editor", expiresAt: 0, sealedNote: null } as const;
    // Each wrapping is wrong in one point only: made for Cleo's key, for generation 2 while the
    // share is at its first, or for another share. `expiresAt` plays no part, as the envelope is
    // checked before it.
    for (const wrapping of [forCleo, wrapFor(dora.key, SHARE, 2), wrapFor(dora.key, "share-2")]) {
      expect(() => invitations.create(anna.userId, SHARE, { ...wrong, wrapping })).toThrow("somebody else");
    }
    // Nobody has touched the invitation in these 14 days: its state is still "pending", and the
    // date alone makes it useless.
    core.fate.now += 14 * 24 * 3_600_000;
    expect(() => invitations.accept(dora.userId, inviteId)).toThrow("expired");
  });

  it("sends one e-mail, which says neither what is shared nor more than once that something is", () => {
    const { core, anna, dora } = people();
    // Setting up the people may have sent e-mails already, so only later ones are looked at.
    const before = core.mails.length;
    const sent = () => core.mails.slice(before).map(({ to }) => to);
    core.invitations.addPending(anna.userId, SHARE, { email: dora.email, role: "viewer" });
    anna.invite(dora, "viewer");
    anna.invite(dora, "editor");
    // The pending entry sends the e-mail. Both invitations after it find Dora's address known and
    // stay silent, though the second one changes her role.
    expect(sent()).toEqual([dora.email]);
    expect(core.mails.at(-1)!.text).toContain(`${anna.email} shares a folder`);
    // Whoever takes invitations back and sends them again fills nobody's letter box.
    for (let turn = 0; turn < 20; turn++) {
      const [invite] = core.invitations.list(anna.userId, SHARE);
      core.invitations.revoke(anna.userId, SHARE, invite!.inviteId);
      anna.invite(dora, "editor");
    }
    // After each revocation Dora's address is unknown again, so every turn would send an e-mail.
    // The limit of 5 an hour for one address leaves 4 of the 20, beside the first one.
    expect(sent()).toHaveLength(5);
    core.accounts.requestReset(dora.email, "test");
    // The e-mail for a new password still goes out, because invitations are counted apart from it.
    expect(sent()).toHaveLength(6);
  });

  it("waits for somebody who has no key yet", () => {
    const { core, anna } = people();
    const { invitations } = core;
    const pending = invitations.addPending(anna.userId, SHARE, { email: " Eve@Example.org", role: "viewer" });
    // Eve has no account yet, so there is no key to wrap for. The pending entry keeps her place
    // meanwhile.
    expect(() => invitations.inviteeKey(anna.userId, SHARE, pending.email)).toThrow("yet");
    const eve = new TestPerson(core, "eve");
    expect(invitations.inviteeKey(anna.userId, SHARE, " Eve@example.org").userId).toBe(eve.userId);
    // That Eve now has a key changes nothing by itself. The entry stays until Anna's device sends
    // a real invitation, which takes its place.
    expect(invitations.listPending(anna.userId, SHARE)).toEqual([pending]);
    anna.invite(eve, pending.role);
    expect(invitations.listPending(anna.userId, SHARE)).toEqual([]);
  });
});

describe("when somebody is removed", () => {
  it("nothing that is written afterwards reaches them", () => {
    const { core, anna, bert, cleo } = people();
    const [mine, his, hers] = [anna.connect(), bert.connect(), cleo.connect()];
    const revId = mine.store("a", null, "one");
    core.shares.removeMember(anna.userId, SHARE, bert.userId);
    expect(his.closed).toBe("membership_ended");
    // The others are told that a new key is due, but the old one still serves: Anna's next write
    // goes through and reaches Cleo.
    expect(hers.frames.at(-1)).toMatchObject({ keyStatus: "rotation-required" });
    mine.store("a", revId, "two");
    // Bert keeps what he had and doesn't get "two", although the share still uses the key he
    // knows.
    expect([his.files, hers.files]).toEqual([{ a: "one" }, { a: "two" }]);
    // A line that was closed gives no answer at all, not even an error.
    expect(his.send({ type: "share-file-heads-get" })).toEqual([]);
    expect(bert.connect()).toMatchObject({ closed: "membership_ended", frames: [{ reason: "membership-ended" }] });
    expect(() => core.shares.wrapping(bert.userId, SHARE)).toThrow("no longer in this share");
  });

  it("the owner's device fills the next generation, and all change over at once", () => {
    const { core, anna, bert, cleo, dora } = people();
    const [mine, hers] = [anna.connect(), cleo.connect()];
    mine.store("a", null, "one");
    const inviteId = anna.invite(dora, "viewer");
    core.shares.leave(bert.userId, SHARE);
    expect(isShareKeyRotationPreparation(core.rotations.prepare(anna.userId, SHARE))).toBe(true);
    const next = anna.beginRotation();
    expect(mine.frames.at(-1)).toMatchObject({ keyStatus: "rotating" });
    // Nobody may write into the old stream while its files are being sealed anew, not even the
    // owner. The answer is one that asks for patience, so that devices try again later.
    expect(outcomeOf(mine.put("b", null, "more"))).toBe("rate-limited");
    expect(() => core.invitations.accept(dora.userId, inviteId)).toThrow("new key");
    // Cleo is a member, but until the rotation is complete the next generation is open to the
    // owner's devices alone.
    expect(cleo.connect({ keyGeneration: next })).toMatchObject({
      closed: "key_changed",
      frames: [{ type: `share-file-${MISMATCH}` }],
    });

    const staging = anna.connect({ keyGeneration: next });
    staging.store("a2", null, "one anew");
    // Reading goes on from the old stream during the rotation, and nothing of the half-filled new
    // one shows.
    expect(cleo.connect().files).toEqual({ a: "one" });
    anna.completeRotation(next);
    // The answer may have got lost.
    anna.completeRotation(next);
    // Lines of the old generation end for everybody. The staging line stays open, since the
    // generation it was opened for is now the active one.
    expect([mine.closed, hers.closed, staging.closed]).toEqual(["key_changed", "key_changed", null]);
    // A device that comes with the old generation is told the number of the new one, so it knows
    // which key to fetch.
    expect(cleo.connect().frames).toMatchObject([{ activeKeyGeneration: next }]);
    // Only what was stored in the new stream is there. The old "a" isn't carried over by the
    // server.
    expect(cleo.connect({ keyGeneration: next }).files).toEqual({ a2: "one anew" });
    expect(core.shares.wrapping(cleo.userId, SHARE).wrapping.keyGeneration).toBe(next);
    expect(core.shares.control(cleo.userId, SHARE).roots).toMatchObject([{ keyGeneration: next }]);
    // Its key was the old one.
    expect(core.invitations.received(dora.userId)).toEqual([]);
    // The open invitation went back to a pending entry with the same address and role, for Anna's
    // device to wrap the new key and invite again.
    expect(core.invitations.listPending(anna.userId, SHARE)).toMatchObject([{ email: dora.email, role: "viewer" }]);
  });

  it("an account that is full keeps out whoever has left all the same", () => {
    const { core, anna, bert } = people();
    const mine = anna.connect();
    mine.store("a", null, "one");
    // Pretends 20 GiB in each stream that holds something, which is enough to fill the account
    // without storing that much.
    core.database.exec(`UPDATE streams SET used_bytes = ${20 * 1024 ** 3} WHERE used_bytes > 0`);
    core.fate.now += 2000;
    expect(outcomeOf(mine.put("b", null, "more"))).toBe("storage-full");
    core.shares.leave(bert.userId, SHARE);
    const next = anna.beginRotation();
    // The same account that was just refused as full may fill the next generation. Otherwise
    // Bert's key could never be replaced, and he would stay able to read.
    anna.connect({ keyGeneration: next }).store("a", null, "one anew");
    anna.completeRotation(next);
    expect(anna.connect({ keyGeneration: next }).files).toEqual({ a: "one anew" });
  });

  it("what else the owner writes isn't refused while a large folder gets a new key", () => {
    const { core, anna, bert } = people();
    anna.connect().store("a", null, "one");
    core.shares.leave(bert.userId, SHARE);
    anna.connect({ keyGeneration: anna.beginRotation() }).store("a", null, "one anew");
    // The old and the next stream now hold 11 GiB each. Together that is 22 GiB, more than the 20
    // GiB that count as full in the test before, so there is room only if the two aren't added up.
    core.database.exec(`UPDATE streams SET used_bytes = ${11 * 1024 ** 3} WHERE used_bytes > 0`);
    // Her vault has the first stream.
    expect(core.roomFor(1, 1000)).toBe("enough");
  });

  it("a rotation goes on after the server was killed at any step", () => {
    const { core, anna, bert, cleo } = people();
    anna.connect().store("a", null, "one");
    core.shares.removeMember(anna.userId, SHARE, bert.userId);
    let seed = 0;
    // Starts a new core from a copy of the database, so whatever lived only in memory is gone,
    // open lines included. The people have to be pointed to the new core, or they would go on
    // talking to the old one. Bert isn't, as he was removed.
    const kill = () => {
      const records = anna.core.database.serialize();
      anna.core = createTestCore({ database: openRecords(records), seed: ++seed });
      cleo.core = anna.core;
    };
    kill();
    const next = anna.beginRotation();
    kill();
    // The device can't know whether its call arrived.
    expect(anna.beginRotation()).toBe(next);
    anna.connect({ keyGeneration: next }).store("a", null, "one anew");
    kill();
    const staging = anna.connect({ keyGeneration: next });
    // What was staged before the kill is still there, so the device goes on from it and needn't
    // send everything again.
    expect(staging.files).toEqual({ a: "one anew" });
    staging.store("b", null, "two anew");
    anna.completeRotation(next);
    kill();
    // The server recognizes the repeated call by the owner's stored wrapping, which lasts beyond a
    // restart.
    anna.completeRotation(next);
    expect(cleo.connect({ keyGeneration: next }).files).toEqual({ a: "one anew", b: "two anew" });
  });

  it("a rotation that is under way begins anew, with another number", () => {
    const { core, anna, bert, cleo } = people();
    core.shares.removeMember(anna.userId, SHARE, bert.userId);
    const first = anna.beginRotation();
    const staging = anna.connect({ keyGeneration: first });
    // The rotation under way was to give its key to Cleo too. It can't be completed any more, its
    // staging line ends, and a higher number keeps the two attempts apart.
    core.shares.removeMember(anna.userId, SHARE, cleo.userId);
    expect(staging.closed).toBe("key_changed");
    expect(() => anna.completeRotation(first)).toThrow("changed meanwhile");
    const second = anna.beginRotation();
    expect(second).toBeGreaterThan(first);
    anna.completeRotation(second);
    expect(core.shares.details(anna.userId, SHARE).shareSpace.keyState).toMatchObject({ activeGeneration: second });
  });

  it("a rotation that stands still for an hour lets people write again", () => {
    const { core, anna, bert, cleo } = people();
    core.shares.removeMember(anna.userId, SHARE, cleo.userId);
    const next = anna.beginRotation();
    const his = bert.connect();
    // Twice 50 minutes pass before the first `dropIdle`. The rotation began 100 minutes ago, but
    // the newest staged file is only 50 minutes old, so it goes on. After another 50 minutes that
    // file is 100 minutes old, and the rotation is dropped.
    core.fate.now += 3_000_000;
    const staging = anna.connect({ keyGeneration: next });
    staging.store("a", null, "one");
    core.fate.now += 3_000_000;
    core.rotations.dropIdle();
    expect(outcomeOf(his.put("b", null, "more"))).toBe("rate-limited");
    core.fate.now += 3_000_000;
    core.rotations.dropIdle();
    expect(staging.closed).toBe("key_changed");
    // With the rotation dropped, Bert writes under the old key again. A new key is still needed,
    // which doesn't stop writes.
    expect(outcomeOf(his.put("b", null, "more"))).toBe("revision-ack");
  });

  it("a new key is sealed for exactly those who are still there", () => {
    const { core, anna, bert, cleo } = people();
    core.shares.removeMember(anna.userId, SHARE, bert.userId);
    const keyGeneration = anna.beginRotation();
    const wrap = (...people: readonly TestPerson[]) => people.map(({ key }) => wrapFor(key, SHARE, keyGeneration));
    const rootMetadata = [{ rootScopeId: ROOT, encryptedMetadataB64: "BBBB" }];
    // In turn: one wrapping too many, for Bert who was removed; Cleo's missing; Anna's twice,
    // which has the right number but not the right people; and the right people without the
    // folder's metadata.
    for (const wrong of [
      { memberWrappings: wrap(anna, cleo, bert), rootMetadata },
      { memberWrappings: wrap(anna), rootMetadata },
      { memberWrappings: wrap(anna, anna), rootMetadata },
      { memberWrappings: wrap(anna, cleo), rootMetadata: [] },
    ]) {
      expect(() => core.rotations.complete(anna.userId, SHARE, { keyGeneration, ...wrong })).toThrow(
        "changed meanwhile",
      );
    }
    // None of the refused calls has changed anything, so the right one still completes the same
    // rotation.
    anna.completeRotation(keyGeneration);
  });
});

describe("a new password", () => {
  it("asks for a new sharing key, for which owners' devices wrap theirs anew", () => {
    const { core, anna, bert } = people();
    const { sharingKeys, shares } = core;
    const bundle = testBundle("bert", 2);
    // As long as the old key is good, a new one isn't taken. Only `markLost` opens the way for it.
    expect(() => shares.replaceSharingKey(bert.userId, bundle)).toThrow("isn't to be replaced");
    sharingKeys.markLost(bert.userId);
    expect(sharingKeys.state(bert.userId)).toBe("replacement-required");
    shares.replaceSharingKey(bert.userId, bundle);
    // The answer may have got lost.
    shares.replaceSharingKey(bert.userId, bundle);
    const { shareSpace, members } = shares.details(anna.userId, SHARE);
    expect(shareSpace.keyState.status).toBe("rotation-required");
    // In the order Anna, Bert, Cleo: only Bert's wrapping is for a key that he no longer has.
    expect(members.map(({ keyStale }) => keyStale)).toEqual([false, true, false]);
    // The rotation wraps the next key for everybody's present public key, so Bert's new one is
    // used and no wrapping is stale afterwards.
    anna.completeRotation(anna.beginRotation());
    expect(shares.members(anna.userId, SHARE).some(({ keyStale }) => keyStale)).toBe(false);
  });
});
