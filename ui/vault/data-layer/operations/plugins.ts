import type { LinkLocation } from "../../../note/links/records";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import type { PluginSecretBundle, PluginSecretRecord } from "../../../records/plugin-services/secret-bundle";
import type {
  PluginStorageDocument,
  PluginStorageInspection,
  PluginStorageMutation,
} from "../../../records/plugin-services/storage-document";
import type { FileKey, NoteMeta } from "../../index/records";
import type { LivePluginOperations } from "./live-plugins";

export interface PluginCandidates {
  /** Names of folders, sorted. */
  readonly candidates: readonly string[];
  readonly overflow: boolean;
}

export interface PluginPackageEntry {
  /** Below the package's folder. */
  readonly path: string;
  readonly kind: "file" | "directory" | "symlink" | "other";
  readonly sizeBytes: number;
  readonly modifiedAt: number;
  /** `path` is then a whole vault path. */
  readonly escapesPackageRoot?: true;
}

export interface PluginPackageFile {
  readonly bytes: Uint8Array;
  readonly sizeBytes: number;
  readonly modifiedAt: number;
}

/** A note as a plug-in may read it, with what is being typed in it. */
export interface PluginNoteSnapshot {
  readonly meta: NoteMeta;
  readonly frontmatter: NoteFrontmatter;
  readonly body: string;
  readonly updatedAt: string;
}

/** Properties to change; one given as undefined is removed. Computed anew when another program comes in between. */
export type PluginPropertyChanges = (
  frontmatter: NoteFrontmatter,
) => Readonly<Record<string, FrontmatterValue | undefined>>;

export interface PluginPropertyChange {
  readonly id: FileKey;
  /** The change is called off when the properties are others by then. */
  readonly expectedPropertiesRevision?: string | undefined;
  readonly changes: PluginPropertyChanges;
}

/** Each note stands for itself: the failure of one is told here and stops no other. */
export type PluginPropertyOutcome =
  | { readonly status: "updated" | "unchanged"; readonly propertiesRevision: string }
  | { readonly status: "stale" }
  | { readonly status: "failed"; readonly reason: unknown };

export interface PluginTextEdit {
  /** A range of the body in UTF-16 code units. */
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

export type PluginTextOutcome =
  { readonly status: "updated" | "unchanged"; readonly bodyRevision: string } | { readonly status: "stale" };

export interface PluginVisit {
  readonly nextOffset: number;
  readonly exhausted: boolean;
}

/**
 * What plug-ins reach of the vault. Private and locked notes don't exist here. `origin` names the plug-in and what it
 * does, in History and in the feed of changes.
 */
export interface PluginOperations extends LivePluginOperations {
  /** The record of a Markdown file that plug-ins may know of. Everything that tells them of notes asks here. */
  readablePluginNoteMeta(key: FileKey): NoteMeta | null;
  /** All of them that have a title. */
  listReadablePluginNotes(title: string): readonly NoteMeta[];
  getPluginNoteSnapshot(key: FileKey): Promise<PluginNoteSnapshot | null>;
  /** Changes the properties of many notes, and tells the vault of all of them at once. */
  updatePluginPropertiesBatch(
    changes: readonly PluginPropertyChange[],
    origin: string,
  ): Promise<readonly PluginPropertyOutcome[]>;
  /**
   * Changes places in a note's text, unless it is another one than the plug-in has read. `accept` fails for a text
   * that the plug-in may not write.
   */
  applyPluginTextEdits(
    key: FileKey,
    edits: readonly PluginTextEdit[],
    options: {
      readonly expectedBodyRevision: string;
      readonly origin: string;
      readonly accept?: (next: string, before: string) => Promise<void>;
    },
  ): Promise<PluginTextOutcome>;
  /**
   * Offers the links to a note, or to a block of it, from `offset` on, until the visitor answers false. It wants no more
   * than `limit`.
   */
  visitReadablePluginBacklinks(
    noteId: string,
    blockId: string | null,
    page: { readonly offset: number; readonly limit: number },
    visitor: (link: { readonly source: NoteMeta; readonly occurrence: LinkLocation | null }) => boolean,
  ): Promise<PluginVisit>;
  /** The same with the notes that have a value in a property. */
  visitReadablePluginMatches(
    property: string,
    value: string | number | boolean,
    offset: number,
    visitor: (note: NoteMeta) => boolean,
  ): PluginVisit;

  // What plug-ins store in the vault, one document for each. Only the person's own vault has any.

  getPluginData(pluginId: string): Promise<PluginStorageDocument>;
  /** Gives the keys that changed. */
  updatePluginData(pluginId: string, mutations: readonly PluginStorageMutation[]): Promise<readonly string[]>;
  /** Told when the document changes, whoever changed it. */
  onPluginDataChange(pluginId: string, listener: () => void): () => void;
  /** The ids of all plug-ins that have one, also of those that are gone. */
  listPluginDataNamespaces(): Promise<readonly string[]>;
  inspectPluginDataNamespace(pluginId: string): Promise<PluginStorageInspection>;
  /** Fails unless the document is still the one that was inspected. What the person has chosen may stay in it. */
  removePluginDataNamespace(
    pluginId: string,
    revision: string,
    options?: { readonly keepsChoices?: boolean },
  ): Promise<void>;

  /** The secrets of all plug-ins, sealed. */
  getVaultPluginSecrets(): Promise<PluginSecretBundle>;
  /** With null, the record goes. */
  updateVaultPluginSecretRecord(name: string, record: PluginSecretRecord | null): Promise<void>;
  onVaultPluginSecretsChange(listener: () => void): () => void;

  // The packages of plug-ins that the person installed, in their own vault.

  listPersonalPluginCandidates(limit: number): Promise<PluginCandidates>;
  listPersonalPluginPackage(
    pluginId: string,
    limits: { readonly maxEntries: number; readonly maxBytes: number },
  ): Promise<{ readonly entries: readonly PluginPackageEntry[]; readonly overflow: boolean }>;
  /** Null without such a file. */
  readPersonalPluginFile(path: string, maxBytes: number): Promise<PluginPackageFile | null>;
  removePersonalPluginPackage(pluginId: string): Promise<void>;
  /** Makes their folder if it is missing, and gives what of it a file manager is to show. */
  preparePersonalPluginFolder(): Promise<string>;
  /** Hears of every path that changes in their folder, also by other programs and by sync. */
  onPersonalPluginChange(listener: (path: string) => void): () => void;
  /** Whether this application wrote the file of a plug-in with these bytes, by their SHA-256, here or where they came from. */
  vouchesForPlugin(path: string, contentHash: string): boolean;
  /** Sync has written a file of a plug-in, which the application itself wrote elsewhere. */
  _noteSyncedPlugin(path: string, bytes: Uint8Array): void;
}
