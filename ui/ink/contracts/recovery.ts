import type { InkSheet } from "../../records/ink/types";
import type { InkChange } from "./change";
import type { InkRunRecord } from "./run";

/** What an editor keeps of handwriting that isn't in the note's file yet. */
export interface InkCheckpointInput {
  readonly sheetId: string;
  readonly checkpointId: string;
  /** At least 1, and higher for later edits. */
  readonly generation: number;
  /** The file that the changes begin with. */
  readonly baseBytes: Uint8Array;
  /** The same, when it has been read already. */
  readonly base?: InkSheet;
  readonly baseRevision: string;
  readonly lifecycleRevision: string;
  readonly changes: readonly InkChange[];
  readonly run: InkRunRecord | null;
  /** The person has yet to say whether this handwriting is wanted. */
  readonly reviewRequired?: true;
}

export interface InkRecoveryRecord extends InkCheckpointInput {
  readonly base: InkSheet;
  /** With all changes. */
  readonly sheet: InkSheet;
}

/** A checkpoint as it is stored. */
export interface InkCheckpointParts {
  readonly header: Uint8Array;
  readonly base: Uint8Array;
  readonly changes: readonly Uint8Array[];
}

export type InkRecoveryReadResult =
  | { readonly status: "ready"; readonly record: InkRecoveryRecord }
  | { readonly status: "missing" | "corrupt" | "capacity" };

export interface InkRecoveryEntry {
  readonly sheetId: string;
  /** Null for a checkpoint that can't be read. */
  readonly checkpointId: string | null;
  /** When it was stored, in milliseconds. */
  readonly savedAt: number;
}

/** Unsaved handwriting of one vault on this device: at most one checkpoint for each sheet. */
export interface InkRecoveryStore {
  /** `replaces` names the checkpoint that this one follows. Any other that is found is kept aside. */
  put(checkpoint: InkCheckpointInput, replaces: string | null): Promise<void>;
  /** Removes exactly this checkpoint; false when it isn't there. */
  acknowledge(sheetId: string, checkpointId: string, generation: number): Promise<boolean>;
  read(sheetId: string): Promise<InkRecoveryReadResult>;
  list(): Promise<readonly InkRecoveryEntry[]>;
  /**
   * Lists from now on also what this device kept of these sheets while their vault had another name, as before its
   * folder was moved. `isThere` tells whether another vault lies where it was: what is kept for that is its own, and this
   * one a copy.
   */
  takeOver(sheetIds: ReadonlySet<string>, isThere: (vaultKey: string) => Promise<boolean>): Promise<void>;
  exportEvidence(sheetId: string): Promise<InkCheckpointParts | null>;
  /** Removes a checkpoint that can't be read. */
  discardCorrupt(sheetId: string): Promise<boolean>;
  close(): Promise<void>;
}
