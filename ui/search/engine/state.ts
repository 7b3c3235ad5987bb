import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { SearchIndexPort } from "../index-port";
import type { LinkNode } from "../language/query";
import type { NodeMatchContext } from "../matching/match-node";
import type { SearchUniverse } from "./universe";

export type SearchData = Pick<
  VaultDataLayer,
  | "getFile"
  | "getFirstBodyImage"
  | "getOutgoingLinkTargets"
  | "getSourceGeneration"
  | "listFiles"
  | "listAssets"
  | "readNoteBody"
  | "readReference"
  | "resolveNoteStatus"
  | "visitRelatedNotes"
>;

/** The match of a text. A snippet that nobody needed yet is null, and the index cuts it by this expression. */
export interface FoundText {
  readonly rank: number;
  readonly snippet: string | null;
  readonly expression?: string;
}

/** What all parts of one search share. */
export interface SearchEvaluationState {
  readonly universe: SearchUniverse;
  readonly data: SearchData;
  readonly match: NodeMatchContext;
  /** Where `linkedfrom:this` leads, by its place in the query. */
  readonly linkPlan: ReadonlyMap<LinkNode, ReadonlySet<string>>;
  /** Null while there is none for this vault. Before it is ready, it may know some notes. */
  readonly index: SearchIndexPort | null;
  readonly includePrivate: boolean;
  readonly signal?: AbortSignal;
  /** Each text is read once for a search. */
  readonly contentCache: Map<string, Promise<string | null>>;
}

export interface Evaluation {
  readonly ids: ReadonlySet<string>;
  readonly textMatches: ReadonlyMap<string, FoundText>;
}
