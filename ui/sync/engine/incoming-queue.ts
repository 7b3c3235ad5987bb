import type { FileRevision } from "../../../shared/account/vault-frames";
import type { IncomingRevision } from "../../records/sync/apply";
import type { FilePayloadMeta } from "../../records/sync/file-payload";
import type { SuppressionReason } from "../safety/set-aside";
import { OpeningRoom } from "./opening-room";

/** What came of opening a revision. */
export type OpenedRevision =
  | { readonly kind: "opened"; readonly revision: IncomingRevision }
  | { readonly kind: "refused"; readonly problem: string; readonly reason?: SuppressionReason }
  /** Its content can't be had now. */
  | { readonly kind: "unreachable" }
  /** It is here already, or there is a newer one, which comes by itself. */
  | { readonly kind: "gone" };

export interface WaitingRevision {
  readonly kind: "revision";
  readonly received: FileRevision;
  /** It came instead of the acceptance of something that was sent. */
  readonly isAnswer: boolean;
  /** The file's number, as soon as it is known. */
  file: string | null;
  /** What its sealed metadata says, as soon as that is open. */
  meta: FilePayloadMeta | null;
  /** Whether it is clear by now that this device's own file of this name is another one, or the same. */
  isCompared: boolean;
  /** Null while its content is on the way. */
  opened: OpenedRevision | null;
  /** Resolves once that is settled. */
  opening: Promise<void>;
  /** Its file may be here already, where this device has brought it, or somebody has moved it before that could be noted. */
  isBegun: boolean;
  /** How often its files had to be looked at again, since they weren't as this device thought. */
  looks: number;
  /** It belongs to a note that isn't here, and may never come. */
  awaitsNote: boolean;
}

export type WaitingItem =
  | WaitingRevision
  /** Everything before it is a page of the catch-up. */
  | {
      readonly kind: "page";
      readonly catchUpId: string;
      /** It counts only once all that is not merely on its way, but here. */
      readonly needsAll: boolean;
    }
  /** Everything that the server had is before it. */
  | { readonly kind: "all"; readonly missingLocal: readonly string[] };

export interface RevisionState {
  /** What it is about: paths and files. */
  readonly concerns: readonly string[];
  readonly isReady: boolean;
  /** It was tried, and is to be tried again after a while. Nobody else waits for that. */
  readonly isResting: boolean;
  /** The note beside which it lies: whatever else is here goes first, and that note in any case. */
  readonly note: string | null;
}

/** What came from the server, in its order. What has to wait lets pass whatever has nothing to do with it. */
export class IncomingQueue {
  private items: WaitingItem[] = [];
  private readonly room = new OpeningRoom<WaitingItem>(() => this.items);

  get size(): number {
    return this.items.length;
  }

  /** Whether everything is here that the server had, and it is known which files that is about. */
  get isWhole(): boolean {
    const isKnown = (item: WaitingItem) => item.kind !== "revision" || item.file !== null || item.opened !== null;
    const last = this.items.find((item) => item.kind === "all");
    return last?.missingLocal.length === 0 && this.items.every(isKnown);
  }

  has(item: WaitingItem): boolean {
    return this.items.includes(item);
  }

  /** What waits of a revision. */
  revision(revId: string): WaitingRevision | undefined {
    for (const item of this.items) if (item.kind === "revision" && item.received.revId === revId) return item;
    return undefined;
  }

  revisions(): readonly WaitingRevision[] {
    return this.items.filter((item) => item.kind === "revision");
  }

  /** How much waits for nothing but notes that may never come. */
  countAwaitingNotes(): number {
    const revisions = this.revisions();
    const waiting = revisions.filter(({ awaitsNote }) => awaitsNote).length;
    // What else there is only tells that nothing comes behind them.
    return waiting > 0 && waiting === revisions.length ? this.size : waiting;
  }

  /** The files of which something waits. */
  files(): readonly string[] {
    return this.items.flatMap((item) => (item.kind === "revision" && item.file) || []);
  }

  push(item: WaitingItem): void {
    this.items.push(item);
  }

  /** Before everything else. */
  unshift(item: WaitingRevision): void {
    this.items.unshift(item);
  }

  remove(item: WaitingItem): void {
    this.items = this.items.filter((other) => other !== item);
    this.room.leave(item);
  }

  /**
   * Has the next revision of the same path come in place of this one, if that is what `isMeant` wants. False if there is none, or
   * if nothing waits any more since the line broke.
   */
  overtake(item: WaitingRevision, isMeant: (next: WaitingRevision) => boolean = () => true): boolean {
    const next = this.nextOf(item);
    if (!next || !isMeant(next)) return false;
    this.items = this.items.filter((other) => other !== next).map((other) => (other === item ? next : other));
    this.room.leave(item);
    return true;
  }

  /** Has a revision come before another one that is to wait for it. False if it does so anyway. */
  advance(item: WaitingRevision, before: WaitingRevision): boolean {
    const place = this.items.indexOf(before);
    if (this.items.indexOf(item) < place) return false;
    const others = this.items.filter((other) => other !== item);
    this.items = [...others.slice(0, place), item, ...others.slice(place)];
    return true;
  }

  private nextOf(item: WaitingRevision): WaitingRevision | null {
    const { path, revId } = item.received;
    const index = this.items.indexOf(item);
    // Thousands may wait, of which each is asked about.
    for (let at = index + 1; index >= 0 && at < this.items.length; at += 1) {
      const other = this.items[at]!;
      if (other.kind !== "revision" || other.received.path !== path) continue;
      // The same one may have come twice, such as in answer to a question.
      if (other.received.revId !== revId) return other.received.parentRevId === revId ? other : null;
    }
    return null;
  }

  clear(): void {
    const gone = this.items;
    this.items = [];
    for (const item of gone) this.room.leave(item);
  }

  /** Resolves once a revision may lie open in memory, with so many bytes. By then it may be gone. */
  async makeRoom(item: WaitingRevision, bytes: number): Promise<void> {
    if (this.has(item)) await this.room.enter(item, bytes);
  }

  /** Whether something is to come for a path of the server, or for a file. */
  concerns(path: string | null, file: string | null): boolean {
    return this.items.some(
      (item) => item.kind === "revision" && (item.received.path === path || (file !== null && item.file === file)),
    );
  }

  /** What can be dealt with, in its order. Nothing of it has to do with what stands before it. */
  *ready(stateOf: (item: WaitingRevision) => RevisionState): Generator<WaitingItem> {
    const held = new Set<string>();
    let isAllHere = true;
    let isOpening = false;
    let isAlone = true;
    const last: { readonly item: WaitingItem; readonly note: string }[] = [];
    for (const item of this.items) {
      if (item.kind === "page") {
        if (!item.needsAll || item === this.items[0]) yield item;
        continue;
      }
      if (item.kind === "all") {
        if (isAllHere) yield item;
        continue;
      }
      const { concerns, isReady, isResting, note } = stateOf(item);
      const isFree = isReady && !concerns.some((concern) => held.has(concern));
      for (const concern of concerns) held.add(concern);
      // A video may take an hour. What else there is doesn't wait for it.
      const isOnItsWay = item.opened === null && item.file !== null && item.received.blobRef != null;
      isAllHere &&= isResting || isOnItsWay;
      const isComing = item.received.blobRef !== null || this.room.isWaiting(item);
      isOpening ||= item.opened === null && (item.file === null || !isComing);
      if (isFree && note !== null) last.push({ item, note });
      else if (isFree) {
        isAlone = false;
        yield item;
      }
    }
    if (!isAlone || isOpening) return;
    for (const { item, note } of last) if (!held.has(note)) yield item;
  }
}
