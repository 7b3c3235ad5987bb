// @vitest-environment happy-dom
import { expect, it, onTestFinished } from "vitest";
import { createEditor } from "../../ui/editor/note-editor/create-editor";
import type { EditorPane } from "../../ui/editor/pane/contracts";
import { parseHeadingOutline } from "../../ui/note/text/headings";
import { createHeadingMoves, shiftHeadingLevels } from "./heading-moves";

const body = "# Top\n## Aims ^a1\n```sh\n# a comment\n```\n### Near\r\n###### Deep\n## Next";

// Raising Aims takes it from 2 to 1, Near from 3 to 2 and Deep from 6 to 5, and ends at Next,
// which has the level that Aims had. Lowering Near leaves Deep at 6. The refused cases would reach
// levels 0 and 7.
it.each([
  ["raised", 1, 2, -1, "# Top\n# Aims ^a1\n```sh\n# a comment\n```\n## Near\r\n##### Deep\n## Next"],
  ["lowered no further than there are levels", 5, 3, 1, body.replace("### Near", "#### Near")],
  ["refused above the top", 0, 1, -1, null],
  ["refused below the last level", 6, 6, 1, null],
] as const)("a heading is moved with all below it: %s", (_, lineStart, level, step, expected) => {
  expect(shiftHeadingLevels(body, { lineStart, level }, step)).toBe(expected);
});

it("leaves the headings of a note alone that is only read", () => {
  const editor = createEditor({ el: document.body, vault: null, content: "# One\n## Two\n" });
  onTestFinished(() => editor.destroy());
  const pane: Pick<EditorPane, "getEditor" | "refresh"> = { getEditor: () => editor, refresh: () => {} };
  // Parsed from a text where both headings have the same level, so Two is the second root and not
  // a child of One. Its line, text and level fit the editor's note all the same.
  const [, two] = parseHeadingOutline("## One\n## Two\n");
  const raise = () => createHeadingMoves(() => pane as EditorPane).onShiftHeading?.(two!, -1);
  editor.setReadOnly(true);
  expect(raise()).toBe(false);
  expect(editor.getContent()).toBe("# One\n## Two\n");
  // The same call now succeeds, which shows that reading mode alone had stopped it.
  editor.setReadOnly(false);
  raise();
  expect(editor.getContent()).toBe("# One\n# Two\n");
});

it("moves no other heading when lines were written above since they were listed", () => {
  const text = "# One\n## Two\n## Three\n";
  const editor = createEditor({ el: document.body, vault: null, content: text });
  onTestFinished(() => editor.destroy());
  const pane: Pick<EditorPane, "getEditor" | "refresh"> = { getEditor: () => editor, refresh: () => {} };
  const [one] = parseHeadingOutline(text);
  const [two, three] = one!.children;
  const move = () => createHeadingMoves(() => pane as EditorPane).onMoveHeadings?.([three!], two!, "before");
  editor.setContent(`new\n${text}`);
  expect(move()).toBe(false);
  expect(editor.getContent()).toBe(`new\n${text}`);
  // With the first text back, the nodes listed at the start fit again and the same move goes
  // through.
  editor.setContent(text);
  expect(move()).toBe(true);
  expect(editor.getContent()).toContain("# One\n## Three\n## Two");
});

it.each([
  ["out of a column", 1, 2, "after", "# A\n\n<S>\n<a>\n<b>\nright\n<E>\n\n# B\n\n# In\nleft\n"],
  ["from above columns", 0, 2, "after", "<S>\n<a>\n# In\nleft\n<b>\nright\n<E>\n\n# B\n\n# A\n"],
  ["to above columns", 2, 0, "child", "# A\n\n## B\n\n<S>\n<a>\n# In\nleft\n<b>\nright\n<E>\n"],
] as const)("leaves columns whole when a heading goes %s", (_, from, to, placement, expected) => {
  const markers = { S: "columns-start v=1 id=r min=240", a: "column id=a width=1", b: "column id=b width=1" };
  // Puts the full marker comments in place of the short signs, in the input and in the expected
  // text alike. Each sign occurs once, so replacing its first occurrence is enough.
  const marked = (text: string) =>
    Object.entries({ ...markers, E: "columns-end id=r" }).reduce(
      (all, [sign, marker]) => all.replace(`<${sign}>`, `<!-- quimbel:${marker} -->`),
      text,
    );
  const text = marked("# A\n\n<S>\n<a>\n# In\nleft\n<b>\nright\n<E>\n\n# B\n");
  const editor = createEditor({ el: document.body, vault: null, content: text });
  onTestFinished(() => editor.destroy());
  // All three headings have level 1, so the roots are A at 0, In at 1 and B at 2, which the from
  // and to of the cases refer to.
  const headings = parseHeadingOutline(text);
  const pane: Pick<EditorPane, "getEditor" | "refresh"> = { getEditor: () => editor, refresh: () => {} };
  createHeadingMoves(() => pane as EditorPane).onMoveHeadings?.([headings[from]!], headings[to]!, placement);
  expect(editor.getContent()).toBe(marked(expected));
});

it("leaves a heading with columns where it is when it is dragged into other columns", () => {
  const columns = (id: string, text: string) =>
    `<!-- quimbel:columns-start v=1 id=${id} min=240 -->\n<!-- quimbel:column id=${id}1 width=1 -->\n${text}\n` +
    `<!-- quimbel:column id=${id}2 width=1 -->\nright\n<!-- quimbel:columns-end id=${id} -->\n`;
  const text = `${columns("a", "# In")}\n# B\n\n${columns("b", "left")}`;
  const editor = createEditor({ el: document.body, vault: null, content: text });
  onTestFinished(() => editor.destroy());
  const pane: Pick<EditorPane, "getEditor" | "refresh"> = { getEditor: () => editor, refresh: () => {} };
  // The section of B runs to the end of the note and takes the second columns with it. Placed
  // after In, it would put columns within columns, so the text is expected unchanged.
  const [inside, below] = parseHeadingOutline(text);
  createHeadingMoves(() => pane as EditorPane).onMoveHeadings?.([below!], inside!, "after");
  expect(editor.getContent()).toBe(text);
});
