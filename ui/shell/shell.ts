/*
 * Importing this module starts the window. `openShell` installs the helpers for keys and messages,
 * opens the vault and mounts the workspace; `completeWindow` then adds the drawer, sync, plug-ins
 * and notices, and `shellReady` settles after both. The workspace, sidebar, file panel and side
 * lists are module variables that stay null until their stage, so callbacks made earlier look them
 * up when they run. Other code reaches them through `shellActions`, filled first by
 * `fillShellActions` and completed by `openDrawer`. Work that needs an open vault is registered
 * with `whenVaultOpens`.
 */
import { messageOf } from "../../shared/error-message";
import { nextTurn } from "../../shared/fs/next-turn";
import { installAnnouncements } from "../kit/announce";
import { leaveKeysToInputMethods } from "../kit/composed-keys";
import { createButton } from "../kit/controls";
import { keepFocusInPlace } from "../kit/focus-place";
import { keepMediaKeys } from "../kit/media-keys";
import { followVisibility } from "../kit/page-hide";
import { keepSecondPress } from "../kit/second-press";
import { joinSegments } from "../kit/segments";
import { startupProgress } from "../kit/startup/startup-progress";
import { getThemePreset, readStoredTheme, switchTheme, switchThemeMode } from "../kit/theme-presets";
import { installToasts, showToast } from "../kit/toast";
import { installTooltips } from "../kit/tooltip";
import { installWindowKeys } from "../kit/window-keys";
import { showFolderInFilePanel } from "../note-actions/file-reveal";
import { pluginNoteActions } from "../note-actions/plugin-note-actions";
import { installFilePanel } from "../note-actions/window-panel";
import { followOpenDocument } from "../note-session/open-documents";
import { offerRefusedWords, RefusedNotes } from "../note-session/refused-notes";
import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { deviceTexts, windowTexts } from "../platform/device-texts";
import { getMobileShell } from "../platform/mobile/mobile-shell";
import { DeviceStateStore } from "../platform/state-store";
import { isTouchPlatform } from "../platform/touch-platform";
import { CORE_PAGES, isPluginPage, type PageId } from "../records/workspace/core-pages";
import type { PageParams } from "../records/workspace/layout";
import { newLeaf, newTabGroup } from "../records/workspace/layout-tree";
import { shellActions } from "../records/workspace/shell-actions";
import { hasPage, workspaceState } from "../records/workspace/workspace-state";
import { installWeekStartSource } from "../search/dates/context";
import { readSyncMeta } from "../sync/runner/sync-meta";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { syncScreens } from "../sync/sync-screens-port";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { followTheme, weekStartSource } from "../vault/settings/settings";
import { appLifecycle } from "../vault/startup/app-lifecycle";
import {
  ONBOARDING_CHOICE_KEY,
  OPTION_RENAMES_KEY_PREFIX,
  readDeviceKey,
  TOLD_OFFERS_KEY,
} from "../vault/startup/device-keys";
import { activeVaultKey } from "../vault/startup/page-vault";
import { VAULT_FOLDER_CHANGED, VAULT_STORAGE_RECOVERED } from "../vault/startup/vault-folder";
import { builtAssetPageRoute } from "./asset-page-route";
import { provideBuiltInCommands } from "./built-in-commands";
import { voiceCapture } from "./capture/voice-capture";
import { ClosedTabs } from "./closed-tabs";
import { shellCommands } from "./commands";
import { isDesktop, startDesktopPlatform } from "./desktop";
import { installVaultEditorServices } from "./editor-services";
import { tellOfHiddenCopies } from "./hidden-copies-notice";
import { followImportRoutines } from "./import-jobs";
import { followLeftProperties } from "./last-note/left-properties";
import { tellOfLeftWork } from "./last-note/left-work-notice";
import { followPageEnd, loadWindowTexts } from "./last-note/page-end";
import { rememberLastNote } from "./last-note/remember-last-note";
import {
  followOtherPages,
  forgetNewNote,
  keepNewNote,
  lastNoteIsReplaceable,
  writeLeftWords,
} from "./last-note/show-ahead";
import { provideLockedNoteCommands, startLockedNotesSession } from "./locked-notes/locked-notes-app";
import { showMissingVaultNotice } from "./missing-vault-notice";
import { createItemFavourites } from "./navigation-drawer/favourites/item-favourites";
import { openNoteOfVault } from "./navigation-drawer/favourites/open-favourite";
import { FilePanel } from "./navigation-drawer/file-panel";
import { IconSidebar } from "./navigation-drawer/icon-sidebar";
import { createNoteFromShell, writeNoteFromStart } from "./new-note";
import { showNewNoteAhead } from "./new-note-ahead/new-note-ahead";
import { createPageNavigation, rememberShownPage } from "./page-navigation";
import { windowPlugins } from "./plugins-port";
import { provideQuickOpenCommands } from "./quick-open/command-entries";
import { startQuickOpen } from "./quick-open/start-quick-open";
import { keepSelectionInPlace } from "./select-in-place";
import { availableSettingsTabs } from "./settings/settings-tabs";
import { formatCombo, type KeyCombo } from "./shortcuts/combos";
import { DEFAULT_SHORTCUTS } from "./shortcuts/default-shortcuts";
import { favouriteOfShortcut } from "./shortcuts/favourite-shortcuts";
import { keepShortcuts } from "./shortcuts/follow-vault-shortcuts";
import { createGlobalKeydown } from "./shortcuts/key-dispatch";
import { showShortcutDialog } from "./shortcuts/shortcut-dialog";
import { ShortcutRegistry } from "./shortcuts/shortcut-registry";
import { createSideLists } from "./side-lists";
import { showSwitchedVaultToast } from "./switched-vault-notice";
import { mountSyncStatusChip } from "./sync-chip";
import { installTextFieldMenu } from "./text-field-menu";
import { keepUndoInPlace } from "./undo-in-place";
import { tellOfUpdate } from "./update-notice";
import { getRecentVaults, isOtherVaultThere, loadBrowserVault, requestVaultFolder } from "./vault-folder";
import { provideNoteCommands } from "./vault-note-commands";
import { vaultIsOpening } from "./vault-opening";
import { installVaultSchema } from "./vault-schema";
import { followVaultSettings } from "./vault-settings";
import { trackVisualViewportHeight } from "./viewport-height";
import { recentItems } from "./window-recents";
import { windowVault } from "./window-vault";
import {
  builtPages,
  isThereAgain,
  loadBuildManifest,
  loadCorePageModule,
  preloadCorePageModule,
} from "./workspace-renderer/page-loader";
import type { Workspace } from "./workspace-renderer/workspace-contract";
import { initWorkspaceRenderer } from "./workspace-renderer/workspace-renderer";
import { openVaultData, whenVaultOpens, workspaceVault } from "./workspace-vault";
import "./shell.css";

/** A page that takes longer than this shows its own progress; the start doesn't wait for it. */
const FIRST_PAGE_PATIENCE_MS = 5000;
const notesPage = CORE_PAGES.find(({ id }) => id === "notes");

/**
 * `showWorkspace` sets this at the start and again when a folder is chosen later. Pass a getter
 * on, as the code below does, because a kept reference would go on pointing to the earlier
 * workspace.
 */
let workspace: Workspace | null = null;
/**
 * This and the next two are filled by `openDrawer`. A command or badge that comes sooner finds
 * null and does nothing.
 */
let sidebar: IconSidebar | null = null;
let filePanel: FilePanel | null = null;
let sideLists: ReturnType<typeof createSideLists> | null = null;
const shortcutRegistry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
const itemFavourites = createItemFavourites(openVaultData);
/**
 * A function to call whenever the page may have changed: `onPageChanged` does so, and
 * `completeWindow` once more at its end.
 */
const lastNoteMayDiffer = rememberLastNote({
  store: windowTexts,
  vaultKey: activeVaultKey,
  workspace: () => workspace,
  data: openVaultData,
});

const closedTabs = new ClosedTabs({
  store: windowTexts,
  vaultKey: activeVaultKey,
  state: workspaceState,
  workspace: () => workspace,
  showToast,
});

/** For the settings page. */
const shortcutsApi = {
  registry: shortcutRegistry,
  format: (combo: KeyCombo) => formatCombo(combo),
  // Shortcuts of favourites belong to the side lists, which keep them apart from the registry's
  // actions. The answer is false when the dialog gives null, and also while the drawer isn't there
  // yet.
  async edit(actionId: string): Promise<boolean> {
    const favourite = favouriteOfShortcut(actionId);
    if (favourite !== null) return (await sideLists?.editFavouriteShortcut({ id: favourite })) ?? false;
    return (await showShortcutDialog({ registry: shortcutRegistry, actionId })) !== null;
  },
  // Assigning null leaves the action without keys. For a favourite the side lists decide the
  // answer; for other actions it is true, even if no keys were set.
  async clear(actionId: string): Promise<boolean> {
    const favourite = favouriteOfShortcut(actionId);
    if (favourite !== null) return (await sideLists?.clearFavouriteShortcut(favourite)) ?? false;
    shortcutRegistry.assign(actionId, null);
    return true;
  },
};

/** Opening it is a task of its own, since reading the modules is long enough. */
const firstWorkspace = nextTurn().then(openShell);
// Said in the turn in which the module runs, so that pages asked for before there is a workspace
// can wait. It gets `firstWorkspace` and not `shellReady`, or they would wait for the drawer and
// the first page as well.
vaultIsOpening(firstWorkspace);
/** Settles when the workspace can be used. */
export const shellReady: Promise<void> = firstWorkspace.then(completeWindow);

/**
 * Everything up to `loadWindowTexts` runs in one go, before the first wait. If the vault can't be
 * opened this rejects, and `completeWindow` doesn't run.
 */
async function openShell(): Promise<Workspace> {
  startupProgress.stage("shell");
  installTooltips();
  installAnnouncements();
  installToasts();
  keepSecondPress();
  leaveKeysToInputMethods();
  keepMediaKeys();
  keepFocusInPlace(() => workspace?.focusActivePage());
  joinSegments();
  installTextFieldMenu();
  keepUndoInPlace();
  keepSelectionInPlace();
  followTheme();
  installWeekStartSource(weekStartSource);
  // Before the commands and the window's listeners, both of which act through `shellActions`. They
  // hold the object itself, so the functions that `openDrawer` adds later are found as well.
  fillShellActions();
  provideBuiltInCommands(shellCommands, { state: workspaceState, actions: shellActions, workspace: () => workspace });
  provideNoteCommands(
    shellCommands,
    () => workspace?.getActiveParams() ?? {},
    openNote,
    () => filePanel,
  );
  provideLockedNoteCommands(shellCommands);
  provideQuickOpenCommands(() => closedTabs.commands());
  // Registers its `whenVaultOpens` callback before `initVaultData` is called further down, so the
  // first vault finds it in place.
  listenToTheWindow();
  // Started here and awaited after the desktop platform, so the two load side by side. The
  // workspace and the closed tabs both use `windowTexts` as their store and must not be shown
  // before it is filled.
  const loadingTexts = loadWindowTexts();
  if (isDesktop()) startupProgress.stage("platform");
  const info = isDesktop() ? await startDesktopPlatform() : null;
  await loadingTexts;
  // Must come before `showWorkspace`, which brings back the tabs and calls `closedTabs.offer()`.
  // Outside the desktop `info` is null and this is skipped.
  if (info?.failedBefore) closedTabs.keepClosed();
  // Most starts show a note, whose editor is the largest part of the application.
  if (notesPage) preloadCorePageModule(notesPage).catch(() => {});
  // The manifest and the vault load together, and a failure of either ends the start. The vault's
  // own result arrives through `workspaceState.vaultReady`, which is why just the manifest is
  // taken from the array.
  const [manifest] = await Promise.all([loadBuildManifest(), initVaultData().catch(offerAnotherFolder)]);
  // From here on `hasPage` and the settings tabs answer for this build, so it has to precede the
  // workspace and the drawer.
  workspaceState.pages = builtPages(CORE_PAGES, manifest);
  // Opening the vault, the workspace and the drawer in one go would keep the window from answering.
  await nextTurn();
  startupProgress.stage("workspace");
  // Before `showWorkspace`, because a restored tab may hold a plug-in's view and the renderer is
  // given the plug-ins' file viewer.
  windowPlugins().providePluginShell({
    shortcuts: shortcutRegistry,
    iconSidebar: document.getElementById("icon-sidebar"),
    workspace: () => workspace,
  });
  const open = showWorkspace();
  // Not awaited, so a slow first page doesn't delay the drawer. `completeWindow` waits for the
  // visible pages later, and for a limited time.
  void open.enterFirstPage();
  return open;
}

/**
 * Resolving doesn't mean that a vault is open: with no folder to open, `vaultReady` is false and
 * the welcome page follows. `followVaultFolder` calls this again for a folder chosen later.
 */
async function initVaultData(): Promise<void> {
  const { vaultReady } = await windowVault.initVaultData();
  workspaceState.vaultReady = vaultReady;
}

/** A vault that can't be opened would fail every start to come, and there is no workspace to choose another in. */
function offerAnotherFolder(error: unknown): never {
  const choose = createButton({
    label: "Choose another folder",
    small: true,
    // Reloading runs the whole start again with the new choice. If the request fails, it is logged
    // and the button stays for another try.
    onClick: () => void requestVaultFolder().then(() => location.reload(), console.warn),
  });
  document.querySelector(".startup-help")?.append(choose);
  // Thrown on so that `openShell` stops here and builds no workspace without its data. The button
  // is an addition to the failed start and doesn't rescue it.
  throw error;
}

/** Adds what stands around the first workspace, and what follows it. */
async function completeWindow(open: Workspace): Promise<void> {
  await nextTurn();
  await openDrawer();
  startupProgress.milestone("workspace-visible");
  void import("../search/index/installed").then(({ searchIndex }) => searchIndex.follow());
  void import("./ai-services").then(({ startAiServices }) => startAiServices());
  // A failing sync is logged and keeps nothing else from starting. With no vault open, the start
  // of sync waits for one.
  whenVaultOpens(() => {
    getGlobalSyncHandle()
      .start()
      .catch((error: unknown) => console.warn("[sync] could not start", error));
  });
  // Listens before the welcome page is shown, so a folder chosen there is heard.
  followVaultFolder();
  // Any stored value counts as a choice already made, so the welcome page comes just where the key
  // is absent.
  if (!workspaceState.vaultReady && readDeviceKey(localStorage, ONBOARDING_CHOICE_KEY) === null) {
    showWelcome();
  }
  const vaults = getDesktopPlatform()?.vault;
  if (!workspaceState.vaultReady && vaults) {
    const ports = { vaults, vaultKey: activeVaultKey(), window };
    showMissingVaultNotice(ports).catch((error: unknown) => console.warn("[shell]", error));
  }
  if (isTouchPlatform()) {
    void import("./long-press-menus").then(({ followLongPresses }) => followLongPresses(window), console.warn);
  }
  // Each of these loads and fails on its own: an error is logged and the others carry on.
  if (getMobileShell()?.platform === "android") {
    import("./android-access")
      .then(({ followAndroidAccess }) => followAndroidAccess(workspaceState.vaultReady))
      .catch((error: unknown) => console.warn("[shell]", error));
    import("./capture/android-captures")
      .then(({ followAndroidCaptures }) => followAndroidCaptures())
      .catch((error: unknown) => console.warn("[shell]", error));
    if (getMobileShell()?.isForValidation) {
      import("./android-validation")
        .then(({ installAndroidValidation }) => installAndroidValidation())
        .catch((error: unknown) => console.warn("[shell]", error));
    }
  }
  // Left for the browser: neither a desktop nor a mobile shell, and no vault open.
  if (!workspaceState.vaultReady && !isDesktop() && !getMobileShell()) {
    void loadBrowserVault().then(({ offerLastFolder }) => offerLastFolder());
  }
  const hasSettings = hasPage("settings");
  // The notice leads to the settings, so it needs that page and its sync tab in this build.
  if (hasSettings && availableSettingsTabs(workspaceState.pages).some(({ id }) => id === "sync")) {
    void showSwitchedVaultToast({
      session: sessionStorage,
      // Sync data that can't be read counts as none, and the vault then as not synced.
      isSynced: async () => (await readSyncMeta(new DeviceStateStore(), activeVaultKey()).catch(() => null)) !== null,
      showToast,
      navigate: (pageId, params) => shellActions.shellNavigate?.(pageId, params),
    });
  }
  // A page that fails says so in its pane, where it can be closed. One that never answers must not hold up the rest.
  const patience = new Promise((resolve) => setTimeout(resolve, FIRST_PAGE_PATIENCE_MS));
  // Goes on with whichever comes first. Pages mounted after 800 ms let the start continue at 800
  // ms; a page that hangs lets it continue at 5000 ms.
  await Promise.race([open.visiblePagesMounted, patience]);
  // After the race, so that loading plug-ins doesn't compete with the pages on the screen.
  windowPlugins().followPlugins();
  followImportRoutines();
  // Only where somebody has signed in, since it loads all of sync.
  if (readDeviceKey(localStorage, TOLD_OFFERS_KEY) !== null) {
    void syncScreens()
      .loadSync()
      .then(({ followOffers }) => followOffers())
      .catch(console.warn);
  }
  // Whoever begins with something else opens a note next.
  requestIdleCallback(() => void (notesPage && loadCorePageModule(notesPage).catch(() => {})));
  // `shellReady` includes this wait. The call after it covers a note that was shown without any
  // page change to report it.
  await lastNoteIsReplaceable();
  lastNoteMayDiffer();
}

/** Shows the open vault as it was left. */
function showWorkspace(): Workspace {
  // The element must be in the page's markup. The module variable is set as well as returned,
  // since the callbacks made earlier read the variable.
  workspace = initWorkspaceRenderer(document.getElementById("workspace")!, {
    store: windowTexts,
    vaultKey: activeVaultKey,
    loadPage: (page) =>
      isPluginPage(page)
        ? windowPlugins()
            .openPlugins()
            .then((plugins) => plugins.loadView(page))
        : loadCorePageModule(page).catch((error: unknown) => {
            // A module that fails to load may belong to a build that has since been replaced, so
            // the user is told of an update. The error still goes on, for the pane to show.
            void tellOfUpdate();
            throw error;
          }),
    // False means that nothing was done, as for a plug-in's page or a module that is still not
    // there. For others the window is reloaded.
    async reloadFor(page) {
      if (isPluginPage(page) || !(await isThereAgain(page))) return false;
      await (await import("./reload-window")).reloadWindow();
      return true;
    },
    disablePlugin: async (page) => (await windowPlugins().openPlugins()).disable(page),
    pageServices: () => ({ ...pluginNoteActions, ...voiceCapture }),
    vault: workspaceVault,
    assetRoute: builtAssetPageRoute,
    pluginFileViewer: windowPlugins().pluginViewerRoute,
    recentItems,
    favourites: itemFavourites,
    revealFolder: (path) => void showFolderInFilePanel(path),
  });
  if (workspaceState.vaultReady) closedTabs.offer();
  return workspace;
}

/** The icons at the window's edge, and the tree of files beside them. */
async function openDrawer(): Promise<void> {
  // The order in this function matters: the icon sidebar is given the file panel and the side
  // lists, so they are built first. Their `onToggled` callbacks reach back to `sidebar`, which is
  // still null at this point.
  const icons = document.getElementById("icon-sidebar")!;
  const panel = new FilePanel({
    shell: shellActions,
    favourites: itemFavourites,
    hasPage,
    activeParams: () => workspace?.getActiveParams() ?? {},
    vaults: getRecentVaults,
    chooseVaultFolder: requestVaultFolder,
    onToggled: () => sidebar?.update(),
    focusPage: () => workspace?.focusActivePage(),
  });
  // Set before the panel is mounted. From now on the note commands and `findInDrawer`, which look
  // at this variable, can reach the tree.
  filePanel = panel;
  installFilePanel(panel);
  sideLists = createSideLists({
    registry: shortcutRegistry,
    commands: shellCommands,
    recentItems,
    itemFavourites,
    activeParams: () => workspace?.getActiveParams() ?? {},
    onToggled: () => sidebar?.update(),
  });
  const { panels } = sideLists;
  sidebar = new IconSidebar(icons, {
    state: workspaceState,
    actions: shellActions,
    quickOpenKeys: () => shownKeys("quick-open"),
    filePanel: panel,
    panels,
  });
  if (hasPage("settings")) mountSyncStatusChip(document.getElementById("sync-status-host")!);
  panel.mount(icons);
  // `after` does nothing for an element without a parent, so the panel has to be mounted first.
  panel.element.after(panels.favourites.element, panels.recent.element);
  // The sidebar shows the keys for quick open, which a changed shortcut would leave out of date.
  shortcutRegistry.subscribe(() => sidebar?.update());
  // The second part of `shellActions`. Until it is there `closeDrawer` is undefined, which is why
  // navigation calls it with `?.`.
  Object.assign(shellActions, {
    closeDrawer() {
      panel.closeTemporary();
      panels.favourites.closeTemporary();
      panels.recent.closeTemporary();
    },
    switchVault: () => panel.switchVault(),
    navigationLayoutApi: sidebar.layoutApi,
    captureFileBrowserSessionState: () => panel.captureSessionState(),
    restoreFileBrowserSessionState: (state) => panel.restoreSessionState(state),
  } satisfies typeof shellActions);
  await nextTurn();
  // The empty drawer is shown first, and the tree is read in a later turn. Without a vault it
  // stays empty until one opens.
  whenVaultOpens((data) => void panel.open(data, activeVaultKey()));
}

/** Opens the folder that the user chooses while none is open, with the tabs in which it was left. */
function followVaultFolder(): void {
  // Holds the attempt under way. Further events are ignored during it and once a vault is open;
  // `finally` clears it, so a failed attempt can be repeated.
  let opening: Promise<void> | null = null;
  window.addEventListener(VAULT_FOLDER_CHANGED, () => {
    if (opening || workspaceState.vaultReady) return;
    const shown = initVaultData().then(async () => {
      // The call can succeed without a vault, and then the present workspace stays.
      if (!workspaceState.vaultReady) return;
      await nextTurn();
      // Builds a new workspace in place of the one that had no vault. The call after it brings the
      // sidebar, the tree and the recent items in line.
      showWorkspace().focusActivePage();
      shellActions.onWorkspaceChanged?.();
    });
    // Gets the promise before its errors are caught, so waiting pages can tell a failure from
    // success. `opening` is the caught one and doesn't reject, which the listener for the welcome
    // page relies on.
    vaultIsOpening(shown);
    opening = shown
      .catch((error: unknown) => {
        console.error("[shell] vault-folder-changed bootstrap failed:", error);
        // The welcome page waits for the vault; a new one offers to choose again.
        if (workspace?.getActivePageId() === "welcome") showWelcome();
        showToast({
          message: "The vault folder could not be opened.",
          detail: { label: "Show details", text: messageOf(error) },
        });
      })
      .finally(() => {
        opening = null;
      });
  });
  // Notices about the folder go with this event, too.
  window.addEventListener(VAULT_STORAGE_RECOVERED, () => {
    // Sent on as a change of folder, so that a recovered one takes the same path with the same
    // guard.
    if (!workspaceState.vaultReady) window.dispatchEvent(new CustomEvent(VAULT_FOLDER_CHANGED));
  });
  window.addEventListener("quimbel:welcome-complete", async () => {
    // The welcome page may finish while the vault is still opening; awaiting null passes at once.
    // The notes open just if that page is still in front, so another page chosen meanwhile isn't
    // replaced.
    await opening;
    if (workspaceState.vaultReady && workspace?.getActivePageId() === "welcome") workspace.openInActiveLeaf("notes");
  });
}

/** Alone, so that no way leads back from it to notes that aren't there. */
function showWelcome(): void {
  const page = newLeaf("welcome", {}, "Welcome");
  workspace?.restoreWorkspace({ root: newTabGroup([page]), activeLeafId: page.id, floats: [] });
}

/** On the page that shows its type. */
function openNote(noteId: string): void {
  openNoteOfVault(openVaultData(), noteId);
}

/** The same for a canvas or drawing whose tab may have read it before. */
function openAnew(noteId: string): void {
  const tabs = [
    workspace?.findLeafShowingItem("canvases", { canvasId: noteId }),
    workspace?.findLeafShowingItem("drawing", { drawingId: noteId }),
  ];
  // Closed first, since `openNote` could otherwise go to the tab with the older content. Tabs that
  // weren't found are dropped: with a canvas alone open, the list holds one id.
  workspace?.closeLeaves(tabs.flatMap((tab) => (tab ? [tab.id] : [])));
  openNote(noteId);
}

function fillShellActions(): void {
  // Asks for the vault's data at each call, because none is open yet when this function runs.
  const findItem = (id: string) => openVaultData()?.getFile(id);
  const navigation = createPageNavigation({
    state: workspaceState,
    workspace: () => workspace,
    recentItems,
    findItem,
    closeDrawer: () => shellActions.closeDrawer?.(),
    findInDrawer: (query) => filePanel?.find(query),
  });
  const quickOpen = startQuickOpen({
    registry: shortcutRegistry,
    commands: shellCommands,
    state: workspaceState,
    actions: shellActions,
    recentItems,
  });
  const newNote: NonNullable<typeof shellActions.newNoteFromShell> = (options) =>
    void createNoteFromShell(options, openNote);
  // Where names meet, the later object wins, so an entry written here replaces one from
  // `navigation` or `voiceCapture`. The functions look up `workspace` and `sidebar` when called,
  // as both are still null now.
  Object.assign(shellActions, navigation, voiceCapture, {
    initVaultData,
    openQuickOpen: quickOpen.open,
    renderNavTree: () => sidebar?.update(),
    newNoteFromShell: newNote,
    newNoteAhead: () =>
      showNewNoteAhead({
        startup: startupProgress,
        write: (note) => writeNoteFromStart(note, navigation.navigateToNote),
        keep: keepNewNote,
        forget: forgetNewNote,
      }),
    newTaskFromShell: () => newNote({ defaultType: "task" }),
    newCanvasFromShell: () => newNote({ defaultType: "canvas" }),
    getActivePageId: () => workspace?.getActivePageId() ?? null,
    onPageChanged() {
      sidebar?.update();
      // The page comes first, then its mark in the tree of files.
      void nextTurn().then(() => filePanel?.update());
      lastNoteMayDiffer();
      // False without a vault, so the welcome page and the like aren't put among the recent items.
      const pageId = workspaceState.vaultReady && workspace?.getActivePageId();
      if (workspace && pageId) rememberShownPage(pageId, workspace.getActiveParams(), { recentItems, findItem });
    },
    // Other tabs are other pages.
    onWorkspaceChanged: () => shellActions.onPageChanged?.(),
    pushNavEntry: (_context, entry) => workspace?.pushNavEntry(entry),
    openInFloatingWindow: (pageId, params, title) => workspace?.openFloat(pageId, params, title),
    openInNewTab: (pageId, params) => workspace?.openInNewTab(pageId, params),
    openItemToRight: (item) => workspace?.openItemToRight(item),
    openFloat: (pageId, params, title, options) => workspace?.openFloat(pageId, params, title, options),
    openItemInFloatingPane: (item, options) => workspace?.openItemInFloatingPane(item, options),
    restoreWorkspace: (layout) => workspace?.restoreWorkspace(layout),
    openHoverFloat: (title, anchor, parent, options) => workspace?.openHoverFloat(title, anchor, parent, options),
    scheduleTopHoverDismiss: (floatId) => workspace?.scheduleTopHoverDismiss(floatId),
    // Any mode but dark turns dark: the stored theme decides, through its preset.
    toggleTheme: () => void switchThemeMode(getThemePreset(readStoredTheme()).mode === "dark" ? "light" : "dark"),
    shortcutRegistry,
    shortcutsApi,
    editFavouriteShortcut: (favourite) => void sideLists?.editFavouriteShortcut(favourite as { id: string }),
    editShortcut: (actionId) => void shortcutsApi.edit(actionId),
    handleGlobalKeydown: createGlobalKeydown({
      registry: shortcutRegistry,
      // Commands come first, then the handlers of the side lists, such as those for favourites.
      // Looking them up at each press lets later additions work without a new handler.
      handlerOf: (id) => {
        const command = shellCommands.get(id);
        return command ? (event) => command.run(event) : sideLists?.handlers.get(id);
      },
      closeOnEscape: () => workspace?.closeTopPreview() ?? false,
      isOwnWindow: isDesktop(),
    }),
  } satisfies typeof shellActions);
}

function listenToTheWindow(): void {
  followOpenDocument(
    () => deviceTexts.settled(),
    () => true,
  );
  // The desktop's host waits until a window has saved.
  if (!isDesktop()) {
    followPageEnd();
    followOtherPages(openVaultData);
  }
  const frame = document.querySelector<HTMLElement>(".app-frame");
  if (frame) trackVisualViewportHeight(frame);
  // A phone tells an application nothing of what changes while it is out of sight, and may end it there.
  if (getMobileShell()) {
    followVisibility((isHidden) => void appLifecycle.transition(isHidden ? "background" : "foreground"));
  }
  const followShortcuts = keepShortcuts(shortcutRegistry, localStorage);
  // Asks the registry for each combination anew, so reassigned shortcuts count at once.
  installWindowKeys((combo) => shortcutRegistry.actionOf(combo) !== null);
  // Runs with the data of the vault that opens and returns what undoes it. Whatever holds on to
  // `data` belongs in `endings`, or it would outlive the vault.
  whenVaultOpens((data) => {
    const endings = [
      installVaultSchema(data),
      installVaultEditorServices(data),
      tellOfHiddenCopies({ data, showToast }),
      remindOfTasks(data),
      startLockedNotesSession(data),
      followLeftProperties(data, activeVaultKey()),
      tellOfLeftWork(data, openNote),
    ];
    void followShortcuts(data);
    void followVaultSettings(data);
    const tellOfWords = (error: unknown) => console.warn("[shell] Words of an earlier start:", error);
    const refused = new RefusedNotes(() => localStorage);
    // Notes given to the last callback go back into `refused`, so their words are kept for another
    // offer.
    const offerWords = (notes: readonly string[]) =>
      offerRefusedWords(notes, data, openNote, (noteId) => refused.add(noteId));
    // `take` is asked here, after the left words are written and after moved work is offered,
    // since the later steps can leave further refused notes. The steps don't wait for each other,
    // and a failure is just logged.
    offerWords(refused.take()).catch(tellOfWords);
    writeLeftWords(data)
      .then(() => offerWords(refused.take()))
      .catch(tellOfWords);
    refused.takeMoved(data, isOtherVaultThere).then(offerWords).catch(tellOfWords);
    requestIdleCallback(() => {
      const offered = offerMovedWork(data).then(() => offerWords(refused.take()));
      offered.catch(tellOfWords);
    });
    finishLeftRenames(data).catch((error: unknown) => console.warn("[shell] Renamed options:", error));
    return () => {
      for (const end of endings) end();
    };
  });
  // The handler is looked up at each press, so the listener needs no order relative to
  // `fillShellActions`.
  document.addEventListener("keydown", (event) => shellActions.handleGlobalKeydown?.(event));
  // The mouse's own buttons for back and forward, which the browser would take for its pages.
  window.addEventListener("mouseup", (event) => {
    // `button` is 3 for back and 4 for forward. The main, middle and right buttons, 0 to 2, give
    // undefined and keep their usual effect.
    const command = { 3: "go-back", 4: "go-forward" }[event.button];
    if (!command) return;
    event.preventDefault();
    shellCommands.get(command)?.run({ target: event.target });
  });
  window.addEventListener("quimbel:navigate", (event) => {
    // An event may come without details, and then nothing happens. A page without params gets an
    // empty object.
    const { pageId, params } = (event as CustomEvent<{ pageId?: PageId; params?: PageParams }>).detail ?? {};
    if (pageId) shellActions.shellNavigate?.(pageId, params ?? {});
  });
  window.addEventListener("quimbel:open-shared-with-me", async () => {
    try {
      const { showSharedWithMe } = await syncScreens().loadSharing();
      showSharedWithMe();
    } catch (error) {
      // Shown and not just logged, because the user asked for this and would otherwise see nothing
      // happen.
      showToast({ message: messageOf(error) });
    }
  });
  // Vite sends this event when a preloaded part of the build can't be fetched, which also happens
  // after a new build has taken its place.
  window.addEventListener("vite:preloadError", () => void tellOfUpdate());
  window.addEventListener("quimbel:set-theme", (event) => {
    switchTheme((event as CustomEvent<{ theme?: unknown }>).detail?.theme);
  });
}

/**
 * Settles when the offers are through, because the caller then asks for refused words. Dropping
 * unused indexes runs beside it, and its failure doesn't matter to the offers.
 */
async function offerMovedWork(data: VaultDataLayer): Promise<void> {
  const kept = await import("./kept-on-device");
  void kept.dropUnusedIndexes().catch(console.warn);
  await kept.offerMovedWork({ data, openAnew });
}

/** Nearly no start has any. */
async function finishLeftRenames(data: VaultDataLayer): Promise<void> {
  // The key is kept per vault, by its suffix. Checking it first spares loading the editor's module
  // when nothing is left to finish.
  if (readDeviceKey(localStorage, OPTION_RENAMES_KEY_PREFIX + activeVaultKey()) === null) return;
  const { finishOptionRenames } = await import("../editor/properties/config/option-renames");
  await finishOptionRenames(data);
}

/** Loaded behind all that one sees at a start. */
function remindOfTasks(data: VaultDataLayer): () => void {
  const endings: (() => void)[] = [];
  // The vault may close while the modules load. This flag stops what hasn't begun; `endings`
  // undoes what has.
  let isOver = false;
  const load = async () => {
    // Much else begins in the turn in which a vault opens.
    await nextTurn();
    const [{ showVaultReminders }, { showNavigationStatus }, { watchNotes }, { HabitRefreshController }] =
      await Promise.all([
        import("./vault-reminders"),
        import("./navigation-drawer/navigation-status"),
        import("../routines/watch-notes"),
        import("../routines/habits/refresh-controller"),
      ]);
    // Functions and not results, so that each begins in a turn of its own and can still be
    // skipped.
    const beginnings = [
      () => showVaultReminders(data),
      () =>
        showNavigationStatus({
          setBadge: (pageId, badge) => sidebar?.setBadge(pageId, badge),
          watchNotes: (type, listener) => watchNotes(data, type, listener),
        }),
      // The sidebar counts what is still to do today, also on the first day of a week that the index doesn't know yet.
      () => {
        const habitDays = new HabitRefreshController({
          onChange: () => {},
          refresh: () => data.refreshHabitProjections(),
        });
        // Added before the watcher's own ending, so the controller is destroyed first and then the
        // watching stops.
        endings.push(() => habitDays.destroy());
        return watchNotes(data, "habit", (habits) => habitDays.update(habits));
      },
    ];
    for (const begin of beginnings) {
      await nextTurn();
      // Nothing is awaited between this check and the `push`, so whatever begins is sure to be in
      // the list. If the vault closes after the second beginning, two are ended and the third
      // doesn't start.
      if (isOver) return;
      endings.push(begin());
    }
  };
  load().catch((error: unknown) => console.warn("[shell] reminders unavailable:", error));
  return () => {
    // Works at any moment, even before the modules are there: the list is then empty and the flag
    // keeps it so.
    isOver = true;
    for (const end of endings) end();
  };
}

/**
 * Undefined for an action without keys, so the sidebar can leave the hint out.
 */
function shownKeys(actionId: string): string | undefined {
  const combo = shortcutRegistry.getCombo(actionId);
  return combo ? formatCombo(combo) : undefined;
}
