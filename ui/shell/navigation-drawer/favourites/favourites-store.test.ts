/*
 * Runs the store against a test vault and checks what its methods give back and what the record
 * holds afterwards. Each case gets a fresh vault and a store with a fixed clock, and the record is
 * condensed to "group/id" strings, so that one comparison covers both grouping and order.
 */
import { expect, it } from "vitest";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { FavouritesStore } from "./favourites-store";

async function openStore() {
  const { data } = await openTestVault();
  const store = new FavouritesStore(() => 1_700_000_000_000);
  await store.startFavourites(data);
  const shown = () => store.getFavourites().items.map(({ id, groupId }) => `${groupId}/${id}`);
  return { data, store, shown };
}

it("puts favourites into groups, and none into a group that isn't there", async () => {
  const { store, shown } = await openStore();
  expect(store.listFavouriteGroups()).toEqual([{ id: "general", name: "General" }]);
  const work = await store.createFavouriteGroup(" Work ");
  // The first name was stored without its spaces, and case doesn't count, so "work" is taken.
  expect([await store.createFavouriteGroup("work"), await store.createFavouriteGroup("  ")]).toEqual([null, null]);
  await store.addFavourite("a", "", "gone");
  await store.addFavourite("b", "B", work!.id);
  await store.addAssetFavourite("img//x.png", null);
  // Both spellings come down to the same path, so this adds nothing.
  await store.addAssetFavourite("img/x.png", null);
  await expect(store.addAssetFavourite("../x.png", null)).rejects.toThrow("Invalid asset path");
  expect(shown()).toEqual(["general/a", `${work!.id}/b`, "general/asset:img/x.png"]);
  // Work was used in between, but the asset that came last went to the general group.
  expect([store.isAssetFavourite("img/x.png"), store.lastUsedFavouriteGroup()]).toEqual([true, "general"]);
  expect([await store.deleteFavouriteGroup("general"), await store.deleteFavouriteGroup(work!.id)]).toEqual([
    false,
    true,
  ]);
  expect(shown()).toEqual(["general/a", "general/b", "general/asset:img/x.png"]);
});

it("loses nothing to an order that was made before another device added something", async () => {
  const { data, store, shown } = await openStore();
  // Started together, yet a comes before b, because edits run in the order of the calls.
  await Promise.all([store.addFavourite("a", null), store.addFavourite("b", null)]);
  const other = new FavouritesStore();
  await other.startFavourites(data);
  await other.addFavourite("c", null);
  // This order doesn't know c, which the other store added.
  await store.reorderFavourites(["b", "a"]);
  expect(shown()).toEqual(["general/b", "general/a", "general/c"]);
});

it("saves a session, and gives it back as it was", async () => {
  const { store } = await openStore();
  const workspace = { root: { id: "r" }, fileBrowser: { open: true } };
  await store.saveSessionFavourite("Desk", workspace, "general");
  const [{ id } = { id: "" }] = store.getFavourites().items;
  expect(store.getSessionFavourite(id)).toMatchObject({ displayName: "Desk", workspace });
  // A session that was saved once already has one version.
  const variant = store.getFavourites().items[0]?.workspaceVariants?.[0]?.id ?? "";
  const copy = await store.preserveSessionVersion(id, variant);
  // The copy's id is made from the version's, so asking twice leads to one copy.
  expect(await store.preserveSessionVersion(id, variant)).toBe(copy);
  expect(store.getSessionFavourite(copy)).toMatchObject({ displayName: "Desk (preserved copy)", workspace });
  expect([await store.setFavouriteShortcut(id, "Mod+1"), await store.setFavouriteShortcut("x", null)]).toEqual([
    true,
    false,
  ]);
  await store.removeSessionFavourite(id);
  // Editing a removed session doesn't bring it back.
  expect(await store.updateSessionFavourite(id, { displayName: "D" })).toBeNull();
});
