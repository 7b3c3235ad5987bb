/*
 * Checks that headings and text blocks keep their names while a note changes, and that a map's
 * selection, folds and sizes go over to the present names. The heading cases hand two texts, or a
 * text and a command, to one reconciler, so that its second call can compare with what the first
 * one left. They then read where each old heading stands now as a list of indexes, with null for
 * one that is gone. The cases for state and text blocks call the reconciler themselves.
 */
import { describe, expect, it } from "vitest";
import { planMindmapCommand } from "../commands/plan-command";
import type { MindmapCommand } from "../contracts/commands";
import type { MindmapIdentity } from "../contracts/identity";
import type { MindmapControllerState } from "../contracts/internals";
import type { MindmapSourceModel } from "../contracts/source";
import { parseMindmapSource } from "../source/parse-source";
import { createMindmapIdentityReconciler } from "./reconciler";
import { reconcileMindmapState } from "./view-state";

const read = (text: string) => parseMindmapSource(text, 1);
/**
 * Keys go by position, `heading:0` for the first heading, so an index is enough to look up a name.
 */
const nameAt = ({ displayIds }: MindmapIdentity, index: number) => displayIds.get(`heading:${index}`);

/** Where each heading of the first text is in the second, by the names that the map gives them. */
function follow(before: string, after: string, command?: (source: MindmapSourceModel) => MindmapCommand) {
  const reconciler = createMindmapIdentityReconciler();
  const source = read(before);
  const first = reconciler.reconcile(source);
  // With a command, the second text is the one it plans, its mapping goes along, and `after` isn't
  // used.
  const plan = command && planMindmapCommand(source, command(source));
  const second = reconciler.reconcile(read(plan?.content ?? after), { commandMapping: plan?.mapping ?? null });
  // Two headings under one name would make the set smaller than the list.
  expect(new Set(second.displayIds.values()).size).toBe(second.source.headings.length);
  return source.headings.map((_, index) => {
    // Goes from the old name to the new one, and by its key back to an index: `heading:2` gives 2.
    const name = second.oldToNew.get(nameAt(first, index)!);
    return name === undefined ? null : Number(second.currentIdToKey.get(name)!.slice("heading:".length));
  });
}

describe("names of headings", () => {
  it.each([
    ["text is typed below one", "# A\n# B\n# C", "# A\n# B\nb\n# C", [0, 1, 2]],
    ["one is renamed", "# A\n# B\n# C", "# A\n# Bee\n# C", [0, 1, 2]],
    ["one gets an anchor", "# A\n# A\n# A", "# A\n# A <!--mm:ab-->\n# A", [0, 1, 2]],
    ["a link gives one another anchor", "# A <!--mm:ab-->\n# B", "# B\n# A <!--mm:ab--> <!--^=abcdefgh-->", [1, 0]],
    ["one of two with one name goes", "# A\na\n# A\nb\n# C", "# A\nb\n# C", [null, 0, 1]],
    ["another program moves one", "# A\n# B\n# C", "# C\n# A\n# B", [1, 2, 0]],
    ["all is written anew", "# A\n# B", "text", [null, null]],
    [
      "anchors are called like members of objects",
      "# A <!--^=constructor-->\n# B <!--^=__proto__-->",
      "# B <!--^=__proto__-->",
      [null, 0],
    ],
  ])("follow when %s", (_, before, after, expected) => {
    expect(follow(before, after)).toEqual(expected);
  });

  it("follow a command exactly, whatever reads alike", () => {
    // All five headings read N, and the first has two children. Moved behind heading 3, headings 0
    // to 2 stand at 1 to 3, heading 3 becomes 0 and heading 4 stays.
    const text = "# N\n## N\n## N\n# N\n# N\n";
    expect(
      follow(text, "", ({ headings: [source, , , destination] }) => ({
        type: "move",
        source: source!,
        destination: destination!,
        placement: "after",
      })),
    ).toEqual([1, 2, 3, 0, 4]);
    // The children go with the deleted heading, so headings 3 and 4 move up to 0 and 1.
    expect(follow(text, "", ({ headings: [source] }) => ({ type: "delete", source: source! }))).toEqual([
      null,
      null,
      null,
      0,
      1,
    ]);
    // The new heading stands at 2, so what stood there and later moves on by one.
    expect(
      follow(text, "", ({ headings: [, destination] }) => ({
        type: "create-sibling",
        destination: destination!,
        newBlockId: "n1",
      })),
    ).toEqual([0, 1, 3, 4, 5]);
  });
});

describe("reconcileMindmapState", () => {
  const state: MindmapControllerState = {
    selectedId: null,
    selectionIds: [],
    focusId: null,
    collapsedIds: new Set(),
    stackedIds: new Set(),
    expandedTextIds: new Set(),
    measuredSizes: new Map(),
    previewPositions: new Map(),
    labelEdit: null,
    blockEdit: null,
    pending: null,
    error: null,
    viewport: null,
  };

  it("keeps what is still there, and selects what stood above a heading that is gone", () => {
    const reconciler = createMindmapIdentityReconciler();
    const before = reconciler.reconcile(read("# A\n## B\n### C\n# D\n"));
    const [a, , c, d] = [0, 1, 2, 3].map((index) => nameAt(before, index)!);
    // C and its parent B are both gone, so the selection climbs two steps to A. D gains an anchor,
    // which replaces its temporary name.
    const identity = reconciler.reconcile(read("# A\n# D <!--mm:dd-->\n"));
    const size = { width: 1, height: 1 };
    const next = reconcileMindmapState(
      {
        ...state,
        selectedId: c!,
        focusId: c!,
        collapsedIds: new Set([c!, d!, "preview:x"]),
        measuredSizes: new Map([
          [d!, size],
          [c!, size],
          ["map:root", size],
        ]),
      },
      identity,
    );
    expect(next).toMatchObject({ selectedId: a, focusId: a });
    expect([...next.collapsedIds!]).toEqual(["anchor:dd", "preview:x"]);
    expect([...next.measuredSizes!.keys()]).toEqual(["anchor:dd", "map:root"]);
  });

  it("finds stored folds under any anchor of the heading", () => {
    // A fresh reconciler knows no former names, so the fold is found by the line's other anchor,
    // `ab`. `anchor:gone` matches nothing and is dropped.
    const identity = createMindmapIdentityReconciler().reconcile(read("# A <!--mm:ab--> <!--^=abcdefgh-->"));
    const next = reconcileMindmapState({ ...state, collapsedIds: new Set(["anchor:ab", "anchor:gone"]) }, identity);
    expect([...next.collapsedIds!]).toEqual(["anchor:abcdefgh"]);
  });
});

it("names of text blocks stay while others change, and while one is typed", () => {
  const reconciler = createMindmapIdentityReconciler();
  const name = (text: string) => {
    let from = 0;
    const records = text.split("\n").map((line, index) => {
      const displayRange = { from, to: from + line.length };
      // The added 1 steps over the line break that `split` took out.
      from += line.length + 1;
      return { id: String(index), displayRange };
    });
    return [...reconciler.reconcilePreviews(read(text), records).values()];
  };
  const [a, b, c] = name("one\ntwo\nthree");
  expect(a).toMatch(/^preview:/);
  expect(name("one\ntwo!\nthree")).toEqual([a, b, c]);
  // `tw` follows `one` and takes over the name of `two!`, and `three` is found from the end. `o!`
  // has no former block left and gets a new name.
  const split = name("one\ntw\no!\nthree");
  expect([split[0], split[1], split[3]]).toEqual([a, b, c]);
  expect(split[2]).not.toBe(b);
  expect(name("three\none")).toEqual([c, a]);
});
