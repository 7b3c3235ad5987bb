/**
 * What everybody who has to do with the on-device language model agrees on. Every record is plain data, and
 * none names a file: outside the host a model is known by its id alone.
 */

export const LOCAL_LLM_ERROR_CODES = Object.freeze([
  "not-installed",
  "insufficient-memory",
  "load-failed",
  "unsupported-model",
  "context-too-long",
  "timeout",
  "cancelled",
  "engine-crashed",
  "model-removed",
  "output-truncated",
  "queue-full",
] as const);
export type LocalLlmErrorCode = (typeof LOCAL_LLM_ERROR_CODES)[number];

export const MODEL_INSTALL_STATES = Object.freeze([
  "not-installed",
  "queued",
  "downloading",
  "paused",
  "verifying",
  "installed",
  "failed",
  "update-available",
] as const);
export type ModelInstallState = (typeof MODEL_INSTALL_STATES)[number];

export const LOCAL_LLM_PRIORITIES = Object.freeze(["interactive", "background"] as const);
export type LocalLlmPriority = (typeof LOCAL_LLM_PRIORITIES)[number];

export interface NeutralTextBlock {
  readonly type: "text";
  readonly text: string;
}

/** One turn of a conversation, in text alone. */
export interface NeutralMessage {
  readonly role: "user" | "assistant";
  readonly content: string | readonly NeutralTextBlock[];
}

/** What the output must look like: one of the values, bare, or one JSON document of the schema. */
export type Constraint =
  | { readonly type: "enum"; readonly values: readonly string[] }
  | { readonly type: "json_schema"; readonly schema: Readonly<Record<string, unknown>> };

export interface GenerateRequest {
  readonly requestId: string;
  readonly modelId: string;
  readonly priority: LocalLlmPriority;
  readonly system?: string;
  /** Oldest first. */
  readonly messages: readonly NeutralMessage[];
  readonly constraint?: Constraint;
  readonly maxOutputTokens?: number;
  readonly temperature?: number;
}

/** "done" or "error" ends every generation, exactly once. */
export type GenerateEvent =
  | { readonly type: "queued"; readonly position: number }
  | { readonly type: "loading"; readonly progress: number }
  | { readonly type: "delta"; readonly text: string }
  | { readonly type: "done"; readonly usage: { readonly inputTokens: number; readonly outputTokens: number } }
  | { readonly type: "error"; readonly code: LocalLlmErrorCode; readonly message: string };

export interface LocalLlmCapabilities {
  readonly supported: boolean;
  /** Only when it isn't supported. */
  readonly reason?: "unsupported-platform" | "engine-missing";
  readonly engine: string;
  readonly engineVersion: string;
  readonly totalMemoryBytes: number;
  readonly freeStorageBytes: number;
  readonly accelerators: readonly string[];
  readonly platform?: "android";
  /** A lower ceiling than the model's own on the context that is offered, by model id. */
  readonly contextTokenCaps?: Readonly<Record<string, number>>;
}

export interface GenerationHandle {
  /** Asks the engine to stop; does nothing once the generation has ended. */
  cancel(): void;
}

/** The engine as its callers see it. */
export interface LocalLlmPort {
  /** Cheap: never loads a model. */
  getCapabilities(): Promise<LocalLlmCapabilities>;
  generate(request: GenerateRequest, onEvent: (event: GenerateEvent) => void): GenerationHandle;
  /** One count for each text, without loading the model's weights. */
  countTokens(modelId: string, texts: readonly string[]): Promise<readonly number[]>;
  /** Frees the loaded model. */
  unload(): Promise<void>;
}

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

/** What a link to a model elsewhere leads to. */
export interface LinkedModel {
  /** Names the inspection to whoever adds the model. */
  readonly identity: string;
  readonly label: string;
  readonly sizeBytes: number;
}

/** The installed and installable models as their callers see them. */
export interface LocalModelManagerPort {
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
  /** Not on every device. */
  inspectHuggingFaceLink?(link: string): Promise<LinkedModel>;
  addFromHuggingFace?(identity: string): Promise<void>;
  subscribe(onEvent: (event: ModelManagerEvent) => void): () => void;
}

/** The plain text of a turn. */
export function messageText({ content }: NeutralMessage): string {
  return typeof content === "string" ? content : content.map(({ text }) => text ?? "").join("");
}
