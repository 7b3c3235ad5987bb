/** Two versions of a file that changed apart, to be brought together. */
export interface MergeRequest {
  readonly path: string;
  /** What both began with; empty when there is no such version. */
  readonly base: Uint8Array;
  readonly ours: Uint8Array;
  /** What comes from elsewhere. */
  readonly theirs: Uint8Array;
  /** `theirs` is what every device will have. */
  readonly acceptedIncoming?: boolean;
  /** Nobody knows what both began with: whatever either has stays. */
  readonly isBaseUnknown?: boolean;
  /** Whose versions these are, for whoever has to choose between their words. */
  readonly oursBy?: string;
  readonly theirsBy?: string;
}

/** Handwriting, whose pages only its own feature can bring together. */
export interface HandwritingMerger {
  /** Why these versions of a page may not take each other's place unseen, or null. Null stands for no page. */
  check(...versions: readonly (Uint8Array | null)[]): string | null;
  merge(request: MergeRequest): MergeOutcome;
}

/** A version that a merge leaves behind. It is kept before the merge is written. */
export interface MergeBackup {
  readonly bytes: Uint8Array;
  readonly reason: string;
  /** The merge may only be written once this was kept. */
  readonly required?: boolean;
  readonly additional?: readonly { readonly bytes: Uint8Array; readonly reason: string }[];
}

/** Names a value in a file from the outside in: a note's property, or a member of a settings file. */
export type MemberPath = readonly string[];

export type MergeOutcome =
  | {
      readonly kind: "clean";
      readonly bytes: Uint8Array;
      readonly localBackup?: MergeBackup;
      /** What both sides changed to different values. The merge has those of `theirs`; somebody is to be asked. */
      readonly clashes?: readonly MemberPath[];
    }
  | { readonly kind: "conflict"; readonly reason: string; readonly conflictBytes: Uint8Array };
