/*
 * Checks the two records that let a move, trashing or restoring of an ink note be resumed: the
 * lifecycle record, which says which operation is pending or was the last to finish, and the owner
 * record in a trash folder, which says whose files it holds. Both are tested for their exact bytes
 * and for refusing text that contradicts itself or belongs elsewhere. The last cases check which
 * pairs of paths each kind of operation may start from and end at.
 */
import { describe, expect, it } from "vitest";
import type { InkFileOperationError } from "./errors";
import {
  beginInkLifecycle,
  encodeInkLifecycleRecord,
  finishInkLifecycle,
  inkLifecyclePath,
  parseInkLifecycleRecord,
} from "./lifecycle";
import {
  checkInkPairLocations,
  createInkTrashOwner,
  encodeInkTrashOwner,
  inkTrashBundlePaths,
  parseInkTrashBundlePath,
  parseInkTrashOwner,
} from "./trash";

const [X, Y] = ["0b5c2f1e-7a30-4d6e-9a11-3f2b8c7d6e5f", "1b5c2f1e-7a30-4d6e-9a11-3f2b8c7d6e5f"];
/**
 * Gives the error code as a value, so that a table can list "fine" beside the refusals. An error
 * without a code gives undefined and matches neither.
 */
const code = (work: () => unknown) => {
  try {
    work();
    return "fine";
  } catch (error) {
    return (error as InkFileOperationError).code;
  }
};
const bytesOf = (text: string) => new TextEncoder().encode(text);

describe("the lifecycle of an ink note", () => {
  // Null stands for a note that has no record yet. It starts in the generation "legacy", which the
  // first operation has to name as its source.
  const fresh = parseInkLifecycleRecord(null, "n");

  it("follows an operation from its beginning to its end, however often it is resumed", () => {
    // Beginning leaves the generation as it was; only finishing sets it to the id of the
    // operation. Resuming either step with the same arguments gives back the same object.
    const moving = beginInkLifecycle(fresh, X, "legacy");
    expect(moving).toEqual({ version: 1, noteId: "n", generation: "legacy", phase: "pending", operationId: X });
    expect(beginInkLifecycle(moving, X, "legacy")).toBe(moving);
    const moved = finishInkLifecycle(moving, X, "active");
    expect(moved).toMatchObject({ generation: X, phase: "active" });
    expect(finishInkLifecycle(moved, X, "active")).toBe(moved);
    // The next operation has to name the generation the last one left, here X, and leaves Y behind
    // in turn.
    const trashed = finishInkLifecycle(beginInkLifecycle(moved, Y, X), Y, "deleted");
    expect(trashed).toMatchObject({ generation: Y, phase: "deleted", operationId: Y });

    // In order: another operation while one is pending, a generation that has passed, a finished
    // operation begun again, the end of an operation that isn't the pending one, and a second end
    // with another outcome.
    expect(code(() => beginInkLifecycle(moving, Y, "legacy"))).toBe("source-changed");
    expect(code(() => beginInkLifecycle(moved, Y, "legacy"))).toBe("source-changed");
    expect(code(() => beginInkLifecycle(moved, X, X))).toBe("source-changed");
    expect(code(() => finishInkLifecycle(moving, Y, "active"))).toBe("source-changed");
    expect(code(() => finishInkLifecycle(moved, X, "deleted"))).toBe("source-changed");
    expect(code(() => beginInkLifecycle(fresh, "../x", "legacy"))).toBe("invalid-input");
  });

  it("keeps its stored form", () => {
    const bytes = encodeInkLifecycleRecord(beginInkLifecycle(fresh, X, "legacy"));
    expect(new TextDecoder().decode(bytes)).toBe(
      `{"version":1,"noteId":"n","generation":"legacy","phase":"pending","operationId":"${X}"}`,
    );
    expect(parseInkLifecycleRecord(bytes, "n")).toEqual(beginInkLifecycle(fresh, X, "legacy"));
    // The file name is made from the note id. Another way of making it would no longer find the
    // records already stored.
    expect(inkLifecyclePath("n")).toBe(
      ".quimbel/state/ink-lifecycle/1b16b1df538ba12dc3f97edbb85caa7050d46c148134290feba80f8236c83db9.json",
    );
  });

  // In the row with the old generation each value is valid by itself. But an operation that has
  // finished leaves its own id as the generation, so "legacy" beside X can't be true.
  it.each([
    ["another note", `{"version":1,"noteId":"m","generation":"legacy","phase":"active","operationId":null}`],
    [
      "no operation while pending",
      `{"version":1,"noteId":"n","generation":"legacy","phase":"pending","operationId":null}`,
    ],
    ["an old generation", `{"version":1,"noteId":"n","generation":"legacy","phase":"active","operationId":"${X}"}`],
    ["a version to come", `{"version":2,"noteId":"n","generation":"legacy","phase":"active","operationId":null}`],
    ["a further key", `{"version":1,"noteId":"n","generation":"legacy","phase":"active","operationId":null,"a":1}`],
    ["a cut end", `{"version":1,"noteId":"n"`],
  ])("doesn't trust a record with %s", (_, text) => {
    expect(code(() => parseInkLifecycleRecord(bytesOf(text), "n"))).toBe("operation-conflict");
  });
});

describe("the trash", () => {
  const bundle = inkTrashBundlePaths(X);
  const original = { wrapperPath: "Notes/Day.md", sidecarPath: "Notes/Day.ink.json" };
  // The attachments are out of order on purpose: the stored record below has them sorted. The
  // title is taken from the header of the wrapper.
  const note = {
    operationId: X,
    noteId: "n",
    original,
    deletedAt: 1_700_000_000_000,
    attachments: [".links.json", ".canvas.json"] as const,
    wrapper: "---\nid: n\ntype: ink\ntitle: Day\n---\n",
  };

  it("remembers whose files a folder holds", () => {
    const owner = createInkTrashOwner(note);
    const bytes = encodeInkTrashOwner(owner);
    expect(new TextDecoder().decode(bytes)).toBe(
      `{"version":1,"operationId":"${X}","noteId":"n","original":{"wrapperPath":"Notes/Day.md","sidecarPath":"Notes/Day.ink.json"},` +
        `"title":"Day","deletedAt":1700000000000,"attachments":[".canvas.json",".links.json"]}`,
    );
    expect(parseInkTrashOwner(bytes, X)).toEqual(owner);
    expect(code(() => parseInkTrashOwner(bytes, Y))).toBe("operation-conflict");
    expect(createInkTrashOwner({ ...note, wrapper: "no header" }).title).toBe("");
    // Whatever becomes of so long a title when the record is made, the parser has to accept the
    // result, or the folder could not be restored.
    const long = createInkTrashOwner({ ...note, wrapper: `---\ntitle: ${"x".repeat(9000)}\n---\n` });
    expect(parseInkTrashOwner(encodeInkTrashOwner(long), X)).toEqual(long);
  });

  it.each([
    ["a place outside the vault", { original: { ...original, wrapperPath: "../Day.md" } }],
    ["an attachment of another kind", { attachments: [".exe"] }],
    ["one attachment twice", { attachments: [".links.json", ".links.json"] }],
    ["an impossible time", { deletedAt: 9e15 }],
    ["an id without a letter", { noteId: "" }],
  ])("doesn't trust an owner record with %s", (_, change) => {
    // Written with JSON.stringify, so that the faulty values reach the parser without passing the
    // encoder. The time 9e15 is a safe integer, but lies beyond the 8.64e15 ms that a Date can
    // hold.
    const text = JSON.stringify({ ...createInkTrashOwner(note), ...change });
    expect(code(() => parseInkTrashOwner(bytesOf(text), X))).toBe("operation-conflict");
  });

  it("tells the folder of an operation by the path of its note", () => {
    expect(parseInkTrashBundlePath(bundle.wrapperPath)).toBe(X);
    // Only the path of the note itself names the operation. Its sidecar in the same folder
    // doesn't, nor does another file name beside the right id.
    for (const path of [bundle.sidecarPath, "Notes/Day.md", `.quimbel/trash/${X}/wrapper.md`, ""]) {
      expect(parseInkTrashBundlePath(path)).toBeNull();
    }
  });

  // An older layout without folders: both files lie directly in the trash, named by the note id,
  // two underscores and a name.
  const legacy = (name: string) => ({
    wrapperPath: `.quimbel/trash/${name}.md`,
    sidecarPath: `.quimbel/trash/${name}.ink.json`,
  });
  // Both paths of a pair have to fit the same layout, so a bundle with the sidecar of the original
  // place is refused. A legacy name must begin with the id of this very note, "n", and hold no
  // slash or backslash after it. A move may leave the sidecar where it is.
  it.each([
    ["move", original, { ...original, wrapperPath: "Day.md" }, "fine"],
    ["trash", original, bundle, "fine"],
    ["restore", bundle, original, "fine"],
    ["restore", legacy("n__Day"), original, "fine"],
    ["trash", original, original, "invalid-input"],
    ["restore", { ...bundle, sidecarPath: original.sidecarPath }, original, "invalid-input"],
    ["restore", legacy("m__Day"), original, "invalid-input"],
    ["restore", legacy("n__a/Day"), original, "invalid-input"],
    ["restore", legacy("n__a\\Day"), original, "invalid-input"],
    ["move", original, { ...original, sidecarPath: "Day.json" }, "invalid-input"],
  ] as const)("knows where a %s may begin and end (%#)", (kind, source, destination, expected) => {
    expect(code(() => checkInkPairLocations(kind, "n", source, destination))).toBe(expected);
  });
});
