/*
 * Connects Quick Open to the running workspace: it supplies the sources of rows and carries out
 * the row that was chosen. The open vault is held in variables that the callbacks read at each
 * call, so Quick Open can be set up before there is a vault and follows when another one opens. A
 * chosen row comes back through runQuickOpenItem, which closes the drawer and hands the row's
 * target to the action for its kind.
 */
import { messageOf } from "../../../shared/error-message";
import { showToast } from "../../kit/toast";
import { showFileInFilePanel, showFolderInFilePanel } from "../../note-actions/file-reveal";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { getActiveNoteTarget } from "../active-note-target";
import { builtAssetPageRoute } from "../asset-page-route";
import { favouritesStore } from "../navigation-drawer/favourites/favourites-store";
import { openNoteOfVault } from "../navigation-drawer/favourites/open-favourite";
import { restoreSessionFavourite } from "../navigation-drawer/favourites/sessions";
import type { RecentItems } from "../workspace-renderer/recent-items";
import { whenVaultOpens } from "../workspace-vault";
import { type CommandEntryPorts, commandEntries } from "./command-entries";
import type { QuickOpenEntry } from "./entries";
import { initQuickOpen, type QuickOpen } from "./quick-open";
import { recentEntries } from "./recent-entries";
import { searchEntries } from "./search-entries";
import { VaultEntries } from "./vault-entries";

/**
 * The three fields left out are supplied here, as they depend on the moment at which commands are
 * listed or run.
 */
export interface QuickOpenStartPorts extends Omit<CommandEntryPorts, "data" | "target" | "activeNote"> {
  readonly recentItems: Pick<RecentItems, "loadRecentItems">;
}

/** Quick Open over the vault that is open, with what this build can do. */
export function startQuickOpen(ports: QuickOpenStartPorts): QuickOpen {
  const { registry, state, actions, recentItems } = ports;
  let data: VaultDataLayer | null = null;
  let vault: VaultEntries | null = null;
  // What had the focus when Quick Open was last opened, for commands that act on it.
  let target: EventTarget | null = null;

  const quickOpen = initQuickOpen({
    vaultEntries: () => vault,
    commands: () => commandEntries({ ...ports, data, target: () => target, activeNote: getActiveNoteTarget }),
    recentEntries: () => recentEntries(recentItems.loadRecentItems(), (id) => data?.getFile(id)),
    searchVault: (query, limit) => searchEntries(data, query, limit),
    // Without a vault, the folder itself is the place shown.
    placeOf: (noteId, folder) => data?.shownPlaceOf(noteId, folder) ?? folder,
    openSearch: (query) => actions.navigateToSearch?.(query),
    canOpenSearch: () => state.pages.some(({ id }) => id === "search"),
    isToggleKey: (event) => registry.match(event) === "quick-open",
    run: runQuickOpenItem,
  });
  whenVaultOpens((opened) => {
    // The refresh function is handed over without its object, so it must not rely on "this".
    const entries = new VaultEntries(opened, favouritesStore, quickOpen.refresh);
    data = opened;
    vault = entries;
    return () => entries.dispose();
  });

  async function runQuickOpenItem({ target: chosen }: QuickOpenEntry): Promise<void> {
    // A file panel that lies over the workspace would hide what was chosen.
    actions.closeDrawer?.();
    try {
      // The await is needed: without it, a rejected promise would get past the catch and no
      // message would appear.
      await open(chosen);
    } catch (error) {
      showToast({ message: `That could not be opened: ${messageOf(error)}` });
    }
  }

  async function open(chosen: QuickOpenEntry["target"]): Promise<void> {
    switch (chosen.kind) {
      case "command":
        await chosen.run();
        return;
      case "recent":
        actions.shellNavigate?.(chosen.pageId, chosen.params);
        return;
      case "asset": {
        const route = builtAssetPageRoute(chosen.path);
        // A page of its own comes first. A file without one is shown in the file panel, which
        // needs the vault, so without a vault nothing happens.
        if (route) actions.shellNavigate?.(route.pageId, route.params);
        else if (data) await showFileInFilePanel(data, chosen.path);
        return;
      }
      case "folder":
        await showFolderInFilePanel(chosen.path);
        return;
      case "saved-view":
        actions.shellNavigate?.("saved-views", { savedViewId: chosen.savedViewId });
        return;
      case "session":
        await restoreSessionFavourite({ id: chosen.favouriteId });
        return;
      case "favourite":
        openNoteOfVault(data, chosen.favouriteId);
        return;
      case "note":
        openNoteOfVault(data, chosen.noteId);
    }
  }

  return {
    ...quickOpen,
    // Stands after the spread so that it replaces the open of quickOpen. The focus has to be noted
    // first, since it is lost once the focus moves into the list's input.
    open() {
      target = document.activeElement;
      quickOpen.open();
    },
  };
}
