import { isHiddenVaultPath } from "../../../shared/fs/paths";
import type { SyncedBefore } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { placeOfSame } from "./place-of-same";
import type { SyncRemote } from "./remote";

/** What a shared folder has to say comes by then, or not before its server can be reached again. */
const LONGEST_MS = 60_000;
const PAUSE_MS = 5000;

/**
 * New files of the vault in folders that are shared no longer, as long as their shares still have to do there what others
 * did. Somebody may have moved such a file out of the folder: sent from its old place, it would call the file back there,
 * to be deleted with that place. And only an open share tells what others have of a note that comes from its folder.
 */
export class ShareWaits {
  private readonly since = new Map<string, number>();
  /** Since when a shared folder has all of a note that somebody has moved there, as far as anybody has looked. */
  private readonly there = new Map<string, number>();
  private isWaking = false;

  constructor(
    private readonly remote: Pick<
      SyncRemote,
      | "isChangingInShare"
      | "isSecretInShare"
      | "underwayInShare"
      | "isUndecidedInShare"
      | "placeInShare"
      | "isHandedOver"
    >,
    /** The vault, for a shared folder in it. */
    private readonly before: Pick<SyncedBefore, "isLooking" | "underway"> | undefined,
    private readonly now: () => number,
    private readonly setTimer: (work: () => void, ms: number) => unknown,
    private readonly wakeEngine: () => void,
    /** Whether other devices may have had a note in a shared folder before, and be moving it out of there. */
    private readonly mayBeMoved: (file: string) => boolean,
  ) {}

  /** Whether a revision waits that comes to a path in such a folder. */
  holds(revId: string, path: string): boolean {
    return this.waits(revId, this.remote.isChangingInShare(path));
  }

  /** Whether a folder's share still keeps a file here that it carries on the owner's other device, as this revision says. */
  holdsPublished(revId: string, path: string, isWithheld: boolean): boolean {
    return this.waits(revId, isWithheld || this.remote.isSecretInShare(path));
  }

  /**
   * The same of a file that the server hasn't had yet. And a note that was private until now may be for all: the folder that
   * has left it to the vault carries it as soon as it knows. One that has just changed in such a folder names what it had there,
   * which others have only once the folder's server has taken that.
   */
  holdsNew({ file, path, contentHash }: ManifestEntry): boolean {
    // What the application itself keeps comes from none. From some of that, others hear first that there is a shared folder.
    if (isHiddenVaultPath(path!)) return false;
    // It may have come from any of them.
    const places = [path, null];
    const isUndecided = this.remote.isUndecidedInShare(path!, contentHash!);
    const isOpen = isUndecided || this.remote.underwayInShare(file) === "text";
    return this.waits(file, isOpen || places.some((place) => this.remote.isChangingInShare(place)));
  }

  /**
   * The same of a note that is gone from its place and lies in a shared folder now. If that leaves it to the vault, since it
   * is private, nobody has deleted it. Nor may anybody have deleted what is gone from a shared folder, as long as the vault
   * has yet to look where it might be. And where it may lie now, another device may have just taken it away.
   */
  holdsDeletion(entry: ManifestEntry): boolean {
    const { file } = entry;
    const place = placeOfSame(this.remote, entry, entry.serverPath!);
    const isLeft = place != null && !this.remote.isHandedOver(place, true);
    const isNew = this.isNewThere(file, place != null && !isLeft && this.mayBeMoved(file));
    const isComing = (this.before?.underway(file) ?? this.remote.underwayInShare(file)) === "news";
    // However long this device's storage takes to write that.
    if (isComing) this.wake();
    return this.waits(file, isLeft || this.before?.isLooking() === true) || isNew || isComing;
  }

  /**
   * Whether a shared folder has a note only since a moment ago. Another device may be moving it out of there, as it says once
   * it has heard of this: if each took the note away where the other one has it, it would be nowhere.
   */
  private isNewThere(file: string, isThere: boolean): boolean {
    return this.isRecent(this.there, file, isThere, PAUSE_MS);
  }

  private waits(file: string, isUndecided: boolean): boolean {
    return this.isRecent(this.since, file, isUndecided, LONGEST_MS);
  }

  /** Whether something is so of a file, and was first seen less than `ms` ago. The engine looks again soon, then. */
  private isRecent(firstSeen: Map<string, number>, file: string, isSo: boolean, ms: number): boolean {
    if (!isSo) {
      firstSeen.delete(file);
      return false;
    }
    const since = firstSeen.get(file) ?? this.now();
    firstSeen.set(file, since);
    const waited = this.now() - since;
    // Less than nothing has passed if the clock was set back.
    if (waited < 0 || waited >= ms) return false;
    this.wake();
    return true;
  }

  /** However many files wait. */
  private wake(): void {
    if (this.isWaking) return;
    this.isWaking = true;
    this.setTimer(() => {
      this.isWaking = false;
      this.wakeEngine();
    }, PAUSE_MS);
  }
}
