import { exactly, isText, optional } from "../../../shared/account/checks";
import type { AppInfo } from "../../../shared/bridge/app-info";
import type { QuimbelNative } from "../../../shared/bridge/objects";
import type { UpdatesBridge } from "../../../shared/bridge/updates";
import type { OpenReply } from "../../../shared/bridge/vault";
import { setStandIn } from "../outside";
import { prepareDesktopQuit, type QuitParticipants } from "./desktop-quit";
import { createDesktopVaultPlatform, type DesktopVaultPorts, requireSelection } from "./desktop-vault-platform";
import { createDesktopPluginNetworkTransport, type DesktopPluginNetworkTransport } from "./plugin-network-transport";
import { type DesktopPlatform, registerDesktopPlatform } from "./registered-platform";
import { explained } from "./vault-bridge";

/** Requests of a transcript source, as far as the host needs to know them. */
export interface CaptionTransport {
  post(options: { readonly data?: unknown }): Promise<unknown>;
  get(options: { readonly url: string }): Promise<unknown>;
}

export interface DesktopFileOpener {
  openFile(path: string): Promise<OpenReply>;
  showInFolder(path: string): Promise<OpenReply>;
  applicationFor(path: string): Promise<string | null>;
  readonly showInFolderLabel: string;
}

/** The features of the interface that can do more on the desktop. One that isn't there is left out. */
export interface DesktopFeatures {
  registerReminderNotifier?(notifier: QuimbelNative["reminders"]): void;
  registerNativeFetchCapabilities?(
    capabilities: Pick<QuimbelNative, "fetchImage" | "fetchRecipePage"> & { readonly fetchCaptions: true },
  ): void;
  registerTranscriptSource?(transport: CaptionTransport, options: { id: string; label: string }): void;
  registerPluginNetworkTransport?(transport: DesktopPluginNetworkTransport): void;
  registerExternalFileOpenAdapter?(opener: DesktopFileOpener): void;
  /** Answers once the present state has been shown, with what ends the notices. */
  bindUpdateToasts?(updates: UpdatesBridge): Promise<() => void>;
}

export interface DesktopPlatformPorts extends DesktopVaultPorts {
  readonly features: DesktopFeatures;
  readonly renderUpdatesSection: DesktopPlatform["renderUpdatesSection"];
  readonly loadQuitParticipants: () => Promise<QuitParticipants>;
}

let appInfo: AppInfo | null = null;
let stopPreparingToQuit = () => {};
let stopUpdateNotices = () => {};

/** `null` before the desktop has started. */
export function getDesktopAppInfo(): AppInfo | null {
  return appInfo;
}

/** Gives the interface what the desktop can do. A second start replaces the listeners of the first. */
export async function initDesktopPlatform(ports: DesktopPlatformPorts): Promise<void> {
  const native = globalThis.quimbelNative;
  if (!native) throw new Error("The desktop platform bridge is unavailable.");
  const info = await native.appInfo.get();
  if (!isAppInfo(info)) throw new Error("The desktop platform bridge returned invalid app information.");
  appInfo = Object.freeze({ ...info });
  setStandIn(info.standIn ?? null);

  const { features } = ports;
  features.registerReminderNotifier?.(native.reminders);
  registerDesktopPlatform({
    appInfo: native.appInfo,
    updates: native.updates,
    renderUpdatesSection: ports.renderUpdatesSection,
    vault: createDesktopVaultPlatform(ports),
  });
  features.registerNativeFetchCapabilities?.({
    fetchImage: native.fetchImage,
    fetchRecipePage: native.fetchRecipePage,
    fetchCaptions: true,
  });
  features.registerTranscriptSource?.(createDesktopCaptionTransport(native.youtube), {
    id: "desktop-native",
    label: "YouTube (desktop)",
  });
  if (typeof native.pluginNetwork?.request === "function" && typeof native.pluginNetwork.cancel === "function") {
    features.registerPluginNetworkTransport?.(createDesktopPluginNetworkTransport(native.pluginNetwork));
  }
  /** A file of the vault that is selected by then. */
  const onFile =
    <T>(ask: (identity: string, path: string) => Promise<T>) =>
    (path: string) =>
      explained(async () => ask((await requireSelection(native.vault)).identity, path));
  features.registerExternalFileOpenAdapter?.({
    openFile: onFile(native.openVaultFile),
    showInFolder: onFile(native.showVaultFileInFolder),
    applicationFor: onFile(native.nameVaultFileApplication),
    showInFolderLabel: info.platform === "darwin" ? "Show in Finder" : "Show in folder",
  });

  stopPreparingToQuit();
  stopPreparingToQuit = native.updates.onPrepareToQuit((deadline) =>
    prepareDesktopQuit(ports.loadQuitParticipants, deadline),
  );
  stopUpdateNotices();
  stopUpdateNotices = (await features.bindUpdateToasts?.(native.updates)) ?? (() => {});
}

/** The person has agreed that what can't be saved goes with this page. The host then asks neither it nor them. */
export async function letPageGoUnsaved(): Promise<void> {
  stopPreparingToQuit();
  // It has heard that once it answers.
  await globalThis.quimbelNative?.vault.status();
}

/** The host builds the requests itself; only what they are about goes there. */
export function createDesktopCaptionTransport(youtube: QuimbelNative["youtube"]): CaptionTransport {
  return {
    async post({ data }) {
      const videoId = typeof data === "object" && data !== null && "videoId" in data ? data.videoId : undefined;
      if (typeof videoId !== "string") throw new TypeError("Missing YouTube video id.");
      return youtube.fetchCaptions({ kind: "player", videoId });
    },
    get: async ({ url }) => youtube.fetchCaptions({ kind: "track", url }),
  };
}

const isAppInfo = exactly<AppInfo>({
  version: (version) => isText(version) && version !== "",
  platform: (platform) => isText(platform) && platform !== "",
  standIn: optional(isText),
  accountServer: optional(isText),
  failedBefore: optional((failed) => failed === true),
  hasUpdates: optional((has) => has === true),
});
