import { nextTurn } from "../../../shared/fs/next-turn";
import { fileNameOf, folderOf } from "../../../shared/fs/paths";
import { inSlices, SHORT_SLICE_MS, Slices } from "../../../shared/slices";
import { declaredTypeOfMeta } from "../../note/types/type-names";
import type { SavedViewRecord } from "../../records/search/saved-views";
import { TitleEntries } from "../../search/title-entries";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { changedAt } from "../../vault/index/changed-at";
import type { VaultIndexChangeEvent } from "../../vault/index/changes";
import { keyedChangesOf } from "../../vault/index/file-changes";
import type { FolderTreeNode } from "../../vault/index/listings";
import type { NoteMeta } from "../../vault/index/records";
import type { QuickOpenEntry } from "./entries";

/** The vault, as far as Quick Open reads it. */
export type QuickOpenVault = Pick<VaultDataLayer, "listFiles" | "onVaultChange"> & {
  listFolderTree?(): Promise<FolderTreeNode>;
  listAssets?(): Promise<readonly QuickOpenAsset[]>;
  listSavedViews?(): Promise<readonly Pick<SavedViewRecord, "id" | "name">[]>;
  onSavedViewsChange?(listener: () => void): () => void;
};

export interface QuickOpenAsset {
  readonly path: string;
  readonly subdir: string;
  readonly filename: string;
  readonly title?: string;
}

/** A favourite. That of a note has the note's id. */
export interface QuickOpenFavourite {
  readonly id: string;
  /** "file" for a note, also when absent, or "session" or "asset". */
  readonly kind?: string;
  readonly displayName?: string | null;
}

export interface QuickOpenFavourites {
  getFavourites(): { readonly items: readonly QuickOpenFavourite[] };
  onFavouritesChange(listener: () => void): () => void;
}

/** Runs work when the window has nothing else to do; the answer calls it off. */
export type WhenIdle = (work: () => void) => () => void;

const requestIdle: WhenIdle = (work) => {
  const handle = requestIdleCallback(work);
  return () => cancelIdleCallback(handle);
};

const NOTES_AT_ONCE = 250;
/** Enough for a vault of some thousand notes. */
const STEPS_AT_ONCE = 24;
/** What somebody looks for without a word is among these, or quicker found by one. */
const MAX_LAST_CHANGED = 50;

/** Many notes that come one after the other are shown together. */
const CHANGE_DELAY_MS = 150;

/** Keeps the entries of one vault. Most of the work is done before somebody opens the list. */
export class VaultEntries {
  readonly entries = new TitleEntries<QuickOpenEntry>();
  private favouriteOfNote: ReadonlyMap<string, QuickOpenFavourite> = new Map();
  /** Reads all notes, a part with each step. */
  private reading: Generator<void, void> | null = null;
  private notesAreStale = true;
  private favouritesAreStale = true;
  private callOffIdle = () => {};
  private changeTimer: ReturnType<typeof setTimeout> | undefined;
  private rest: Promise<void> | null = null;
  private readonly endings: (() => void)[];
  private disposed = false;
  private readonly awaited = new Set<string>(OTHERS);
  private newest: readonly QuickOpenEntry[] | null = null;

  constructor(
    private readonly vault: QuickOpenVault,
    private readonly favourites: QuickOpenFavourites | undefined,
    /** There are other entries than before: the vault changed, or more of it was read from the disk. */
    private readonly onArrival: () => void,
    private readonly whenIdle: WhenIdle = requestIdle,
  ) {
    this.endings = [
      vault.onVaultChange((event) => this.changed(event)),
      favourites?.onFavouritesChange(() => {
        this.favouritesAreStale = true;
        this.newest = null;
      }) ?? (() => {}),
      vault.onSavedViewsChange?.(() => void this.load("saved-view:")) ?? (() => {}),
    ];
    for (const kind of OTHERS) void this.load(kind);
    this.prepareSoon();
  }

  /** Takes in what changed since the last call. */
  refresh(): TitleEntries<QuickOpenEntry> {
    while (this.readSome());
    return this.entries;
  }

  /** The notes that were changed last, newest first. */
  lastChanged(): readonly QuickOpenEntry[] {
    if (!this.newest) {
      const favourites = this.readFavourites();
      const notes = newestOf(this.vault.listFiles(), MAX_LAST_CHANGED);
      this.newest = notes.map((meta) => noteEntry(meta, favourites.get(meta.id)));
    }
    return this.newest;
  }

  /** Null when nearly all of the vault is here. Otherwise settles when it is. */
  readRest(): Promise<void> | null {
    for (let step = 0; !this.rest && step < STEPS_AT_ONCE; step += 1) if (!this.readSome()) return null;
    this.rest ??= inSlices(this.readInSteps()).finally(() => {
      this.rest = null;
    });
    return this.rest;
  }

  /** The vault has just opened, and not all of it has been read from the disk. */
  get isArriving(): boolean {
    return this.awaited.size > 0;
  }

  dispose(): void {
    this.disposed = true;
    this.callOffIdle();
    clearTimeout(this.changeTimer);
    for (const end of this.endings) end();
  }

  private changed(event: VaultIndexChangeEvent): void {
    const { fullReset, folderStructureChanged, assetIndexChanged } = event;
    this.newest = null;
    // A reading that is under way holds older records: it begins again, and passes over what it has.
    if (fullReset || this.reading) this.notesAreStale = true;
    let isOther = this.notesAreStale;
    if (!this.notesAreStale) {
      for (const { kind, id, meta } of keyedChangesOf(event)) {
        const isGone = kind === "deleted" || !meta;
        if (isGone ? this.entries.remove(id) : this.putNote(meta)) isOther = true;
      }
    }
    if (isOther) this.tellSoon();
    if (folderStructureChanged || fullReset) void this.load("folder:");
    if (assetIndexChanged || fullReset) void this.load("asset:");
    if (this.notesAreStale) this.prepareSoon();
  }

  private tellSoon(): void {
    this.changeTimer ??= setTimeout(() => {
      this.changeTimer = undefined;
      this.onArrival();
    }, CHANGE_DELAY_MS);
  }

  private prepareSoon(): void {
    this.callOffIdle();
    this.callOffIdle = this.whenIdle(() => {
      const slices = new Slices(SHORT_SLICE_MS);
      while (this.readSome() || this.entries.sortSome()) if (slices.due()) return this.prepareSoon();
    });
  }

  private *readInSteps(): Generator<void, void> {
    while (this.readSome()) yield;
    yield* this.entries.readyTexts();
  }

  /** Reads a part of what is left to read; false when everything is there. */
  private readSome(): boolean {
    if (this.notesAreStale || this.favouritesAreStale) {
      this.notesAreStale = false;
      this.favouritesAreStale = false;
      this.reading = this.readNotes();
    }
    if (this.reading) {
      if (this.reading.next().done) this.reading = null;
      return true;
    }
    return false;
  }

  private *readNotes(): Generator<void, void> {
    const items = this.favourites?.getFavourites().items ?? [];
    const sessions = items.filter(({ kind }) => kind === "session");
    this.favouriteOfNote = this.readFavourites();
    const notes = this.vault.listFiles();
    const known = [...this.entries.keys()].filter((key) => !OTHERS.some((kind) => key.startsWith(kind)));
    if (known.length > 0) {
      const current = new Set([...notes.map(({ id }) => id), ...sessions.map(({ id }) => `session:${id}`)]);
      for (const key of known) if (!current.has(key)) this.entries.remove(key);
    }
    for (const { id, displayName } of sessions) {
      this.entries.put(`session:${id}`, {
        id,
        title: displayName || "Untitled Session",
        type: "session",
        typeLabel: "Session",
        target: { kind: "session", favouriteId: id },
      });
    }
    for (let from = 0; from < notes.length; from += NOTES_AT_ONCE) {
      yield;
      for (const meta of notes.slice(from, from + NOTES_AT_ONCE)) this.putNote(meta);
    }
  }

  /** True when a row shows something else by it. */
  private putNote(meta: NoteMeta): boolean {
    const entry = noteEntry(meta, this.favouriteOfNote.get(meta.id));
    const known = this.entries.get(meta.id);
    // Most changes of a note change nothing that a row shows.
    const isOther = !known || ROW_FIELDS.some((field) => known[field] !== entry[field]);
    if (isOther) this.entries.put(meta.id, entry);
    return isOther;
  }

  private readFavourites(): ReadonlyMap<string, QuickOpenFavourite> {
    const items = this.favourites?.getFavourites().items ?? [];
    return new Map(items.filter(({ kind = "file" }) => kind === "file").map((item) => [item.id, item]));
  }

  private async load(kind: OtherKind): Promise<void> {
    // Much else begins in the turn in which a vault opens.
    await nextTurn();
    const entries = await this.read(kind).catch(() => null);
    if (!this.disposed) this.arrived(kind, entries);
  }

  private async read(kind: OtherKind): Promise<readonly QuickOpenEntry[] | undefined> {
    switch (kind) {
      case "folder:": {
        const tree = await this.vault.listFolderTree?.();
        return tree && folderEntries(tree);
      }
      case "asset:":
        return (await this.vault.listAssets?.())?.flatMap(assetEntry);
      case "saved-view:":
        return (await this.vault.listSavedViews?.())?.map(savedViewEntry);
    }
  }

  private arrived(prefix: string, entries: readonly QuickOpenEntry[] | null | undefined): void {
    this.awaited.delete(prefix);
    if (entries) this.replace(prefix, entries);
    this.onArrival();
  }

  private replace(prefix: string, entries: readonly QuickOpenEntry[]): void {
    const next = new Map(entries.map((entry) => [entry.id ?? `${prefix}${entry.subdir}/${entry.filename}`, entry]));
    for (const key of [...this.entries.keys()]) {
      if (key.startsWith(prefix) && !next.has(key)) this.entries.remove(key);
    }
    for (const [key, entry] of next) if (this.entries.get(key)?.title !== entry.title) this.entries.put(key, entry);
  }
}

/** What the vault has besides notes and sessions, by the beginning of its entries' keys. */
const OTHERS = ["folder:", "asset:", "saved-view:"] as const;
type OtherKind = (typeof OTHERS)[number];

function newestOf(notes: readonly NoteMeta[], count: number): NoteMeta[] {
  const newest: { readonly meta: NoteMeta; readonly at: string }[] = [];
  let oldest = { text: "", time: 0 };
  for (const meta of notes) {
    const { updated, lastModified } = meta;
    // Most notes of a large vault are older, which needs no reading of dates.
    if (updated ? updated <= oldest.text : (lastModified ?? 0) <= oldest.time) continue;
    const at = changedAt(meta);
    const place = newest.findIndex((other) => other.at < at);
    newest.splice(place < 0 ? newest.length : place, 0, { meta, at });
    if (newest.length <= count) continue;
    newest.pop();
    const text = newest[count - 1]!.at;
    oldest = { text, time: Date.parse(text) };
  }
  return newest.map(({ meta }) => meta);
}

const ROW_FIELDS = ["title", "tooltip", "subdir", "filename", "type", "isFavourite"] as const;

function noteEntry(meta: NoteMeta, favourite: QuickOpenFavourite | undefined): QuickOpenEntry {
  const { id, subdir, filename } = meta;
  const type = declaredTypeOfMeta(meta);
  const title = meta.title || "Untitled";
  const entry: QuickOpenEntry = { id, type, subdir, filename, title, target: { kind: "note", noteId: id } };
  if (!favourite) return entry;
  const shown = favourite.displayName || title;
  return {
    ...entry,
    title: shown,
    ...(shown !== title && { tooltip: title }),
    typeLabel: "Favourite",
    isFavourite: true,
    target: { kind: "favourite", favouriteId: favourite.id },
  };
}

/** Files with a page of their own. Canvases and drawings are among them as long as no note stands for them. */
const FILE_TYPES = [
  { ending: /\.pdf$/i, type: "pdf", typeLabel: "PDF" },
  { ending: /\.canvas\.json$/i, type: "canvas", typeLabel: "Canvas" },
  { ending: /\.excalidraw$/i, type: "drawing", typeLabel: "Drawing" },
] as const;

function assetEntry({ path, subdir, filename, title }: QuickOpenAsset): readonly QuickOpenEntry[] {
  const found = FILE_TYPES.find(({ ending }) => ending.test(path));
  if (!found) return [];
  const { type, typeLabel } = found;
  const target = { kind: "asset", path } as const;
  return [{ id: `asset:${path}`, title: title || filename, type, typeLabel, subdir, filename, target }];
}

function savedViewEntry({ id, name }: Pick<SavedViewRecord, "id" | "name">): QuickOpenEntry {
  const target = { kind: "saved-view", savedViewId: id } as const;
  return { id: `saved-view:${id}`, title: name, type: "saved-view", typeLabel: "Saved View", target };
}

/** All folders below the root, parents first. Hidden ones are the application's and other programs' own. */
function folderEntries(node: FolderTreeNode): QuickOpenEntry[] {
  return node.children.flatMap((folder) => {
    const { path } = folder;
    const title = folder.name || fileNameOf(path);
    if (title.startsWith(".")) return [];
    const entry: QuickOpenEntry = {
      id: `folder:${path}`,
      title,
      type: "folder",
      typeLabel: "Folder",
      subdir: folderOf(path),
      target: { kind: "folder", path },
    };
    return [entry, ...folderEntries(folder)];
  });
}
