import type { InkEditorBinding } from "../../vault/data-layer/operations/ink";
import type { InkRecoveryStore } from "./recovery";

/** What an editing session works on, from its opening until `close`. */
export interface InkEditorPort extends InkEditorBinding {
  /** Unsaved handwriting on this device. */
  readonly recovery: InkRecoveryStore;
  /** Throws once the port is closed. */
  assertRecoveryActive(): void;
  /** A fresh random identifier at each call. */
  allocateCheckpointId(): string;
  close(): Promise<void>;
}
