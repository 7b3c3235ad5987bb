import type { PluginPermission, PluginRuntime } from "../../records/plugin-api/constants";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";
import type { Disposable, PluginMethods } from "../../records/plugin-api/method-types";
import type { PluginJobRunRecord } from "../../records/plugin-api/method-values";
import type { PluginCaller } from "../../records/plugin-api/methods";
import type { SettingsDeclaration } from "../../records/plugin-api/settings";
import type { JsonValue } from "../../records/plugin-api/shapes";
import type { PluginScope } from "./scope";

/** Who a service works for, as the host knows it and no plug-in can say. */
export interface PluginIdentity {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly runtime: PluginRuntime;
  /** Of the package, or the revision of a live plug-in. */
  readonly digest: string;
  readonly permissions: readonly PluginPermission[];
}

export interface ActivationRequest {
  readonly plugin: PluginIdentity;
  readonly manifest: PluginManifestV2;
  readonly scope: PluginScope;
  readonly caller: PluginCaller;
  readonly preview: boolean;
  /**
   * Nobody has approved the plug-in yet. The assistant may have written it and hears what it says, so that files of private notes
   * aren't there for it.
   */
  readonly isTrial?: boolean | undefined;
}

/**
 * What one activation of a plug-in can call. The gate stands before the methods and has asked for permission, so a
 * service looks only at what the gate can't know. All of it ends with the scope.
 */
export interface ActivationServices {
  readonly methods: Partial<PluginMethods>;
  /** For the host alone. Views have none: they use their controller's. */
  readonly jobs: JobSession | null;
}

export type OpenServices = (request: ActivationRequest) => ActivationServices;

export interface JobSession {
  /** Throws unless every declared job has its work. */
  validateComplete(): true;
  /** Starts to watch for what triggers the jobs: files only as the plug-in itself may. */
  activate(watchAsset: PluginMethods["assets.watch"]): Promise<void>;
  /** Runs the jobs that go with a command, and answers when they have ended. */
  triggerCommand(commandId: string): Promise<readonly (PluginJobRunRecord | null)[]>;
}

/** A few values that a plug-in keeps. */
export interface StorageArea {
  get(key: string): Promise<JsonValue | null>;
  set(key: string, value: JsonValue): Promise<void>;
  delete(key: string): Promise<void>;
}

export interface StorageSession {
  readonly vaultIdentity: string;
  /** On all devices, and on this one. */
  readonly storage: { readonly synced: StorageArea; readonly local: StorageArea };
  /** One that isn't set, or no longer valid, reads as its default. */
  readonly settings: StorageArea & { subscribe(listener: (keys: readonly string[]) => void): Disposable };
  observeSynced(listener: () => void): Disposable;
}

/** What a plug-in has stored, and what the person has chosen for it. */
export interface PluginDataReview {
  readonly reviewId: string;
  readonly synced: boolean;
  readonly local: boolean;
  /** Whether jobs would begin from the start. */
  readonly checkpoints: boolean;
  /** Settings, and the device that runs the jobs. */
  readonly choices: boolean;
}

/** Keeps what plug-ins store: for each, one document in the vault and one on this device. */
export interface PluginStorageService {
  open(pluginId: string, settings: SettingsDeclaration | null): StorageSession;
  /** The ids of all plug-ins that have stored anything, also of those that are gone. */
  listOwners(): Promise<readonly string[]>;
  previewRemoval(pluginId: string): Promise<PluginDataReview>;
  /** Refuses when anything changed since the review. What the person has chosen goes too, unless it is to be kept. */
  removeAll(pluginId: string, reviewId: string, options?: { readonly keepsChoices?: boolean }): Promise<void>;
}
