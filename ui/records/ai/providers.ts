/** What a model can do. */
export interface ModelCapabilities {
  readonly supportsTools: boolean;
  readonly supportsVision: boolean;
  readonly supportsWebResearch: boolean;
  readonly supportsWebResearchWithTools: boolean;
  readonly supportsConstrainedOutput: boolean;
}

export interface AiModelEntry extends ModelCapabilities {
  readonly id: string;
  readonly label: string;
}

export interface OnDeviceModelEntry extends AiModelEntry {
  readonly tier?: "compact" | "standard";
  readonly sizeBytes: number;
  readonly verified: boolean;
  /** How much this device can give the model to read and write. */
  readonly contextTokens: number;
}

export interface AiProvider {
  readonly id: string;
  readonly label: string;
  /** In the order in which they are offered. */
  readonly models: readonly AiModelEntry[];
  /** For a selection that names no model, or one that is no longer there. */
  readonly defaultModel: string;
  readonly isLocal: boolean;
}

/** The provider whose models run on this device. */
export const LOCAL_PROVIDER_ID = "local";

export interface ModelSelection {
  readonly provider: string;
  readonly model: string;
}

/** The user's key for a provider or a translation service. It answers at once: keys are read into memory at the start. */
export type ReadApiKey = (provider: string) => string | null;
