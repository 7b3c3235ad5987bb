import type { ManifestEntry } from "../../records/sync/manifest";
import { noteBeside, sidecarKindOf } from "../../vault/fs/classification";
import { placeForOthers } from "../apply/beside-notes";
import { freePathBeside } from "../apply/free-path";
import { addressesOf } from "../safety/file-outbox";
import { isInPlace, presentRevision } from "../safety/manifest-entry";
import type { SuppressionReason } from "../safety/set-aside";
import type { EngineInternals } from "./internals";
import { hasLeftShare } from "./left-share";
import { canBeSent } from "./worklist";

/** What is to be done next for a file that has something to send. */
export type OutgoingStep =
  | { readonly kind: "put"; readonly entry: ManifestEntry; readonly path: string; readonly baseRevId: string | null }
  | { readonly kind: "delete"; readonly entry: ManifestEntry; readonly path: string; readonly baseRevId: string }
  | { readonly kind: "move"; readonly entry: ManifestEntry; readonly from: string; readonly to: string }
  /** Here, so that another file can have the name on the server. */
  | { readonly kind: "step-aside"; readonly entry: ManifestEntry; readonly to: string }
  /** For an answer, a revision, or the proof of a deletion. */
  | { readonly kind: "wait" };

const WAIT = { kind: "wait" } as const;

/**
 * Whether a canvas or the like travels after its note. So it does where the owner's vault brings a private one into a shared
 * folder: beside another note of its name, everybody would get it.
 */
export function goesAfterNote({ remote }: Pick<EngineInternals, "remote">, path: string): boolean {
  return remote.followsNotes(path) || (sidecarKindOf(path) !== null && remote.isInSharedFolder(path));
}

/**
 * Plans one step at a time for each file: first whatever is in the way on the server moves, and two files that exchange
 * their names go over a free one.
 */
export class OutgoingPlanner {
  private readonly addresses: ReadonlySet<string>;
  private readonly isByFile: boolean;

  constructor(private readonly engine: EngineInternals) {
    this.isByFile = engine.addressing === "by-file";
    this.addresses = new Set([...engine.manifest.outbox()].flatMap(addressesOf));
  }

  next(entry: ManifestEntry, before: ReadonlySet<string> = new Set()): OutgoingStep {
    const { engine } = this;
    const { file, path, serverPath, serverRevId } = entry;
    if (engine.manifest.outgoing(file) || engine.missing.has(file) || engine.handedOver.has(file)) return WAIT;
    if (engine.worklist.own.has(file)) return WAIT;
    // What was left to a share at its old place, the server tells once more.
    const leftTo = hasLeftShare(engine, entry) ? "moved-to-share" : null;
    if (entry.conflict || this.isBusy(serverPath, file, leftTo) || this.mayBeComing(entry)) return WAIT;
    if (path === null) {
      if (serverPath === null || serverRevId === null || entry.staysAt === null) return WAIT;
      return { kind: "delete", entry, path: serverPath, baseRevId: presentRevision(entry)! };
    }
    if (serverRevId !== null && serverPath === null) return WAIT;
    const present = presentRevision(entry);
    // What was lost goes up where it was first. Another file's content would move otherwise, or an older one.
    if (serverRevId !== null && serverPath !== null && (isInPlace(entry) || present !== serverRevId)) {
      return { kind: "put", entry, path: serverPath, baseRevId: present };
    }
    if (!canBeSent(entry)) {
      // Another file wants its place on the server. Its own name can't be used there.
      return serverPath === null || before.size === 0 ? WAIT : this.move(entry, serverPath, this.freePath(serverPath));
    }
    const to = (serverPath === null && placeForOthers(engine, path)) || path;
    if (this.isBusy(to, file)) return WAIT;
    const head = engine.manifest.head(to);
    if (head?.file != null && head.file !== file && !this.staysBehind(head.file))
      return this.makeWay(entry, to, head.file, before);
    if (serverPath !== null) return this.move(entry, serverPath, to);
    if (this.isAheadOfNote(path)) return WAIT;
    const last = this.isByFile ? engine.manifest.head(file) : head;
    return { kind: "put", entry, path: to, baseRevId: last?.revId ?? null };
  }

  /** Where files keep their addresses, the next revision tells the new path. */
  private move(entry: ManifestEntry, from: string, to: string): OutgoingStep {
    return this.isByFile
      ? { kind: "put", entry, path: to, baseRevId: entry.serverRevId }
      : { kind: "move", entry, from, to };
  }

  /** What frees a name on the server for a file that has it here. */
  private makeWay(entry: ManifestEntry, path: string, occupant: string, before: ReadonlySet<string>): OutgoingStep {
    const other = this.engine.manifest.get(occupant);
    const stepAside = { kind: "step-aside", entry, to: this.freePath(path) } as const;
    // Only this device's own doing frees the name.
    if (!other || other.conflict || other.staysAt === null || other.serverPath !== path) return stepAside;
    if (isInPlace(other)) return stepAside;
    if (!before.has(occupant)) return this.next(other, new Set([...before, entry.file]));
    const { serverPath } = other;
    if (this.engine.manifest.outgoing(occupant) || this.isBusy(serverPath, occupant)) return WAIT;
    return this.move(other, path, this.freePath(path));
  }

  /**
   * What may not leave, such as a note that became private, can't make way for another file. Where two files may have one
   * path, somebody who has the earlier copy gives that another name.
   */
  private staysBehind(file: string): boolean {
    const entry = this.engine.manifest.get(file);
    if (!this.isByFile || entry === undefined || isInPlace(entry)) return false;
    return entry.isWithdrawn === true || this.engine.withheld.has(file);
  }

  /**
   * Whether a new canvas or the like would leave before its note. Somebody else may have made one of the same name just now:
   * whose note is there first keeps the name, and what lies beside the other one goes along with that.
   */
  private isAheadOfNote(path: string): boolean {
    const { handedOver, manifest, withheld, worklist } = this.engine;
    if (!goesAfterNote(this.engine, path)) return false;
    const note = manifest.at(noteBeside(path));
    if (!note || note.serverRevId !== null || note.conflict) return false;
    return worklist.dirty.has(note.file) && !withheld.has(note.file) && !handedOver.has(note.file);
  }

  /** What a shared folder no longer carries may be the very note that comes from another device. */
  private mayBeComing({ path, serverRevId }: ManifestEntry): boolean {
    const { incoming, remote } = this.engine;
    return serverRevId === null && path !== null && incoming.size > 0 && remote.isInSharedFolder(path);
  }

  private isBusy(path: string | null, file: string, but: SuppressionReason | null = null): boolean {
    const { incoming, setAside } = this.engine;
    return (path !== null && (this.addresses.has(path) || setAside.has(path, but))) || incoming.concerns(path, file);
  }

  /** Where something was set aside, the server would refuse whatever comes, for ever. */
  private freePath(path: string): string {
    const { manifest, setAside } = this.engine;
    return freePathBeside(manifest, path, (free) => this.addresses.has(free) || setAside.has(free));
  }
}
