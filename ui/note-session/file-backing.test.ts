/*
 * Checks when a session's text reaches its file, and what becomes of it when the file fails,
 * vanishes or is changed by others. `TestWorld` stands in for the file, History, the host's store
 * and the clock, so a test types through a lease, advances the time and compares the results.
 * Where `stepwise` is set, file work is held until the test lets it go on with `step` or `rest`,
 * which opens the gaps in which edits, releases and deletions can cross a save.
 */
import { describe, expect, it } from "vitest";
import { vaultFolderGoneError } from "../../shared/fs/errors";
import type { UnsavedWords } from "./ports";
import { TestWorld } from "./test-world";

describe("saving", () => {
  it("writes once after a burst of keys, and now and then while somebody types on", async () => {
    const world = new TestWorld("");
    const lease = await world.open();
    for (const text of ["a", "ab", "abc"]) {
      lease.replaceBody(text);
      await world.advance(300);
    }
    // The last key came at 600 ms and the loop ended at 900. At 1400, 800 ms after that key,
    // nothing is written; at 1600, a full 1000 ms after it, the save is done.
    await world.advance(500);
    expect(world.writes).toBe(0);
    await world.advance(200);
    expect([world.writes, world.file]).toEqual([1, "abc"]);

    // Keys 500 ms apart never leave a pause long enough for that save. More than one write
    // therefore shows that there is also a limit to how long typing can put it off.
    for (let key = 0; key < 20; key += 1) {
      lease.replaceRange(0, 0, "x");
      await world.advance(500);
    }
    expect(world.writes).toBeGreaterThan(1);
  });

  it("has the host keep what isn't saved yet, and nothing else", async () => {
    const kept: (UnsavedWords | null)[] = [];
    const world = new TestWorld("a", { keepLastWords: (words) => kept.push(words) });
    const lease = await world.open();
    lease.replaceBody("ab");
    await world.advance(100);
    // `splice` empties the list, so the next check sees just what came after it.
    expect(kept.splice(0)).toEqual([{ before: "a", writing: null, typed: "ab" }]);
    // Holds the save of "ab", which falls due 1000 ms after its key, so that "abc" is typed while
    // it's under way.
    world.stepwise = true;
    await world.advance(900);
    lease.replaceBody("abc");
    await world.advance(100);
    // The save of "ab" may have reached the file or not.
    expect(kept.splice(0).at(-1)).toEqual({ before: "a", writing: "ab", typed: "abc" });
    await world.advance(900);
    await world.rest();
    expect([world.file, kept.at(-1)]).toEqual(["abc", null]);
    // What History has is offered at the next start. In the file, too, it could come to stand there twice.
    world.stepwise = false;
    // Set directly, without telling the session, so the save itself finds the file gone.
    world.file = null;
    lease.replaceBody("abcd");
    await world.advance(1000);
    expect(world.keptUnsaved).toBe("abcd");
    lease.replaceBody("abcde");
    await world.advance(100);
    // Null although "abcde" isn't in the file: after the failed save the words go to History, and
    // the host mustn't hold them as well.
    expect(kept.at(-1)).toBeNull();
  });

  it.each([
    ["away", vaultFolderGoneError()],
    ["full", Object.assign(new Error("No space"), { code: "ENOSPC" })],
  ])("has the host keep it as long as the disk is %s", async (_, error) => {
    const kept: (UnsavedWords | null)[] = [];
    const fail = () => Promise.reject(error);
    // With both the file and History refusing, the host's store is the one place left for the
    // words.
    const ports = { updateFileBackedNote: fail, keepUnsavedText: fail };
    const world = new TestWorld("a", { ...ports, keepLastWords: (words) => kept.push(words) });
    (await world.open()).replaceBody("ab");
    await world.advance(2000);
    // `writing` stays "ab" after the failure, since the words kept don't claim that the write had
    // no effect.
    expect(kept.at(-1)).toEqual({ before: "a", writing: "ab", typed: "ab" });
  });

  it("never has two writes at once, and tells how it goes", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    const states: string[] = [];
    lease.subscribePersistence(({ status, dirty }) => states.push(`${status}${dirty ? " dirty" : ""}`));
    world.stepwise = true;
    lease.replaceBody("b");
    await world.advance(1000);
    lease.replaceBody("c");
    await world.advance(1000);
    await world.rest();
    expect([world.file, world.writes]).toEqual(["c", 2]);
    // "idle" is missing between the two writes, because "c" was still due when the first one
    // ended. The first "idle" is the current state that a new subscriber gets.
    expect(states).toEqual(["idle", "pending dirty", "saving dirty", "saving dirty", "idle"]);
  });

  it("writes nothing when the text is what the file holds again", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    lease.replaceBody("b");
    // Back to the file's text before the save falls due, so the save finds no difference and the
    // note isn't dirty any more.
    lease.replaceBody("a");
    await world.advance(1000);
    expect([world.writes, lease.getPersistence().status]).toEqual([0, "idle"]);
  });

  it("tries a failed save again when asked, or with the next key", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    world.failing = true;
    lease.replaceBody("b");
    // A whole minute, to show that the error stays visible and doesn't fade into "idle" while the
    // disk is still full.
    await world.advance(60_000);
    expect(lease.getPersistence()).toMatchObject({
      status: "error",
      dirty: true,
      error: { message: "The disk is full" },
    });
    await expect(lease.flushPersistence()).rejects.toThrow("The disk is full");
    world.failing = false;
    expect(await lease.flushPersistence()).toMatchObject({ status: "idle", dirty: false });
    expect(world.file).toBe("b");
  });

  it("says to everybody who wants it saved that the file is gone, also while History takes the text", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    lease.replaceBody("ab");
    world.stepwise = true;
    const deletion = world.writeOutside(null);
    await world.step();
    await world.step();
    await deletion;
    // Asked for before History has the text, and the second flush two steps later. Both callers
    // must hear of the missing file, and yet "ab" may stand in History just once.
    const first = lease.flushPersistence();
    // History has yet to take the text, and the file refuses it.
    await world.step(1);
    await world.step(1);
    const both = Promise.allSettled([first, lease.flushPersistence()]);
    await world.rest();
    expect((await both).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
    expect(world.history).toEqual(["ab"]);
  });

  it("keeps the text of a closed note that can't be saved, and says so until it is", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    world.failing = true;
    lease.replaceBody("typed");
    // The release comes to its end although the save failed; from here on the session is listed as
    // unsaved.
    await lease.release();
    expect(world.unsaved).toMatchObject([{ identity: { noteId: "n" }, error: { message: "The disk is full" } }]);
    expect(world.unsaved[0]!.getText()).toBe("typed");

    const again = await world.open();
    // While somebody has the note open again, its text is before their eyes and it leaves the
    // list. The next release puts it back.
    expect([again.getCurrent().body, world.unsaved]).toEqual(["typed", []]);
    await again.release();
    expect(world.unsaved).toHaveLength(1);
    world.failing = false;
    // Nobody asks for this save: it's tried again in the background, and once it succeeds the
    // entry is dropped.
    await world.advance(15_000);
    expect([world.file, world.unsaved, world.registry.getDiagnostics().entryCount]).toEqual(["typed", [], 0]);
  });

  it("puts the last words into History when the note may not be written any more", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    lease.replaceBody("typed");
    // Withdrawn before the save falls due, so "typed" can't go into the file any more. With the
    // words in History the session has nothing left to wait for, and its entry goes.
    world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" });
    await lease.release();
    expect([world.file, world.history, world.keptInHistory]).toEqual(["a", ["typed"], ["n"]]);
    expect(world.registry.getDiagnostics().entryCount).toBe(0);
  });

  it("takes a note back that is opened again during its last save", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    world.stepwise = true;
    lease.replaceBody("b");
    // Not awaited, as the note has to be opened again while the last save is still held. The
    // release must nevertheless settle, and the new lease goes on with the same text.
    const releasing = lease.release();
    const again = await world.open();
    again.replaceBody("bc");
    await world.rest();
    await releasing;
    await world.advance(1000);
    await world.rest();
    expect([again.getCurrent().body, world.file]).toEqual(["bc", "bc"]);
  });
});

describe("other programs", () => {
  it("change the text of an idle note without a write of ours", async () => {
    const world = new TestWorld("a\n");
    const lease = await world.open();
    await world.writeOutside("a\nappended\n");
    await world.rest();
    expect([lease.getCurrent().body, world.writes]).toEqual(["a\nappended\n", 0]);
    expect(lease.getCurrent().local).toBe(false);
  });

  it("lose nothing to what is typed at the same time, even before the watcher tells of them", async () => {
    const world = new TestWorld("a\nb\n");
    const lease = await world.open();
    lease.replaceBody("a typed\nb\n");
    // Changed without a word from the watcher, so the save has to notice it by comparing. The
    // first second brings the two texts together, the next one leaves time to write the result.
    world.file = "a\nb\nappended\n";
    await world.advance(1000);
    await world.advance(1000);
    expect([world.file, lease.getCurrent().body]).toEqual(Array(2).fill("a typed\nb\nappended\n"));
  });

  it.each([
    ["before a save", 0],
    ["as a save looks at it", 1000],
  ])("may empty the file and then write it: nothing that was typed stands there twice, %s", async (_, pause) => {
    const world = new TestWorld("a\nb\nc\n");
    const lease = await world.open();
    lease.replaceBody("a\nb typed\nc\n");
    // With a pause of 1000 the empty file lies there unannounced as the save falls due, and the
    // 1100 ms below go past that moment. With 0 the watcher tells of it before the save.
    if (pause > 0) world.file = "";
    else await world.writeOutside("");
    await world.advance(pause + 100);
    // Had the empty file been taken for a deletion of each line, "b typed" would have been merged
    // into nothing and then again into this text.
    await world.writeOutside("theirs\na\nb\nc\n");
    await world.advance(5000);
    expect([world.file, lease.getCurrent().body]).toEqual(Array(2).fill("theirs\na\nb typed\nc\n"));
    // Now nothing is unsaved and the file stays empty, so after a while the session accepts that
    // as meant.
    await world.writeOutside("");
    await world.advance(5000);
    expect(lease.getCurrent().body).toBe("");
  });

  it("put what they overwrite into History", async () => {
    const world = new TestWorld("");
    const lease = await world.open();
    lease.replaceBody("a page of work");
    await world.advance(1000);
    await world.writeOutside("something else");
    await world.rest();
    // The empty text from before the first save is there as well as the page that the other
    // program wrote over.
    expect([lease.getCurrent().body, world.history]).toEqual(["something else", ["", "a page of work"]]);
  });

  it.each([
    ["write over", "theirs"],
    ["delete", null],
    ["add to, and then write over", "typed, and more"],
  ])("put into History what they %s in a note that was closed a moment before", async (_, written) => {
    const world = new TestWorld("a");
    const lease = await world.open();
    lease.replaceBody("typed");
    await lease.release();
    await world.writeOutside(written);
    // This second write puts nothing of the other program's own into History. In the third case
    // the first write still contains "typed", so it's this one that makes the word disappear.
    await world.writeOutside("theirs once more");
    expect(world.history).toEqual(["a", "typed"]);
  });

  it("may delete the note: its text stays, and is written again only when asked", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    await world.writeOutside(null);
    await world.rest();
    expect(lease.getPersistence()).toMatchObject({ status: "error", error: { kind: "missing-note" } });
    expect(world.history).toEqual(["a"]);
    // Plain typing mustn't bring a deleted file back, even after the save has fallen due.
    lease.replaceBody("a and more");
    await world.advance(1000);
    expect(world.file).toBeNull();
    // The same text again changes nothing in the body. It's `force` that returns true and asks for
    // the save that creates the file.
    expect(lease.replaceBody("a and more", { force: true })).toBe(true);
    await lease.flushPersistence();
    expect(world.file).toBe("a and more");
  });

  it("leave words typed into a deleted note in its History", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    await world.writeOutside(null);
    lease.replaceBody("last words");
    await lease.release();
    expect(world.history).toContain("last words");
    // A copy in History is enough to let the note go: it isn't listed as unsaved, and no entry
    // stays behind.
    expect([world.unsaved, world.registry.getDiagnostics().entryCount]).toEqual([[], 0]);
  });

  it("leave blank lines alone that are typed at the top", async () => {
    const world = new TestWorld("a\n");
    const lease = await world.open();
    lease.replaceBody("\n\na\n");
    await world.advance(1000);
    // Read back, the blank lines belong to the header.
    await world.writeOutside("a\nb\n");
    await world.rest();
    // The file came back without the two blank lines, but that's no deletion by the other program.
    // Of its write just the added "b" is taken over.
    expect(lease.getCurrent().body).toBe("\n\na\nb\n");
  });
});

it("saves nothing while the data layer rewrites the file, and keeps what is typed meanwhile", async () => {
  const world = new TestWorld("see [[Old]]\n");
  const lease = await world.open();
  world.stepwise = true;
  const rewriting = world.rewrite((text) => text.replace("Old", "New"));
  await world.step();
  lease.replaceRange(0, 0, "typed ");
  // Far longer than a save normally waits, so the count of 0 below means that the rewrite is
  // holding it back.
  await world.advance(5000);
  // Whoever closes the note meanwhile waits until both are in the file.
  const saved = lease.flushPersistence();
  expect(world.writes).toBe(0);
  await world.rest();
  await rewriting;
  await world.rest();
  expect(await saved).toMatchObject({ status: "idle", dirty: false });
  // The new link and the typed word both survive, in the file as in the session, so neither side
  // was written over by the other.
  expect([world.file, lease.getCurrent().body]).toEqual(Array(2).fill("typed see [[New]]\n"));
});

it("answers whether every locked note is saved", async () => {
  const world = new TestWorld("a");
  // With no note open there is nothing unsaved, and the answer is yes.
  expect(await world.registry.flushLocked()).toBe(true);
  world.locked = true;
  const lease = await world.open();
  lease.replaceBody("b");
  world.failing = true;
  // A save that fails makes the answer false instead of a rejection, and the next call tries
  // again.
  expect(await world.registry.flushLocked()).toBe(false);
  world.failing = false;
  expect(await world.registry.flushLocked()).toBe(true);
  expect(world.file).toBe("b");
});

it("keeps what is typed after the file was deleted, within two seconds of each key", async () => {
  const world = new TestWorld("a");
  const lease = await world.open();
  await world.writeOutside(null);
  for (let key = 1; key <= 20; key += 1) {
    lease.replaceBody(`a${"x".repeat(key)}`);
    await world.advance(300);
  }
  // The keys come at 0, 300 and so on up to 5700 ms, and it's now 6000. Whatever was typed by 4000
  // must be kept, which is up to key 14 at 3900; with the first "a" that makes 15 characters.
  expect(world.keptUnsaved?.length).toBeGreaterThan(14);
  await world.advance(2000);
  expect([world.keptUnsaved, world.file]).toEqual([`a${"x".repeat(20)}`, null]);
  // Cleared so that a further copy would show. The text hasn't changed since the last one, so the
  // failing flush has no reason to keep it again.
  world.keptUnsaved = null;
  await expect(lease.flushPersistence()).rejects.toThrow();
  expect(world.keptUnsaved, "another try keeps no second copy").toBeNull();
});
