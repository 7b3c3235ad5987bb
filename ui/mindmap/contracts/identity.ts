import type { MindmapArrangement, MindmapCommandMapping } from "./commands";
import type { MindmapSourceModel, SourceRange } from "./source";

/** The names of a text's headings on the map, and what became of those of the text before. */
export interface MindmapIdentity {
  readonly source: MindmapSourceModel;
  /** Heading key to the name on the map. */
  readonly displayIds: ReadonlyMap<string, string>;
  readonly currentIdToKey: ReadonlyMap<string, string>;
  /** Former name to present name, for every heading that was found again. */
  readonly oldToNew: ReadonlyMap<string, string>;
  /** Former names that no heading has any more. */
  readonly invalidatedIds: ReadonlySet<string>;
  /** Each name's parent on the map, before and now. */
  readonly previousHierarchy: ReadonlyMap<string, string>;
  readonly currentHierarchy: ReadonlyMap<string, string>;
}

export interface ReconcileOptions {
  /** The mapping of the command that wrote the new text. */
  readonly commandMapping?: MindmapCommandMapping | MindmapArrangement | null;
}

/** Keeps the names of headings and text nodes from one revision of the note to the next. */
export interface MindmapIdentityReconciler {
  /** Names the headings of `current`; the text given last is the one before. */
  reconcile(current: MindmapSourceModel, options?: ReconcileOptions): MindmapIdentity;
  /**
   * The names of text blocks on the map by their ids, "preview:" throughout. Call it at each refresh at which blocks are
   * shown.
   */
  reconcilePreviews(current: MindmapSourceModel, records: readonly PreviewBlock[]): ReadonlyMap<string, string>;
  dispose(): void;
}

/** A text block as its naming needs it. */
export interface PreviewBlock {
  /** Unique within one text. */
  readonly id: string;
  readonly displayRange: Pick<SourceRange, "from" | "to">;
}
