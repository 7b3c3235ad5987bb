/*
 * Runs note projections from both ends: bodies and descriptors go in, and the shown text or the
 * reason for failing comes out; then edited texts are put back through the replacement rules. The
 * last tests cover the spans reported for anchors and the refusal of an unknown descriptor.
 */
import { expect, it } from "vitest";
import type { ProjectionResolution } from "./contracts";
import { applyReplacementRules, resolveNoteProjection } from "./note-projection";

const anchor = "<!--^=abcdefgh-->";
/**
 * Without an extent the descriptor is normalized to "block"; the next one asks for the whole
 * section instead.
 */
const block = { kind: "anchor", blockId: "abcdefgh" };
const section = { ...block, extent: "section" };

/** What is shown, or why nothing is. */
function show(resolution: ProjectionResolution): string {
  return resolution.status === "resolved" ? resolution.visibleText : `${resolution.status}: ${resolution.reason}`;
}

// Where an anchor is projected, its token is cut out but the blank before it stays, hence "two "
// and "# A ". A projected heading keeps its anchor in the text.
it.each([
  ["an empty body", "", { kind: "whole" }, ""],
  [
    "a section with what is deeper",
    "# A\n## B\nb\n### C\nc\n## D",
    { kind: "heading", heading: "B" },
    "## B\nb\n### C\nc",
  ],
  ["the last section to the end", "# A\na\n", { kind: "heading", heading: "A" }, "# A\na\n"],
  ["twins", "## A\n## A", { kind: "heading", heading: "A" }, "ambiguous: duplicate-heading"],
  ["a heading with an anchor", `## A ${anchor}`, { kind: "heading", heading: "A" }, `## A ${anchor}`],
  ["a heading with a colon", "# A\n## B: c\n# D", { kind: "heading", heading: "B c" }, "## B: c"],
  ["a heading below another", "# A\n## C\na\n# B\n## C\nb", { kind: "heading", heading: "B#C" }, "## C\nb"],
  ["no such heading", "A", { kind: "heading", heading: "A" }, "lost: missing-heading"],
  ["a block", `one\ntwo ${anchor}\n\nthree`, block, "one\ntwo "],
  ["an anchored section", `# A ${anchor}\na\n# B`, section, "# A \na"],
  ["a list item has no section", `- a ${anchor}`, section, "lost: anchor-not-heading"],
  ["an anchor amid its paragraph", `a ${anchor}\nb`, block, "lost: malformed-anchor"],
  ["the same id in two forms", `a ${anchor}\n\nb ^abcdefgh`, block, "ambiguous: duplicate-anchor"],
  ["an anchor in code", `\`\`\`\n${anchor}\n~~~\na`, block, "lost: missing-anchor"],
  ["a heading of the mind map", "# A <!--mm:ab12 bg=#aabbcc-->", { kind: "anchor", blockId: "ab12" }, "# A "],
])("projects a part of a note: %s", (_, body, descriptor, shown) => {
  expect(show(resolveNoteProjection(body, descriptor))).toBe(shown);
});

// The columns are the body, the text typed over the projection, and what goes back. In the fourth
// row the blanks before "^x" are trimmed to one separator, and the token goes in ahead of " ^x".
it.each([
  ["a paragraph", `one\ntwo ${anchor}`, "x\ny", `x\ny ${anchor}`],
  ["a list item keeps it on its first line", `- one ${anchor}`, "- x\n- y", `- x ${anchor}\n- y`],
  ["an empty last line", `one ${anchor}`, "x\n", `x\n${anchor}`],
  ["another anchor stays the last", `# A ${anchor} ^x`, "# B  ^x", `# B ${anchor} ^x`],
  ["nothing changed", `one  ${anchor}`, "one  ", `one  ${anchor}`],
])("puts a new text back with the block's anchor: %s", (_, body, text, expected) => {
  const resolution = resolveNoteProjection(body, block);
  expect(applyReplacementRules(resolution, text)).toBe(expected);
  // A text that brings the token along would give the note the same anchor twice.
  expect(() => applyReplacementRules(resolution, `x ${anchor}`)).toThrow(TypeError);
});

it("lists the anchors that readers don't see, by their place in the note", () => {
  // The third anchor stands on the line of the next heading, outside the section of A, so it must
  // not be listed.
  const body = `# A\n\none ${anchor}\n\ntwo ^id\n# B <!--^=otheranchor-->`;
  const { protectedSpans } = resolveNoteProjection(body, { kind: "heading", heading: "A" });
  expect(protectedSpans.map(({ from, to }) => body.slice(from, to))).toEqual([anchor, "^id"]);
});

it("refuses a descriptor it doesn't know", () => {
  expect(() => resolveNoteProjection("", {})).toThrow("Unsupported note projection descriptor kind: (empty)");
});
