import type { LinkData } from "../../editor/kit/preview/ports";
import type { CanvasDetailOptions } from "../../vault/references/ports";
import type {
  CanvasCardDetail,
  OccurrenceOptions,
  ReferenceDiagnostic,
  ReferenceOccurrence,
  ReferenceQueryResult,
  ReferenceRow,
  ReferenceTarget,
} from "../../vault/references/records";
import type { ReferenceRecoveryRecord } from "../../vault/references/recovery-record";

export interface ReferencesQueryOptions {
  /** Answers from what is known, while the vault is checked in the background. */
  readonly cached: boolean;
  readonly deletedOwnerPaths: readonly string[];
  readonly offset: number;
  readonly limit: number;
}

/** What the references panel asks of the open vault. */
export interface ReferencesPanelPorts {
  /** What names the links in the texts that are shown. */
  readonly links: LinkData;
  getFileReferences(
    targets: readonly ReferenceTarget[],
    options: ReferencesQueryOptions,
  ): Promise<ReferenceQueryResult>;
  occurrences(
    path: string,
    target: ReferenceTarget,
    options: OccurrenceOptions,
  ): Promise<readonly ReferenceOccurrence[]>;
  /** The files that may hold more references than are known. */
  diagnostics(): readonly ReferenceDiagnostic[] | Promise<readonly ReferenceDiagnostic[]>;
  /** Searches the vault once more. */
  checkAgain(): Promise<void>;
  onReferencesChanged(listener: () => void): () => void;
  /** Hears that an open canvas, drawing or note has changed. */
  onDetailsChanged(listener: () => void): () => void;
  /** Without it, cards of canvases show their names only. */
  canvasDetail?(row: ReferenceRow, options: CanvasDetailOptions): Promise<CanvasCardDetail>;

  getFileReferenceRepair(): Promise<ReferenceRecoveryRecord | null>;
  retryFileReferenceRepair(): Promise<void>;
  dismissFileReferenceRepair(id: string): Promise<void>;

  /** Shows the handwriting around a link, read-only. */
  mountInkPreview?(
    element: HTMLElement,
    options: { readonly noteId: string; readonly linkId: string; readonly rows: number },
  ): Promise<{ destroy(): void }>;
}

/** Opens the place of a reference; of a note's body, one of its lines, counted from 1. */
export type OpenReference = (row: ReferenceRow, line?: number) => void;
