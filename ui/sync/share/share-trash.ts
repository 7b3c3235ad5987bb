import { holding, isFlag, isText, isWhole, optional, orNull } from "../../../shared/account/checks";
import { isMarkdownPath, validateVaultRelativePath } from "../../../shared/fs/paths";
import { parseEmbedTarget } from "../../note/links/link-destinations";
import { decodeNoteText } from "../../note/text/decode-utf8";
import { type DeletedFile, SharedTrashError, type TrashedFile } from "../../records/sync/shared-trash";
import type { SyncStateStore } from "../../records/sync/state-store";
import { nameKeyOf } from "../../vault/data-layer/workspace/shown-files";
import { refusalOfSharedName } from "../../vault/fs/share-admission";
import { dependencyKeys } from "../../vault/references/dependency-keys";
import { extractReferences } from "../../vault/references/extract";
import { noteIdIn } from "../apply/note-identity";
import { canBeMarked } from "../apply/secrecy";
import type { SeenRevision, ShareRemote } from "./share-remote";
import { hasEarlierVersions } from "./shared-paths";

const KEY_PREFIX = "trash/";
export const TRASH_DAYS = 30;
const DAY_MS = 24 * 60 * 60_000;

const isTrashedFile = holding<TrashedFile>({
  rootScopeId: isText,
  file: isText,
  path: isText,
  deletedAt: isWhole,
  size: isWhole,
  isEarlierVersion: optional(isFlag),
  contentHash: optional(isText),
  noteId: optional(orNull(isText)),
  isPrivate: optional(isFlag),
});

export interface ShareTrashOptions {
  readonly state: SyncStateStore;
  readonly stateScope: string;
  now(): number;
  onError(error: unknown): void;
  remoteOf(rootScopeId: string): ShareRemote | undefined;
  /** Whether a deleted file is here again, or its owner's alone by now. */
  isReturned(file: TrashedFile): boolean;
  /** A deleted note is here again. What it showed may be its owner's by now, too. */
  onNoteReturned?(note: TrashedFile, text: Uint8Array): Promise<void>;
  /** Writes a file that is to be back. Fails if something is in its place, unless it is an earlier version of that. */
  bringBack(file: TrashedFile, bytes: Uint8Array): Promise<void>;
  onChange(): void;
}

/** The files that were deleted from a share. The server keeps them for a while; what there are, each device remembers. */
export class ShareTrash {
  private readonly files = new Map<string, TrashedFile>();
  /** One change after the other, behind what was stored before. */
  private changes: Promise<void>;

  constructor(private readonly options: ShareTrashOptions) {
    this.changes = this.load().catch(options.onError);
  }

  /** Takes up what a revision says of its file, with the id of the note that it was, if that is known. */
  see({ rootScopeId, pathToken, meta }: SeenRevision, noteId?: string | null): void {
    const { fileId: file, relativePath: path, trashedAt: deletedAt, originalSize: size, deleted, contentHash } = meta;
    // Whoever brings a file back writes it here: nothing may come that way that couldn't come otherwise.
    const isAllowed = validateVaultRelativePath(path) !== null && refusalOfSharedName(path) === null;
    const isInTrash = deletedAt !== undefined && !deleted && isAllowed;
    const earlier = meta.trashReason === "replaced" && hasEarlierVersions(path) && { isEarlierVersion: true };
    const what = { contentHash, ...earlier, ...(noteId !== undefined && { noteId }) };
    const ref = `${rootScopeId}/${pathToken}`;
    const isPrivate = this.files.get(ref)?.isPrivate && { isPrivate: true };
    const trashed = isInTrash ? { rootScopeId, file, path, deletedAt, size, ...what, ...isPrivate } : null;
    this.change(ref, trashed);
  }

  /** The one that was deleted last is the first. */
  async list(): Promise<readonly (TrashedFile & Pick<DeletedFile, "ref">)[]> {
    await this.changes;
    return [...this.files].map(([ref, file]) => ({ ...file, ref })).sort((a, b) => b.deletedAt - a.deletedAt);
  }

  async restore(ref: string): Promise<void> {
    const { file, remote } = await this.find(ref);
    const bytes = await this.read(file);
    if (!bytes) throw new SharedTrashError("trash-content-unavailable");
    await this.options.bringBack(file, bytes);
    // It is a new file now. Where that fails, the old one is in the list for another while.
    await remote.purge(file.file).then(() => this.change(ref, null), this.options.onError);
  }

  async purge(ref: string): Promise<void> {
    const { file, remote } = await this.find(ref);
    await remote.purge(file.file);
    this.change(ref, null);
  }

  /** Notes which deleted files are their owner's by now: those to which these texts of a private note lead. */
  async hideNamedIn(texts: readonly Uint8Array[], isPrivate: (file: TrashedFile) => Promise<boolean>): Promise<void> {
    const named = texts.map(namesReferredTo);
    for (const { ref, ...file } of await this.list()) {
      const isNamed = named.every((names) => names.has(nameKeyOf(file.path)));
      if (isNamed && canBeMarked(file.path) && (await isPrivate(file))) this.change(ref, { ...file, isPrivate: true });
    }
  }

  /** Deletes for good what has been there for long enough. */
  async purgeOld(): Promise<void> {
    const since = this.options.now() - TRASH_DAYS * DAY_MS;
    for (const { ref, deletedAt, rootScopeId, file } of await this.list()) {
      if (deletedAt >= since) continue;
      // The clock of whoever deleted it may be years behind. The server's counts, too.
      const head = await this.options.remoteOf(rootScopeId)?.trashedHeadOf(file);
      if (!head || head.createdAt < since) await this.purge(ref);
    }
  }

  /** The same for what is back, and for what its owner keeps private by now: nobody who comes later is to find it. */
  async purgeReturned(): Promise<void> {
    for (const { ref, ...file } of await this.list()) {
      const known = await this.withNoteId(ref, file);
      if (!this.options.isReturned(known)) continue;
      const text = isMarkdownPath(file.path) ? await this.read(file) : null;
      if (text) await this.options.onNoteReturned?.(known, text);
      // Its deletion may be on its way there. Or somebody else has taken it out of the trash meanwhile.
      const isThere = this.files.has(ref) && (await this.options.remoteOf(file.rootScopeId)?.purge(file.file));
      if (isThere) this.change(ref, null);
    }
  }

  /** Whoever joined after a note was deleted knows its id only from its text. */
  private async withNoteId(ref: string, file: TrashedFile): Promise<TrashedFile> {
    if (file.noteId !== undefined || !isMarkdownPath(file.path)) return file;
    const bytes = await this.read(file);
    const known = { ...file, noteId: bytes && noteIdIn(file.path, bytes) };
    if (this.files.has(ref)) this.change(ref, known);
    return known;
  }

  /** What a deleted file held; null if the server doesn't have it any more. */
  async read({ rootScopeId, file }: TrashedFile): Promise<Uint8Array | null> {
    const remote = this.options.remoteOf(rootScopeId);
    const head = await remote?.trashedHeadOf(file);
    return head ? remote!.contentOf(head) : null;
  }

  private async find(ref: string): Promise<{ readonly file: TrashedFile; readonly remote: ShareRemote }> {
    await this.changes;
    const file = this.files.get(ref);
    const remote = file && this.options.remoteOf(file.rootScopeId);
    if (!remote) throw new SharedTrashError("not-in-trash");
    return { file, remote };
  }

  private change(ref: string, file: TrashedFile | null): void {
    const { state, stateScope, onChange, onError } = this.options;
    const work = async () => {
      if (!file && !this.files.has(ref)) return;
      if (file) this.files.set(ref, file);
      else this.files.delete(ref);
      onChange();
      await state.write(stateScope, new Map([[KEY_PREFIX + ref, file ?? undefined]]));
    };
    this.changes = this.changes.then(work).catch(onError);
  }

  private async load(): Promise<void> {
    const { state, stateScope } = this.options;
    for await (const [key, value] of state.entries(stateScope, KEY_PREFIX)) {
      if (isTrashedFile(value)) this.files.set(key.slice(KEY_PREFIX.length), value);
    }
  }
}

/** The names of the files to which a note leads, as `nameKeyOf` has them. Nobody can tell any more where a deleted one was. */
function namesReferredTo(text: Uint8Array): ReadonlySet<string> {
  const { propertyFields = {}, ...found } = extractReferences("markdown", decodeNoteText(text));
  const source = { path: "", ownerPath: "", title: "", format: "markdown" } as const;
  const names = dependencyKeys({ source, revision: "", references: [], ...found });
  // A property may show a picture by its path alone.
  for (const value of Object.values(propertyFields).flat()) {
    if (typeof value === "string") names.add(nameKeyOf(parseEmbedTarget(value)?.target ?? value));
  }
  return names;
}
