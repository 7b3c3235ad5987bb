import { AsyncLocalStorage } from "node:async_hooks";
import type { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import type { VaultWatchEvent } from "../../shared/fs/types";
import type { NoteSessionLease } from "../../ui/note-session/lease";
import type { NoteSessionRegistry } from "../../ui/note-session/registry";
import type { ShareRefusal } from "../../ui/records/sync/share-refusals";
import type { ReplacedFile, SharedBodyAccess, SyncedPathChange, SyncedVault } from "../../ui/records/sync/synced-vault";
import type { PathMove } from "../../ui/records/workspace/navigation-paths";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import type { DataLayerInternals } from "../../ui/vault/data-layer/internals";
import type { KnownFile, SharingOperations } from "../../ui/vault/data-layer/operations/sharing";
import { shareAdmissionContext } from "../../ui/vault/data-layer/workspace/share-publication";
import { classifyVaultPath } from "../../ui/vault/fs/classification";
import { admitShareContent, ShareAdmissionError } from "../../ui/vault/fs/share-admission";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { notePath } from "../../ui/vault/index/path-rules";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import { createWorkspaceWatcher } from "../../ui/vault/index/workspace-watcher";
import { createNoteEditors, OpenNote } from "./note-editor";

/** Some notes of the model never get an id, and others are copied with theirs. They travel all the same. */
const IDENTITY_REFUSALS: readonly ShareRefusal[] = [
  "missing-note-identity",
  "duplicate-note-identity",
  "note-identity-changed",
];

/** Copies of a note with this wait, as they do in the application. */
export const COPIES_WAIT = "copies wait\n";

/** A file with this isn't what its name says. */
export const HALF = "half of it\n";

interface OpenVault {
  readonly data: DataLayerInternals;
  readonly editors: NoteSessionRegistry;
}

/** The vault as the application has it open: with its index, its History, and notes in which somebody types. */
export class IndexedVault implements SyncedVault {
  private readonly opened: Promise<OpenVault>;
  private data: DataLayerInternals | null = null;
  private tell: (event: VaultWatchEvent) => void = () => {};
  /** What sync asks of the application also ends with the application's process. */
  private readonly inOwnProcess = AsyncLocalStorage.snapshot();

  constructor(
    readonly fs: MemoryVaultFs,
    private readonly now: () => number,
    /** Gives no two notes the same, on whatever device. */
    private readonly createId: () => string,
  ) {
    this.opened = this.open();
  }

  async inTurn<T>(
    paths: readonly string[],
    work: (open: ReadonlyMap<string, SharedBodyAccess>) => Promise<T>,
  ): Promise<T> {
    return this.do((data) => data.inFileTurns(paths, work));
  }

  async keep(file: ReplacedFile): Promise<void> {
    await this.do((data) => data.preserveSyncPreimage(file));
  }

  isOwnWrite(noteId: string, modifiedAt: number): boolean {
    return this.data?.isOwnWrite(noteId, modifiedAt) ?? false;
  }

  async placeOf(noteId: string): Promise<string | null> {
    const note = (await this.opened).data.getFile(noteId);
    return note && notePath(note);
  }

  async changed(changes: readonly SyncedPathChange[]): Promise<void> {
    await this.do((data) => data.applySyncedPathChanges(changes));
  }

  async planMove(
    move: PathMove,
    sources: readonly string[],
    _?: readonly string[],
    others?: ReadonlyMap<string, string>,
  ): Promise<() => Promise<void>> {
    return this.do((data) => data.planMoveIn([move], sources, others));
  }

  /** Why a file may not go to the others in these folders, as the index knows it. */
  async refusalOf(
    path: string,
    bytes: Uint8Array,
    folders: readonly string[],
    known: KnownFile,
  ): Promise<ShareRefusal | null> {
    // Another program is still writing it.
    const text = new TextDecoder().decode(bytes);
    if (text === HALF) return "mime-mismatch";
    return this.do(async (data) => {
      // The model's pictures are words.
      const isPicture = /\.(?:png|jpg|json)$/.test(path) && classifyVaultPath(path).category === "ordinary-asset";
      const content = isPicture ? bytes.length : bytes;
      const refusal = await admitShareContent(shareAdmissionContext(data, folders, known), path, content).then(
        () => null,
        (error: unknown) => {
          if (error instanceof ShareAdmissionError) return error.code;
          throw error;
        },
      );
      const isExcused = refusal !== null && IDENTITY_REFUSALS.includes(refusal) && !text.includes(COPIES_WAIT);
      return isExcused ? null : refusal;
    });
  }

  filesShownIn: SharingOperations["filesShownIn"] = (...note) => this.do((data) => data.filesShownIn(...note));

  isSecretFile: SharingOperations["isSecretFile"] = (...file) => this.do((data) => data.isSecretFile(...file));

  /** The watcher tells of a file. */
  async fileChanged(path: string): Promise<void> {
    // It knows by itself what became of the file, also while the storage fails.
    const look = (): ReturnType<MemoryVaultFs["stat"]> => this.fs.stat(path).catch(look);
    this.tell({ type: (await look()) ? "modified" : "deleted", path });
  }

  /** Somebody types a line into an open note. Resolves once it is saved; false when the note can't be opened. */
  type(path: string, line: string): Promise<boolean> {
    return this.inEditor(path, async (note) => {
      const { body } = note.getCurrent();
      const at = body.indexOf("\n") + 1;
      note.replaceRange(at, at, line);
      await passed(3000);
    });
  }

  /** They type letter by letter before these words, and leave the note open for a while. */
  typeBefore(path: string, words: string, text: string): Promise<boolean> {
    return this.inEditor(path, async (note) => {
      for (const letter of text) {
        const at = note.getCurrent().body.indexOf(words);
        if (letter === "\b") note.replaceRange(at - 1, at, "");
        else note.replaceRange(at, at, letter);
        await passed(70);
      }
      await passed(20_000);
    });
  }

  private async inEditor(path: string, work: (note: NoteSessionLease) => Promise<void>): Promise<boolean> {
    const { data, editors } = await this.opened;
    const key = data.index.getFileKey(path);
    if (key === null) return false;
    const note = await editors.acquire(new OpenNote(data, key));
    try {
      await work(note);
      await note.flushPersistence();
      return true;
    } finally {
      await note.release();
    }
  }

  private async do<T>(work: (data: DataLayerInternals) => Promise<T>): Promise<T> {
    const { data } = await this.opened;
    return this.inOwnProcess(() => work(data));
  }

  private async open(): Promise<OpenVault> {
    for (;;) {
      try {
        const { fs, now, createId } = this;
        const index = createVaultIndex({
          now,
          resolveWikilink: (source, target) => data._resolveLinkedFile(source, target),
        });
        const watcher = {
          subscribe: (_: string, listener: (event: VaultWatchEvent) => void) => {
            this.tell = listener;
            return () => {};
          },
        };
        const observer = createWorkspaceWatcher({ fs, index, watcher, now });
        const data: DataLayerInternals = createDataLayerInternals({
          ...{ fs, now, index, observer, createId },
          history: new VersionHistory(fs, { now }),
          idOfFile: async () => null,
        });
        await data.init();
        this.data = data;
        return { data, editors: createNoteEditors(data, now) };
      } catch {
        // The storage fails. People start once more.
      }
    }
  }
}

function passed(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
