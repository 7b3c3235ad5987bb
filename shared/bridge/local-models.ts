export type ModelInstallState =
  "not-installed" | "queued" | "downloading" | "paused" | "verifying" | "installed" | "failed" | "update-available";

export interface CatalogueModel {
  readonly id: string;
  readonly label: string;
  readonly tier: "compact" | "standard";
  readonly sizeBytes: number;
  /** How well this device can run it. */
  readonly fit: "default" | "fits" | "slow" | "no-fit";
  readonly state?: ModelInstallState;
  readonly bytesDownloaded?: number;
  readonly errorCode?: string;
}

export interface InstalledModel {
  readonly id: string;
  readonly sizeBytes: number;
  readonly source: "catalogue" | "user";
  readonly verified: boolean;
}

export type ModelManagerEvent =
  | {
      readonly type: "state";
      readonly modelId: string;
      readonly state: ModelInstallState;
      readonly bytesDownloaded?: number;
      readonly totalBytes?: number;
      readonly errorCode?: string;
      readonly retryInMs?: number;
    }
  | { readonly type: "installed-changed" };

export interface InstallModelOptions {
  readonly wifiOnly?: boolean;
}

export interface LocalModelsBridge {
  listCatalogue(): Promise<readonly CatalogueModel[]>;
  listInstalled(): Promise<readonly InstalledModel[]>;
  /** Answers once the download is queued. */
  install(modelId: string, options?: InstallModelOptions): Promise<void>;
  pause(modelId: string): Promise<void>;
  resume(modelId: string): Promise<void>;
  cancel(modelId: string): Promise<void>;
  remove(modelId: string): Promise<void>;
  /** Answers once the whole file has been checked. */
  verify(modelId: string): Promise<void>;
  subscribe(onEvent: (event: ModelManagerEvent) => void): () => void;
}
