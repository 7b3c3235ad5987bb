/*
 * Builds the panels of favourites and of recent items and ties them to commands and shortcut keys.
 * The open vault is held in one variable that stays null until `whenVaultOpens` calls back; the
 * availability of the commands and the actions of the shortcuts read it at the moment of use, so
 * all of this can be set up before a vault is there. Both panels report to `toggled`, which makes
 * the other list give way and then tells the caller.
 */
import { showToast } from "../kit/toast";
import type { PageParams } from "../records/workspace/layout";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { FAVOURITES_PATH } from "../vault/data-layer/vault-files";
import type { FavouriteItem } from "../vault/favourites/favourites";
import type { CommandTable } from "./commands";
import { meantNote } from "./meant-note";
import { FavouritesPanel } from "./navigation-drawer/favourites/favourites-panel";
import { favouritesStore } from "./navigation-drawer/favourites/favourites-store";
import type { ItemFavourites } from "./navigation-drawer/favourites/item-favourites";
import { nameOfFavourite, openFavourite } from "./navigation-drawer/favourites/open-favourite";
import { saveSessionAndTell } from "./navigation-drawer/favourites/sessions";
import { RecentPanel } from "./navigation-drawer/recent-panel";
import type { SidePanel } from "./navigation-drawer/side-panel";
import { FavouriteShortcuts } from "./shortcuts/favourite-shortcuts";
import { showShortcutDialog } from "./shortcuts/shortcut-dialog";
import type { ShortcutRegistry } from "./shortcuts/shortcut-registry";
import { tellOfUnusableFile } from "./unusable-file-notice";
import type { RecentItems } from "./workspace-renderer/recent-items";
import { whenVaultOpens } from "./workspace-vault";

export interface SideListPorts {
  readonly registry: ShortcutRegistry;
  readonly commands: CommandTable;
  readonly recentItems: RecentItems;
  readonly itemFavourites: ItemFavourites;
  activeParams(): PageParams;
  /** Tells that a list was opened or closed. */
  onToggled(): void;
}

/** The lists of favourites and of what was opened lately, with their keys. */
export function createSideLists(ports: SideListPorts) {
  const { registry, commands, recentItems, itemFavourites } = ports;
  let vault: VaultDataLayer | null = null;
  whenVaultOpens((data) => {
    vault = data;
    // Not awaited: the rest is set up while the favourites load. A failure ends in a notice that
    // names the file, and not in an unhandled rejection.
    favouritesStore.startFavourites(data).catch((error) =>
      tellOfUnusableFile({
        path: FAVOURITES_PATH,
        consequence: "favourites aren't shown",
        error,
        // Once they can be read, they show by themselves.
        retry: () => data.getFavourites(),
      }),
    );
  });
  const shortcuts = FavouriteShortcuts<FavouriteItem>({
    registry,
    favourites: favouritesStore,
    // Reads `vault` when a name is wanted, not when the shortcuts are made; passing the value
    // itself would hand over null for good.
    resolveName: (favourite) => nameOfFavourite(vault, favourite).name,
    activate: (favourite) => void openFavourite(vault, favourite),
    showDialog: showShortcutDialog,
    showToast,
  });
  shortcuts.start();
  // The panel is given as a function because this constant has no value until the constructor has
  // returned. Reading it directly in a callback during construction would throw.
  const favourites: SidePanel = new FavouritesPanel(() => toggled(() => favourites)).panel;
  const recent: SidePanel = new RecentPanel(recentItems, itemFavourites, () => toggled(() => recent)).panel;
  const isAvailable = () => vault !== null;

  commands.provide("toggle-favourites-panel", { run: () => favourites.toggle(), isAvailable });
  commands.provide("save-session", { run: () => void saveSessionAndTell(), isAvailable });
  commands.provide("toggle-favourite", {
    // A vault alone isn't enough here: with no target, the active page has to yield a note.
    isAvailable: () => isAvailable() && meantNote(null, ports.activeParams()) !== null,
    async run({ target }) {
      // Looked up anew with the target of this run, which the check of availability doesn't know,
      // so it can still come to nothing.
      const item = meantNote(target, ports.activeParams());
      if (!item) return;
      if (itemFavourites.isFavourite(item)) {
        // That this resolves doesn't prove the removal, so the list is asked once more before a
        // success is told.
        await itemFavourites.remove(item);
        // A refusal has been told.
        if (!itemFavourites.isFavourite(item)) showToast({ message: "Removed from Favourites." });
      } else await itemFavourites.addFavouriteWithDialog(item, itemFavourites.nameOf(item));
    },
  });

  /** There is room for one list below the file panel. */
  function toggled(changed: () => SidePanel): void {
    // While the first of them is made, the other isn't there.
    queueMicrotask(() => {
      // Runs after the current synchronous code, when both constants are set. If the recent list
      // is opened while favourites are docked, `panel` is the recent list and `other` the
      // favourites, which lose their pin; the list just changed stays.
      const [panel, other] = changed() === favourites ? [favourites, recent] : [recent, favourites];
      if (panel.isDocked && other.isDocked) other.setPinned(false);
      // Comes last, so that whoever listens finds the other list already told to give way. It is
      // called for closing, too, not only for opening.
      ports.onToggled();
    });
  }

  return {
    panels: { favourites, recent },
    /** By shortcut id, for whoever dispatches key presses. */
    handlers: shortcuts.handlers,
    editFavouriteShortcut: (favourite: Pick<FavouriteItem, "id">) => shortcuts.edit(favourite),
    clearFavouriteShortcut: (id: string) => shortcuts.clear({ id }),
  };
}
