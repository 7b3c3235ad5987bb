import type { AppInfo } from "./app-info";
import type { DeepLBridge } from "./deepl";
import type { DeviceTextFiles } from "./device-texts";
import type { LocalLlmBridge } from "./local-llm";
import type { LocalModelsBridge } from "./local-models";
import type { CaptionRequest, CaptionResponse, FetchedImage, FetchedPage } from "./native-fetch";
import type { PluginNetworkBridge } from "./plugin-network";
import type { PluginResourcesBridge } from "./plugin-resources";
import type { ReminderNotificationPlan } from "./reminders";
import type { UpdatesBridge } from "./updates";
import type { OpenReply, VaultBridge } from "./vault";

/** What the page finds on its global object: its only way to the host. */
export interface QuimbelNative {
  readonly reminders: { sync(plan: ReminderNotificationPlan): Promise<void> };
  readonly appInfo: { get(): Promise<AppInfo> };
  readonly deviceTexts: DeviceTextFiles;
  /** Empties the browser's own store of strings, also of what was deleted there before. */
  clearStore(): Promise<void>;
  fetchImage(url: string): Promise<FetchedImage>;
  fetchRecipePage(url: string): Promise<FetchedPage>;
  readonly youtube: { fetchCaptions(request: CaptionRequest): Promise<CaptionResponse> };
  readonly deepl: DeepLBridge;
  readonly pluginNetwork: PluginNetworkBridge;
  readonly pluginResources: PluginResourcesBridge;
  readonly updates: UpdatesBridge;
  readonly vault: VaultBridge;
  /** Hands a link to the program that its scheme belongs to. Fails when there is none, or it may not be opened. */
  openLink(link: string): Promise<void>;
  /**
   * Answers once a file is saved that the page has handed over as a download of a `blob:` address, or, with false, once
   * the person has decided against it.
   */
  isDownloadSaved(address: string): Promise<boolean>;
  /** Opens a vault file with the system's default application. */
  openVaultFile(identity: string, path: string): Promise<OpenReply>;
  showVaultFileInFolder(identity: string, path: string): Promise<OpenReply>;
  /** The application that `openVaultFile` would start: empty when there is none, null where the system doesn't tell. */
  nameVaultFileApplication(identity: string, path: string): Promise<string | null>;
}

/** The host's answer to a member of a bridge object. */
export type HostReply<Member extends (...args: never[]) => Promise<unknown>> = Awaited<ReturnType<Member>>;

declare global {
  var quimbelNative: QuimbelNative | undefined;
  /** On macOS only. */
  var quimbelLocalModels: LocalModelsBridge | undefined;
  /** On macOS only. */
  var quimbelLocalLlm: LocalLlmBridge | undefined;
}
