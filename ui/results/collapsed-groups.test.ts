/*
 * Checks under which key the folded groups of a search are kept, how loaded state takes the place
 * of seeded state, and what a write leaves alone. `open` builds the groups over a state object and
 * a map held in memory, so that the tests can look at what was stored once `settled` has resolved.
 */
import { expect, it } from "vitest";
import { DEFAULT_CONFIG } from "../records/search/search-config";
import { CollapsedGroups, searchNodeViewStateKey } from "./collapsed-groups";
import { MAX_COLLAPSED_GROUPINGS } from "./constants";

// An id wins over the host's name, and both are trimmed. With neither, the key comes from the
// text, even an empty one.
it.each([
  ["its own id", { id: " abc " }, "text", "tasks", "id:abc"],
  ["the host's name for it", {}, "text", " tasks ", "tasks"],
  ["its text", {}, "", undefined, "legacy:ztntfp"],
  ["another text", {}, "abc", undefined, "legacy:7aigaz"],
])("keeps the state of a search under %s", (_, own, serialized, explicit, key) => {
  expect(searchNodeViewStateKey({ ...DEFAULT_CONFIG, ...own }, serialized, explicit)).toBe(key);
});

function open(stored: unknown, options: object = { noteId: "n" }) {
  const state = { current: stored };
  const store = new Map<string, string>();
  let time = 0;
  const groups = new CollapsedGroups({
    options,
    data: {
      getViewState: async () => state.current as never,
      updateViewState: async (_, change) => {
        state.current = change(state.current as never);
        return state.current as never;
      },
    },
    store: { getItem: (key) => store.get(key) ?? null, setItem: (key, value) => void store.set(key, value) },
    // Goes up by one at each reading, so no two uses share a time and the oldest is clear.
    now: () => ++time,
  });
  return { groups, state, store };
}

it("reads what was folded, and writes without losing what others keep there", async () => {
  const stored = {
    scroll: 7,
    searchNodes: {
      other: { views: {} },
      node: { later: 1, views: { v: { collapsedByGroup: { status: { collapsed: ["todo", 3, "done"] } } } } },
    },
  };
  const { groups, state } = open(stored);
  const config = {
    ...DEFAULT_CONFIG,
    views: [{ ...DEFAULT_CONFIG.views[0]!, id: "v", group: { key: "status", collapsed: ["x"] } }],
  };
  groups.seed(config);
  expect(groups.of("v", "status")).toEqual(["x"]);
  await groups.load("node");
  // The loaded list replaces the seeded `x`, and the `3` in it is dropped because it isn't a
  // string.
  expect(groups.of("v", "status")).toEqual(["todo", "done"]);
  groups.set("v", "status", ["done"]);
  await groups.settled();
  // `scroll`, `other` and `later` have to survive the write. Further keys may be there, as
  // `toMatchObject` ignores them.
  expect(state.current).toMatchObject({
    scroll: 7,
    searchNodes: {
      other: { views: {} },
      node: { later: 1, views: { v: { collapsedByGroup: { status: { collapsed: ["done"] } } } } },
    },
  });
});

it("forgets the grouping that was used longest ago when there are too many", async () => {
  const { groups, store } = open(null, { viewStateStorageKey: "here" });
  await groups.load("node");
  // `<=` makes one grouping more than the limit, so exactly one has to go: `g0`, which was set
  // first.
  for (let at = 0; at <= MAX_COLLAPSED_GROUPINGS; at++) groups.set("v", `g${at}`, ["x"]);
  await groups.settled();
  const kept = Object.keys(JSON.parse(store.get("here")!).searchNodes.node.views.v.collapsedByGroup);
  expect([kept.length, kept.includes("g0"), kept.includes(`g${MAX_COLLAPSED_GROUPINGS}`)]).toEqual([
    MAX_COLLAPSED_GROUPINGS,
    false,
    true,
  ]);
});
