import type { ConfirmDialogOptions } from "../../kit/dialogs";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { PluginCandidate, PluginInventory } from "../contracts/inventory";
import type { DataOwners, PluginManagementController } from "./controller";

export interface PluginsTabPorts {
  readonly data: VaultDataLayer | null;
  readonly controller: PluginManagementController;
  showConfirmDialog<T = never>(options: ConfirmDialogOptions<T>): Promise<boolean | T>;
  /** Opens the folder of packages in the system's file manager; absent where there is none. */
  openFolder?(): Promise<void>;
  /** Opens the assistant with the beginning of a wish, where there is one. */
  askAssistant?(beginning: string): void;
  /** Opens what the help says to authors of plug-ins. */
  openManual?(): void;
  reloadWindow(): void;
  /** The version of the application, for reports. */
  readonly appBuild?: string;
}

/** A plug-in, and the section of its settings that somebody was led to, or "" for the first. */
export interface PluginPlace {
  readonly pluginId: string;
  readonly settingsAt: string;
}

/** What was asked of a plug-in and is still going on. */
export interface RunningOperation {
  readonly pluginId: string;
  readonly progress: string;
}

/** What became of the last operation. */
export interface Outcome {
  readonly pluginId: string;
  readonly message: string;
  /** Code with full access may have left something in the window. */
  readonly offersReload?: boolean;
}

export interface OperationOptions<T> {
  readonly progress?: string;
  /** Said when it went well; nothing without a text. */
  readonly notice?: (result: T) => string | null;
  readonly offersReload?: boolean;
}

/** What the views of the tab show, and what can be done from them. */
export interface PluginsTabView {
  readonly ports: PluginsTabPorts;
  readonly inventory: PluginInventory;
  readonly busy: RunningOperation | null;
  readonly error: Outcome | null;
  readonly notice: Outcome | null;
  /** The ids under which plug-ins have stored anything, once that is known. */
  readonly dataOwners: DataOwners;
  /** Where the settings of the plug-in that is shown are still to lead somebody. */
  settingsAt: PluginPlace["settingsAt"] | null;
  showDetails(folder: string | null): void;
  turnOn(candidate: PluginCandidate): void;
  turnOff(candidate: PluginCandidate): void;
  retry(candidate: PluginCandidate): void;
  rescan(candidate: PluginCandidate): void;
  remove(candidate: PluginCandidate): void;
  removeData(plugin: Pick<PluginCandidate, "id" | "name">): void;
  removeSecrets(plugin: Pick<PluginCandidate, "id" | "name">): void;
  /** Lets live plug-ins run on this device, once the person has confirmed it, or turns off all of them. */
  setAllowsLive(isAllowed: boolean): void;
  /** Runs one operation at a time; whatever is asked for meanwhile is dropped. A failure is shown, never thrown. */
  run<T>(pluginId: string, operation: () => Promise<T>, options?: OperationOptions<T>): Promise<void>;
}
