import type { Constraint, LocalLlmErrorCode, NeutralMessage } from "../../shared/ai/local/ports";

/** What the engine's queue asks of whatever computes the answers. */
export interface LlmBackend {
  /** Fails with an `LlmBackendError`, or with anything at all once `signal` is aborted. */
  load(options: LoadOptions): Promise<LoadedModel>;
  /** One count for each text. Reads the vocabulary of the file alone. */
  countTokens(path: string, texts: readonly string[]): Promise<readonly number[]>;
  /** Frees every model that is held. */
  unload(): Promise<void>;
}

export interface LoadOptions {
  readonly modelId: string;
  readonly path: string;
  readonly contextTokens: number;
  readonly signal: AbortSignal;
  /** Hears which part of the model is loaded, from 0 to 1. */
  readonly onProgress: (fraction: number) => void;
}

export interface LoadedModel {
  /** What the model can really hold, prompt and answer together. */
  readonly contextTokens: number;
  /** The conversation in the model's own format. Throws when the model has none. */
  tokenizePrompt(system: string | undefined, messages: readonly NeutralMessage[]): readonly number[];
  createSequence(): LlmSequence;
}

/** One conversation with the model. It starts empty and serves one request. */
export interface LlmSequence {
  /** Takes tokens in without answering. */
  evaluate(tokens: readonly number[]): Promise<void>;
  generate(options: GenerateOptions): Promise<GenerateResult>;
  dispose(): void;
}

export interface GenerateOptions {
  /** The end of the prompt. */
  readonly tokens: readonly number[];
  readonly maxTokens: number;
  readonly temperature: number;
  readonly constraint?: Constraint | undefined;
  /** Asked after every token. */
  readonly shouldStop: () => boolean;
  readonly onText: (text: string) => void;
}

export interface GenerateResult {
  readonly stop: "eos" | "max-tokens" | "stopped";
  readonly outputTokens: number;
}

export class LlmBackendError extends Error {
  override readonly name = "LlmBackendError";

  constructor(
    readonly code: LocalLlmErrorCode,
    message: string,
  ) {
    super(message);
  }
}
