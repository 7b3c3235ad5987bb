import type { InkSheet } from "../../records/ink/types";
import type { InkRecoveryEntry } from "./recovery";

export interface InkPendingSheet extends InkRecoveryEntry {
  /** An editor on this device holds the sheet: its unsaved ink is settled there. */
  readonly open: boolean;
}

export type InkPendingPreview =
  | {
      readonly status: "ready";
      readonly sheet: InkSheet;
      readonly checkpointId: string;
      readonly generation: number;
      readonly reviewRequired: boolean;
    }
  | { readonly status: "missing" | "corrupt" | "capacity" };

/** The note that unsaved ink is kept as. */
export interface InkRecoveryTarget {
  readonly title: string;
  readonly subdir: string;
  /** What was written in a private note is for its owner alone. */
  readonly private: boolean;
}

export type InkRecoveredNote =
  | { readonly status: "blocked"; readonly message: string }
  /** `cleared`: the unsaved ink is gone, now that the note has it. */
  | { readonly status: "created"; readonly noteId: string; readonly cleared: boolean };

/** The unsaved ink that waits on this device, of the open vault. */
export interface InkRecoveryCatalogue {
  list(): Promise<readonly InkPendingSheet[]>;
  preview(sheetId: string): Promise<InkPendingPreview>;
  /** All that is stored of a sheet, as one file. Null when there is nothing. */
  exportEvidence(sheetId: string): Promise<Uint8Array<ArrayBuffer> | null>;
  /** Throws while an editor holds the sheet, as does `discard`. */
  recoverAsNew(sheetId: string, note: InkRecoveryTarget): Promise<InkRecoveredNote>;
  /** Without the preview of a readable one, only what can't be read is removed. */
  discard(sheetId: string, preview?: InkPendingPreview | null): Promise<boolean>;
}
