// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { openMarkedEditor } from "../../kit/test-editor";
import { findAnchorFences } from "./anchor-fences";

/**
 * The closing line can differ from the opening one, which lets the cases below try longer and
 * mismatched ends.
 */
const anchor = (kind: string, fence = "```", end = fence) => `${fence}quimbel-${kind}\n{"id":"${kind}"}\n${end}`;
/**
 * Cuts off the eight characters of "quimbel-", leaving the bare kind.
 */
const kindsOf = (text: string) => findAnchorFences(openMarkedEditor(text).state).map(({ info }) => info.slice(8));

it.each<[string, string, string[]]>([
  [
    "each once, in order",
    `${anchor("region")}\n\n${anchor("aggregate")}\n${anchor("search")}`,
    ["region", "aggregate", "search"],
  ],
  ["closed by a longer fence", anchor("search", "~~~", "~~~~"), ["search"]],
  ["not closed by another sign", `${anchor("search", "~~~", "```")}\nmuch text`, []],
  ["not without an end, which would hide the rest of the note", "```quimbel-region\n{}\nmuch text", []],
  ["not inside other code", `\`\`\`\`\n${anchor("region")}\n${anchor("search")}\n\`\`\`\``, []],
  ["not with a further word", "```quimbel-search x\n{}\n```", []],
  ["with no body", "```quimbel-aggregate\n```", ["aggregate"]],
  [
    "below code that only the end of its list closes: what the parser finds",
    `- item\n\n  \`\`\`\n  open\n\n${anchor("search")}\n\n${anchor("region")}`,
    ["region"],
  ],
])("finds anchors: %s", (_, text, expected) => {
  expect(kindsOf(text)).toEqual(expected);
});

it("reads an anchor again that is written to", () => {
  // Two spaces before each further line keep the fence inside the list item.
  const view = openMarkedEditor(`- x\n\n  ${anchor("region").replaceAll("\n", "\n  ")}\n\nend`);
  expect(findAnchorFences(view.state)[0]?.body.trim()).toBe('{"id":"region"}');
  // The match includes the closing quote and brace, so it hits the body and not the fence's first
  // line. A body remembered from the first reading would fail the next check.
  view.dispatch({ changes: { from: view.state.doc.toString().indexOf('region"}'), insert: "other-" } });
  expect(findAnchorFences(view.state)[0]?.body.trim()).toBe('{"id":"other-region"}');
  // Moves the fence down by seven characters without touching it, so its positions must be worked
  // out afresh even if its content is reused.
  view.dispatch({ changes: { from: 0, insert: "above\n\n" } });
  const [fence] = findAnchorFences(view.state);
  // The range starts at the beginning of the line, so the two spaces of indentation belong to it.
  expect(view.state.sliceDoc(fence!.from, fence!.to)).toMatch(/^ {2}```quimbel-region[^`]*```$/);
});
