/*
 * Runs the note-type registry against a fake vault whose reads stay open until the test answers or
 * fails them. That lets a test place a change, an invalidation or a switch of workspace in the
 * middle of a load and see which result survives. The fake records reads, live watches and cache
 * clearings, and `listen` gathers the events sent out. A read must have begun before its entry in
 * `reads` can be answered, so some tests first let queued callbacks run.
 */
import { describe, expect, it } from "vitest";
import type { PropertyDefinitions } from "../properties/definition";
import { createNoteTypeRegistry, type NoteTypeData } from "./registry";
import type { NoteTypeRegistryEvent } from "./registry-contract";

/** A vault whose registry file is read only when the test says so. */
function vault({ hooks = true } = {}) {
  // Holds one entry per call of `getNoteTypeDefs`, oldest first, so its length tells how many
  // loads reached the vault.
  const reads: { answer(types: string[]): void; fail(error: Error): void }[] = [];
  const watched = new Map<string, () => void>();
  const watchFor = (name: string) => (callback: () => void) => {
    watched.set(name, callback);
    // Stopping removes the entry, so the size of `watched` shows what is still being watched.
    return () => watched.delete(name);
  };
  let clearedProperties = 0;
  const data: NoteTypeData = {
    getNoteTypeDefs: () =>
      new Promise((resolve, reject) => {
        reads.push({
          answer: (types) =>
            resolve({
              state: "valid",
              definitions: Object.fromEntries(types.map((type) => [type, { label: type, properties: [] }])),
            }),
          fail: reject,
        });
      }),
    onWorkspaceContextChange: watchFor("workspace"),
    ...(hooks
      ? { onNoteTypeDefsChange: watchFor("types"), onPropertyDefsChange: watchFor("properties") }
      : { onVaultFileChange: (path: string, callback: () => void) => watchFor(path)(callback) }),
    // The first file says “note” outside and “constructor” in `custom`. The counts expected below
    // give it to “constructor”, a name that a plain object would already seem to hold.
    listFiles: () => [
      { id: "1", type: "note", custom: { type: "constructor" } },
      { id: "2", type: "task" },
      { id: "3", type: "task" },
    ],
  };
  const properties: PropertyDefinitions = { isbn: { type: "text" } };
  const registry = createNoteTypeRegistry({
    data,
    customProperties: {
      invalidateDefsCache: () => void clearedProperties++,
      loadDefs: async () => properties,
      getPropertyDefinitionsSnapshot: () => properties,
    },
    // A fixed revision, which must come back as `propertyGeneration` in the events.
    markPropertyDefinitionsChanged: () => 7,
  });
  const events: NoteTypeRegistryEvent[] = [];
  return {
    registry,
    reads,
    watched,
    events,
    listen: () => registry.subscribe((event) => events.push(event)),
    cleared: () => clearedProperties,
    types: () => Object.keys(registry.getNoteTypes()),
  };
}

/** Runs all promise callbacks that are due. */
const everythingQueued = () => new Promise<void>((resolve) => setImmediate(resolve));

describe("the note type registry", () => {
  it("loads, tells its listeners and answers from what it read", async () => {
    const { registry, reads, events, listen, types } = vault();
    listen();
    // The second listener gets the present state at once, still at generation 0, and starts no
    // second read. After the load both listeners get generation 1, which makes two more events.
    registry.subscribe((event) => events.push(event), { emitCurrent: true });
    expect(events).toMatchObject([{ generation: 0, snapshot: { state: "absent" } }]);
    expect(reads).toHaveLength(1);
    reads[0]!.answer(["book"]);
    await registry.ensureLoaded();
    expect(events.slice(1)).toMatchObject([{ generation: 1, propertyGeneration: 7 }, { generation: 1 }]);
    expect(reads).toHaveLength(1);
    expect(types()).toEqual(["book"]);
    expect(registry.resolve("book").custom).toBe(true);
    expect(["book", "task", "event", "constructor"].map((type) => registry.isCreatable(type))).toEqual([
      true,
      true,
      false,
      false,
    ]);
    expect(registry.getCounts()).toEqual(
      new Map([
        ["constructor", 1],
        ["task", 2],
      ]),
    );
  });

  it("reads once more after changes that came during a load", async () => {
    const { registry, reads, watched, listen, types } = vault();
    listen();
    // Both changes arrive while the first read is open. They are folded into one follow-up load,
    // hence two reads and not three.
    watched.get("types")!();
    watched.get("properties")!();
    reads[0]!.answer(["old"]);
    // The follow-up starts in a promise callback. Without this wait `reads[1]` wouldn't exist yet.
    await everythingQueued();
    reads[1]!.answer(["new"]);
    await registry.settle();
    expect(types()).toEqual(["new"]);
    expect(reads).toHaveLength(2);
  });

  it("lets a load that was overtaken leave no trace", async () => {
    const { registry, reads, events, listen, types, watched, cleared } = vault();
    const first = registry.load();
    registry.invalidate();
    reads[0]!.answer(["stale"]);
    expect(await first).toBeNull();
    expect(types()).toEqual([]);

    listen();
    const before = cleared();
    watched.get("workspace")!();
    expect(cleared()).toBeGreaterThan(before);
    // Read 0 came from `load`, read 1 from the first listener and read 2 from the change of
    // workspace.
    expect(reads).toHaveLength(3);
    reads[2]!.answer(["fresh"]);
    await registry.ensureLoaded();
    // Read 1 answers last although it is older than read 2. It must neither replace “fresh” nor
    // send an event.
    reads[1]!.answer(["stale"]);
    await everythingQueued();
    expect(types()).toEqual(["fresh"]);
    expect(events.map((event) => Object.keys(event.snapshot.definitions))).toEqual([["fresh"]]);
  });

  it("shows nothing rather than something old when a read fails", async () => {
    const { registry, reads, events, listen, types } = vault();
    listen();
    reads[0]!.answer(["book"]);
    await registry.ensureLoaded();
    const again = registry.load();
    reads[1]!.fail(new Error("disk"));
    await expect(again).rejects.toThrow("disk");
    expect(types()).toEqual([]);
    // The good load was generation 1. The failed one is announced as well, so listeners learn that
    // the types are gone.
    expect(events.at(-1)).toMatchObject({ generation: 2, snapshot: { state: "absent" } });
  });

  it("watches files only while somebody listens", async () => {
    const { registry, reads, watched, listen } = vault({ hooks: false });
    const stop = listen();
    // Without the special hooks the registry falls back to watching the two files by path.
    expect([...watched.keys()]).toEqual([".quimbel/note-types.json", ".quimbel/property-defs.json", "workspace"]);
    const refresh = watched.get(".quimbel/note-types.json")!;
    reads[0]!.answer([]);
    await registry.settle();
    refresh();
    expect(reads).toHaveLength(2);
    stop();
    // Stopping a second time must do nothing.
    stop();
    expect(watched.size).toBe(0);
    registry.dispose();
    expect(await registry.load()).toBeNull();
    expect(() => registry.subscribe(() => {})).toThrow("The note-type registry has been disposed");
  });
});
