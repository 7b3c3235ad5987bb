/*
 * Runs note texts through the parser and the layout and checks the boxes, sides, ids and edges
 * that come out, then the arrow keys, the resetting of positions and the size estimates. Most
 * cases go through one helper that parses, lays out and looks nodes up by label, with text blocks
 * added only where a case passes display records. Positions are compared with each other or with
 * the layout constants rather than with fixed pixels, so new spacing values need no new
 * expectations here. No state outlives a case.
 */
import { expect, it } from "vitest";
import type {
  MindmapDisplayRecord,
  MindmapHeadingNode,
  MindmapLayoutNode,
  MindmapLayoutOptions,
} from "../contracts/layout";
import { parseMindmapSource } from "../source/parse-source";
import { buildBlockPreviewEvidence } from "../text-blocks/evidence";
import { collapsePreviewSummaries, previewDisplayRecord } from "../text-blocks/preview-records";
import { LEVEL_GAP, SIBLING_GAP, STACK_GAP, STACK_INDENT } from "./constants";
import { layoutMindmap } from "./layout-mindmap";
import { arrowTarget, verticalTarget } from "./navigation";
import { estimateTextNodeSize } from "./node-sizes";
import { resetMindmapOverrides } from "./overrides";

/**
 * Options are spread after the default title, so a case can replace it. `find` returns the first
 * node with that label and hides a miss from the type checker: a wrong label shows up as an error
 * on reading a property of undefined. Labels within one text should therefore differ.
 */
function layout(text: string, viewState: Parameters<typeof layoutMindmap>[1] = {}, options: MindmapLayoutOptions = {}) {
  const source = parseMindmapSource(text, 1);
  const map = layoutMindmap(source, viewState, { title: "Note", ...options });
  const find = (label: string) => map.nodes.find((node) => node.label === label)!;
  return { ...map, source, find };
}

/** All that the map shows of a note whose headings all show their text. */
function withText(text: string): MindmapDisplayRecord[] {
  const source = parseMindmapSource(text, 1);
  const { records } = buildBlockPreviewEvidence(text, source);
  return [
    ...source.headings.map(({ key }) => ({ type: "heading" as const, key })),
    ...records.map((record) => previewDisplayRecord(record, text)),
  ];
}

/**
 * Compares each pair once and returns labels, so that a failure names the boxes that collide. The
 * comparisons are strict: boxes that merely touch at an edge don't count.
 */
function overlaps(nodes: readonly MindmapLayoutNode[]): string[] {
  return nodes.flatMap((a, index) =>
    nodes
      .slice(index + 1)
      .filter((b) => a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height)
      .map((b) => `${a.label} | ${b.label}`),
  );
}

it("draws a note without headings as its title alone", () => {
  // A `rootY` that is not a number falls back to 0, while the valid `rootX` beside it is kept.
  const { nodes, edges, bounds } = layout("text", { layout: { rootX: 40, rootY: Number.NaN } });
  expect(nodes.map(({ id }) => id)).toEqual(["map:root"]);
  expect(edges).toEqual([]);
  expect(bounds).toEqual({ x: 40, y: 0, width: nodes[0]!.width, height: nodes[0]!.height });
});

// The last two columns list the right and the left side from top to bottom. Branches run
// clockwise, so the left side reads against the order of the note: A, B, C, D gives "A B" and "D
// C".
it.each([
  ["one", "# A", "A", ""],
  ["two", "# A\n# B", "A", "B"],
  ["four, clockwise", "# A\n# B\n# C\n# D", "A B", "D C"],
  ["a heavy one alone", "# A\n## x\n## y\n# B", "A", "B"],
  ["a tie leaves more on the first side", "# A\n# B\n## x\n# C", "A B", "C"],
  ["deep headings don't count", "# A\n### x\n### y\n# B\n# C\n# D", "A B", "D C"],
])("shares branches between both sides: %s", (_, text, right, left) => {
  const { nodes } = layout(text);
  // Sorting by `y` makes the string show what is seen on the screen, whatever order the nodes come
  // in.
  const onSide = (side: number) =>
    nodes
      .filter((node) => node.depth === 1 && node.side === side)
      .sort((a, b) => a.y - b.y)
      .map(({ label }) => label)
      .join(" ");
  expect([onSide(1), onSide(-1)]).toEqual([right, left]);
});

/**
 * The long heading makes one box taller than its neighbours, which equal heights would not test.
 * Headings are keyed from zero, so "heading:4" below is Two. The final line break lets a case
 * append another heading.
 */
const TREE =
  "# One\n## A long heading that takes several lines, as it is longer than a node may be wide\n## B\n### C\n# Two\n## D\n## E\n# Three\n";

it.each(["balanced", "right", "left", "up", "down"])("keeps nodes apart and beside their parents: %s", (direction) => {
  const { nodes, find } = layout(TREE, { layout: { direction } });
  expect(overlaps(nodes)).toEqual([]);
  const [parent, child] = [find("B"), find("C")];
  // Each gap runs from the edge of the parent to the facing edge of the child, so only the one for
  // the direction in use has to equal `LEVEL_GAP`. A balanced map is measured to the right because
  // One, the branch that holds B and C, lies there.
  const gaps = {
    right: child.x - parent.x - parent.width,
    left: parent.x - child.x - child.width,
    down: child.y - parent.y - parent.height,
    up: parent.y - child.y - child.height,
  };
  expect(gaps[direction === "balanced" ? "right" : (direction as keyof typeof gaps)]).toBe(LEVEL_GAP);
  expect(parent.side).toBe({ right: 1, balanced: 1, left: -1, up: 0, down: 0 }[direction]);
});

it("places a map as if it were the first one, whatever the last one was", () => {
  const texts = [
    TREE,
    TREE.replace("## D", "## D grows and grows"),
    `${TREE}# Four\n`,
    TREE.replace("## E\n", ""),
    "",
    TREE,
  ];
  const directions = ["balanced", "right", "balanced", "up", "balanced", "left"];
  let previous = layout(TREE);
  for (const [index, text] of texts.entries()) {
    // For the same text only the root moves first, then text blocks and stacks come and go, and
    // with the next text the direction changes too. That makes 6 × 2 × 2 = 24 layouts, each handed
    // the result before it.
    for (const rootX of [0, 70]) {
      const viewState = { layout: { direction: directions[index]!, rootX }, overrides: {} };
      for (const extra of [{}, { displayRecords: withText(text), stackedIds: new Set(["heading:0", "heading:4"]) }]) {
        const next = layout(text, viewState, { ...extra, previous });
        // The expected nodes are laid out without `previous`: whatever is reused from the last map
        // may not change the result.
        expect(next.nodes).toEqual(layout(text, viewState, extra).nodes);
        previous = next;
      }
    }
  }
});

it("begins with the text before the first heading", () => {
  const text = "Intro\n# A\n# B";
  const { find } = layout(text, { layout: { direction: "right" } }, { displayRecords: withText(text) });
  expect(find("Intro").y).toBeLessThan(find("A").y);
});

it("names headings by their anchors as long as these are unique", () => {
  // The anchor "xy" stands on two lines, so neither heading can be named by it and both take ids
  // from their index. D has no anchor and gets the id that `displayIds` holds for its key.
  const text = "# A <!--mm:ab-->\n# B <!--mm:xy-->\n# C <!--mm:xy-->\n# D";
  const ids = layout(text, {}, { displayIds: new Map([["heading:3", "transient:s1"]]) }).nodes.map(({ id }) => id);
  expect(ids).toEqual(["map:root", "anchor:ab", "transient:heading:1", "transient:heading:2", "transient:s1"]);
});

it("hides what is below a folded heading, and counts it", () => {
  const { nodes, find } = layout(
    "# A <!--mm:ab-->\n## B\n### C\n## D\n# E",
    {},
    { collapsedIds: new Set(["anchor:ab"]) },
  );
  expect(nodes.map(({ label }) => label)).toEqual(["Note", "A", "E"]);
  // The count takes in every depth: B, C and D make 3, although only B and D are children of A.
  expect(find("A")).toMatchObject({ collapsed: true, hiddenCount: 3, capabilities: { collapse: true } });
  expect(find("E")).toMatchObject({ collapsed: false, hiddenCount: 0, capabilities: { collapse: false } });
});

it("hides the text below hidden headings too", () => {
  const text = "# A\none\n## B\n- two\n  - three";
  // A has no anchor here and is folded by its heading key, where the case above uses a node id.
  // Its own text "one" stays, and only what belongs to B goes.
  const options = { displayRecords: withText(text), collapsedIds: new Set(["heading:0"]) };
  expect(layout(text, {}, options).nodes.map(({ label }) => label)).toEqual(["Note", "A", "one"]);
});

it("moves a branch as a whole, except for what has a place of its own", () => {
  // "constructor" is also a property that plain objects inherit. A lookup that doesn't ask for own
  // properties would take B for a moved heading, and B would no longer follow A.
  const text = "# A <!--mm:aa-->\n## B <!--mm:constructor-->\n## C <!--mm:cc-->\n### D";
  const before = layout(text);
  const moved = layout(text, { overrides: { aa: { x: 500, y: 300 }, cc: { x: 0, y: 0 } } });
  const shift = (label: string) => {
    const [a, b] = [before.find(label), moved.find(label)];
    return [b.x - a.x, b.y - a.y];
  };
  const { x, y } = before.find("A");
  expect(shift("B")).toEqual([500 - x, 300 - y]);
  // Zero is a place like any other and must not read as missing. `autoX` stays where the layout
  // alone would put C, even though its parent A was moved.
  expect(moved.find("C")).toMatchObject({ x: 0, y: 0, overridden: true, autoX: before.find("C").x });
  expect(shift("D")).toEqual(shift("C"));
  expect(moved.find("A")).toMatchObject({ overriddenDescendantCount: 1, hasOverriddenDescendant: true });
  // The title counts A and C, while A counts only C, as a heading's own move is left out of its
  // count.
  expect(moved.find("Note")).toMatchObject({ overriddenDescendantCount: 2 });

  // A drag in progress goes before what is stored.
  const temporaryOverrides = new Map([["anchor:aa", { x: 1, y: 2 }]]);
  const dragged = layout(text, { overrides: { aa: { x: 500, y: 300 } } }, { temporaryOverrides });
  expect(dragged.find("A")).toMatchObject({ x: 1, y: 2 });

  // Two lines with one anchor: nobody knows whose the place is.
  const linked = layout("# A <!--mm:aa--> <!--^=abcdefgh-->", { overrides: { aa: { x: 9, y: 9 } } });
  expect(linked.find("A")).toMatchObject({ overridden: true, x: 9 });
  // The first of the two headings takes the stored place, and B stays where the layout puts it.
  const copied = layout("# A <!--mm:aa-->\n# B <!--mm:aa-->", { overrides: { aa: { x: 9, y: 9 } } });
  expect([copied.find("A").overridden, copied.find("B").overridden]).toEqual([true, false]);
});

it("puts the text of a heading below it as an indented list", () => {
  const text = "# A\n- one\n  - two\n\n![[picture.png]]\n## B\n# C";
  const displayRecords = withText(text);
  const map = layout(text, { layout: { direction: "right" } }, { displayRecords, stackedIds: new Set(["heading:0"]) });
  const [a, one, two] = [map.find("A") as MindmapHeadingNode, map.find("- one"), map.find("- two")];
  expect(a.stackItems.map(({ label }) => label)).toEqual(["- one", "- two", "Image: picture.png"]);
  expect([one.x, two.x]).toEqual([a.x + STACK_INDENT, a.x + 2 * STACK_INDENT]);
  expect([one.y, two.y]).toEqual([a.y + a.height + STACK_GAP, one.y + one.height + STACK_GAP]);
  // The extent covers the heading and its whole list, here three items with a gap above each. The
  // next branch has to clear this height and not just that of the heading's box.
  expect(a.extent!.height).toBe(a.stackItems.reduce((sum, item) => sum + item.height + STACK_GAP, a.height));
  expect(overlaps(map.nodes)).toEqual([]);
  expect(map.find("C").y).toBeGreaterThanOrEqual(a.y + a.extent!.height + SIBLING_GAP);
  // Edges follow the nesting of the list, so "two" hangs from "one" and not from the heading.
  expect(map.edges.find(({ target }) => target === two.id)).toMatchObject({ source: one.id, stacked: true });
  expect(map.find("Image: picture.png")).toMatchObject({
    opaque: true,
    editable: false,
    capabilities: { delete: true },
  });
  // Lines count from zero: "- one" is the second line of the text.
  expect(one).toMatchObject({ editable: true, openLine: 1, parentId: a.id, depth: 2 });
});

it("stands a count in for the text below a folded block", () => {
  const text = "# A\n- one\n  - two\n    - three\n  - four";
  const records = withText(text);
  const previews = records.filter((record) => record.type === "preview");
  const counts = { total: records.length, previews: previews.length, summaries: 0 };
  const display = { records, previews, summaries: [], counts, hidden: { headings: [] } };
  // Folds both "one" and "two". As "two" already lies below "one", there is a single summary for
  // two, three and four, and 3 records remain: the heading, "one" and the summary.
  const folded = collapsePreviewSummaries(display, new Set(previews.slice(0, 2).map(({ id }) => id)));
  expect(folded.counts).toEqual({ total: 3, previews: 1, summaries: 1 });
  expect(folded.summaries[0]).toMatchObject({ label: "+3 more", omittedCount: 3, previewSourceText: "  - four" });
  const { nodes } = layout(text, {}, { displayRecords: folded.records });
  expect(nodes.at(-1)).toMatchObject({ kind: "more", omittedCount: 3, parentId: previews[0]!.id });
});

it("shows a heading in focus with what is below it, and nothing else", () => {
  const text = "# A <!--mm:aa-->\n## B\n### C\n# D";
  const viewState = { layout: { rootX: 7, rootY: 8 }, overrides: { aa: { x: 500, y: 300 } } };
  const map = layout(text, viewState, { focusId: "anchor:aa", collapsedIds: new Set<string>() });
  expect(map.nodes.map(({ label, depth }) => `${label}${depth}`)).toEqual(["A0", "B1", "C2"]);
  expect(map.focusId).toBe("anchor:aa");
  // In focus the heading takes the place of the root, 7 and 8, and its stored position is left
  // aside.
  expect(map.find("A")).toMatchObject({ x: 7, y: 8, focusRoot: true, parentId: null, overridden: false });
  expect(map.find("A").capabilities).toMatchObject({ createChild: true, delete: false, hierarchyDrag: false });
});

it("leads the arrow keys to what the eye sees there", () => {
  // A with its two children fills the right side alone. D, F and G share the left one, where they
  // stand as G, F, D from top to bottom.
  const { nodes, find } = layout("# A\n## B\n## C\n# D\n## E\n# F\n# G");
  const press = (from: string, key: "left" | "right" | "up" | "down") => {
    const node = find(from);
    const target = key === "up" || key === "down" ? verticalTarget(nodes, node, key) : arrowTarget(nodes, node, key);
    return typeof target === "string" ? target : (target?.label ?? null);
  };
  expect(["right", "left"].map((key) => press("Note", key as "left"))).toEqual(["A", "G"]);
  // The words give a direction, away from the centre or back to it, and don't promise a node: G
  // has no children and still answers "child".
  expect([press("A", "right"), press("A", "left"), press("G", "left"), press("G", "right")]).toEqual([
    "child",
    "parent",
    "child",
    "parent",
  ]);
  expect([press("B", "down"), press("C", "up"), press("G", "down"), press("F", "down")]).toEqual(["C", "B", "F", "D"]);
  // B's middle lies higher than A's, but B is below A in the tree and so is passed over, which
  // leaves nothing above A.
  expect([press("A", "up"), press("Note", "down")]).toEqual([null, null]);
});

it("forgets the positions that it is asked to", () => {
  const source = parseMindmapSource("# A <!--mm:aa-->\n## B <!--mm:bb-->\n### C <!--mm:cc-->\n# D <!--mm:dd-->", 1);
  const at = { x: 1, y: 1 };
  const viewState = { overrides: { aa: at, cc: at, dd: at } };
  const [a, b] = source.headings;
  // The default scope spares the heading itself: only "cc" goes, while "aa" stays, and "dd" lies
  // past the end of A's section.
  expect(resetMindmapOverrides(source, viewState, a!)).toEqual({ overrides: { aa: at, dd: at } });
  expect(resetMindmapOverrides(source, viewState, a!, "position")).toEqual({ overrides: { cc: at, dd: at } });
  expect(resetMindmapOverrides(source, viewState, null, "all")).toEqual({ overrides: {} });
  // An empty object means that nothing changes, unlike `{ overrides: {} }`, which clears what is
  // stored.
  expect(resetMindmapOverrides(source, viewState, b!, "position")).toEqual({});
  expect(resetMindmapOverrides(source, {}, null, "all")).toEqual({});
});

it("guesses the size of a text until it is measured", () => {
  const one = estimateTextNodeSize("");
  expect(estimateTextNodeSize("a\nb").height).toBeGreaterThan(one.height);
  expect(estimateTextNodeSize("**a**")).toEqual(estimateTextNodeSize("a"));
  const measuredSizes = new Map([["anchor:aa", { width: 10, height: 77, textWidth: 200.4 }]]);
  // The width comes from the measured text, 200.4 rounded to 200, and not from the measured box of
  // 10. The height is taken as measured.
  expect(layout("# A <!--mm:aa-->", {}, { measuredSizes }).find("A")).toMatchObject({ width: 200, height: 77 });
});
