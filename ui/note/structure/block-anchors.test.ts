/*
 * Runs the block scanner, the anchor lookup and the caret id conversion on short bodies and
 * compares what they give back. Each table row holds a body and the result expected of it, so a
 * new case is a new row. The lookup is tested through `resolveBlockAnchor`, which answers with a
 * status and reason, and through `findBlockByAnchor` and `locateBlockRange`, which answer null
 * when nothing is found.
 */
import { describe, expect, it } from "vitest";
import { convertPlainBlockIds } from "./anchor-tokens";
import { resolveBlockAnchor } from "./block-anchors";
import { findBlockByAnchor, locateBlockRange, scanMarkdownBlocks } from "./markdown-blocks";

const id = "anchor-01";
const anchor = `<!--^=${id}-->`;

it("finds the blocks of a body", () => {
  const body = [
    "# Title",
    "Text",
    `more ${anchor}`,
    "",
    "> quote",
    "> goes on ^quote-1",
    "- item",
    "  continued",
    "2) next",
    "```",
    "- code",
    "```",
    "<!-- quimbel:columns-start v=1 id=r min=200 -->",
    "<!-- quimbel:column id=a width=1 -->",
    "In a column",
    "<!-- quimbel:column id=b width=1 -->",
    "<!-- quimbel:columns-end id=r -->",
  ];
  // Both line breaks must lead to the same line numbers and ids.
  for (const lineBreak of ["\n", "\r\n"]) {
    const blocks = scanMarkdownBlocks(body.join(lineBreak));
    expect(blocks.map((block) => [block.kind, block.lineStart, block.lineEnd, block.anchorId])).toEqual([
      ["heading", 0, 0, null],
      ["paragraph", 1, 2, id],
      ["blockquote", 4, 5, "quote-1"],
      ["listItem", 6, 6, null],
      ["paragraph", 7, 7, null],
      ["listItem", 8, 8, null],
      ["paragraph", 14, 14, null],
    ]);
  }
});

describe("resolveBlockAnchor", () => {
  it.each([
    [
      "a paragraph",
      `One\ntwo ${anchor}`,
      "paragraph",
      { text: "One\ntwo", lineStart: 1, lineEnd: 2, blockKind: "paragraph" },
    ],
    ["a caret anchor", "x\n\nOne ^anchor-01  ", "paragraph", { text: "One", lineStart: 3, anchorFormat: "obsidian" }],
    [
      "a section with all below it",
      `## Aims ${anchor}\na\n### More\nb\n## Next`,
      "section",
      { text: "Aims", lineStart: 1, lineEnd: 4, range: { from: 0, to: 39 } },
    ],
    ["a Windows file", `One\r\ntwo ${anchor}\r\n\r\nend`, "paragraph", { text: "One\ntwo", lineEnd: 2 }],
  ])("finds %s", (_, body, mode, expected) => {
    // The section's range ends at 39: its lines start at 0, 27, 29 and 38, and the last is one
    // character long. "## Next" has the same level and stays out.
    expect(resolveBlockAnchor(body, { blockId: id, mode })).toMatchObject({ status: "resolved", ...expected });
  });

  it.each([
    ["missing-anchor", "text", "paragraph", {}],
    ["missing-anchor", `\`\`\`\n${anchor}\n\`\`\``, "paragraph", {}],
    ["duplicate-anchor", `a ${anchor}\n\nb ${anchor}`, "paragraph", { status: "ambiguous", matches: 2 }],
    ["duplicate-anchor", `a ${anchor}\n\nb ^${id}`, "paragraph", { matches: 2 }],
    ["malformed-anchor", `a ${anchor}\nb`, "paragraph", {}],
    ["anchor-not-heading", `a ${anchor}`, "section", { blockKind: "paragraph" }],
  ])("answers %s for %j", (reason, body, mode, more) => {
    expect(resolveBlockAnchor(body, { blockId: id, mode })).toMatchObject({ reason, ...more });
  });

  it("looks for no id that could not be one", () => {
    // The body does hold an anchor, so the answer comes from the id check alone. 129 characters
    // are one more than an id may have.
    for (const blockId of [undefined, 7, "", "a b", "x".repeat(129)]) {
      expect(resolveBlockAnchor(`a ${anchor}`, { blockId })).toMatchObject({ reason: "missing-anchor" });
    }
  });
});

it("locates an anchored block and its section", () => {
  // "# A" starts at 6, behind "Intro" and its line break. Its section takes in the deeper "## B"
  // and stops before "# C". Unlike `resolveBlockAnchor`, `locateBlockRange` keeps the anchor in
  // its text and gives a list item's own lines when asked for its section.
  const body = `Intro\n# A ${anchor}\none\n## B\ntwo\n# C\n- item ^item`;
  expect(locateBlockRange(body, id)).toMatchObject({ lineStart: 1, lineEnd: 1, from: 6, text: `# A ${anchor}` });
  const section = locateBlockRange(body, id, "section");
  expect(section).toMatchObject({ lineStart: 1, lineEnd: 4, text: body.slice(section!.from, section!.to) });
  expect(section!.text.endsWith("two")).toBe(true);
  expect(locateBlockRange(body, "item", "section")).toMatchObject({ lineStart: 6, lineEnd: 6 });
  expect([findBlockByAnchor(body, "gone"), locateBlockRange(body, "")]).toEqual([null, null]);
});

// Only a caret id at a line's end and outside code is converted, even where the fence is indented
// in a list item.
it.each([
  ["Text ^long-enough\r\nmore", "Text <!--^=long-enough-->\r\nmore"],
  ["Six signs stay: ^37066d", "Six signs stay: ^37066d"],
  ["```\ncode ^long-enough\n```", "```\ncode ^long-enough\n```"],
  ["- ```\n  mask ^otherMask\n  ```", "- ```\n  mask ^otherMask\n  ```"],
  ["in ^long-enough the line", "in ^long-enough the line"],
])("converts plain block ids in %j", (body, converted) => {
  expect(convertPlainBlockIds(body)).toBe(converted);
});

// An anchor on its own line names the table, quote or list above it, across a blank line too.
// Below code it becomes a block of its own.
it.each([
  ["a table", "Text\n\n| a |\n|--|\n| x |\n\n^id", "| a |\n|--|\n| x |"],
  ["a quote", "> one\n> two\n^id", "> one\n> two"],
  ["a whole list", "Text\n- one\n- two\n\n^id\n", "- one\n- two"],
  ["nothing behind code", "Text\n\n```\nx\n```\n\n^id", "^id"],
])("takes an anchor below %s for that", (_, body, text) => {
  expect(findBlockByAnchor(body, "id")).toMatchObject({ text, anchorId: "id" });
});
