/*
 * Checks the tag registry and the tag counts through the public methods of `TagRegistryCache`,
 * against a vault held in memory. `setUp` builds that vault from plain objects and gives back its
 * notes, stored data, call counters and heard events, so a test can tell what was stored or
 * announced as well as what was returned. A test changes a note in the vault first and then passes
 * the matching change to `tell`, because the change itself carries no text. The count tests run on
 * fake timers, so a delayed write happens only when a test moves the clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { TagData, TaggedNoteMeta, TagNoteChange, TagRegistry } from "./records";
import { TagRegistryCache } from "./tag-registry-cache";

interface Note extends TaggedNoteMeta {
  readonly content: string;
}

/** A vault in memory, whose registry file takes a moment to read and write. */
function setUp(notes: Record<string, Omit<Note, "id">>, stored: { registry?: string; inline?: object } = {}) {
  // The registry is kept as JSON text, so each read parses a fresh object, and a test can pass
  // damaged text on which `JSON.parse` throws.
  const files = { registry: stored.registry ?? "{}", inline: stored.inline ?? null };
  const calls = { registryWrites: 0, notesRead: 0, inlineWrites: 0 };
  let tell: (changes: readonly TagNoteChange[]) => void | Promise<void> = () => {};
  const data: TagData = {
    getTagRegistry: async () => JSON.parse(files.registry) as TagRegistry,
    async changeTagRegistry(change) {
      // Without a prototype, a tag named "constructor" isn't found in the registry before somebody
      // adds it.
      const registry = Object.assign(Object.create(null), JSON.parse(files.registry)) as TagRegistry;
      if (!change(registry)) return registry;
      calls.registryWrites += 1;
      const text = JSON.stringify(registry);
      // The new text is made before this pause and stored after it. A second change that started
      // in between would read the old text, and its write would drop the first one.
      await Promise.resolve();
      files.registry = text;
      return registry;
    },
    getInlineTags: async () => files.inline as Record<string, number> | null,
    async putInlineTags(counts) {
      calls.inlineWrites += 1;
      files.inline = counts;
    },
    listFiles: () => Object.entries(notes).map(([id, note]) => ({ id, tags: note.tags, private: note.private })),
    async get(id) {
      calls.notesRead += 1;
      return notes[id] ?? null;
    },
    subscribeChanges(listener) {
      // The listener's result is passed on by `tell`, so a test can await the handling if the
      // listener returns a promise.
      tell = listener;
      return () => {};
    },
  };
  const events = new EventTarget();
  const heard: string[] = [];
  for (const type of ["quimbel:tagRegistryChanged", "quimbel:tagUsageChanged"]) {
    events.addEventListener(type, () => heard.push(type));
  }
  const tags = new TagRegistryCache({ data, events });
  // `tell` is wrapped because the variable is replaced on subscribing; the bare value could still
  // be the empty function.
  return { tags, notes, data, files, calls, heard, tell: (changes: TagNoteChange[]) => tell(changes) };
}

describe("tag registry", () => {
  it("loses none of several changes made at once", async () => {
    const { tags, files, heard } = setUp({}, { registry: '{"home":{"icon":"house"}}' });
    // The four calls start without waiting for each other, yet must act in order: "work" is added
    // by the first and removed by the last. The empty string and the 7 leave no entry, and the
    // icon of "home" outlives its new colours.
    await Promise.all([
      tags.ensureTagsRegistered(["work", "work", "", 7, "constructor"]),
      tags.setTagColour("home", { color: "#112233", bg: "#11223326" }),
      tags.ensureTagsRegistered(["garden"]),
      tags.removeTagFromRegistry("work"),
    ]);
    expect(JSON.parse(files.registry)).toEqual({
      home: { icon: "house", color: "#112233", bg: "#11223326" },
      constructor: {},
      garden: {},
    });
    await tags.clearTagColour("home");
    expect(tags.getCachedTagRegistry()["home"]).toEqual({ icon: "house", color: null, bg: null });
    expect(heard).toContain("quimbel:tagRegistryChanged");
  });

  it("writes and announces nothing when nothing changes", async () => {
    const { tags, calls, heard } = setUp({}, { registry: '{"home":{}}' });
    await tags.loadTagRegistry();
    // Empties the same array that the listeners push to, so events from the first load don't
    // count.
    heard.length = 0;
    await tags.ensureTagsRegistered(["home"]);
    await tags.ensureTagsRegistered([""]);
    await tags.clearTagColour("unknown");
    await tags.removeTagFromRegistry("unknown");
    await tags.loadTagRegistry();
    expect([calls.registryWrites, heard]).toEqual([0, []]);
  });
});

describe("tag counts", () => {
  beforeEach(() => {
    vi.useFakeTimers();
  });
  afterEach(() => {
    vi.useRealTimers();
  });

  // A function, so that each test gets objects of its own; some tests replace or delete notes.
  const notes = () => ({
    a: { tags: ["home", "work"], content: "#work and #work" },
    // Another program has written the sign.
    b: { tags: ["#work"], content: "plain" },
    c: { tags: ["home"], private: true, content: "#secret" },
  });

  it("lists every tag, the most used first, and those without a use last", async () => {
    const { tags, files } = setUp(notes(), { registry: '{"old":{}}' });
    // "work" is in the properties of a and b and in the text of a, where its two uses count once:
    // 2 + 1 = 3. "home" gets 2 from the properties of a and c, since being private only keeps the
    // text of c out.
    expect(await tags.listTagsWithCounts()).toEqual([
      { tag: "work", count: 3 },
      { tag: "home", count: 2 },
      { tag: "old", count: 0 },
    ]);
    // Listing also registers the tags it found, behind those already there; "secret" stays out.
    expect(Object.keys(JSON.parse(files.registry))).toEqual(["old", "home", "work"]);
  });

  it("lists the tags of the notes also when the registry is damaged", async () => {
    const { tags } = setUp(notes(), { registry: "{" });
    expect(await tags.listTagsWithCounts()).toEqual([
      { tag: "work", count: 3 },
      { tag: "home", count: 2 },
    ]);
  });

  it("tells where each tag is used, with the text of private notes left out", async () => {
    const { tags } = setUp(notes(), { registry: '{"old":{}}' });
    expect(Object.fromEntries(await tags.collectTagUsage())).toEqual({
      home: { count: 2, noteIds: ["a", "c"], inlineCount: 0, inlineNoteIds: [] },
      work: { count: 2, noteIds: ["a", "b"], inlineCount: 1, inlineNoteIds: ["a"] },
      old: { count: 0, noteIds: [], inlineCount: 0, inlineNoteIds: [] },
    });
  });

  it("trusts the search index once it covers the vault, and reads no note for it", async () => {
    const { tags, data, calls } = setUp(notes(), { inline: { stale: 9 } });
    let state = "building";
    // The methods are added to the object that the cache already holds, and `state` is read at
    // each call, so the index can become ready midway.
    Object.assign(data, {
      getSearchIndexStatus: () => ({ state }),
      getNoteInlineTags: (id: string) => (id === "c" ? ["secret"] : [`in-${id}`]),
    });
    expect([...(await tags.loadInlineTagCounts())]).toEqual([["stale", 9]]);
    state = "ready";
    // Counts from storage have no shares per note, so the next load asks the index again and its
    // answer replaces "stale".
    expect([...(await tags.loadInlineTagCounts())]).toEqual([
      ["in-a", 1],
      ["in-b", 1],
    ]);
    expect(calls.notesRead).toBe(0);
  });

  it("follows changed and deleted notes, and stores a burst of changes once", async () => {
    const { tags, notes: vault, tell, files, calls, heard } = setUp(notes() as Record<string, Omit<Note, "id">>);
    await tags.listTagsWithCounts();
    // The first listing has already stored its counts, so only later writes are of interest.
    const writes = calls.inlineWrites;
    vault["b"] = { tags: ["work"], content: "#garden #work" };
    await tell([{ kind: "updated", id: "b", meta: { id: "b", tags: ["work"] }, changedKeys: [], bodyChanged: true }]);
    delete vault["a"];
    await tell([{ kind: "deleted", id: "a", meta: { id: "a", tags: ["home", "work"] } }]);
    expect(await tags.listTagsWithCounts()).toEqual([
      { tag: "work", count: 2 },
      { tag: "home", count: 1 },
      { tag: "garden", count: 1 },
    ]);
    // The clock hasn't moved, so the save is still waiting; both changes share one timer.
    expect(calls.inlineWrites).toBe(writes);
    await vi.runAllTimersAsync();
    expect(calls.inlineWrites).toBe(writes + 1);
    expect(files.inline).toEqual({ garden: 1, work: 1 });
    expect(JSON.parse(files.registry)).toHaveProperty("garden");

    heard.length = 0;
    // The note holds the same tags as before, so there is nothing to announce.
    await tell([{ kind: "updated", id: "b", meta: { id: "b", tags: ["work"] }, changedKeys: [], bodyChanged: true }]);
    expect(heard).toEqual([]);
  });

  it("counts the text of a note only while it isn't private", async () => {
    const { tags, tell } = setUp(notes());
    await tags.listTagsWithCounts();
    // The vault's notes stay as they were, so the new privacy can only come from `meta`: "work"
    // goes with the text of a, and "secret" comes with that of c.
    await tell([
      { kind: "updated", id: "a", meta: { id: "a", private: true }, changedKeys: ["private"] },
      { kind: "updated", id: "c", meta: { id: "c" }, changedKeys: ["private"] },
    ]);
    expect([...(await tags.loadInlineTagCounts())]).toEqual([["secret", 1]]);
  });

  it("keeps no tag that was only half typed when its note was saved", async () => {
    const { tags, notes: vault, tell, files } = setUp(notes() as Record<string, Omit<Note, "id">>);
    await tags.listTagsWithCounts();
    for (const content of ["#gar", "#gard", "#garden"]) {
      vault["b"] = { content };
      await tell([{ kind: "updated", id: "b", meta: { id: "b" }, bodyChanged: true }]);
      await tags.listTagsWithCounts();
      // Six seconds outlast the delay for storing counts, and the listing before sees the
      // unfinished tag too; neither may bring "gar" or "gard" into the registry.
      await vi.advanceTimersByTimeAsync(6_000);
    }
    await vi.runAllTimersAsync();
    expect(Object.keys(JSON.parse(files.registry))).toEqual(["home", "work", "garden"]);
  });

  it("forgets a tag at once, and writes nothing for one it never counted", async () => {
    const { tags, files, calls } = setUp({}, { inline: { work: 2, home: 1 } });
    await tags.forgetInlineTag("garden");
    // `forget` returns before saving when the tag has no count.
    expect(calls.inlineWrites).toBe(0);
    await tags.forgetInlineTag("work");
    expect(files.inline).toEqual({ home: 1 });
  });
});
