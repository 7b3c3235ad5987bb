import { isInFolder, validateVaultRelativePath } from "../../../shared/fs/paths";
import { Slices } from "../../../shared/slices";
import type { SyncConflictRecord } from "../../records/sync/conflict";
import { MAX_SEALED, SHORT_BYTES } from "../../records/sync/constants";
import type { ManifestEntry, ManifestStore, ServerHead, SyncRecordsChange } from "../../records/sync/manifest";
import { areAlike } from "../../records/sync/path-kinds";
import { noteBeside } from "../../vault/fs/classification";
import { hasOpenValues, isDirty, isLeftover } from "../safety/manifest-entry";

/** Which files have something to send or to settle, without a look at all of them. */
export class Worklist {
  /** By the file's number, in the order in which they changed. */
  readonly dirty = new Set<string>();
  /** Those of the dirty that are only so until what the server has of them is written. */
  readonly arriving = new Set<string>();
  /** Those of the dirty that are to be deleted on the server, but for those that somebody has deleted in a window. */
  readonly gone = new Set<string>();
  /** They have names that not every device can store, and would be sent if they hadn't. */
  readonly unportable = new Set<string>();
  /** Another file has their place on the server. Their own revisions tell where they are now. */
  readonly homeless = new Set<string>();
  /** Conflicts that are none any more: the file came to be what the server has, or was deleted here and is back. */
  readonly agreed = new Set<string>();
  /** Those of the files that this device couldn't give their names whose names may have become free. */
  readonly renamable = new Set<string>();
  /** Files of others that aren't here at all, because others here have their names. */
  readonly absent = new Set<string>();
  /** Deleted elsewhere, and here from an older copy of the folder. Somebody is to say whether they stay. */
  readonly leftovers = new Set<string>();
  /** Somebody is to say which of two values they meant there. */
  readonly clashing = new Set<string>();
  /** Those of the dirty that are never to leave. */
  readonly own = new Set<string>();
  /** Files that are no notes and that only their owner may see, with what they hold. */
  readonly secret = new Map<string, string | null>();
  /** Files of which somebody is to find out what the others may see no longer. */
  readonly doubtful = new Set<string>();
  /** Files of a shared folder that its owner has taken back. */
  readonly withdrawn = new Set<string>();
  /** Places from which files had gone along with other devices to shared folders, as the application started. */
  readonly left: ServerHead[] = [];
  /** Files that can't have the server's name or place here, with what they hold. */
  readonly odd = new Map<string, string | null>();
  /** Where each file lies here, to tell which names become free. */
  private readonly places = new Map<string, string>();
  /** Paths on the server with the file that it has there, whatever that file's entry says. */
  private readonly claims = new Map<string, string>();

  constructor(
    private readonly manifest: ManifestStore,
    private readonly listeners: {
      /** Told of each file that lies under another name here than before. */
      onMove?(from: string, to: string): void;
      /** Told of each file that only its owner may see from now on. */
      onSecret?(path: string): void;
      /** Told of what a file held that only its owner might see, and that is gone. */
      onSecretGone?(contentHash: string): void;
      /** Told of each path at which the server has no file any more. */
      onLeft?(path: string): void;
      /** Told once none of the files is to be deleted on the server any more. */
      onNoneGone?(): void;
    } = {},
  ) {
    manifest.onChange((change) => this.take(change));
  }

  /** After the records were read. */
  async fill(): Promise<void> {
    for (const set of [
      this.dirty,
      this.arriving,
      this.gone,
      this.unportable,
      this.homeless,
      this.agreed,
      this.renamable,
      this.absent,
      this.leftovers,
      this.clashing,
      this.own,
      this.doubtful,
      this.withdrawn,
      this.secret,
      this.odd,
      this.claims,
      this.places,
    ])
      set.clear();
    const slices = new Slices();
    for (const { file } of this.manifest.entries()) {
      if (slices.due()) await slices.rest();
      this.takeFile(file);
    }
    for (const file of this.odd.keys()) this.renamable.add(file);
    this.left.length = 0;
    for (const head of this.manifest.heads()) {
      if (slices.due()) await slices.rest();
      if (head.file !== null) this.claims.set(head.path, head.file);
      if (head.left !== undefined) this.left.push(head);
    }
  }

  /** A path at which the server has a file that also lies at a newer one. */
  secondPlace(
    isFree: (path: string, file: string) => boolean,
  ): { readonly path: string; readonly file: string } | null {
    for (const [path, file] of this.claims) {
      const entry = this.manifest.get(file);
      if (!entry || entry.serverPath === path || entry.serverPath === null) this.claims.delete(path);
      else if (this.manifest.head(path)?.file !== file) this.claims.delete(path);
      else if (isFree(path, file)) return { path, file };
    }
    return null;
  }

  private take({ files, heads }: SyncRecordsChange): void {
    for (const file of files?.keys() ?? []) {
      const wasSecret = this.secret.has(file);
      this.takeFile(file);
      const { path = null } = this.manifest.get(file) ?? {};
      if (!wasSecret && this.secret.has(file) && path !== null) this.listeners.onSecret?.(path);
    }
    for (const { path, file } of heads?.values() ?? []) {
      if (file !== null) this.claims.set(path, file);
      else {
        this.claims.delete(path);
        this.listeners.onLeft?.(path);
      }
    }
  }

  private takeFile(file: string): void {
    const entry = this.manifest.get(file);
    const isStuck = entry !== undefined && isDirty(entry) && !canBeSent(entry);
    if (isStuck) this.unportable.add(file);
    else this.unportable.delete(file);
    if (entry && !isStuck && isDirty(entry)) this.dirty.add(file);
    else this.dirty.delete(file);
    if (this.dirty.has(file) && entry?.applying) this.arriving.add(file);
    else this.arriving.delete(file);
    const isGone = this.dirty.has(file) && entry?.path === null && entry.staysAt !== null;
    if (isGone && !entry.isOwn && !entry.isMeantGone) this.gone.add(file);
    else if (this.gone.delete(file) && this.gone.size === 0) this.listeners.onNoneGone?.();
    if (entry?.conflict && isOver(entry.conflict, entry.contentHash)) this.agreed.add(file);
    else this.agreed.delete(file);
    if (entry?.staysAt !== undefined) {
      // A note that was private until now may have the name that the others gave it, however it changed.
      if (this.odd.has(file) && this.odd.get(file) !== entry.contentHash) this.renamable.add(file);
      this.odd.set(file, entry.contentHash);
    } else {
      this.odd.delete(file);
      this.renamable.delete(file);
    }
    if (entry?.staysAt === null) this.absent.add(file);
    else this.absent.delete(file);
    if (entry && isLeftover(entry)) this.leftovers.add(file);
    else this.leftovers.delete(file);
    if (entry && hasOpenValues(entry)) this.clashing.add(file);
    else this.clashing.delete(file);
    // Of what its owner has taken back, the others have nothing that could come in its place.
    if (this.dirty.has(file) && entry?.isOwn && !entry.isWithdrawn) this.own.add(file);
    else this.own.delete(file);
    const secret = this.secret.get(file) ?? null;
    if (secret !== null && entry?.path == null) this.listeners.onSecretGone?.(secret);
    if (entry?.mark === "secret") this.secret.set(file, entry.contentHash);
    else this.secret.delete(file);
    if (entry?.doubt) this.doubtful.add(file);
    else this.doubtful.delete(file);
    if (entry?.isWithdrawn) this.withdrawn.add(file);
    else this.withdrawn.delete(file);
    // One that is only about to be written isn't there yet.
    const place = entry?.contentHash == null ? null : entry.path;
    const before = this.places.get(file);
    if (place !== null) this.places.set(file, place);
    else this.places.delete(file);
    if (before !== undefined && before !== place) {
      this.nameFreed(before);
      if (place !== null) this.listeners.onMove?.(before, place);
    }
    if (entry && entry.serverRevId !== null && entry.serverPath === null) this.homeless.add(file);
    else this.homeless.delete(file);
  }

  /** Nothing is at this path any more: another file may have waited for the name, or for that of its folder. */
  nameFreed(path: string): void {
    for (const file of this.odd.keys()) {
      const wanted = this.manifest.get(file)?.serverPath;
      // A note only has its name where nothing stands beside that of another one.
      const isFree = (place: string) => isInFolder(place, wanted!) || areAlike(wanted!, place);
      if (wanted != null && (isFree(path) || isFree(noteBeside(path)))) this.renamable.add(file);
    }
  }
}

function isOver({ localHash, remote, evidenceRefs }: SyncConflictRecord, contentHash: string | null): boolean {
  // Of a long film, nobody has kept the other version.
  const isBack = localHash === null && contentHash !== null && evidenceRefs?.incomingBytesRef !== undefined;
  return isBack || contentHash === (remote?.contentHash ?? null);
}

/** Whether other devices can store a file's name, or have it already. */
export function canBeSent({ path, serverPath }: ManifestEntry): boolean {
  return path === null || path === serverPath || validateVaultRelativePath(path) !== null;
}

/**
 * Whether a file is made ready to leave beside so many that wait for room on the server. What is too much for the rest of
 * an account may leave enough for words, and what is deleted makes some.
 */
export function hasPlace({ path, size, serverRevId }: ManifestEntry, waiting: number): boolean {
  const isPressing = size <= SHORT_BYTES || serverRevId !== null;
  return path === null || waiting < (isPressing ? 2 * MAX_SEALED : MAX_SEALED);
}
