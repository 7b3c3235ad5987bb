import type { SearchIndexHit } from "../../index-port";
import type { SearchErrorCode } from "../errors";
import type { ManifestRecord, PreviewRecord, SearchDocument, SearchSource } from "../records";

/** What the search worker can be asked, one at a time. */
export interface SearchWorkerMethods {
  open(args: { readonly localIdentity: string; readonly workspace: string }): void;
  /** In ascending order of ids, after the given one. A full page means that more may follow. */
  manifest(args: { readonly after: string }): readonly ManifestRecord[];
  /** Documents for the next `apply`, sent ahead. */
  stage(args: { readonly documents: readonly SearchDocument[] }): void;
  apply(args: { readonly documents: readonly SearchDocument[]; readonly removed: readonly string[] }): void;
  /**
   * The notes that the next queries may find. Without `reset` they are added to those sent before, but for the `dropped`
   * ones and those that were written or removed since.
   */
  candidates(args: {
    readonly rows: readonly SearchSource[];
    readonly reset: boolean;
    readonly dropped?: readonly string[];
  }): void;
  /** A search is about to come. */
  expect(args: Record<string, never>): void;
  query(args: { readonly expression: string }): readonly SearchIndexHit[];
  /** The snippets that a query left out. */
  snippets(args: { readonly expression: string; readonly ids: readonly string[] }): readonly PreviewRecord[];
  previews(args: { readonly sources: readonly SearchSource[] }): readonly PreviewRecord[];
  clear(args: Record<string, never>): void;
}

export type SearchWorkerMethod = keyof SearchWorkerMethods;
export type SearchWorkerArgs<Method extends SearchWorkerMethod> = Parameters<SearchWorkerMethods[Method]>[0];
export type SearchWorkerResult<Method extends SearchWorkerMethod> = ReturnType<SearchWorkerMethods[Method]>;

export interface SearchWorkerRequest {
  readonly id: number;
  readonly method: SearchWorkerMethod;
  readonly args: unknown;
}

/** Any number of messages with hits may come before the one that ends a request. Its result holds the last ones. */
export type SearchWorkerReply =
  | { readonly id: number; readonly hits: readonly SearchIndexHit[] }
  | { readonly id: number; readonly result: unknown }
  | { readonly id: number; readonly error: SearchErrorCode }
  /** Nothing was asked for a while, and nothing is left to do. */
  | { readonly idle: true };
