/*
 * Runs inspectConflictEvidence on small files of several kinds and compares the resulting
 * sentences, so that the comparison and its wording are tested together. Each row gives a path,
 * which decides the format, then the base, ours and theirs texts, where null stands for no file.
 * The expected list begins with the summary, followed by the entries in the order in which they
 * were found.
 */
import { expect, it } from "vitest";
import { NOTE_CARD_NODE } from "../../records/canvas/constants";
import type { ConflictEvidenceSide } from "../../records/sync/conflict-inspection";
import { inspectConflictEvidence } from "./inspection";
import { describeInspectionEntry, summarizeInspection } from "./inspection-text";

/**
 * Each character becomes one byte, so the texts in the table have to stay within ASCII to be valid
 * UTF-8.
 */
const sideOf = (text: string | null): ConflictEvidenceSide =>
  text === null
    ? { availability: "absent" }
    : { availability: "available", bytes: Uint8Array.from(text, (character) => character.charCodeAt(0)) };

function told(path: string, ...[base, ours, theirs]: readonly (string | null)[]) {
  const versions = { ancestor: sideOf(base!), local: sideOf(ours!), incoming: sideOf(theirs!) };
  const inspection = inspectConflictEvidence(path, versions);
  // Opaque results have no entries, which leaves the summary as the single line.
  const entries = "entries" in inspection ? inspection.entries : [];
  return [
    summarizeInspection(inspection),
    ...entries.map((entry) => describeInspectionEntry(entry, inspection.kind === "markdown")),
  ];
}

const note = (status: string, body: string) => `---\nid: a\nstatus: ${status}\n---\n${body}`;
/**
 * Nodes share one size unless they bring their own, so a changed position is told as moved and not
 * as resized.
 */
const canvas = (...nodes: readonly object[]) =>
  JSON.stringify({
    version: 1,
    nodes: nodes.map((node) => ({ type: NOTE_CARD_NODE, width: 9, height: 9, ...node })),
    edges: [],
  });
const settings = (...views: readonly object[]) => JSON.stringify({ views });

// In the canvas row, x and y both change on our side but give one "moved" for the card, and the
// text changed on both sides gives one "content". In the settings row, the missing item 2 changes
// the list of identities, so the array summary comes first, before the differences inside the
// items. A missing base doesn't hinder the comparison of settings, and the ink row shows that a
// page isn't treated as ordinary JSON although its name ends in .json.
it.each<[string, string, string | null, string | null, string | null, string[]]>([
  [
    "a note",
    "a.md",
    note("open", "one\n"),
    note("done", "one\n"),
    note("later", "two\n"),
    [
      "2 differences (2 changed).",
      'Markdown property "status": changed',
      "Text near line 1 of your version and line 1 of the other one (2 lines)",
    ],
  ],
  [
    "a table that is gone here",
    "a.csv",
    "a,1\n",
    null,
    "a,2\n",
    [
      "2 differences (1 added, 1 changed).",
      "The file itself: added",
      "Text near line 1 of your version and line 1 of the other one (1 line)",
    ],
  ],
  [
    "settings",
    ".quimbel/x.json",
    null,
    settings({ id: 1, name: "A" }, { id: 2 }),
    settings({ id: 1, name: ["B"] }),
    [
      "3 differences (1 removed, 1 changed, 1 type-changed).",
      'JSON array "/views": identity-order-changed',
      'JSON "/views/id:1/name": type-changed',
      'JSON "/views/id:2": removed',
    ],
  ],
  [
    "a canvas",
    "a.canvas.json",
    canvas({ id: "n", x: 0, y: 0, props: { text: "a" } }),
    canvas({ id: "n", x: 5, y: 5, props: { text: "b" } }),
    canvas({ id: "n", x: 0, y: 0, props: { text: "c" } }, { id: "m", x: 1, y: 1 }),
    [
      "Canvas differences: 1 moved, 1 content, 1 added.",
      'Canvas moved "/nodes/n"',
      'Canvas content "/nodes/n"',
      'Canvas added "/nodes/m"',
    ],
  ],
  ["a picture", "a.png", "a", "b", "c", ["Files of this kind can't be compared word by word."]],
  ["damaged settings", ".quimbel/x.json", null, "{", "{}", ["One of the versions is damaged."]],
  ["what is no page", "a.ink.json", null, "{", "{}", ["One of the versions is no page of handwriting."]],
])("tells in words what two versions differ in: %s", (_, path, base, ours, theirs, expected) => {
  expect(told(path, base, ours, theirs)).toEqual(expected);
});
