import type { LocalLlmPort } from "../ai/local/ports";

export interface LocalLlmBridge extends LocalLlmPort {
  /** 0 keeps the model loaded. */
  setIdleUnloadMs(ms: number): Promise<void>;
}
