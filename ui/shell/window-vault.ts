/*
 * Creates the vault of this window as soon as the module is loaded, and gives it what depends on
 * the window: how a folder is reached on each platform, when sync starts and stops, and how people
 * learn of work left undone. Control comes back through callbacks. Once the files are ready, sync
 * opens their folder; before closing, sync is stopped; reports about links, searches, private
 * notes and handwriting end in toasts. A set of paths, a flag and joined notices keep these toasts
 * from piling up.
 */
import { messageOf } from "../../shared/error-message";
import { createJoinedNotice } from "../kit/joined-notice";
import { startupProgress } from "../kit/startup/startup-progress";
import { showToast } from "../kit/toast";
import { tellOfDoneOccurrence } from "../note-actions/done-occurrences";
import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { windowTexts } from "../platform/device-texts";
import { getMobileShell } from "../platform/mobile/mobile-shell";
import { followQuery } from "../results/typing-place";
import { OwnerShares } from "../sync/share/owner-shares";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { createVaultData, type VaultData } from "../vault/data-layer/open-vault";
import { settingsReader } from "../vault/settings/settings";
import { createSourceWriteRuntime } from "../vault/source-writes/source-write-runtime";
import { appLifecycle } from "../vault/startup/app-lifecycle";
import { activeVaultKey, pageVault } from "../vault/startup/page-vault";
import { isDesktop } from "./desktop";
import { showLastNoteAhead } from "./last-note/show-ahead";
import { tellOfStorage } from "./storage-notice";
import { tellOfUnshared } from "./unshared-notices";
import { loadAndroidVault, loadBrowserVault, requestVaultFolder } from "./vault-folder";
import { RecentItems } from "./workspace-renderer/recent-items";

/** The vault of this window. */
export const windowVault: VaultData = createVaultData({
  platform: isDesktop() ? "desktop" : (getMobileShell()?.platform ?? "browser"),
  window,
  lifecycle: appLifecycle,
  startup: startupProgress,
  desktopVault: () => getDesktopPlatform()?.vault ?? null,
  loadBrowserVault: async () => (await loadBrowserVault()).browserVault,
  loadAndroidVault: async () => (await loadAndroidVault()).androidVault,
  requestVaultFolder,
  createSourceWriteRuntime,
  // Runs as soon as files can be read. The last note is shown without waiting for it, so a slow
  // one doesn't hold up the opening.
  onFilesReady(fs) {
    pageVault.hold();
    getGlobalSyncHandle().openFolder(fs);
    void showLastNoteAhead(fs);
  },
  whenOwnerKnown: () => getGlobalSyncHandle().whenOwnerKnown(),
  onNothingFound: tellOfEmptyFolder,
  // Phones take it away in the background, and ask by themselves.
  ...(!getMobileShell() && { onAvailability: tellOfStorage }),
  beforeClose: () => getGlobalSyncHandle().stop(),
  onWorkspaceStatus(status) {
    const sync = getGlobalSyncHandle();
    const workspace = sync.workspaceStatus();
    // Where another window has the folders to itself, this one takes its changes for those of a stranger.
    const isAlone = sync.status().kind !== "observer";
    // A viewer's changes stay behind only where this window itself syncs as a viewer. For an
    // observer `isAlone` is false, so this is false whatever its role.
    const isViewer = isAlone && workspace.kind === "shared-workspace" && workspace.role === "viewer";
    // Only the code “viewer-local-divergence” is held back, and only from those who aren't such a
    // viewer. Any other status is passed on.
    if (status.code !== "viewer-local-divergence" || isViewer) tellOfUnshared(status, activeVaultKey());
  },
  // A function, so these are put together when the vault asks for them. The dynamic imports inside
  // load their modules at first use and not with the window.
  dataLayerExtras: () => ({
    settings: settingsReader,
    forgetNoteTexts: async (...note) => (await import("./kept-on-device")).forgetNoteTexts(...note),
    onTaskOccurrenceDone: tellOfDoneOccurrence,
    listSharedFolders: listOwnSharedFolders,
    onFilesLeftBehind: (reason) => {
      showToast({ message: `Not everything that notes show goes to others yet. ${reason}`, duration: 8000 });
    },
    onLinksLeftBehind: tellOfLinksLeftBehind,
    onLinksDelayed: tellOfDelayedLinks,
    onLinksKept: tellOfKeptLinks,
    onQueryRenamed: followQuery,
    // Spread so that each name becomes an entry of its own in the joined notice, which counts and
    // lists them.
    onSearchesLeft: (names) => tellOfLeftSearches(...names),
    onKeptPrivate: (title, share) => tellOfAllKeptPrivate({ title, share }),
    onInkWorkUnfinished: tellOfUnfinishedInkWork,
    // Answers with both helpers at once, loaded side by side as neither needs the other.
    async loadSearchNames() {
      const [{ renameInQuery }, { builtinColumn }] = await Promise.all([
        import("../search/language/rename-in-query"),
        import("../results/columns/builtin-columns"),
      ]);
      return { renameInQuery, isBuiltinColumn: (key) => builtinColumn(key) !== undefined };
    },
    loadImportScopes: async () => (await import("../import-jobs/plans/compile-scope")).compileImportScopeQuery,
  }),
});

/** The folders of the vault that other people have, too. One that doesn't sync shares nothing, whatever it says. */
export async function listOwnSharedFolders(
  documents: ConstructorParameters<typeof OwnerShares>[0],
): Promise<readonly string[]> {
  // Waits until sync has settled, so a caller may wait too. Null stands for a vault that doesn't
  // sync; the shares in its documents aren't even read then.
  return (await getGlobalSyncHandle().whenSynced()) === null ? [] : new OwnerShares(documents).folders();
}

/**
 * Some drives leave an empty folder behind where they were connected. What is written there can't be seen any more once
 * they are back.
 */
function tellOfEmptyFolder(): void {
  const recent = new RecentItems({ store: windowTexts, vaultKey: activeVaultKey });
  // An empty folder is normal for a new vault. Only one in which something was opened before gives
  // reason to ask about the drive.
  if (recent.loadRecentItems().length === 0) return;
  showToast({
    message: "This vault's folder is empty, though you have had notes in it. Is its drive connected?",
    action: {
      label: "Try again",
      onClick: () => void import("./reload-window").then((window) => window.reloadWindow()),
    },
    duration: 0,
  });
}

/** The files that a notice is about at the moment: wikilinks and paths fail one after the other. */
const toldOf = new Set<string>();

/**
 * A path stays in the set as long as its toast is there, so a second failure of the same file adds
 * nothing. Once the toast is gone, the next failure is told again. Different files get a toast
 * each.
 */
function tellOfLinksLeftBehind(path: string): void {
  if (toldOf.has(path)) return;
  toldOf.add(path);
  showToast({
    message: `The links in “${path}” could not be updated: another program keeps changing it.`,
    duration: 8000,
    onDismiss: () => toldOf.delete(path),
  });
}

/**
 * One flag for all files, unlike the set above: while the notice stands, further delays are
 * dropped whichever files they concern.
 */
let toldOfDelay = false;

/** A full disk delays all of them, and wikilinks and paths one after the other. One notice is enough. */
function tellOfDelayedLinks(paths: readonly string[]): void {
  // An empty list has no first path and tells nothing, and it leaves the flag as it was.
  const [path] = paths;
  if (path === undefined || toldOfDelay) return;
  toldOfDelay = true;
  // Names a single file, and only counts several: one path gives “Plan.md”, three give 3 files.
  const files = paths.length === 1 ? `“${path}”` : `${paths.length} files`;
  showToast({
    message: `The links in ${files} could not be updated yet. They follow with the next change or the next start.`,
    duration: 8000,
    onDismiss: () => {
      toldOfDelay = false;
    },
  });
}

/**
 * One report of links that were left alone, with the function that updates just the links of that
 * report.
 */
interface KeptLinks {
  readonly paths: readonly string[];
  readonly update: () => Promise<void>;
}

const tellOfAllKeptLinks = createJoinedNotice((kept: readonly KeptLinks[]) => {
  // Reports may overlap. One about a.md and b.md and another about b.md make 2 notes and not 3.
  const paths = new Set(kept.flatMap((each) => each.paths));
  const [still, them] =
    paths.size === 1
      ? ["1 shared note still has old names in its links", "it"]
      : [`${paths.size} shared notes still have old names in their links`, "them"];
  const updateAll = async () => {
    try {
      // One after the other, so that two updates never write to the same note at once. The first
      // that fails ends the loop, and a single toast tells of it.
      for (const { update } of kept) await update();
    } catch (error) {
      showToast({ message: `The links could not be updated: ${messageOf(error)}` });
    }
  };
  return {
    message: `${still}. If you update ${them}, people with access will see the new ones.`,
    detail: { label: "Which notes?", text: [...paths].join("\n") },
    action: { label: "Update links", onClick: () => void updateAll() },
  };
});

/** Another program, or the assistant, has renamed something, so that nobody could be asked before. */
function tellOfKeptLinks(paths: readonly string[], update: () => Promise<void>): void {
  // A report without paths would otherwise join the notice with an update that concerns no note.
  if (paths.length > 0) tellOfAllKeptLinks({ paths, update });
}

const tellOfLeftSearches = createJoinedNotice((names: readonly string[]) => {
  // The same place can be reported for several renames; it counts once.
  const all = [...new Set(names)];
  const message =
    all.length === 1
      ? `Searches in “${all[0]}” still ask for the old name.`
      : `Searches in ${all.length} places still ask for the old name.`;
  // With a single place the message already names it, so the detail is left out. Spreading `false`
  // adds no property.
  return { message, ...(all.length > 1 && { detail: { label: "Where?", text: all.join("\n") } }) };
});

/**
 * A note that was kept private, with the function that shares it after all.
 */
interface KeptPrivate {
  readonly title: string;
  readonly share: () => Promise<void>;
}

const tellOfAllKeptPrivate = createJoinedNotice((kept: readonly KeptPrivate[]) => {
  // Counts entries and not titles, since two different notes may have the same title.
  const isOne = kept.length === 1;
  const [what, them] = isOne ? [`“${kept[0]!.title}” is`, "it"] : [`${kept.length} notes are`, "them"];
  const shareAll = async () => {
    for (const { title, share } of kept) {
      // Caught for each note, so one that can't be shared doesn't keep the next from being tried.
      // Every failure gets a toast with its title.
      await share().catch((error: unknown) =>
        showToast({ message: `“${title}” could not be shared: ${messageOf(error)}` }),
      );
    }
  };
  return {
    message: `${what} private: the others in this folder didn’t have ${them} yet.`,
    ...(!isOne && { detail: { label: "Which notes?", text: kept.map(({ title }) => title).join("\n") } }),
    action: { label: isOne ? "Share it with them" : "Share them", onClick: () => void shareAll() },
  };
});

/**
 * The list may be empty if the notes aren't known. The notice is shown even then, only without its
 * detail.
 */
function tellOfUnfinishedInkWork(notes: readonly string[]): void {
  showToast({
    message:
      "A change to a handwritten note, such as moving or renaming it, was interrupted and could not be finished. It is tried again the next time this vault opens.",
    ...(notes.length > 0 && { detail: { label: "Which notes?", text: notes.join("\n") } }),
    duration: 0,
  });
}
