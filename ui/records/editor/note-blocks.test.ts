/*
 * Checks how a note's blocks file is read, how regions are resized and their widgets copied, and
 * how fenced anchors in the text lead to stored blocks. Small builders make the stored JSON and
 * the anchor text, so a case shows only what matters to it. Reading is tested with a fixed file,
 * with damaged entries and with generated regions. The anchor tests then follow blocks as text
 * moves: found, copied to the target, and removed from the source.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { copyNoteBlocksForText, findBlockAnchors, pruneMovedNoteBlocks } from "./block-anchors";
import { blocksDeepEqual, createPluginBlock, normalizeNoteBlock, normalizeNoteBlocks } from "./note-blocks";
import { cloneRegionWidget, createRegionBlock, normalizeRegionWidget, resizeRegionBlock } from "./regions";

/** A blocks file of the first version, as people's vaults hold it. */
const STORED = {
  version: 1,
  blocks: {
    "region-1": {
      id: "region-1",
      type: "region",
      props: {
        layout: { columns: 2, stackOnNarrow: true, maxHeight: null, slotWidths: [2, 1] },
        slots: [
          {
            id: "slot-1",
            title: { text: "Cover", fontSize: null, color: null },
            widget: { id: "widget-1", type: "asset-image", props: { path: "a.png" } },
          },
          { id: "slot-2", widget: null },
        ],
      },
    },
    "plugin-1": { id: "plugin-1", type: "reading-list:shelf", props: { version: 1, config: { size: 3 } } },
  },
};
const image = (id: string) => ({ id, type: "asset-image", props: { path: `${id}.png` } });
/**
 * The default kind belongs to the type that `search` below writes, so the two fit together in the
 * copying tests. Another kind gives a mismatch on purpose.
 */
const anchor = (id: string, kind = "quimbel-search", fence = "```") => `${fence}${kind}\n{"id":"${id}"}\n${fence}\n`;
const search = (id: string, query = "tag:x") => ({ id, type: "search-widget", props: { query } });

describe("blocks file", () => {
  it("reads a stored file as it stands", () => {
    // The fixture spells out even its null settings, so a reader that renamed, dropped or filled
    // in something would fail here.
    expect(normalizeNoteBlocks(STORED)).toEqual(STORED);
  });

  it("keeps blocks under their own ids and drops what it can't read", () => {
    // `a` and `b` both hold a block with id b: the entry's own id beats its key, and the later one
    // wins. `c` has no id and takes its key. `constructor` is a name that plain objects inherit,
    // so a careless table lookup would take `d` for a known kind.
    const blocks = {
      a: search("b", "first"),
      b: search("b", "last"),
      c: { type: "aggregate-widget", props: { unavailable: true } },
      d: { type: "constructor" },
      e: null,
    };
    const read = normalizeNoteBlocks({ version: 9, more: 1, blocks });
    // Neither the unknown version 9 nor the member `more` gets through normalizing.
    expect(Object.keys(read)).toEqual(["version", "blocks"]);
    expect(Object.keys(read.blocks)).toEqual(["b", "c"]);
    expect(read.blocks["b"]?.props).toMatchObject({ query: "last", activeView: "v1" });
    expect(read.blocks["c"]?.props).toMatchObject({ query: "type:note", unavailable: true });
  });

  it("reads the same file the same way every time", () => {
    const slot = fc.record({
      id: fc.constantFrom("slot-1", "slot-2", "", undefined),
      widget: fc.oneof(
        fc.jsonValue({ maxDepth: 2 }),
        fc.constantFrom(image("w"), { type: "search" }, { type: "aggregate" }),
      ),
      title: fc.jsonValue({ maxDepth: 1 }),
    });
    const region = fc.record({
      layout: fc.dictionary(fc.constantFrom("columns", "maxHeight", "slotWidths"), fc.jsonValue()),
      slots: fc.array(slot),
    });
    fc.assert(
      fc.property(region, (props) => {
        const block = normalizeNoteBlock({ id: "r", type: "region", props });
        const slots = block?.props["slots"] as { id: string; widget: { id: string } | null }[];
        // Ids must come out distinct even where the file repeats them.
        expect(new Set(slots.map((entry) => entry.id)).size).toBe(slots.length);
        // A widget without any id of its own or of its slot is the one thing that gets a fresh one.
        if (props.slots.every((entry) => entry.id)) {
          // Repeated ids pass the condition above, so whatever replaces a duplicate has to be the
          // same on both readings.
          expect(normalizeNoteBlock({ id: "r", type: "region", props })).toEqual(block);
        }
        // What was normalized once and saved as JSON must read back unchanged; otherwise opening
        // and saving a file would keep altering it. By now the ids are in the block, so this needs
        // no condition.
        expect(normalizeNoteBlock(JSON.parse(JSON.stringify(block)))).toEqual(block);
      }),
    );
  });

  it("starts a plug-in's block with the defaults it declares", () => {
    const schema = { version: 3, properties: { size: { type: "number", default: 2 }, name: { type: "string" } } };
    // Only `size` declares a default, so `name` is left out of the config instead of being set to
    // something empty.
    expect(createPluginBlock("a:b", schema).props).toEqual({ version: 3, config: { size: 2 } });
    expect(createPluginBlock("a:b").props).toEqual({ version: 1, config: {} });
    // The order of keys doesn't matter, but the order of list items does.
    expect([blocksDeepEqual({ a: 1, b: 2 }, { b: 2, a: 1 }), blocksDeepEqual([1, 2], [2, 1])]).toEqual([true, false]);
  });
});

describe("regions", () => {
  // The column count is given apart from the widgets, so a case can state fewer columns than it
  // has slots.
  const region = (columns: number, ...widgets: (object | null)[]) => ({
    id: "r",
    type: "region",
    props: { layout: { columns }, slots: widgets.map((widget, index) => ({ id: `s${index}`, widget })) },
  });
  const shown = (result: ReturnType<typeof resizeRegionBlock>) =>
    result.ok ? result.block.props.slots.map((slot) => slot.widget?.id ?? null) : result.reason;

  // Widgets close up and empty slots give way first: a, empty, b fits into two columns as a, b.
  // One column can't hold both, so the resize is refused instead of dropping one. Even without a
  // new count, an empty slot moves behind the widget.
  it.each<[string, object, unknown, unknown]>([
    ["too few columns", region(3, image("a"), null, image("b")), 1, "occupied-overflow"],
    ["just enough", region(3, image("a"), null, image("b")), 2, ["a", "b"]],
    ["more", region(3, image("a"), null, image("b")), 4, ["a", "b", null, null]],
    ["the same", region(2, null, image("a")), undefined, ["a", null]],
    ["another block", search("s"), 2, "not-region"],
  ])("resizes to %s", (_, block, columns, expected) => {
    expect(shown(resizeRegionBlock(block, columns))).toEqual(expected);
  });

  it("never drops what a slot shows because a file counts too few columns", () => {
    // Two widgets raise the stored count of 1 to 2, and the empty slot goes.
    const block = normalizeNoteBlock(region(1, null, image("a"), image("b")));
    expect(block?.props).toMatchObject({
      layout: { columns: 2 },
      slots: [{ widget: { id: "a" } }, { widget: { id: "b" } }],
    });
    // Values out of range are clamped, not refused: 9 columns become 4, and a height of 5 becomes
    // 120.
    expect(createRegionBlock({ columns: 9, maxHeight: 5 }).props).toMatchObject({
      layout: { columns: 4, maxHeight: 120 },
    });
  });

  it("gives a pasted widget an identity of its own", () => {
    const widget = normalizeRegionWidget({ id: "w", type: "search", props: { search: { id: "s", query: "tag:x" } } })!;
    const copy = cloneRegionWidget(widget);
    // The search inside has an id of its own, which must be replaced along with the widget's,
    // while the query stays.
    expect(copy).toMatchObject({
      type: "search",
      props: { search: { query: "tag:x", id: expect.stringMatching(/^search-view-/) } },
    });
    expect(copy.id).not.toBe("w");
  });
});

describe("anchors", () => {
  // Three backticks can't close a fence of four, so the anchor inside remains code. In the list
  // item, a scanner that missed the opening fence would take the closing one for an opening, and
  // lose the anchor after it.
  it.each<[string, string, string[]]>([
    ["plain", anchor("a") + anchor("b", "quimbel-plugin", "~~~~"), ["a", "b"]],
    ["windows line ends", anchor("a").replaceAll("\n", "\r\n"), ["a"]],
    ["inside another fence", `\`\`\`\`\n${anchor("a")}\`\`\`\`\n${anchor("b")}`, ["b"]],
    ["behind code on an item's own line", `- \`\`\`js\n  code\n  \`\`\`\n${anchor("a")}`, ["a"]],
    ["behind an unclosed fence", `~~~\n${anchor("a")}`, []],
    ["with a further word", anchor("a", "quimbel-search x"), []],
    ["without an id", "```quimbel-search\n{}\n```\n", []],
  ])("finds them: %s", (_, text, ids) => {
    expect(findBlockAnchors(text).map(({ id }) => id)).toEqual(ids);
  });

  it("copies the blocks of moved text once, and nothing that is there already", () => {
    const source = { blocks: { a: search("a"), b: search("b") } };
    const first = copyNoteBlocksForText(source, null, anchor("a") + anchor("a"));
    expect(first).toMatchObject({ blockIds: ["a"], changed: true });
    expect(Object.keys(first.targetBlocks.blocks)).toEqual(["a"]);
    // The target already holds an equal block, so naming it again is no conflict and changes
    // nothing.
    expect(copyNoteBlocksForText(source, first.targetBlocks, anchor("a")).changed).toBe(false);
  });

  // The second case would also clash with the target's block, but the type is checked first, so
  // that message is the one expected.
  it.each([
    [anchor("gone"), 'Block "gone" is missing from the source note\'s blocks sidecar.'],
    [anchor("a", "quimbel-region"), 'Block "a" does not match its fenced block type.'],
    [anchor("a"), 'Block "a" conflicts with a different destination block.'],
  ])("stops before a block is lost: %j", (text, message) => {
    const copy = () =>
      copyNoteBlocksForText({ blocks: { a: search("a") } }, { blocks: { a: search("a", "other") } }, text);
    expect(copy).toThrow(message);
  });

  it("takes moved blocks out of the source, and leaves the rest of its file as it was", () => {
    const source = {
      version: 1,
      later: true,
      blocks: { a: search("a"), b: search("b"), c: { type: "of a later version" } },
    };
    // `b` stays although the unclosed fence hides its anchor, because its quoted id still stands
    // in the text. `c` wasn't moved and is kept unread, as is the member `later`.
    expect(pruneMovedNoteBlocks(source, ["a", "b"], `~~~\n${anchor("b")}`)).toEqual({
      sourceBlocks: { ...source, blocks: { b: source.blocks.b, c: source.blocks.c } },
      changed: true,
    });
    // With nothing to remove, the very same object comes back, not a copy.
    expect(pruneMovedNoteBlocks(source, ["x"], "").sourceBlocks).toBe(source);
  });
});
