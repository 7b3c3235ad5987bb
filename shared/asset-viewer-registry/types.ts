export const READ_MODES = ["bytes", "stream", "object-url", "none"] as const;
export type AssetReadMode = (typeof READ_MODES)[number];

export const ASSET_ROUTES = ["pdf", "image", "preview"] as const;
export type AssetRoute = (typeof ASSET_ROUTES)[number];

/** One extension that a viewer shows. */
export interface AssetTypeMatch {
  /** Lower case, without the dot. */
  readonly extension: string;
  /** The first is the one the extension is known by. */
  readonly mimeTypes: readonly string[];
  /** Whether the system's own application may open such a file. */
  readonly canOpenExternally?: boolean;
  /** Whether such a file may carry macros, so that a person is asked before it opens elsewhere. */
  readonly macroCapable?: boolean;
}

export interface AssetViewerDefinition {
  readonly id: string;
  readonly label: string;
  /** The key under which the preview page finds the renderer. */
  readonly loader: string;
  /** 1 to 1000; the higher wins. */
  readonly priority: number;
  readonly readMode: AssetReadMode;
  /** Null exactly when nothing is read. */
  readonly maxBytes: number | null;
  readonly cancellable: boolean;
  readonly readOnly: true;
  /** By default "preview". */
  readonly route?: AssetRoute;
  readonly types: readonly AssetTypeMatch[];
}

/** A file viewer of a plug-in, as a lookup takes it. */
export interface PluginViewerInput {
  readonly id: string;
  readonly pluginId: string;
  readonly label: string;
  readonly extensions: readonly string[];
  readonly mediaTypes: readonly string[];
  readonly maxBytes: number;
}

/** What is known of a file without reading it. */
export interface AssetMetadata {
  readonly path: string;
  readonly extension?: string | null;
  /** A content type; parameters are allowed. */
  readonly mimeType?: string | null;
  readonly sizeBytes?: number | null;
}

export interface AssetLookupOptions {
  readonly pluginViewers?: readonly PluginViewerInput[];
  /** The viewer that the person named. */
  readonly selectedViewerId?: string | null;
  /** The viewer that the person set for such files. */
  readonly defaultViewerId?: string | null;
}

export interface AssetViewerCandidate {
  readonly id: string;
  readonly origin: "built-in" | "plugin";
  readonly label: string;
  readonly loader: string | null;
  readonly pluginId: string | null;
  readonly priority: number;
  readonly extensions: readonly string[];
  readonly mimeTypes: readonly string[];
  readonly readMode: AssetReadMode;
  readonly maxBytes: number | null;
  readonly cancellable: boolean;
  readonly readOnly: true;
  readonly route: AssetRoute;
  readonly canOpenExternally: boolean;
  readonly macroCapable: boolean;
  readonly fallback: "too-large" | null;
  /** Set on the one candidate that the person chose. */
  readonly selection: "explicit" | "default" | null;
}

export interface AssetViewerLookup {
  readonly path: string;
  readonly extension: string;
  readonly mimeType: string | null;
  readonly sizeBytes: number | null;
  /** Every viewer that could show the file, the best first. */
  readonly viewers: readonly AssetViewerCandidate[];
  readonly viewer: AssetViewerCandidate | null;
  /** Why there is no viewer. */
  readonly fallback: "executable" | "too-large" | "unknown" | null;
  readonly canOpenExternally: boolean;
  readonly macroCapable: boolean;
}

export interface ExternalOpenEligibility {
  readonly eligible: boolean;
  readonly macroCapable: boolean;
  readonly extension: string;
}

/** Immutable; any thread of either process may ask it at any time. */
export interface AssetViewerRegistry {
  readonly definitions: readonly AssetViewerDefinition[];
  /** The extensions that may be opened in another application, each with the type to hand it over with. */
  readonly externalOpenMimeTypes: ReadonlyMap<string, string>;
  /** Never fails: what is malformed counts as not given. */
  lookup(metadata: AssetMetadata, options?: AssetLookupOptions): AssetViewerLookup;
  isExternallyOpenable(path: string): ExternalOpenEligibility;
  /** Expects the extension in lower case. */
  externalOpenMimeType(extension: string): string | null;
}
