import { messageOf } from "../../../shared/error-message";
import { showFileInFilePanel } from "../../note-actions/file-reveal";
import type { FavouriteItem } from "../../vault/favourites/favourites";
import { getActiveNoteTarget } from "../active-note-target";
import { builtAssetPageRoute } from "../asset-page-route";
import { showToast } from "../kit/toast";
import { revealFolderInFilePanel } from "../navigation-drawer/window-panel";
import type { RecentItems } from "../workspace-renderer/recent-items";
import type { WorkspaceLayout } from "../workspace-renderer/records/layout";
import { openVaultData, whenVaultOpens } from "../workspace-vault";
import { type CommandEntryPorts, commandEntries } from "./command-entries";
import type { QuickOpenEntry } from "./entries";
import { initQuickOpen, type QuickOpen } from "./quick-open";
import { recentEntries } from "./recent-entries";
import { searchEntries } from "./search-entries";
import { VaultEntries } from "./vault-entries";
import { followVaultFavourites } from "./vault-favourites";

export interface QuickOpenStartPorts extends Omit<CommandEntryPorts, "target" | "activeNote"> {
  readonly recentItems: Pick<RecentItems, "loadRecentItems">;
}

/** Quick Open over the vault that is open, with what this build can do. */
export function startQuickOpen(ports: QuickOpenStartPorts): QuickOpen {
  const { registry, state, actions, recentItems } = ports;
  let vault: VaultEntries | null = null;
  let favourites: ReturnType<typeof followVaultFavourites> | null = null;
  let target: EventTarget | null = null;

  const quickOpen = initQuickOpen({
    vaultEntries: () => vault,
    commands: () => commandEntries({ ...ports, target: () => target, activeNote: getActiveNoteTarget }),
    recentEntries: () =>
      recentEntries(recentItems.loadRecentItems(), (id) => openVaultData()?.getDerivedReadableMetaById(id)),
    searchVault: searchEntries,
    openSearch: (query) => actions.navigateToSearch?.(query),
    canOpenSearch: () => state.pages.some(({ id }) => id === "search"),
    isToggleKey: (event) => registry.match(event) === "quick-open",
    run: runQuickOpenItem,
  });
  whenVaultOpens((data) => {
    vault?.dispose();
    favourites?.dispose();
    favourites = followVaultFavourites(data);
    vault = new VaultEntries(data, favourites, quickOpen.refresh);
  });

  async function runQuickOpenItem({ target: chosen }: QuickOpenEntry): Promise<void> {
    // A file panel that lies over the workspace would hide what was chosen.
    actions.closeDrawer?.();
    try {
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
        if (route) actions.shellNavigate?.(route.pageId, route.params);
        else await showFileInFilePanel(chosen.path);
        return;
      }
      case "bare": {
        const id = await openVaultData()?.adoptAndOpen(chosen);
        if (id) actions.navigateToNote?.(id);
        return;
      }
      case "folder":
        await revealFolderInFilePanel(chosen.path);
        return;
      case "session":
        await restoreSession(chosen.favouriteId);
        return;
      case "favourite":
        openNote(chosen.favouriteId);
        return;
      case "note":
        openNote(chosen.noteId);
    }
  }

  async function restoreSession(favouriteId: string): Promise<void> {
    const saved = await openVaultData()?.getFavourites();
    const session: FavouriteItem | undefined = saved?.items.find(({ id }) => id === favouriteId);
    if (!session?.workspace) throw new Error("The saved session no longer exists.");
    const { fileBrowser, ...layout } = structuredClone(session.workspace);
    actions.restoreWorkspace?.(layout as unknown as WorkspaceLayout);
    if (fileBrowser) actions.restoreFileBrowserSessionState?.(fileBrowser);
  }

  function openNote(id: string): void {
    const type = openVaultData()?.getDerivedReadableMetaById(id)?.type;
    if (type === "canvas") actions.navigateToCanvas?.(id);
    else if (type === "drawing") actions.navigateToDrawing?.(id);
    else actions.navigateToNote?.(id);
  }

  return {
    ...quickOpen,
    open() {
      target = document.activeElement;
      quickOpen.open();
    },
  };
}
