import path from "node:path";
import { version } from "../package.json";
import { openingElsewhere } from "../shared/asset-viewer-registry/open-elsewhere";
import { CLEAR_STORE_IPC } from "../shared/bridge/channels";
import { FIRST_WORDS_TEXT } from "../shared/bridge/device-texts";
import { PLUGIN_RESOURCES_PATH } from "../shared/bridge/plugin-resources";
import { readAccountServer } from "./account-server";
import { registerAppInfoIpc } from "./app-info";
import { installAppMenu } from "./app-menu";
import { registerAppProtocol } from "./application-scheme";
import { registerDeepLIpc } from "./deepl";
import { DeviceTexts, registerDeviceTextsIpc } from "./device-texts";
import { registerDownloadSavedIpc } from "./download-saved";
import { createFileLogger, type FileLogger } from "./file-logger";
import { createLocalLlmHost } from "./local-model/create-local-llm-host";
import { createLocalModelManager } from "./local-model/create-local-model-manager";
import { findDeviceSupport } from "./local-model/device-support";
import type { LocalLlmHost } from "./local-model/local-llm-host";
import { registerLocalLlmIpc } from "./local-model/local-llm-ipc";
import { registerLocalModelsIpc } from "./local-model/local-model-ipc";
import type { LocalModelManager } from "./local-model/local-model-manager";
import { NativeFetch } from "./native-fetch/native-fetch";
import { registerNativeFetchIpc } from "./native-fetch/native-fetch-ipc";
import { readCaptionSettings, YouTubeNativeClient } from "./native-fetch/youtube-client";
import { configureNavigation, registerYouTubeEmbedReferer } from "./navigation";
import { APP_URL, isTrustedAppUrl } from "./navigation-rules";
import { registerOpenLinkIpc } from "./open-link";
import type { AppWindow, ChannelEvent, Desktop } from "./platform/ports";
import { registerPluginNetworkIpc } from "./plugin-network/plugin-network-ipc";
import { PluginNetworkTransport } from "./plugin-network/plugin-network-transport";
import { PluginResources, registerPluginResourcesIpc } from "./plugin-resources";
import { prepareToQuit } from "./prepare-to-quit";
import {
  createReminderNotificationScheduler,
  type ReminderNotificationScheduler,
  registerReminderIpc,
  showReminderNotification,
} from "./reminder-notifications";
import { readStandIn, standInPorts } from "./stand-in";
import { createUpdateService } from "./updates/create-update-service";
import { registerUpdateIpc } from "./updates/update-ipc";
import type { UpdateService } from "./updates/update-service";
import { userDataFolder } from "./user-data-folder";
import { startFilesProcess } from "./vault/files-process";
import { VaultHost } from "./vault/vault-host";
import { registerNativeVaultHandler, type VaultIpcController } from "./vault/vault-ipc";
import { WindowFailure } from "./window-failure";
import { saveWindowBounds, windowOptions, windowStateFile } from "./window-state";

const here = import.meta.dirname;
const userData = userDataFolder();
const standIn = readStandIn(process.env);
const accountServer = readAccountServer(process.env);
const deviceSupport = findDeviceSupport({ env: process.env, standIn });

const deviceTexts = new DeviceTexts(path.join(userData, "texts"));
const windowFailure = new WindowFailure(path.join(userData, "window-failed"));

/** What lives as long as the process. */
interface Services {
  readonly desktop: Desktop;
  readonly logger: FileLogger;
  readonly vaultHost: VaultHost;
  readonly nativeFetch: NativeFetch;
  readonly reminders: ReminderNotificationScheduler;
  /** Null where the application can't replace itself. */
  readonly updates: UpdateService | null;
  /** Null where the device has no language models of its own. */
  readonly localModels: LocalModelManager | null;
  /** Runs them. */
  readonly localLlm: LocalLlmHost | null;
  readonly pluginResources: PluginResources;
  readonly pluginNetwork: PluginNetworkTransport;
}

let mainWindow: AppWindow | null = null;
let vaultIpcController: VaultIpcController | null = null;
let nativeFetchIpc: { dispose(): void } | null = null;
let pluginNetworkIpc: { dispose(): void } | null = null;
let localModelsIpc: { dispose(): void } | null = null;
let localLlmIpc: { dispose(): void } | null = null;
let stopUpdateIpc = () => {};

/** Only the application's own page in the main window may call the host. */
function isTrustedIpcSender({ sender, frame }: ChannelEvent): boolean {
  return mainWindow !== null && sender === mainWindow.contents && frame.isTopLevel && isTrustedAppUrl(frame.url);
}

/** Fills the window of a desktop that is about to be there. */
export function startApplication(desktop: Promise<Desktop | null>): Promise<void> {
  return desktop.then(runApplication).catch(fail);
}

async function runApplication(desktop: Desktop | null): Promise<void> {
  if (!desktop) {
    console.log("Quimbel is already running; its window is in front now.");
    return;
  }
  const logger = createFileLogger(userData);
  logger.info("application_start");
  const vaultHost = new VaultHost({
    stateFile: path.join(userData, "vault-selection.json"),
    shell: desktop.shell,
    isExternallyOpenable: openingElsewhere,
    noteSummaries: path.join(here, "note-summary.mjs"),
    log: (event) => logger.warn(event),
    startFilesProcess,
  });
  const nativeFetch = new NativeFetch(standIn === null ? {} : standInPorts(standIn));
  const reminders = createReminderNotificationScheduler({
    show: (entry) => showReminderNotification(entry, { notifier: desktop.notifier, mainWindow, showMainWindow }),
  });
  const updates = createUpdateService({
    updater: desktop.updater,
    userData,
    logger,
    prepareToQuit: () => saveInterface(desktop),
    openExternal: (url) => desktop.shell.openExternal(url),
  });
  const localModels =
    deviceSupport &&
    createLocalModelManager({ support: deviceSupport, userData, appVersion: version, logger, standIn });
  const localLlm =
    deviceSupport &&
    localModels &&
    createLocalLlmHost({ support: deviceSupport, manager: localModels, userData, logger });
  const pluginResources = new PluginResources();
  // A stand-in proves nothing of the hosts for which it answers, so that requests with secrets find none there.
  const pluginNetwork = new PluginNetworkTransport(standIn === null ? {} : { resolveHost: async () => [] });
  const services: Services = {
    desktop,
    logger,
    vaultHost,
    nativeFetch,
    reminders,
    updates,
    localModels,
    localLlm,
    pluginResources,
    pluginNetwork,
  };
  if (await vaultHost.restore()) logger.info("vault_selection_restored");

  registerAppProtocol(desktop.scheme, path.join(here, "../app"), logger, {
    standIn,
    accountServer,
    vault: () => vaultHost.status()?.identity ?? null,
    takeFirstWords: () => deviceTexts.take(FIRST_WORDS_TEXT),
    served: { path: PLUGIN_RESOURCES_PATH, answer: (address) => pluginResources.answer(address) },
  });
  registerPluginResourcesIpc({
    channels: desktop.channels,
    isTrustedSender: isTrustedIpcSender,
    resources: pluginResources,
  });
  registerYouTubeEmbedReferer(desktop.requestHeaders);
  registerAppInfoIpc({
    channels: desktop.channels,
    isTrustedSender: isTrustedIpcSender,
    getInfo: () => ({
      version,
      platform: process.platform,
      ...(standIn !== null && { standIn }),
      ...(windowFailure.take() && { failedBefore: true }),
      ...(updates && { hasUpdates: true }),
      ...(accountServer !== null && { accountServer }),
    }),
  });

  registerDeviceTextsIpc({ channels: desktop.channels, isTrustedSender: isTrustedIpcSender, texts: deviceTexts });
  desktop.channels.handle(CLEAR_STORE_IPC, async (event) => {
    if (!isTrustedIpcSender(event)) throw new Error("Untrusted request to clear the store.");
    await mainWindow?.clearStore();
  });
  registerDeepLIpc({ channels: desktop.channels, isTrustedSender: isTrustedIpcSender, standIn });
  registerOpenLinkIpc({ channels: desktop.channels, isTrustedSender: isTrustedIpcSender, shell: desktop.shell });
  registerDownloadSavedIpc({
    channels: desktop.channels,
    isTrustedSender: isTrustedIpcSender,
    downloads: desktop.downloads,
  });

  registerReminderIpc({ channels: desktop.channels, isTrustedSender: isTrustedIpcSender, scheduler: reminders });
  desktop.power.onResume(() => reminders.check());

  quitOnSignals(services);
  await createMainWindow(services);
  // A fault in one service must not take the window with it, and what is being typed there.
  for (const fault of ["uncaughtException", "unhandledRejection"] as const) {
    process.on(fault, (error: unknown) => {
      logger.error("unexpected_error");
      console.error(error);
    });
  }
  installAppMenu({
    menu: desktop.menu,
    developerTools: desktop.developerTools,
    shell: desktop.shell,
    logger,
    ...(updates && { onCheckForUpdates: () => void updates.check(true) }),
  });
  desktop.onActivate(() => {
    if (quitting) vaultHost.endUnanswered();
    // Whoever closes the application and starts it again at once gets a new window, not one that goes with this process.
    if (quitting || mainWindow?.isLeaving()) return false;
    if (mainWindow) showMainWindow();
    else createMainWindow(services).catch(fail);
    return true;
  });
}

async function createMainWindow(services: Services): Promise<void> {
  const { desktop, logger, vaultHost, nativeFetch, updates, localModels, localLlm } = services;
  const { pluginResources, pluginNetwork } = services;
  const window = await desktop.createWindow({
    ...windowOptions(userData),
    hasLocalModels: deviceSupport !== null,
    standIn,
  });
  mainWindow = window;
  configureNavigation(window, desktop.shell, { standIn, accountServer });
  vaultIpcController?.dispose();
  vaultIpcController = registerNativeVaultHandler({
    channels: desktop.channels,
    host: vaultHost,
    window: window.contents,
    isTrustedSender: isTrustedIpcSender,
    folderPicker: desktop.folderPicker,
    shell: desktop.shell,
    userData,
    texts: deviceTexts,
  });
  nativeFetchIpc?.dispose();
  nativeFetchIpc = registerNativeFetchIpc({
    channels: desktop.channels,
    nativeFetch,
    youtube: new YouTubeNativeClient({ nativeFetch, standIn, ...readCaptionSettings(process.env) }),
    isTrustedSender: isTrustedIpcSender,
  });
  pluginNetworkIpc?.dispose();
  pluginNetworkIpc = registerPluginNetworkIpc({
    channels: desktop.channels,
    transport: pluginNetwork,
    isTrustedSender: isTrustedIpcSender,
  });
  if (localModels) {
    localModelsIpc?.dispose();
    localModelsIpc = registerLocalModelsIpc({
      channels: desktop.channels,
      manager: localModels,
      window: window.contents,
      isTrustedSender: isTrustedIpcSender,
    });
  }
  if (localLlm) {
    localLlmIpc?.dispose();
    localLlmIpc = registerLocalLlmIpc({
      channels: desktop.channels,
      host: localLlm,
      isTrustedSender: isTrustedIpcSender,
    });
  }
  if (updates) {
    stopUpdateIpc();
    const { channels } = desktop;
    stopUpdateIpc = registerUpdateIpc({ channels, window, service: updates, isTrustedSender: isTrustedIpcSender });
  }
  window.beforeLeave(() => saveInterface(desktop));

  // The page that held the vault's writer grants is gone, whatever comes after it.
  const releaseWriterGrants = () => {
    writeLastWords(logger);
    vaultHost.resetWriterGrants().catch(() => logger.error("vault_writer_release_failed"));
  };
  window.on("navigated", () => {
    vaultIpcController?.endWatches();
    pluginResources.clear();
    pluginNetwork.cancelAll();
    releaseWriterGrants();
  });
  window.on("readyToShow", () => {
    console.log("ready");
    updates?.start();
    // It may have whole models to hash, which no window should wait for.
    localModels?.init().catch(() => logger.error("local_models_init_failed"));
  });
  window.on("loadFailed", () => logger.error("renderer_load_failed"));
  window.on("processGone", () => {
    logger.error("renderer_process_gone");
    windowFailure.remember();
    releaseWriterGrants();
  });
  window.on("unresponsive", () => {
    logger.warn("renderer_unresponsive");
    windowFailure.remember();
  });
  window.on("responsive", () => windowFailure.forget());
  window.on("closed", (crashed) => {
    mainWindow = null;
    const bounds = window.bounds();
    if (bounds) saveWindowBounds(windowStateFile(userData), bounds);
    if (crashed) logger.error("renderer_process_gone");
    // On macOS an application outlives its window, and its reminders still come.
    if (crashed || process.platform !== "darwin") quit(services, crashed ? 1 : 0);
    else releaseWriterGrants();
  });
  await window.load(APP_URL).catch(() => logger.error("application_load_failed"));
}

function showMainWindow(): void {
  mainWindow?.show().catch(() => {});
}

let quitting = false;

/** The vault closes only after them, as with every write that it has accepted. */
function writeLastWords(logger: Services["logger"]): void {
  vaultIpcController?.writeLastWords().catch(() => logger.error("last_words_not_written"));
}

async function quit(
  { desktop, logger, vaultHost, reminders, updates, localLlm }: Services,
  code: number,
): Promise<void> {
  if (quitting) return;
  quitting = true;
  writeLastWords(logger);
  vaultIpcController?.dispose();
  nativeFetchIpc?.dispose();
  pluginNetworkIpc?.dispose();
  localModelsIpc?.dispose();
  localLlmIpc?.dispose();
  localLlm?.dispose();
  reminders.dispose();
  stopUpdateIpc();
  updates?.dispose();
  // The vault may lie on a drive that is gone, and has no end until that is back.
  await Promise.all([desktop.closeWindow(), vaultHost.end()]);
  await deviceTexts.settled();
  await desktop.close();
  process.exit(code);
}

/** The system or a terminal wants the application to end: it saves, but there is nobody to ask. */
function quitOnSignals(services: Services): void {
  let asked = false;
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
    process.on(signal, async () => {
      // Whoever asks twice doesn't want to wait for the interface.
      const again = asked;
      asked = true;
      if (quitting) services.vaultHost.endUnanswered();
      vaultIpcController?.secureLastWords().catch(() => services.logger.error("last_words_not_kept"));
      const saved = again || (await saveInterface(services.desktop));
      if (!saved) console.error("Quimbel could not save all changes before it ended.");
      await quit(services, saved ? 0 : 1);
    });
  }
}

async function saveInterface({ channels }: Desktop): Promise<boolean> {
  return !mainWindow || prepareToQuit({ channels, window: mainWindow, isTrustedSender: isTrustedIpcSender });
}

function fail(error: unknown): void {
  if (quitting) return;
  console.error(error instanceof Error ? error.message : error);
  process.exit(1);
}
