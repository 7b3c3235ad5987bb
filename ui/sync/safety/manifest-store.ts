import { fileNameOf, folderOf } from "../../../shared/fs/paths";
import { compareText } from "../../../shared/json/values";
import { Slices } from "../../../shared/slices";
import { IdBuckets } from "../../note/id-buckets";
import { STATE_KEYS } from "../../records/sync/constants";
import type {
  ManifestEntry,
  ManifestStore,
  ManifestSummary,
  ServerHead,
  SyncRecordsChange,
} from "../../records/sync/manifest";
import { type FileOutboxEntry, isRefusedForGood } from "../../records/sync/outbox";
import type { SyncStateStore } from "../../records/sync/state-store";
import { JointChange } from "./joint-change";
import {
  type ClashingEntry,
  isClashing,
  isDirty,
  isManifestEntry,
  isNewer,
  isOutboxEntry,
  isServerHead,
  lastHashOf,
} from "./manifest-entry";

/** Sealed contents that are held in memory, since most leave as soon as they are stored. */
const RECENT_BYTES = 8 * 1024 * 1024;

/** Keeps manifest and outbox of one vault in the state of this device. */
export class StoredManifest implements ManifestStore {
  private readonly files = new Map<string, ManifestEntry>();
  private readonly byPath = new Map<string, string>();
  private readonly byServerPath = new Map<string, string>();
  private readonly byNoteId = new IdBuckets<string>();
  private readonly byContent = new IdBuckets<string>();
  /** Only files without an id of which the last version is kept. */
  private readonly byName = new IdBuckets<string>();
  /** The same by the numbers that the storage has for them. */
  private readonly byInode = new IdBuckets<number>();
  /** Only those that no file's entry names: half as many records are read at each start. */
  private readonly otherHeads = new Map<string, ServerHead>();
  private readonly outgoingFiles = new Map<string, FileOutboxEntry>();
  private readonly recentContents = new Map<string, Uint8Array>();
  private readonly conflicted = new Set<string>();
  private readonly listeners = new Set<(change: SyncRecordsChange) => void>();
  private dirtyCount = 0;
  private lastSeq = 0;
  private writing: Promise<void> = Promise.resolve();
  /** The last change that waits for those before it. What comes meanwhile goes along. */
  private waiting: { readonly change: JointChange; readonly written: Promise<void> } | null = null;

  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    /** Awaited before a file is forgotten, or isn't here any more, about whose values somebody is still asked. */
    private readonly passOn?: (entry: ClashingEntry) => Promise<void>,
  ) {}

  async hydrate(onProgress?: (completed: number) => void): Promise<{ readonly dropped: number }> {
    await this.writing;
    const { files, byPath, byServerPath, byNoteId, byContent, byName, otherHeads, outgoingFiles } = this;
    const all = [files, byPath, byServerPath, byNoteId, byContent, byName, otherHeads, outgoingFiles];
    for (const records of all) records.clear();
    this.recentContents.clear();
    this.conflicted.clear();
    this.dirtyCount = 0;
    const broken = new Map<string, undefined>();
    let completed = 0;
    const slices = new Slices();
    const read = async <T>(
      prefix: string,
      isRecord: (value: unknown) => value is T,
      keyOf: (record: T) => string,
      take: (record: T) => void,
    ) => {
      for await (const [key, value] of this.state.entries(this.scope, prefix)) {
        if (isRecord(value) && keyOf(value) === key.slice(prefix.length)) take(value);
        else broken.set(key, undefined);
        completed += 1;
        if (!slices.due()) continue;
        onProgress?.(completed);
        await slices.rest();
      }
    };
    await read(
      STATE_KEYS.file,
      isManifestEntry,
      ({ file }) => file,
      (entry) => this.setFile(entry.file, entry),
    );
    await read(
      STATE_KEYS.head,
      isServerHead,
      ({ path }) => path,
      (head) => otherHeads.set(head.path, head),
    );
    const outgoing: FileOutboxEntry[] = [];
    await read(
      STATE_KEYS.outbox,
      isOutboxEntry,
      ({ file }) => file,
      (entry) => outgoing.push(entry),
    );
    for (const entry of outgoing.sort((a, b) => a.clientSeq - b.clientSeq)) this.outgoingFiles.set(entry.file, entry);
    const stored = await this.state.get(this.scope, STATE_KEYS.nextSequence);
    this.lastSeq = Number.isSafeInteger(stored) ? (stored as number) : 0;
    for (const { clientSeq } of this.outgoingFiles.values()) this.lastSeq = Math.max(this.lastSeq, clientSeq);
    // One broken record must not fail every start. What it said is found out anew.
    await this.state.write(this.scope, broken);
    return { dropped: broken.size };
  }

  get(file: string): ManifestEntry | undefined {
    return this.files.get(file);
  }

  at(path: string): ManifestEntry | undefined {
    const file = this.byPath.get(path);
    return file === undefined ? undefined : this.files.get(file);
  }

  /** The files that are the note with this id, or were it when they were here last. */
  withNoteId(noteId: string | null): Iterable<ManifestEntry> {
    return this.filesIn(this.byNoteId, noteId);
  }

  /** The files with bytes of this hash, also those that had them when they were here last. */
  withContent(hash: string | null): Iterable<ManifestEntry> {
    return this.filesIn(this.byContent, hash);
  }

  /** The texts without an id that have this name in any folder, or had it on the server. */
  withName(name: string): Iterable<ManifestEntry> {
    return this.filesIn(this.byName, name);
  }

  /** The same that the storage calls by this number, or did when they were here last. */
  withInode(inode: number | undefined): Iterable<ManifestEntry> {
    return this.filesIn(this.byInode, inode ?? null);
  }

  /** Whether a note lies here, or a file with this content if it isn't a note with an id. */
  hasLike(
    noteId: string | null,
    contentHash: string | null,
    isMeant: (entry: ManifestEntry) => boolean = () => true,
  ): boolean {
    if (noteId !== null) return [...this.withNoteId(noteId)].some(({ path }) => path !== null);
    // One that is only about to be written has no content yet.
    for (const entry of this.withContent(contentHash)) {
      if (entry.contentHash === contentHash && isMeant(entry)) return true;
    }
    return false;
  }

  private *filesIn<Trait>(index: IdBuckets<Trait>, trait: Trait | null): Iterable<ManifestEntry> {
    for (const file of trait === null ? [] : index.ids(trait)) {
      // It may have gone while somebody looked at the one before.
      const entry = this.files.get(file);
      if (entry) yield entry;
    }
  }

  head(path: string): ServerHead | undefined {
    const entry = this.files.get(this.byServerPath.get(path) ?? "");
    const other = this.otherHeads.get(path);
    if (!entry?.serverRevId || (other && isNewer(other.revId, entry.serverRevId))) return other;
    return { path, revId: entry.serverRevId, file: entry.file };
  }

  outgoing(file: string): FileOutboxEntry | undefined {
    return this.outgoingFiles.get(file);
  }

  async sealedContent(file: string): Promise<Uint8Array | Blob | null> {
    const recent = this.recentContents.get(file);
    if (recent) return recent;
    const content = await this.state.get(this.scope, STATE_KEYS.sealed + file);
    return content instanceof Uint8Array || content instanceof Blob ? content : null;
  }

  entries(): Iterable<ManifestEntry> {
    return this.files.values();
  }

  *heads(): Iterable<ServerHead> {
    for (const path of new Set([...this.byServerPath.keys(), ...this.otherHeads.keys()])) {
      const head = this.head(path);
      if (head) yield head;
    }
  }

  outbox(): Iterable<FileOutboxEntry> {
    return this.outgoingFiles.values();
  }

  /** How many files the server has, as far as this device knows. */
  get serverSize(): number {
    return this.byServerPath.size;
  }

  get outboxSize(): number {
    return this.outgoingFiles.size;
  }

  nextClientSeq(): number {
    this.lastSeq += 1;
    return this.lastSeq;
  }

  summary(): ManifestSummary {
    const conflicts = [...this.conflicted].map((file) => this.files.get(file)!);
    return {
      dirtyCount: this.dirtyCount,
      conflicts: conflicts.sort((a, b) => compareText(a.path ?? a.serverPath ?? "", b.path ?? b.serverPath ?? "")),
    };
  }

  write(wanted: SyncRecordsChange | (() => SyncRecordsChange)): Promise<void> {
    if (typeof wanted === "function") {
      this.waiting = null;
      return this.writeAfterOthers(wanted);
    }
    if (this.waiting?.change.add(wanted)) return this.waiting.written;
    const change = new JointChange();
    change.add(wanted);
    const written = this.writeAfterOthers(() => {
      if (this.waiting?.change === change) this.waiting = null;
      return change;
    });
    this.waiting = { change, written };
    return written;
  }

  private writeAfterOthers(changeNow: () => SyncRecordsChange): Promise<void> {
    const written = this.writing.then(async () => {
      const change = changeNow();
      for (const entry of this.passOn ? this.unanswered(change) : []) await this.passOn!(entry);
      const heads = this.otherHeadsAfter(change);
      await this.state.write(this.scope, this.recordsOf(change, heads));
      this.take(change, heads);
      for (const listener of [...this.listeners]) listener(change);
    });
    this.writing = written.catch(() => {});
    return written;
  }

  onChange(listener: (change: SyncRecordsChange) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private unanswered({ files = new Map() }: SyncRecordsChange): readonly ClashingEntry[] {
    const asked = new Set(present(files).map(({ clashes }) => clashes?.id));
    return [...files].flatMap(([file, next]) => {
      const entry = this.files.get(file);
      // Under another number, it may be the same question.
      const isGone = !next?.clashes && (next?.path ?? null) === null;
      return entry && isClashing(entry) && isGone && !asked.has(entry.clashes.id) ? [entry] : [];
    });
  }

  /** The changed heads, undefined for those that the entry of their file names from now on. */
  private otherHeadsAfter({ files, heads = new Map() }: SyncRecordsChange): Map<string, ServerHead | undefined> {
    const accepted = new Map<string, string>();
    for (const { serverPath, serverRevId } of present(files)) {
      if (serverPath !== null && serverRevId !== null) accepted.set(serverPath, serverRevId);
    }
    const changed = new Map<string, ServerHead | undefined>();
    for (const path of [...heads.keys(), ...accepted.keys()]) {
      const head = heads.get(path) ?? this.otherHeads.get(path);
      const file = this.byServerPath.get(path);
      const revId =
        accepted.get(path) ?? (file !== undefined && !files?.has(file) && this.files.get(file)?.serverRevId);
      if (head) changed.set(path, revId && !isNewer(head.revId, revId) ? undefined : head);
    }
    return changed;
  }

  private recordsOf(
    { files, outbox, sealed, others }: SyncRecordsChange,
    heads: ReadonlyMap<string, ServerHead | undefined>,
  ): Map<string, unknown> {
    const records = new Map<string, unknown>(others);
    for (const [file, entry] of files ?? []) records.set(STATE_KEYS.file + file, entry ?? undefined);
    for (const [path, head] of heads) records.set(STATE_KEYS.head + path, head);
    for (const [file, entry] of outbox ?? []) {
      records.set(STATE_KEYS.outbox + file, entry ?? undefined);
      const hasContent = entry?.kind === "put" && (!entry.deleted || entry.trashed) && !isRefusedForGood(entry);
      if (!hasContent) records.set(STATE_KEYS.sealed + file, undefined);
      // Numbers must not come twice, also when their entries are gone by the next start.
      if (entry) records.set(STATE_KEYS.nextSequence, this.lastSeq);
    }
    for (const [file, content] of sealed ?? []) records.set(STATE_KEYS.sealed + file, content);
    return records;
  }

  private take({ files, outbox, sealed }: SyncRecordsChange, heads: ReadonlyMap<string, ServerHead | undefined>): void {
    for (const [file, entry] of files ?? []) this.setFile(file, entry);
    for (const [path, head] of heads) {
      if (head) this.otherHeads.set(path, head);
      else this.otherHeads.delete(path);
    }
    for (const [file, entry] of outbox ?? []) {
      // A new version goes to the end, and one that was only tried keeps its place.
      if (this.outgoingFiles.get(file)?.clientSeq !== entry?.clientSeq) {
        this.outgoingFiles.delete(file);
        this.recentContents.delete(file);
      }
      if (entry) this.outgoingFiles.set(file, entry);
    }
    let room = RECENT_BYTES;
    for (const { length } of sealed ? this.recentContents.values() : []) room -= length;
    for (const [file, content] of sealed ?? []) {
      if (!(content instanceof Uint8Array)) continue;
      room -= content.length;
      if (room >= 0) this.recentContents.set(file, content);
    }
  }

  private setFile(file: string, entry: ManifestEntry | null): void {
    const old = this.files.get(file);
    this.dirtyCount += Number(entry !== null && isDirty(entry)) - Number(old !== undefined && isDirty(old));
    if (entry?.conflict) this.conflicted.add(file);
    else this.conflicted.delete(file);
    if (entry) this.files.set(file, entry);
    else this.files.delete(file);
    movePlace(this.byPath, file, old?.path, entry?.path);
    movePlace(this.byServerPath, file, old?.serverPath, entry?.serverPath);
    moveTrait(this.byNoteId, file, old?.noteId, entry?.noteId);
    moveTrait(this.byContent, file, old && lastHashOf(old), entry && lastHashOf(entry));
    moveTrait(this.byName, file, old && nameOfText(old), entry && nameOfText(entry));
    moveTrait(this.byInode, file, old && inodeOfText(old), entry && inodeOfText(entry));
  }
}

function nameOfText({ path, serverPath, noteId, baseBytesRef }: ManifestEntry): string | null {
  const place = path ?? serverPath;
  return place !== null && noteId === null && baseBytesRef !== null ? fileNameOf(place) : null;
}

function inodeOfText(entry: ManifestEntry): number | undefined {
  return nameOfText(entry) === null ? undefined : entry.inode;
}

function movePlace(
  places: Map<string, string>,
  file: string,
  from: string | null | undefined,
  to: string | null | undefined,
): void {
  // Another file may have taken the old place in the same change.
  if (from != null && places.get(from) === file) places.delete(from);
  if (to != null) places.set(to, file);
}

/** Several files can have one trait. */
function moveTrait<Trait>(
  files: IdBuckets<Trait>,
  file: string,
  from: Trait | null | undefined,
  to: Trait | null | undefined,
): void {
  if (from === to) return;
  if (from != null) files.delete(from, file);
  if (to != null) files.add(to, file);
}

function present<T>(records: ReadonlyMap<string, T | null> | undefined): T[] {
  return [...(records?.values() ?? [])].filter((record) => record !== null);
}

/** The file that lies where one of this path's folders is to be. Null when there is none. */
export function fileAbove(manifest: Pick<ManifestStore, "at">, path: string): string | null {
  for (let folder = folderOf(path); folder !== ""; folder = folderOf(folder)) {
    if (manifest.at(folder)) return folder;
  }
  return null;
}
