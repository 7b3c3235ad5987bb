/*
 * Runs `writeNoteProperty` against a recording double of the vault and checks which operations it
 * calls, with what arguments and in what order. The table covers how value, key and context choose
 * the operation. The later tests cover locked notes, foreign changes, conflicts and refused keys.
 * Each case builds its own recorder, so no calls carry over.
 */
import { expect, it } from "vitest";
import { NoteLockedError } from "../../vault/data-layer/notes/note-files";
import { changedBy } from "../../vault/index/changed-by";
import type { NotePropertyWriteContext, PropertyDataApi } from "./note-property-write";
import { writeNoteProperty } from "./note-property-write";

/**
 * `as const` keeps the names literal, so `failures` can be keyed only by operations the double
 * has.
 */
const OPERATIONS = [
  "setStringProperty",
  "setProperty",
  "addTag",
  "removeTag",
  "completeTaskOccurrence",
  "setMealStatus",
] as const;

/** A vault that writes down what it is asked, and fails where told. */
function recordingData(failures: Partial<Record<(typeof OPERATIONS)[number], Error>> = {}) {
  const calls: unknown[][] = [];
  const entries = OPERATIONS.map((name) => [
    name,
    async (_noteId: string, ...args: unknown[]) => {
      // Recorded before the throw, so a failed attempt is listed too. The note's id is left out.
      calls.push([name, ...args]);
      if (failures[name]) throw failures[name];
    },
  ]);
  const data = {
    ...Object.fromEntries(entries),
    // Read back after a completed occurrence; not recorded, so expected calls don't list it.
    get: async () => ({ status: "todo" }),
    async setValues(_, revise, { origin }) {
      // Without one, it would pass for another program's.
      expect(changedBy(origin as string).kind).toBe("person");
      // A precondition throws in here, before the push, so a refused patch leaves no record.
      const fields = revise({ due: "theirs" });
      calls.push(["setValues", fields]);
      return {};
    },
  } as PropertyDataApi;
  return { data, calls };
}

const repeating = { type: "task", repeat: '{"enabled":true,"frequency":"daily","start":"2026-01-01"}' };

// Columns: title, key, value, extra context, expected calls. From tags a, b to b, c, the c is
// added first, then a is removed, and b causes no call.
it.each<[string, string, unknown, Partial<NotePropertyWriteContext>, unknown[][]]>([
  ["text", "status", "done", {}, [["setStringProperty", "status", "done"]]],
  ["a number", "count", 3, {}, [["setProperty", "count", 3]]],
  ["a list", "aliases", ["a"], {}, [["setValues", { aliases: ["a"] }]]],
  [
    "changed tags",
    "tags",
    ["b", "c"],
    { currentValue: ["a", "b"] },
    [
      ["addTag", "c"],
      ["removeTag", "a"],
    ],
  ],
  ["the first tags", "tags", [], { creating: true, currentValue: [] }, [["setValues", { tags: [] }]]],
  ["a meal's status", "mealStatus", "cooked", { noteType: "meal" }, [["setMealStatus", "cooked", "manual"]]],
  [
    "a repeating task",
    "status",
    "done",
    { note: repeating },
    [["completeTaskOccurrence", { source: "manual", origin: "manual" }]],
  ],
  [
    "a task whose rule is off",
    "status",
    "done",
    { note: { type: "task", repeat: { enabled: false } } },
    [["setStringProperty", "status", "done"]],
  ],
])("writes %s", async (_, key, value, context, expected) => {
  const { data, calls } = recordingData();
  // Matched loosely, as a completed occurrence also returns `occurrence` and `note`.
  expect(await writeNoteProperty("a", key, value as string, { data, ...context })).toMatchObject({ status: "written" });
  expect(calls).toEqual(expected);
});

it("writes a locked note on its own road, and reports every other failure", async () => {
  const locked = recordingData({ setStringProperty: new NoteLockedError("A.md") });
  await writeNoteProperty("a", "due", "x", { data: locked.data });
  // The last call, because the first is the refused `setStringProperty`.
  expect(locked.calls.at(-1)).toEqual(["setValues", { due: "x" }]);

  const { data, calls } = recordingData();
  // With `setValues` alone, even a number has to go through the file patch.
  const file = { data: { setValues: data.setValues } };
  await writeNoteProperty("a", "count", 1, file);
  expect(calls).toEqual([["setValues", { count: 1 }]]);
  // The double holds "theirs" for `due`, which isn't among the known values.
  const changed = writeNoteProperty("a", "due", "mine", { ...file, known: ["old"] });
  await expect(changed).rejects.toMatchObject({ current: "theirs" });

  const broken = recordingData({ setStringProperty: new Error("disk full") });
  await expect(writeNoteProperty("a", "due", "x", { data: broken.data })).rejects.toThrow("disk full");
});

it("writes nothing over a value that is another one by now, nor over title and type", async () => {
  const { data, calls } = recordingData();
  const snapshot = { revision: 2, values: { due: "new" } };
  // Both revisions are 2, so the differing value alone makes the conflict.
  const expected = { revision: 2, value: "old" };
  const result = await writeNoteProperty("a", "due", "mine", { data, expected, getSnapshot: () => snapshot });
  expect(result).toEqual({ status: "conflict", current: snapshot });
  await expect(writeNoteProperty("a", "title", "x", { data })).rejects.toMatchObject({
    code: "note-property-write.rejected-key",
  });
  expect(calls).toEqual([]);
});
