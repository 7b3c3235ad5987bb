/*
 * Checks how a change from another device is decided, given the base, local and incoming versions
 * of a file. A helper turns short strings into bytes and the decision back into a word or a pair,
 * so that a row of the table reads as inputs and outcome. Canvases are merged directly at the end,
 * where the backup matters too.
 */
import { expect, it } from "vitest";
import { REPORT_ID_LINE, REPORT_SECTION_START } from "../../records/sync/conflict";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import type { RemoteChangeRequest } from "../../records/sync/remote-change";
import { mergeCanvasFile } from "./canvas-file";
import { classifyRemoteChange } from "./classify-remote-change";

/**
 * A version of exactly one byte counts as damaged here, so "x" is bad ink and "ab" is good. A
 * merge keeps the local bytes.
 */
const noInk: HandwritingMerger = {
  check: (...versions) => (versions.some((bytes) => bytes?.length === 1) ? "ink: bad" : null),
  merge: ({ ours }) => ({ kind: "clean", bytes: ours }),
};
const encode = (text: string | null) => (text === null ? null : new TextEncoder().encode(text));

/** The decision in a word or two; `base` is undefined where nobody knows it. */
async function decide(
  path: string,
  [base, local, incoming]: readonly [string | null | undefined, string | null, string | null],
  options: Partial<RemoteChangeRequest> = {},
): Promise<unknown> {
  // A base of null is known: there was no file. With undefined the ancestor itself can't be had,
  // which leads to other decisions for the same two sides.
  const ancestor =
    base === undefined ? ({ kind: "unavailable" } as const) : ({ kind: "known", bytes: encode(base) } as const);
  // The options come last so that a row can override the defaults.
  const request = { path, ancestor, local: encode(local), incoming: encode(incoming), conflicted: false, ...options };
  const decision = await classifyRemoteChange(request, noInk);
  switch (decision.kind) {
    case "remote":
      return decision.unchanged ? "unchanged" : "remote";
    case "conflict":
      return `${decision.conflictKind}: ${decision.reason}`;
    default:
      // Null bytes stay null, which is how a decision that leaves no file shows.
      return [decision.kind, decision.bytes && new TextDecoder().decode(decision.bytes)];
  }
}

// Versions stand in the order base, local, incoming. Damaged ink is refused where it would replace
// good ink: "ab", "ab", "x" fails although nothing changed here, while a picture that changed
// there alone is taken. Where no good ink is here to lose, the damaged version passes.
it.each<[string, string, Parameters<typeof decide>[1], unknown, Partial<RemoteChangeRequest>?]>([
  ["equal files", "a.png", ["a", "b", "b"], "unchanged"],
  ["a change there alone", "a.png", ["a", "a", "b"], "remote"],
  ["a deletion there alone", "a.png", ["a", "a", null], "remote"],
  ["a change here alone", "a.png", ["a", "b", "a"], ["local", "b"]],
  ["both changed words", "a.md", ["a\nb\n", "A\nb\n", "a\nB\n"], ["merged", "A\nB\n"]],
  ["both changed a picture", "a.png", ["a", "b", "c"], "merge-failed: binary or unknown file edited on both sides"],
  ["deleted there, edited here", "a.md", ["a", "b", null], "delete-conflict: edit/delete conflict"],
  ["edited there, deleted here", "a.md", ["a", null, "b"], "delete-conflict: edit/delete conflict"],
  [
    "an open conflict",
    "a.md",
    ["a\nb\n", "A\nb\n", "a\nB\n"],
    "merge-failed: unresolved conflict",
    { conflicted: true },
  ],
  ["a file that both made", "a.md", [null, "a\nb\n", "b\nc\n"], ["merged", "a\nb\nc\n"]],
  ["a picture that both made", "a.png", [null, "a", "b"], "merge-failed: independent create collision"],
  ["no base", "a.md", [undefined, "a\nb\n", "b\nc\n"], ["merged", "a\nb\nc\n"]],
  ["no base and a deletion", "a.md", [undefined, "a", null], "delete-conflict: missing merge base"],
  ["an older file here", "a.png", [undefined, "a", "b"], "remote", { localPrecedesIncoming: async () => true }],
  [
    "a lineage nobody can get",
    "a.png",
    [undefined, "a", "b"],
    "merge-failed: missing merge base",
    { localPrecedesIncoming: () => Promise.reject(new Error("offline")) },
  ],
  ["handwriting that is none", "a.ink.json", ["ab", "ab", "x"], "merge-failed: ink: bad"],
  ["damaged handwriting that is new here", "a.ink.json", [null, null, "x"], "remote"],
  ["damaged handwriting that another device has, too", "a.ink.json", [undefined, "x", "x"], "unchanged"],
  ["damaged handwriting that is mended elsewhere", "a.ink.json", ["x", "x", "ab"], "remote"],
  ["damaged handwriting that is mended here", "a.ink.json", ["x", "ab", "x"], ["local", "ab"]],
  ["damaged handwriting that is deleted elsewhere", "a.ink.json", ["x", "x", null], "remote"],
])("decides on %s", async (_, path, versions, expected, options) => {
  expect(await decide(path, versions, options)).toEqual(expected);
});

it("joins reports by their sections, and removes only those that somebody removed", async () => {
  const section = (id: string) => `${REPORT_SECTION_START}2024\n\n${REPORT_ID_LINE}\`${id}\`\nbytes\n`;
  const report = (...ids: string[]) => `# Conflicts\n${ids.map(section).join("")}`;
  const path = "a.sync-conflict.md";
  // An open conflict stops the merge of a note in the table above, but not that of reports, whose
  // sections are put together by their ids.
  expect(await decide(path, [null, report("a"), report("b")], { conflicted: true })).toEqual([
    "merged",
    report("a", "b"),
  ]);
  // The report was deleted elsewhere when it held a, and b was added here since: a goes and b
  // stays.
  expect(await decide(path, [report("a"), report("a", "b"), null])).toEqual(["merged", report("b")]);
  expect(await decide(path, [report("a"), report("a"), null])).toBe("remote");
  // Here b was removed and there a, so no section is left and neither is the file.
  expect(await decide(path, [report("a", "b"), report("a"), report("b")])).toEqual(["local", null]);
  // Opened as a note elsewhere. Sent back without its header, it would get a new one, without an end.
  expect(await decide(path, [report("a"), report("a"), `---\nid: a\n---\n${report("a")}`])).toBe("remote");
});

it("keeps what a merge of canvases leaves behind", () => {
  const canvas = (...nodes: object[]) => encode(JSON.stringify({ version: 1, nodes, edges: [] }))!;
  const card = (id: string, x: number) => ({ id, type: "link-card", x, y: 0, width: 9, height: 9, props: {} });
  const base = canvas(card("a", 0), card("b", 0));
  // Ours moves a from 0 to 5 and drops b; theirs moves b from 0 to 9. The deletion wins, so the
  // move of b survives in the backup alone.
  const [ours, theirs] = [canvas(card("a", 5)), canvas(card("a", 0), card("b", 9))];
  const outcome = mergeCanvasFile({ path: "a.canvas.json", base, ours, theirs, acceptedIncoming: true });
  expect(outcome).toMatchObject({ kind: "clean", localBackup: { bytes: theirs, required: true } });
  // With a change on one side, a backup in the result would fail this comparison.
  expect(mergeCanvasFile({ path: "a.canvas.json", base, ours: base, theirs })).toEqual({
    kind: "clean",
    bytes: theirs,
  });
  expect(mergeCanvasFile({ path: "a.canvas.json", base: new Uint8Array(), ours, theirs })).toMatchObject({
    reason: "invalid utf-8 or JSON prevents Canvas semantic merge",
  });
});
