/*
 * Checks what plug-ins can do with notes and with their stored data, mostly through the data layer
 * of a test vault, so that index, files and events are covered together. Each of these tests opens
 * a vault of its own, and changes don't carry over. The table of text edits calls
 * withPluginTextEdits directly, without a vault. Revisions are worked out with the same functions
 * as in the code, so the tests compare them and never spell one out.
 */
import { expect, it, vi } from "vitest";
import { isByPlugin } from "../../index/changed-by";
import type { NoteMeta } from "../../index/records";
import { bodyRevisionOf, propertiesRevisionOf } from "../notes/revisions";
import { noteText, openTestVault } from "../test-vault";
import { withPluginTextEdits } from "./text-edits";

/**
 * The private C links to B and has the same price as the others, so it would show up wherever a
 * check is left out. Plain.md has no ID, and its YAML comment has to survive a change.
 */
const FILES = {
  "A.md": noteText("a", "A", "One [[B]]\n", "price: 1\ntags: [x]\n"),
  "B.md": noteText("b", "B", "Two\n", "price: 1\n"),
  "C.md": noteText("c", "C", "Three [[B]]\n", "price: 1\nprivate: true\n"),
  "Docs/Plain.md": "---\nprice: 1 # theirs\n---\nPlain\n",
};
/**
 * The part before the slash names the plug-in. A completed task is reported with that part as its
 * origin.
 */
const ORIGIN = "plugin:shelf/prices";

it("shows plug-ins what notes hold, and nothing of private ones", async () => {
  const { data } = await openTestVault(FILES);
  expect(await data.getPluginNoteSnapshot("a")).toMatchObject({ body: "One [[B]]\n", meta: { title: "A" } });
  expect(await data.getPluginNoteSnapshot("bare:Docs/Plain.md")).toMatchObject({ body: "Plain\n" });
  expect([await data.getPluginNoteSnapshot("c"), data.readablePluginNoteMeta("c")]).toEqual([null, null]);
  const seen: string[] = [];
  // The new length that push returns is at least 1, so this always asks for the next link.
  const see = ({ source }: { readonly source: NoteMeta }) => Boolean(seen.push(source.id));
  const page = { offset: 0, limit: 100 };
  // The offset ends at 2 although one source was shown, because the link from the private C is
  // passed over but counted.
  expect(await data.visitReadablePluginBacklinks("b", null, page, see)).toEqual({ nextOffset: 2, exhausted: true });
  // For a private target the offset stays where it was, and the visitor isn't called.
  expect(await data.visitReadablePluginBacklinks("c", null, page, see)).toEqual({ nextOffset: 0, exhausted: true });
  expect(seen).toEqual(["a"]);
  const matches: string[] = [];
  data.visitReadablePluginMatches("price", 1, 0, ({ id }) => Boolean(matches.push(id)));
  expect(matches).toEqual(["a", "b", "bare:Docs/Plain.md"]);
});

// These values can look different in a file and in the index: a single tag without a list, dates,
// nested values, a number as status. If the revisions differed, a change based on the one would be
// stale by the other.
it("names the same properties alike, whether the index or the file tells them", async () => {
  const { data } = await openTestVault({
    "A.md": noteText(
      "a",
      "A",
      "",
      "tags: x\ndue: 2026-05-01\nrank: [1, {a: 2}]\nstatus: 5\nwhen: 2026-05-01T10:00:00Z\n",
    ),
    "Plain.md": "---\ntype: Boat\n---\n",
  });
  for (const id of ["a", "bare:Plain.md"]) {
    const snapshot = await data.getPluginNoteSnapshot(id);
    expect(propertiesRevisionOf(snapshot!.meta)).toBe(propertiesRevisionOf(data.readablePluginNoteMeta(id)!));
  }
});

it("changes the properties of many notes, each for itself, and tells of all at once", async () => {
  const { data, text } = await openTestVault({ ...FILES, "D.md": noteText("d", "D") });
  const events = vi.fn();
  data.onVaultChange(events);
  const revision = propertiesRevisionOf(data.readablePluginNoteMeta("a")!);
  // An undefined value takes the property out of the note.
  const changes = () => ({ price: 2, tags: undefined });
  // The first change to B carries the revision of A and so is stale. The second has no revision
  // and asks for what is there already. Neither writes, so it doesn't matter which runs first. D
  // still gets its outcome, although the change itself makes it private.
  const outcomes = await data.updatePluginPropertiesBatch(
    [
      { id: "a", changes: () => ({ ...changes(), size: { width: 1 } }), expectedPropertiesRevision: revision },
      { id: "b", changes, expectedPropertiesRevision: revision },
      { id: "b", changes: () => ({ price: 1, gone: undefined }) },
      { id: "c", changes },
      { id: "bare:Docs/Plain.md", changes },
      { id: "d", changes: () => ({ private: true }) },
    ],
    ORIGIN,
  );
  expect(outcomes.map(({ status }) => status)).toEqual([
    "updated",
    "stale",
    "unchanged",
    "failed",
    "updated",
    "updated",
  ]);
  expect(outcomes[0]).toMatchObject({ propertiesRevision: propertiesRevisionOf(data.readablePluginNoteMeta("a")!) });
  // Three notes were written, and one event tells of them.
  expect(events).toHaveBeenCalledOnce();
  // With the s flag a dot also matches line breaks, so the lookahead finds no "tags" anywhere
  // after the price.
  expect(await text("A.md")).toMatch(/price: 2\n(?!.*tags)/s);
  // Nothing else of somebody's file is written anew.
  expect(await text("Docs/Plain.md")).toBe("---\nprice: 2 # theirs\n---\nPlain\n");
});

it("has a repeating task come back that a plug-in ticks off", async () => {
  const repeat =
    "type: task\nstatus: todo\ndue: 2026-05-01\nrepeat: {enabled: true, frequency: daily, start: 2026-05-01}\n";
  const { data, text } = await openTestVault({ "A.md": noteText("a", "A", "", repeat) });
  const origins: unknown[] = [];
  data.onVaultChange(({ changes }) => origins.push(...changes.map(({ origin }) => isByPlugin(origin, "shelf"))));
  // The two values take separate ways: the price is written as a property, the status completes
  // the occurrence.
  const changes = () => ({ status: "done", price: 2 });
  const [outcome] = await data.updatePluginPropertiesBatch([{ id: "a", changes }], ORIGIN);
  const propertiesRevision = propertiesRevisionOf(data.readablePluginNoteMeta("a")!);
  expect(outcome).toEqual({ status: "updated", propertiesRevision });
  // The daily task is open again and due a day later, on 2 May, with the new price kept.
  expect(await text("A.md")).toMatch(/status: todo\ndue: 2026-05-02\n.*price: 2/s);
  // At least one change doesn't count as the plug-in's own, and that is how it learns of the new
  // day.
  expect(origins).toContain(false);
});

it("edits a text only as long as it is the one that was read", async () => {
  const { data, text, versions } = await openTestVault(FILES);
  const edits = [{ from: 0, to: 3, insert: "Two" }];
  const options = { expectedBodyRevision: bodyRevisionOf("One [[B]]\n"), origin: ORIGIN };
  expect(await data.applyPluginTextEdits("a", edits, options)).toEqual({
    status: "updated",
    bodyRevision: bodyRevisionOf("Two [[B]]\n"),
  });
  // The text now begins with "Two", so the revision from before the first edit no longer fits.
  expect(await data.applyPluginTextEdits("a", edits, options)).toEqual({ status: "stale" });
  expect(await text("A.md")).toContain("Two [[B]]");
  // The one version kept is the text before the edit; the stale attempt added none.
  expect(await versions("a")).toEqual([expect.stringContaining("One [[B]]")]);
  await expect(data.applyPluginTextEdits("c", edits, options)).rejects.toThrow("not found");
});

it("tells the revision of a text as it was written, with the line ends of Windows", async () => {
  const { data, text } = await openTestVault({ "A.md": noteText("a", "A", "One\r\nTwo\r\n") });
  const options = { expectedBodyRevision: bodyRevisionOf("One\r\nTwo\r\n"), origin: ORIGIN };
  // The inserted line ends in a bare line feed but is written like the lines around it. The
  // revision has to be that of the written text, or the plug-in's next edit would be stale.
  const outcome = await data.applyPluginTextEdits("a", [{ from: 0, to: 0, insert: "Zero\n" }], options);
  const written = "Zero\r\nOne\r\nTwo\r\n";
  expect(outcome).toEqual({ status: "updated", bodyRevision: bodyRevisionOf(written) });
  expect(await text("A.md")).toContain(written);
});

// Each row holds a name, edits as start, end and new text, and the expected result. Positions
// refer to the text before any edit, and the end is exclusive: replacing 2 to 4 with "x" and 4 to
// 6 with "y" turns "0123456789" into "01xy6789".
it.each([
  [
    "two words that touch",
    [
      [2, 4, "x"],
      [4, 6, "y"],
    ],
    "01xy6789",
  ],
  [
    "in any order",
    [
      [8, 8, "b"],
      [0, 1, "a"],
    ],
    "a1234567b89",
  ],
  [
    "two insertions in one place",
    [
      [5, 5, "a"],
      [5, 5, "b"],
    ],
    "must not overlap",
  ],
  [
    "an insertion where another begins",
    [
      [5, 5, "a"],
      [5, 7, "b"],
    ],
    "must not overlap",
  ],
  ["beyond the end", [[9, 11, ""]], "valid half-open"],
] as const)("makes edits of %s", (_, edits, expected) => {
  const run = () =>
    withPluginTextEdits(
      "0123456789",
      edits.map(([from, to, insert]) => ({ from, to, insert })),
    );
  // A space marks the expected text as part of an error message, so a row for a successful edit
  // must not have a space in its result.
  if (expected.includes(" ")) expect(run).toThrow(expected);
  else expect(run()).toBe(expected);
});

it("removes what a plug-in stored only as somebody has seen it, also when it is damaged", async () => {
  const { data, fs, paths } = await openTestVault();
  const path = ".quimbel/plugin-data/shelf.json";
  expect(await data.inspectPluginDataNamespace("shelf")).toMatchObject({ present: false, keys: 0 });
  const set = (value: number) => data.updatePluginData("shelf", [{ key: "quimbel.jobs.checkpoint.a", value }]);
  // Setting the same value again changes no key, hence the empty second list.
  expect([await set(1), await set(1)]).toEqual([["quimbel.jobs.checkpoint.a"], []]);
  const { revision, ...seen } = await data.inspectPluginDataNamespace("shelf");
  expect(seen).toEqual({ present: true, choices: false, keys: 1, checkpoints: true });
  // Makes the revision seen above outdated, so that the removal based on it is refused.
  await set(2);
  await expect(data.removePluginDataNamespace("shelf", revision)).rejects.toMatchObject({
    code: "plugin-data.review-stale",
  });
  fs.put(path, "{ broken");
  await expect(data.getPluginData("shelf")).rejects.toThrow("malformed");
  // Data that can no longer be parsed can still be inspected, and the revision from that is enough
  // to remove it.
  await data.removePluginDataNamespace("shelf", (await data.inspectPluginDataNamespace("shelf")).revision);
  expect(await paths()).not.toContain(path);
});

it("tells plug-ins the lines of backlinks also after a start, page by page", async () => {
  const files = Object.fromEntries(
    ["a", "b", "c"].map((id) => [`${id}.md`, noteText(id, id, `One [[Hub]]\nTwo [[Hub]] of ${id}\n`)]),
  );
  const first = await openTestVault({ ...files, "Hub.md": noteText("hub", "Hub", "") });
  await first.data.index.saveVaultIndex();
  // Opens a second vault on the files and the saved index of the first, so the lines of links have
  // to be read anew.
  const { data } = await openTestVault(first.fs.restart());
  const lines: (string | undefined)[] = [];
  let offset = 0;
  for (let isOver = false; !isOver; ) {
    const page: unknown[] = [];
    const visited = await data.visitReadablePluginBacklinks("hub", null, { offset, limit: 2 }, ({ occurrence }) => {
      // Returning false leaves this link for the next page. Were it counted as seen, every third
      // line would be missing below.
      if (page.length === 2) return false;
      lines.push(occurrence?.lineText);
      return Boolean(page.push(occurrence));
    });
    ({ nextOffset: offset, exhausted: isOver } = visited);
  }
  expect(lines).toEqual(["a", "b", "c"].flatMap((id) => ["One [[Hub]]", `Two [[Hub]] of ${id}`]));
});
