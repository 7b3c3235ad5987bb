/*
 * Drives favourites files through edit, merge and parse, passing whole files as bytes from step to
 * step. `edit` names the revision of the state it was shown as its base, so a test can branch two
 * edits from one start, as two devices would, and then merge them. Most assertions read the parsed
 * view; `recordsOf` goes below it, to the Yjs records, where the view would look the same either
 * way. The last test writes replicas by hand, to reach states that the view has no words for.
 */
import { expect, it } from "vitest";
import * as Y from "yjs";
import { applyFavouritesEdit } from "./edit";
import type { FavouriteItem, FavouritesDocument, FavouritesEdit } from "./favourites";
import { emptyFavouritesDocument, mergeFavouritesReplicas, parseFavourites } from "./replica";

const encode = (text: string) => new TextEncoder().encode(text);

/** The file after a change of what it shows; `seen` is what the editor began with. */
function edit(
  file: Uint8Array,
  change: (seen: FavouritesDocument) => Partial<FavouritesEdit["next"]>,
  seen = parseFavourites(file),
  extra: Partial<FavouritesEdit> = {},
): Uint8Array {
  // The base comes from `seen`, not from `file`. By default both are one state; a caller that
  // passes an older `seen` makes a late edit.
  const { groups, items, revision } = seen;
  // The spread comes last, so a change replaces just what it returns: `{}` leaves groups and items
  // as seen, and a test can even replace the version.
  const next = { version: 2, groups, items, ...change(seen) } as const;
  return applyFavouritesEdit(file, { baseRevision: revision, next, ...extra });
}

const add = (file: Uint8Array, ...items: FavouriteItem[]) =>
  edit(file, (seen) => ({ items: [...seen.items, ...items] }));
const idsOf = (file: Uint8Array) => parseFavourites(file).items.map((item) => item.id);

/**
 * Opens the state without the checks of `parseFavourites`, and shows which records exist.
 */
const recordsOf = (file: Uint8Array) => {
  const { state } = JSON.parse(new TextDecoder().decode(file)) as { state: string };
  const doc = new Y.Doc();
  // `atob` gives one character for each byte, so the character codes are the update's bytes.
  Y.applyUpdate(
    doc,
    Uint8Array.from(atob(state), (character) => character.charCodeAt(0)),
  );
  return doc;
};

it("is the same empty file every time, with a group to put things into", () => {
  // A new Yjs document draws a random client id, but an update without operations doesn't contain
  // it, so the bytes can be equal.
  expect(emptyFavouritesDocument()).toEqual(emptyFavouritesDocument());
  const { groups, items } = parseFavourites(emptyFavouritesDocument());
  expect({ groups, items }).toEqual({ groups: [{ id: "general", name: "General" }], items: [] });
});

it("keeps what two devices did at the same time", () => {
  const start = add(emptyFavouritesDocument(), { id: "a", displayName: "A" }, { id: "b" }, { id: "c" });
  // Changes a label and leaves the order alone, while the next edit does the reverse. Both begin
  // at `start`, so neither knows of the other.
  const label = edit(start, ({ items }) => ({
    items: items.map((item) => (item.id === "a" ? { ...item, displayName: "Plan" } : item)),
  }));
  const order = edit(start, ({ items }) => ({ items: [...items].reverse() }));
  const merged = mergeFavouritesReplicas(label, order);
  // Merging must give the same bytes from either side, or two devices would hold different files
  // and revisions for one state.
  expect(merged).toEqual(mergeFavouritesReplicas(order, label));
  expect(parseFavourites(merged).items).toMatchObject([{ id: "c" }, { id: "b" }, { id: "a", displayName: "Plan" }]);

  // An edit based on an older state of the file keeps what came in since.
  const late = edit(merged, ({ items }) => ({ items: [...items, { id: "d" }] }), parseFavourites(start));
  // Sorted, because this checks that nothing is lost, not where "d" ends up.
  expect(idsOf(late).sort()).toEqual(["a", "b", "c", "d"]);
  // The late edit itself still carries the label "A" from `start`. As that equals its base, it is
  // no change, and "Plan" stays.
  expect(parseFavourites(late).items.find((item) => item.id === "a")?.displayName).toBe("Plan");
});

it("gives the first group a record only when it changes", () => {
  const records = (file: Uint8Array) => recordsOf(file).getMap("groups").size;
  const start = add(emptyFavouritesDocument(), { id: "a" });
  // The view shows "General" all the same, because it puts the default group in front when no
  // record for it is visible.
  expect(records(start)).toBe(0);
  const renamed = edit(start, () => ({ groups: [{ id: "general", name: "Daily" }] }));
  // "General" moves from first to second place, so it needs a record for its rank beside the new
  // group's own: two in all, against one for the renaming.
  const moved = edit(start, ({ groups }) => ({ groups: [{ id: "group-1", name: "Work" }, ...groups] }));
  expect([records(renamed), records(moved)]).toEqual([1, 2]);
  expect(parseFavourites(moved).groups.map((group) => group.id)).toEqual(["group-1", "general"]);
  // What lay in a group that is gone lies in the first one.
  const filled = add(moved, { id: "b", groupId: "group-1" });
  const closed = edit(filled, ({ groups }) => ({ groups: groups.slice(1) }));
  // "b" still names "group-1", which is no longer known, and "a" never named a group. The view
  // puts both into "general".
  expect(parseFavourites(closed).items.map((item) => item.groupId)).toEqual(["general", "general"]);
});

it("keeps both layouts of a session that two devices saved, until one is discarded", () => {
  const session = { id: "session-1", kind: "session", workspace: { root: 0 } } as const;
  const start = add(emptyFavouritesDocument(), session);
  const save = (workspace: object) =>
    edit(start, ({ items }) => ({ items: items.map((item) => ({ ...item, workspace: { ...workspace } })) }));
  // The keys stand in another order but the layout is the same. Its name is made from the layout,
  // so both saves meet under one name.
  const same = mergeFavouritesReplicas(save({ root: 1, x: 2 }), save({ x: 2, root: 1 }));
  expect(parseFavourites(same).items[0]?.workspaceVariants).toHaveLength(1);

  const both = mergeFavouritesReplicas(save({ root: 1 }), save({ root: 2 }));
  // Variants are sorted by id, not by time, so the test can't know which layout comes first and
  // compares with `variants[1]` below.
  const variants = parseFavourites(both).items[0]!.workspaceVariants!;
  expect(variants).toHaveLength(2);
  // The change is empty, so the discard alone does the work. Passing `undefined` for `seen` brings
  // in its default, the file's present state.
  const discard = (file: Uint8Array, id: string) =>
    edit(file, () => ({}), undefined, { discardSessionVersions: [{ sessionId: "session-1", variantIds: [id] }] });
  const one = discard(both, variants[0]!.id);
  expect(parseFavourites(one).items[0]?.workspace).toEqual(variants[1]!.workspace);
  // With its last layout gone the session has nothing to open, and it moves to the removed items.
  const none = parseFavourites(discard(one, variants[1]!.id));
  expect([none.items.length, none.removedItems[0]?.id]).toEqual([0, "session-1"]);

  // Taking it out clears its layouts; putting it back brings it as it is given.
  const removed = edit(one, () => ({ items: [] }));
  expect(parseFavourites(removed).removedItems[0]).not.toHaveProperty("workspace");
  expect(parseFavourites(add(removed, session)).items[0]).toMatchObject(session);
});

it.each<[string, Partial<FavouritesEdit["next"]> | object, string]>([
  ["another version", { version: 1 }, "invalid edit"],
  ["an id twice", { items: [{ id: "a" }, { id: "a" }] }, "duplicate or invalid identity"],
  ["a long shortcut", { items: [{ id: "a", shortcut: "x".repeat(65) }] }, "invalid shortcut"],
  ["a group without a name", { groups: [{ id: "g", name: " " }] }, "invalid group"],
  ["a field nobody knows", { items: [{ id: "a", size: 1 }] }, "unexpected favourite field"],
])("refuses an edit with %s", (_, next, message) => {
  // The file is sound, so the error comes from the edit. `toThrow` with a string asks for a part
  // of the message.
  expect(() => edit(emptyFavouritesDocument(), () => next)).toThrow(message);
});

it("refuses a file that is no sound replica", () => {
  const fileOf = (change: (doc: Y.Doc) => void, update = Y.encodeStateAsUpdate) => {
    const doc = new Y.Doc();
    change(doc);
    return encode(JSON.stringify({ version: 1, state: btoa(String.fromCharCode(...update(doc))) }));
  };
  // The least that an item's record must have. `fields` comes last and can spoil one entry at a
  // time.
  const record = (fields: object) => (doc: Y.Doc) =>
    doc.getMap("items").set("a", new Y.Map(Object.entries({ __rank: 0, __workspaces: new Y.Map(), ...fields })));
  // Shows that the plain record passes, so the refusals below come from the one thing each case
  // changes.
  expect(parseFavourites(fileOf(record({}))).items).toHaveLength(1);
  const cases: [Uint8Array, string][] = [
    [encode('{"version":1,"state":"AAA=","x":1}'), "unsupported settings format; use the one-off cutover tool"],
    [fileOf((doc) => doc.getMap("more").set("a", 1)), "unexpected replica root"],
    [fileOf(record({ __rank: "1" })), "invalid record order"],
    [fileOf(record({ __workspaces: 1 })), "missing workspace container"],
    [fileOf(record({ path: new Y.Text("x") })), "invalid item field type"],
  ];
  for (const [file, message] of cases) expect(() => parseFavourites(file)).toThrow(message);

  const doc = new Y.Doc();
  record({})(doc);
  // Taken before the path is set, so the update made from it holds that later change alone. Read
  // into an empty document, it builds on operations that aren't there.
  const first = Y.encodeStateVector(doc);
  doc.getMap<Y.Map<unknown>>("items").get("a")!.set("path", "x");
  const part = fileOf(
    () => {},
    () => Y.encodeStateAsUpdate(doc, first),
  );
  expect(() => parseFavourites(part)).toThrow("incomplete replica state");
});
