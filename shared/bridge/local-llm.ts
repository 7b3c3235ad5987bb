export type LocalLlmErrorCode =
  | "not-installed"
  | "insufficient-memory"
  | "load-failed"
  | "unsupported-model"
  | "context-too-long"
  | "timeout"
  | "cancelled"
  | "engine-crashed"
  | "model-removed"
  | "output-truncated"
  | "queue-full";

export interface NeutralTextBlock {
  readonly type: "text";
  readonly text: string;
}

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
  readonly priority: "interactive" | "background";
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

export interface LocalLlmBridge {
  getCapabilities(): Promise<LocalLlmCapabilities>;
  countTokens(modelId: string, texts: readonly string[]): Promise<readonly number[]>;
  unload(): Promise<void>;
  /** 0 keeps the model loaded. */
  setIdleUnloadMs(ms: number): Promise<void>;
  generate(request: GenerateRequest, onEvent: (event: GenerateEvent) => void): GenerationHandle;
}
