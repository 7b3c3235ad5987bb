// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openTestVault } from "../vault/data-layer/test-vault";
import { CommandTable } from "./commands";
import { favouritesStore } from "./navigation-drawer/favourites/favourites-store";
import { createItemFavourites } from "./navigation-drawer/favourites/item-favourites";
import { ShortcutRegistry } from "./shortcuts/shortcut-registry";
import { createSideLists } from "./side-lists";
import { RecentItems } from "./workspace-renderer/recent-items";

// The first press is refused by the mocked write and the second goes through, so the refusal has
// to be the only message after the first, and the removal the last one after the second.
it("says that a favourite is removed only when it is", async () => {
  const { data } = await openTestVault();
  await favouritesStore.startFavourites(data);
  await favouritesStore.addFavourite("a", null);
  const commands = new CommandTable();
  createSideLists({
    registry: new ShortcutRegistry(),
    commands,
    itemFavourites: createItemFavourites(() => data),
    recentItems: new RecentItems({ store: localStorage, vaultKey: () => "" }),
    // The command is run with a null target, so the note can only come from these params: "a",
    // which was made a favourite above.
    activeParams: () => ({ noteId: "a" }),
    onToggled() {},
  });
  // Only the first call rejects. After it the spy falls through to the real method, which the
  // second toggle needs.
  vi.spyOn(data, "updateFavourites").mockRejectedValueOnce(new Error("The disk is full."));
  const toggle = () => commands.get("toggle-favourite")?.run({ target: null });
  await toggle();
  const told = () => [...document.querySelectorAll(".quimbel-toast-message")].map(({ textContent }) => textContent);
  expect(told()).toEqual(["The favourites could not be changed. The disk is full."]);
  await toggle();
  expect(told().at(-1)).toBe("Removed from Favourites.");
});
