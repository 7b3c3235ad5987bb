/*
 * Plays the panel's vault for tests, with everything in fields that a test can read or overwrite.
 * The constructor turns paths into note records, and port hands out the current fields and keeps
 * those who subscribe in sets. Assigning notes or folders is silent, so a test calls tell
 * afterwards to reach the listeners, while add, setEditors and setShared change their data and
 * announce it in one step.
 */
import { joinPath, splitPath } from "../../../shared/fs/paths";
import type { FileFollower } from "../../vault/data-layer/operations/file-operations";
import type { OutgoingLinkTargets } from "../../vault/data-layer/operations/search-sources";
import type { DocumentReviser } from "../../vault/data-layer/operations/writes";
import { PERSONAL_POLICY } from "../../vault/data-layer/workspace/workspace-policies";
import type { VaultIndexChangeEvent } from "../../vault/index/changes";
import type { FolderTreeNode } from "../../vault/index/listings";
import { fileKeyOf, notePath } from "../../vault/index/path-rules";
import type { NoteMeta } from "../../vault/index/records";
import type { UnreadableEntry } from "../../vault/index/unreadable-entries";
import type { PanelVault } from "./panel-vault";

/** A vault of notes in memory, for tests of the panel. A note's id is its path without the ending. */
export class TestPanelVault {
  notes: NoteMeta[];
  folders: string[] = [];
  unreadable: readonly UnreadableEntry[] = [];
  /**
   * Counts the calls of listFolderTree, so that a test can tell whether the folders were read
   * again.
   */
  listings = 0;
  /** Where the links of all notes lead. */
  links: OutgoingLinkTargets = { noteIds: [], paths: [] };
  /**
   * Filled by followFileOperations and not emptied, since the function that it returns does
   * nothing.
   */
  readonly followers: FileFollower[] = [];
  private readonly listeners = new Set<(event: VaultIndexChangeEvent) => void>();
  private editors: Readonly<Record<string, readonly string[]>> = {};
  private readonly editorListeners = new Set<() => void>();
  /**
   * The JSON document that reviseDocument hands to its callback, null until setShared has been
   * called.
   */
  private shares: Uint8Array | null = null;
  private readonly fileListeners = new Set<() => void>();

  constructor(paths: readonly string[]) {
    this.notes = paths.map(noteAt);
  }

  /** Another program adds a note. */
  add(path: string): void {
    this.notes = [...this.notes, noteAt(path)];
    this.tell();
  }

  /**
   * Without an argument the event says that the index changed but names no path. Given fields are
   * spread last and win: with folderStructureChanged set to true, indexChanged is still true.
   */
  tell(event: Partial<VaultIndexChangeEvent> = {}): void {
    const full = { paths: [], affectedTypes: [], changes: [], files: [], fullReset: false } as const;
    const flags = { assetIndexChanged: false, indexChanged: true, folderStructureChanged: false };
    for (const listener of this.listeners) listener({ ...full, ...flags, ...event });
  }

  /** Others write in notes, by their ids. */
  setEditors(editors: Readonly<Record<string, readonly string[]>>): void {
    this.editors = editors;
    for (const listener of this.editorListeners) listener();
  }

  /** The owner shares these folders with others. */
  setShared(folders: readonly string[]): void {
    // A folder is its own key, source path and name, so "a" becomes the root a with sourcePath "a"
    // and name "a".
    const roots = folders.map((sourcePath) => [sourcePath, { sourcePath, name: sourcePath, route: "shared" }]);
    const spaces = { share: { name: "Share", roots: Object.fromEntries(roots), people: {} } };
    this.shares = new TextEncoder().encode(JSON.stringify({ spaces }));
    for (const listener of this.fileListeners) listener();
  }

  /**
   * The cast through unknown turns off the type check, so a member that is lacking here shows only
   * when it is called. The functions are arrows and keep their this, so port can be spread into a
   * larger object.
   */
  readonly port = {
    workspacePolicy: PERSONAL_POLICY,
    getSubdirForType: (_type: string, wanted?: string | null) => wanted ?? "",
    listFiles: () => this.notes,
    listAssets: async () => [],
    listUnreadable: () => this.unreadable,
    listFolderTree: async (): Promise<FolderTreeNode> => {
      this.listings++;
      // The tree is flat: "a/b" lies directly under the root with its whole path as its name, not
      // inside "a".
      const children = this.folders.map((path) => ({ name: path, path, children: [], files: [] }));
      return { name: "", path: "", children, files: [] };
    },
    refreshFolderChildren: async () => ({ exists: true, changedPaths: [] }),
    findMoveConflicts: async () => [],
    findNotesTelling: async () => [],
    getFile: (key: string) => this.notes.find((note) => note.id === key || fileKeyOf(notePath(note)) === key) ?? null,
    onVaultChange: (listener: (event: VaultIndexChangeEvent) => void) => {
      this.listeners.add(listener);
      return () => this.listeners.delete(listener);
    },
    followFileOperations: (follower: FileFollower) => {
      this.followers.push(follower);
      return () => {};
    },
    // The path is ignored, so setShared reaches the listener whatever file it asked for.
    onVaultFileChange: (_: string, listener: () => void) => {
      this.fileListeners.add(listener);
      return () => this.fileListeners.delete(listener);
    },
    // Passes on the value of the callback alone. Nothing is written, and shares stays as it was.
    reviseDocument: async <T>(_: string, revise: DocumentReviser<T>) => (await revise(this.shares)).value,
    getOutgoingLinkTargets: async () => this.links,
    listNoteEditors: (id: string) => this.editors[id] ?? [],
    onNoteEditorsChange: (listener: () => void) => {
      this.editorListeners.add(listener);
      return () => this.editorListeners.delete(listener);
    },
    moveFiles: async (ids: readonly string[], folder: string) => {
      // Only subdir changes. A note "a/Deep" moved to "b" keeps the id "a/Deep", and no listener
      // hears of it until tell is called.
      this.notes = this.notes.map((note) => (ids.includes(note.id) ? { ...note, subdir: folder } : note));
      return [];
    },
  } as unknown as PanelVault;
}

/**
 * "a/Deep.md" gives the subdir "a", the title "Deep" and the id "a/Deep". The same lastModified
 * for each note leaves no order by time.
 */
function noteAt(path: string): NoteMeta {
  const { subdir, filename } = splitPath(path);
  const title = filename.replace(/\.md$/, "");
  return { id: joinPath(subdir, title), type: "note", title, subdir, filename, lastModified: 1 };
}
