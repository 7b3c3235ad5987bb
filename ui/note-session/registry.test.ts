/*
 * Drives a note session registry from outside, through a `TestWorld` that plays the file, the
 * storage, the watcher and the right to write. Each test opens leases, edits through them, and
 * then looks at the lease, the file in memory, the history or the diagnostics. No test here makes
 * the world stepwise or moves its clock, so storage answers at once and timers don't fire. Text
 * therefore reaches the file when a lease is released or a flush is asked for, and those calls
 * have to be awaited before the file is looked at.
 */
import { describe, expect, it, vi } from "vitest";
import { TestWorld } from "./test-world";

describe("an open note", () => {
  it("is one text for all its views", async () => {
    const world = new TestWorld("one\n");
    // Both calls run before either is awaited. `acquire` looks for the entry and adds it without
    // waiting, so the second call finds the first one's entry even though its text isn't read yet.
    // That gives one entry with two leases.
    const [first, second] = await Promise.all([world.open(), world.open()]);
    const heard = vi.fn();
    second.subscribe(heard, { emitCurrent: false });
    // Offsets 3 and 3 remove nothing: " two" goes in before the line feed, and "one\n" becomes
    // "one two\n" as revision 1.
    first.replaceRange(3, 3, " two");
    expect(heard).toHaveBeenCalledTimes(1);
    const change = heard.mock.calls[0]![0];
    expect(change).toMatchObject({ body: "one two\n", revision: 1, local: true });
    expect([first.isOwnOrigin(change), second.isOwnOrigin(change)]).toEqual([true, false]);
    expect(world.registry.getDiagnostics()).toMatchObject({ entryCount: 1, leaseCount: 2 });

    // The second lease keeps the entry alive, so this release ends one view and leaves the text
    // open.
    await first.release();
    expect(() => first.getCurrent()).toThrow(expect.objectContaining({ name: "NoteSessionReleasedError" }));
    expect(second.getCurrent().body).toBe("one two\n");
  });

  it("goes on when one of its views fails", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    const heard = vi.fn();
    vi.spyOn(console, "error").mockImplementation(() => {});
    lease.subscribe(
      () => {
        throw new Error("broken view");
      },
      { emitCurrent: false },
    );
    // Subscribed beside a view that throws: the failure must neither keep this one from hearing
    // the change nor come out of `replaceBody`.
    lease.subscribe(heard, { emitCurrent: false });
    expect(lease.replaceBody("b")).toBe(true);
    expect(heard).toHaveBeenCalled();
  });

  it("says when an edit was made although somebody who watches the document failed", async () => {
    const lease = await new TestWorld("a").open();
    // Watches the shared text itself, not the lease. Yjs calls such observers once the mutator is
    // through, so by the time this one throws the edit is made and the revision has gone from 0 to
    // 1. That difference turns the error into "mutation-committed".
    lease.ytext!.observe(() => {
      throw new Error("broken observer");
    });
    expect(() => lease.replaceBody("b")).toThrow(expect.objectContaining({ code: "note-session.mutation-committed" }));
    expect(lease.getCurrent().body).toBe("b");
  });

  it("opens with line feeds and changes nothing in the file", async () => {
    const world = new TestWorld("a\r\nb");
    const lease = await world.open();
    expect(lease.getCurrent().body).toBe("a\nb");
    await lease.release();
    // Opening turned "\r\n" into "\n" in the session alone. Without an edit there is nothing to
    // save, and the file keeps its own line ends.
    expect([world.file, world.writes]).toEqual(["a\r\nb", 0]);
  });

  it("works out a value of a revision once for all views", async () => {
    const world = new TestWorld("a");
    const [first, second] = await Promise.all([world.open(), world.open()]);
    const count = vi.fn(({ body }) => body.length);
    expect([first.getSharedRevisionValue("n", count), second.getSharedRevisionValue("n", count)]).toEqual([1, 1]);
    expect(count).toHaveBeenCalledTimes(1);
    // An edit through one view empties the cache for both, so the next request counts again and
    // gets 2 for "ab".
    first.replaceBody("ab");
    expect(second.getSharedRevisionValue("n", count)).toBe(2);
    // A factory that edits moves the revision while it runs, so its result belongs to no current
    // revision and isn't kept. Both calls below run it: "ab" becomes "ab!" and then "ab!!". A
    // cached result would have left "ab!".
    const editing = () => first.replaceBody(`${first.getCurrent().body}!`);
    first.getSharedRevisionValue("edit", editing);
    first.getSharedRevisionValue("edit", editing);
    expect(first.getCurrent().body).toBe("ab!!");
  });

  it("refuses edits outside the text or of another revision", async () => {
    const lease = await new TestWorld("abc").open();
    // With "abc" of length 3, each pair breaks one rule: the end before the start, the end past
    // the text, a negative start, a fraction.
    for (const [from, to] of [
      [3, 2],
      [0, 4],
      [-1, 0],
      [0.5, 1],
    ] as const) {
      expect(() => lease.replaceRange(from, to, "x")).toThrow(RangeError);
    }
    expect(() => lease.replaceBody("x", { expectedRevision: 7 })).toThrow(
      expect.objectContaining({ reason: "revision-changed" }),
    );
    expect(lease.replaceBody("abc")).toBe(false);
  });
});

describe("an acquisition", () => {
  it("ends with its signal, before and after the lease is there", async () => {
    const world = new TestWorld("a");
    const released = expect.objectContaining({ name: "NoteSessionReleasedError" });
    // A signal that is aborted already is refused before an entry is made, so the count below is 0
    // without any waiting.
    await expect(world.open({ signal: AbortSignal.abort() })).rejects.toEqual(released);
    expect(world.registry.getDiagnostics().entryCount).toBe(0);

    const early = new AbortController();
    const opening = world.open({ signal: early.signal });
    // The abort comes while the text is still being read. It wins the race against the entry's
    // start, and the caller gets the release error instead of a lease.
    early.abort();
    await expect(opening).rejects.toEqual(released);

    const late = new AbortController();
    const lease = await world.open({ signal: late.signal });
    late.abort();
    // The lease ends within the abort itself, but closing its entry takes a flush. That is why the
    // world has to come to rest before the entries are counted.
    expect(() => lease.getCurrent()).toThrow(released);
    await world.rest();
    expect(world.registry.getDiagnostics().entryCount).toBe(0);
  });

  it("tells why a note can't be opened, and tries anew the next time", async () => {
    const world = new TestWorld(null);
    await expect(world.open()).rejects.toMatchObject({ kind: "missing-note", code: "note-session.missing-note" });
    // The failed start removed its entry, so this open makes a new one and reads the file again.
    world.file = "back";
    expect((await world.open()).getCurrent().body).toBe("back");
  });
});

describe("the text of a note that was left", () => {
  // Types into a note, closes it by releasing its last lease, lets `meanwhile` happen and opens
  // the note again. True means that the very same Yjs text came back, which an undo history tied
  // to it needs. In either case the text must agree with the file.
  async function leaveAndReturn(meanwhile: (world: TestWorld) => unknown): Promise<boolean> {
    const world = new TestWorld("a");
    const first = await world.open();
    first.replaceBody("typed");
    await first.release();
    await meanwhile(world);
    const { ytext } = await world.open();
    expect(ytext!.toString()).toBe(world.file);
    return ytext === first.ytext;
  }

  it.each<[string, boolean, (world: TestWorld) => unknown]>([
    ["is the same when somebody comes back, so that undo goes on", true, () => {}],
    ["is a new one once another program has written the note", false, (world) => world.writeOutside("other")],
    ["is forgotten before the vault is closed", false, ({ registry }) => registry.pauseInput().resume()],
    [
      "is forgotten when the locked notes are closed, if it is one by now",
      false,
      async (world) => {
        // The note wasn't locked when it was left. Locking it only now shows that the lock is
        // asked for at the time of `flushLocked`, not remembered from the release.
        world.locked = true;
        await world.registry.flushLocked();
        world.locked = false;
      },
    ],
  ])("%s", async (_, expected, meanwhile) => {
    expect(await leaveAndReturn(meanwhile)).toBe(expected);
  });

  it("keeps an empty line at its top, which no file has", async () => {
    const world = new TestWorld("a");
    const first = await world.open();
    first.replaceBody("\ntyped");
    await first.release();
    // Puts the text without its first empty line into the file; the file changes within the call,
    // so nothing needs awaiting. The left text differs from it in that line alone and still comes
    // back as it was.
    world.writeOutside("typed");
    const { ytext } = await world.open();
    expect([ytext === first.ytext, ytext!.toString()]).toEqual([true, "\ntyped"]);
  });
});

describe("the right to write", () => {
  it("is taken away during a storage switch, and given back as it stands then", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    lease.replaceBody("typed");
    const pause = world.registry.pauseInput();
    const storageSwitch = expect.objectContaining({ reason: "storage-switch" });
    // A pause refuses programmatic edits as well, unlike the viewer's read-only state further
    // down, which lets them through.
    expect(() => lease.replaceBody("b", { intent: "programmatic" })).toThrow(storageSwitch);
    await expect(world.open()).rejects.toEqual(storageSwitch);
    await pause.flush();
    expect(world.file).toBe("typed");

    // The authority changes during the pause, but the lease goes on naming the storage switch. The
    // new reason shows after `resume`, which doesn't bring back the one from before.
    world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" });
    expect(lease.getAuthority().reason).toBe("storage-switch");
    pause.resume();
    expect(lease.getAuthority().reason).toBe("viewer");
    expect(() => lease.replaceBody("b")).toThrow(expect.objectContaining({ reason: "viewer" }));
    lease.transact((text) => text.insert(0, "by a program: "), { intent: "programmatic" });
    expect(lease.getCurrent().body).toBe("by a program: typed");
  });

  it("stops a quit when a note can't be saved", async () => {
    const world = new TestWorld("a");
    const lease = await world.open();
    lease.replaceBody("typed");
    world.failing = true;
    await expect(world.registry.pauseInput().flush()).rejects.toThrow("The disk is full");

    // Where no file will ever take the text, History does, and the way is free.
    world.failing = false;
    // `resume` ends every pause, so a handle from a new `pauseInput` also lifts the one made
    // above.
    world.registry.pauseInput().resume();
    await world.writeOutside(null);
    lease.replaceBody("typed on");
    await world.registry.pauseInput().flush();
    expect(world.history).toContain("typed on");
  });
});
