/*
 * Checks storableColumnText twice for each case: its output must equal the listed text, and that
 * text, set into a region of two columns, must parse back as column a with b still empty below.
 */
import { expect, it } from "vitest";
import { parseColumnsDocument } from "../../note/structure/columns-document";
import { storableColumnText } from "./column-text";

const marker = "<!-- quimbel:column id=x width=1 -->";

it.each([
  ["plain text", "a\n\nb", "a\n\nb"],
  ["closed code", "```\na\n```", "```\na\n```"],
  ["code that is being typed", "a\n~~~~js\nlet x", "a\n~~~~js\nlet x\n~~~~"],
  ["an open comment", "<!-- a\nb", "<!-- a\nb\n-->"],
  ["an open element", "<pre>\nb", "<pre>\nb\n</pre>"],
  ["an element that an empty line ends", "<div>\nb\n</div>", "<div>\nb\n</div>\n"],
  ["pasted markers", `a\n${marker}\nb`, "a\nb"],
  ["a marker that ended a comment", `<!--\n${marker}\n\`\`\`\n-->\n\`\`\``, "<!--\n```\n-->\n```\n```"],
  ["a marker in code", `\`\`\`\n${marker}\n\`\`\``, `\`\`\`\n${marker}\n\`\`\``],
])("keeps the columns below in place: %s", (_, typed, stored) => {
  expect(storableColumnText(typed)).toBe(stored);
  const note = [
    "<!-- quimbel:columns-start v=1 id=r min=200 -->",
    "<!-- quimbel:column id=a width=1 -->",
    stored,
    "<!-- quimbel:column id=b width=1 -->",
    "<!-- quimbel:columns-end id=r -->",
  ].join("\n");
  const [region] = parseColumnsDocument(note).regions;
  // Both contents are compared: if the stored text left a block open, the marker of b would read
  // as part of it and the list would lose its empty second entry.
  expect(region?.columns.map(({ contentRange: { from, to } }) => note.slice(from, to))).toEqual([stored, ""]);
});
