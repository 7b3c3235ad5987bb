export const SHARE_ROUTE_STATES = ["moving-in", "shared", "moving-out"] as const;
/**
 * Who sends the files of a shared folder. "moving-in": the share, and each file's personal copy leaves the server once
 * the share has it. "shared": the share alone. "moving-out": the personal vault again, before the share lets go.
 */
export type ShareRouteState = (typeof SHARE_ROUTE_STATES)[number];

/** A folder of the owner's vault that a share carries. */
export interface ShareRoute {
  readonly shareSpaceId: string;
  readonly rootScopeId: string;
  /** The folder in the owner's vault. */
  readonly sourcePath: string;
  readonly state: ShareRouteState;
}

/** What a share tells of the files in its folders. */
export interface ShareHoldings {
  /** The share has a live file there; `path` is relative to its root. */
  holds(rootScopeId: string, path: string): boolean;
  /** The share would not take the file at this path of the vault. */
  refused?(path: string): boolean;
  /** The share has exactly this content. */
  holdsVersion?(path: string, contentHash: string): boolean;
}

/** Which paths go to a share instead of the personal vault. */
export interface ShareRouteTable {
  isShareRouted(path: string): boolean;
  holds(path: string): boolean;
  refused(path: string): boolean;
  holdsVersion(path: string, contentHash: string): boolean;
  routeFor(path: string): ShareRoute | null;
  routes(): readonly ShareRoute[];
  /** Null takes them away. */
  setHoldings(shareSpaceId: string, holdings: ShareHoldings | null): void;
  /** Tells whether the routes changed. */
  replace(document: unknown): boolean;
  onChange(listener: () => void): () => void;
}
