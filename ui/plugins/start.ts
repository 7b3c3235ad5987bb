/*
 * Builds the plugin system of a window and connects it to the shell, the editor, the notes, the
 * viewers and the open vault. The manager finds packages and publishes inventories; the runtime
 * reconciles with them, loading each plugin through the loader for its kind; what plugins
 * contribute lands in the registries, whose transactions are handed to the consumers that refresh
 * the interface. Many parts refer to each other through callbacks to constants declared further
 * down, so nothing may call them before construction is through. For that reason the vault is
 * announced and the package follower started last.
 */
import type { LivePluginHost } from "../ai/assistant/plugin-development";
import type { MarkdownBlockHost } from "../editor/kit/preview/ports";
import { setEditorExtensionHost } from "../editor/note-editor/plugin-extensions";
import { showConfirmDialog } from "../kit/dialogs";
import { followVisibility } from "../kit/page-hide";
import { showToast } from "../kit/toast";
import { TypingPause } from "../kit/typing-pause";
import { providePluginNoteActions } from "../note-actions/plugin-note-actions";
import { getDeviceIdentity } from "../platform/device-identity";
import { getMobileShell } from "../platform/mobile/mobile-shell";
import { DeviceStateStore } from "../platform/state-store";
import { type CorePageEntry, isPluginPage } from "../records/workspace/core-pages";
import type { PageParams } from "../records/workspace/layout";
import { shellActions } from "../records/workspace/shell-actions";
import { workspaceState } from "../records/workspace/workspace-state";
import { builtAssetPageRoute } from "../shell/asset-page-route";
import { shellCommands } from "../shell/commands";
import { isDesktop } from "../shell/desktop";
import { ShellNavigationModel } from "../shell/navigation-model";
import type { PluginShell, ShownPlugins } from "../shell/plugins-port";
import { resolveOpenTarget } from "../shell/workspace-renderer/open-targets";
import { workspaceVault } from "../shell/workspace-vault";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { subscribeWorkspaceContext } from "../vault/data-layer/workspace-scope";
import { chooseSecretStore } from "../vault/fs/device-secrets";
import { providePluginFileViewers } from "../viewers/plugin-file-viewers";
import { PluginHostError, type ReportPluginError } from "./contracts/errors";
import type { PluginCandidate } from "./contracts/inventory";
import type { ContributionTransaction } from "./contracts/registry";
import { PluginActivationController } from "./host/activation-controller";
import { isHostError } from "./host/diagnostics";
import { PluginEditorExtensions } from "./host/editor-extensions";
import { FileViewerRegistry } from "./host/file-viewers";
import { PluginMarkdownBlocks } from "./host/markdown-blocks";
import { NativePluginSnapshotLoader } from "./host/native-loader";
import { PluginNotices } from "./host/notices";
import { PackageFollower } from "./host/package-follower";
import { PackagedPluginRuntime } from "./host/packaged-runtime";
import { PluginPanes } from "./host/panes";
import { PluginCommandKeys } from "./host/plugin-commands";
import { PluginManager } from "./host/plugin-manager";
import { PluginNavigation } from "./host/plugin-navigation";
import { PluginRegistry } from "./host/plugin-registry";
import { PluginSearchLayouts } from "./host/search-layouts";
import { PluginSnapshotCache } from "./host/snapshot-cache";
import { PluginSnapshotDatabase } from "./host/snapshot-database";
import { StartNotes } from "./host/start-notes";
import { createThemeSource } from "./host/theme";
import { ThrownErrors } from "./host/thrown-errors";
import { PLATFORM_TIMERS } from "./host/timers";
import { checkLiveContent } from "./live/check-content";
import { LiveHost } from "./live/live-host";
import type { LivePluginLoader } from "./live/live-loader";
import { OtherLiveVersions } from "./live/other-version";
import type { SandboxedPageLoader } from "./sandbox/page-loader";
import { confirmManualJob } from "./services/jobs/confirm-manual";
import { chooseTransport } from "./services/network/choose-transport";
import { NoteActionRegistry } from "./services/note-actions";
import { PluginServices } from "./services/plugin-services";
import { ScopedVault } from "./services/scoped-vault";
import { PluginStorage } from "./services/storage";
import { PluginManagementController } from "./settings/controller";
import { packageTurnOff } from "./settings/turn-off";

/** The plug-ins of this window. */
export interface Plugins extends ShownPlugins {
  readonly controller: PluginManagementController;
  /** For the assistant, which writes small ones. */
  readonly live: LivePluginHost;
  /** Draws blocks in notes. */
  readonly markdownBlocks: MarkdownBlockHost;
  /** With what the preview page shows a file in a plug-in's viewer, if the person wants that. */
  viewerRoute(path: string, viewerId: string | null): PageParams | null;
}

/** Puts together all that finds, runs and shows plug-ins, and keeps it at whichever vault is open. */
export async function startPlugins(shell: PluginShell): Promise<Plugins> {
  // One store serves both the device's identity and the plugin services.
  const stateStore = new DeviceStateStore();
  const device = await getDeviceIdentity(stateStore);
  const thrownErrors = new ThrownErrors();
  const reportError = thrownErrors.note;

  // Pages and the workspace are looked up by function at each use. The workspace may be absent,
  // and then opening a new tab does nothing.
  const navigation = new PluginNavigation({
    pages: () => workspaceState.pages,
    openInActiveLeaf: (pageId, params) => shellActions.shellNavigate?.(pageId, params),
    openInNewTab: (pageId, params, options) => shell.workspace()?.openInNewTab(pageId, params, null, options),
    route: (target) => resolveOpenTarget({ vault: workspaceVault, assetRoute: builtAssetPageRoute }, target),
  });
  // Takes only the pages that belong to the application; those of plugins reach the model as
  // transactions, through the first consumer.
  const model = new ShellNavigationModel({
    corePages: workspaceState.pages.filter((page): page is CorePageEntry => !isPluginPage(page)),
    state: workspaceState,
    actions: shellActions,
    iconSidebar: shell.iconSidebar,
  });
  const keys = new PluginCommandKeys(
    shell.shortcuts,
    shellCommands,
    (id) => void shellActions.invokePluginCommand?.(id),
  );

  /** Each shows something of what plug-ins contribute. One that fails keeps no plug-in from starting. */
  const consumers: readonly ((transaction: ContributionTransaction) => void)[] = [
    (transaction) => model.apply(transaction),
    ({ snapshot }) => keys.update(snapshot.commands),
    () => shell.workspace()?.refreshWorkspacePages(),
    () => markdownBlocks.refresh(),
    () => editorExtensions.refresh(),
    () => searchLayouts.refresh(),
    () => {
      // The registry hears of the change before it is provided again, so those who ask it
      // afterwards find the new viewers.
      fileViewers.notifyRegistryChanged();
      providePluginFileViewers(fileViewers);
    },
  ];
  // Has to exist before the blocks, editor extensions, layouts and viewers that read from it,
  // although its consumers refresh those very objects. The consumers touch them only when a
  // transaction arrives, by which time the constants must have been set.
  const registries = new PluginRegistry({
    reportError,
    transactionSink(transaction) {
      for (const consume of consumers) {
        // The try stands inside the loop, so a consumer that throws is reported under the plugin's
        // id and the next ones still get the transaction. Around the loop, a failure in the first
        // would leave the other six out.
        try {
          consume(transaction);
        } catch (error) {
          reportError(error, { pluginId: transaction.pluginId, phase: "contribution" });
        }
      }
    },
  });
  const noteActions = new NoteActionRegistry({ registries, reportError });
  providePluginNoteActions({
    getPluginNoteActions: (noteId, options) => noteActions.listApplicable(noteId, options),
    invokePluginNoteAction: (actionId, noteId, options) => noteActions.invoke(actionId, noteId, options),
  });
  /** For what fails while the plug-in runs on: it stands among what the settings tell of it. */
  const reportFailure: ReportPluginError = (error, { pluginId, phase }) =>
    void runtime.host.reportContributionDiagnostic(pluginId, error, phase);
  const markdownBlocks: PluginMarkdownBlocks = new PluginMarkdownBlocks({
    registry: registries,
    // Until the pages are settled, plugins may still be on their way, so a block without a
    // renderer isn't yet known to lack one.
    isStarting: () => !workspaceState.arePagesSettled,
    async editBlockConfig(request) {
      // Imported when somebody first edits a block, which keeps the dialog out of the start.
      const { showPluginBlockConfigDialog } = await import("./settings/block-config-dialog");
      return showPluginBlockConfigDialog(request);
    },
    openPluginSettings: () => navigation.openSettings(),
    reportError: reportFailure,
    timers: PLATFORM_TIMERS,
  });
  const editorExtensions = new PluginEditorExtensions(registries, reportFailure);
  setEditorExtensionHost(editorExtensions);
  const searchLayouts = new PluginSearchLayouts(registries, reportFailure);
  const fileViewers = new FileViewerRegistry({
    ...{ registry: registries, store: localStorage, reportError: reportFailure, timers: PLATFORM_TIMERS },
  });
  const panes = new PluginPanes({
    navigation,
    reportError,
    timers: PLATFORM_TIMERS,
    // Joins the registry's pair of instance and handle into the shape that panes expect, where
    // destroy ends the view through its handle.
    async createView({ id }, context, container) {
      const { instance, handle } = await registries.createViewInstance(id, context, container);
      return { instance, destroy: handle.dispose };
    },
  });
  const notices = new PluginNotices({
    ...{ store: localStorage, timers: PLATFORM_TIMERS },
    showToast,
    // Somebody who is on the settings page already has the place before them where a plugin's
    // problems are told.
    isSeen: () => shell.workspace()?.getActivePageId() === "settings",
    openDetails: (pluginId) => navigation.openSettings(pluginId),
  });
  const storage = new PluginStorage();
  const services = new PluginServices({
    ...{ storage, host: { navigation, theme: createThemeSource(), typing: new TypingPause() }, device },
    ...{ stateStore, deviceSecrets: chooseSecretStore(), sync: getGlobalSyncHandle() },
    ...{ chooseTransport, confirmManual: confirmManualJob, timers: PLATFORM_TIMERS, now: Date.now, reportError },
  });
  // The platform is decided by the first match: desktop, then a mobile shell, and web when neither
  // is there.
  const manager = new PluginManager({
    platform: isDesktop() ? "desktop" : getMobileShell() ? "mobile" : "web",
    checkLiveContent,
    cache: new PluginSnapshotCache({ persistence: new PluginSnapshotDatabase() }),
    // Uses the controller and the runtime, which are declared below. The manager must therefore
    // publish nothing before both exist, which is why the follower starts at the end.
    onInventory(inventory) {
      notices.hear(inventory);
      // The controller gets the inventory before the runtime begins to reconcile, so the settings
      // can show what was found without waiting for plugins to start.
      controller.publish(inventory);
      // Not awaited: inventories are published from within the runtime's own work.
      void runtime.reconcile();
    },
  });
  const nativeLoader = new NativePluginSnapshotLoader({
    reportDiagnostic: ({ path, message }) => console.warn(`[plugins] ${path}: ${message}`),
  });
  // For plugins that fail after they have started: the runtime is told and deals with the plugin
  // as a whole. Both of the loaders that are imported on demand share it.
  const failWhileRunning = (pluginId: string, error: PluginHostError) => void runtime.fail(pluginId, error);
  // Messages from a script are only noted under its id; unlike failWhileRunning, this doesn't tell
  // the runtime that the plugin has failed.
  const tellAuthor = (pluginId: string, message: string) => reportError(message, { pluginId, phase: "script" });
  // Holds the promise and not the loader. Two plugins that are prepared at the same time then
  // share one import and one loader, where a test for a finished loader would let both create
  // their own.
  let pageLoader: Promise<SandboxedPageLoader> | null = null;
  let liveLoader: Promise<LivePluginLoader> | null = null;
  const starts = new StartNotes();
  // Ends the notes of starts when the page goes away, so that a start cut short by closing the
  // window isn't left open in them.
  window.addEventListener("pagehide", () => starts.endAll());
  const runtime: PackagedPluginRuntime = new PackagedPluginRuntime({
    manager,
    host: new PluginActivationController({
      ...{ registries, viewTransition: panes, reportError },
      openServices: services.open,
    }),
    loader: {
      // Picks the loader by the snapshot. One with a bundle is live, one whose manifest says
      // "native" goes to the loader made above, and the rest are sandboxed pages. The live and
      // sandboxed loaders are imported at their first use, so a vault without such plugins never
      // fetches them.
      async prepare(snapshot) {
        // Asked first, because the test below reads the manifest's runtime, which only the
        // packaged kinds are sorted by here.
        if ("bundle" in snapshot) {
          liveLoader ??= import("./live/live-loader").then(
            ({ LivePluginLoader }) =>
              new LivePluginLoader({
                onFailure: failWhileRunning,
                onStarted: (pluginId, revision) => {
                  // Remembers the revision that started for the vault that is open at that moment.
                  // Without one, the chain gives undefined and nothing is written. The promise
                  // isn't awaited, so the plugin doesn't wait for the record.
                  const remembered = ScopedVault.current()?.run((data) =>
                    data.rememberWorkingLivePlugin(pluginId, revision),
                  );
                  // The plug-in runs all the same.
                  remembered?.catch((error: unknown) => {
                    console.warn(`[plugins] nobody will know which version of ${pluginId} ran last:`, error);
                  });
                },
                onDiagnostic: tellAuthor,
              }),
          );
          return (await liveLoader).prepare(snapshot);
        }
        // Needs no import of its own, since this loader is created along with the runtime.
        if (snapshot.manifest.runtime === "native") return nativeLoader.prepare(snapshot);
        pageLoader ??= import("./sandbox/page-loader").then(
          ({ SandboxedPageLoader }) => new SandboxedPageLoader(shell.shortcuts, failWhileRunning, tellAuthor),
        );
        return (await pageLoader).prepare(snapshot);
      },
    },
    starts,
    reportError,
  });

  const controller: PluginManagementController = new PluginManagementController({
    manager,
    runtimes: [runtime],
    storage,
    services,
    thrownErrors,
    removePackage: removePlugin,
    // A function, because the live host is made from this controller and doesn't exist yet.
    // Reading it here directly would throw, as the constant has no value until its declaration has
    // run.
    revisions: () => live,
  });

  const others = new OtherLiveVersions(getGlobalSyncHandle());
  // Shares the controller and the way to open services with the packaged plugins, so both kinds
  // work on the same state.
  const live: LiveHost = new LiveHost({ controller, openServices: services.open, others });

  // Assigned here for the command keys, which look it up on shellActions at each press. It doesn't
  // reject when the runtime fails; errors of the host become a toast.
  shellActions.invokePluginCommand = async (commandId, input) => {
    // Looked up before the command runs. Should the plugin be taken down by the failure, its title
    // and id are still at hand for the toast.
    const command = registries.get("commands", commandId);
    try {
      await runtime.invokeCommand(commandId, input);
    } catch (error) {
      // A plug-in whose own code failed is told of by itself.
      if (!isHostError(error)) return;
      const { code, message } = error;
      // When the command wasn't registered, no id is passed and the settings open without a
      // particular plugin. Only a denied permission offers this way, as the settings are where
      // access is dealt with.
      const openSettings = () => navigation.openSettings(command?.pluginId);
      showToast({
        message: command ? `“${command.title}” wasn’t finished. ${message}` : message,
        ...(code === "permission-denied" && { action: { label: "Settings", onClick: openSettings } }),
      });
    }
  };
  // Before the packages: their plug-ins find all services at the vault that is open.
  subscribeWorkspaceContext(() => services.vaultOpened());
  // The subscription covers later changes of vault; this call covers the one that is open now,
  // before any package is looked for.
  services.vaultOpened();
  // Jobs pause while the page is hidden and go on when it is visible again.
  followVisibility((isHidden) => services.jobs.setSuspended(isHidden));
  // Starts the search for packages, the last step of the setup. After a round, the runtime is
  // awaited first, so the pages of started plugins exist when the workspace is told that they are
  // settled. Blocks are refreshed after that, since they ask whether pages are settled to know if
  // plugins are still starting.
  new PackageFollower(manager, async () => {
    await runtime.reconcile();
    shell.workspace()?.refreshWorkspacePages({ settled: true });
    markdownBlocks.refresh();
  }).start();

  return {
    controller,
    live,
    markdownBlocks,
    listMarkdownBlocks: () => registries.list("markdownBlocks"),
    viewerRoute: (path, viewerId) => fileViewers.route(path, viewerId),
    loadView: (page) => panes.moduleOf(page),
    async disable({ pluginId, title }) {
      // Prefers the name in the inventory, then the title of what was clicked, then the id. The
      // title is joined with || so that an empty one is passed over too: no name, "" and "clock"
      // give "clock".
      const name = controller.find(pluginId)?.name ?? (title || pluginId);
      const isSure = await showConfirmDialog(packageTurnOff(name));
      // Declining leaves the plugin on, and the promise settles without telling the caller which
      // answer was given.
      if (isSure) await controller.disable(pluginId);
    },
  };
}

/** Deletes a plug-in from the vault: the folder of a package, or a script with its earlier revisions. */
async function removePlugin({ id = "", runtime }: PluginCandidate): Promise<void> {
  // Taken once, so that the whole removal concerns the vault that is open when it begins.
  const vault = ScopedVault.require();
  // Native and sandboxed packages are folders and go by id alone. Only a live plugin has revisions
  // to compare before it is deleted.
  if (runtime !== "live-sandboxed") return vault.run((data) => data.removePersonalPluginPackage(id));
  // Reading and deleting share one run, and the delete names the revision just read. If another
  // change comes between the two, the answer is "stale" and nothing is forced.
  const removed = await vault.run(async (data) => {
    // Nobody can run one that was damaged by hand, but everybody can remove it. One that can be read stays then.
    const current = await data.readLivePlugin(id).catch(() => null);
    // When the script can't be read there is no revision to name, so null is passed.
    return data.deleteLivePlugin({ pluginId: id, expectedRevision: current?.revision ?? null });
  });
  // Any other status counts as done. A stale one becomes an error, so that the person learns that
  // the plugin is still there and can try again.
  if (removed.status !== "stale") return;
  throw new PluginHostError("live.delete-stale", "The plugin changed while it was being removed. Try again.");
}
