import { sha256Hex } from "../../shared/json/digest";
import { asPlainObject } from "../../shared/json/values";
import { TypingClock } from "../kit/while-typing";
import { DEVICE_STORES } from "../platform/device-stores";
import { halfTypedTexts, isOfVault } from "../platform/device-texts";
import { getWorkspaceScope } from "../vault/data-layer/workspace-scope";
import { activeVaultKey } from "../vault/startup/page-vault";
import { followOpenDocument } from "./open-documents";

const [NAMES] = DEVICE_STORES.halfTyped.texts;

/** Where words are typed that can't be written before they are whole. */
export interface TypingPlace {
  /** Tells the place from all others, or from those of the same note. */
  readonly at: string;
  /** The note that the words belong to. They are forgotten when it is locked or deleted. */
  readonly noteId?: string | undefined;
}

/** The title of a note, wherever it is typed. */
export function titlePlace(noteId: string): TypingPlace {
  return { at: "title", noteId };
}

/** The places in which this window has words, with whoever has them: they stand in one view at a time. */
const held = new Map<string, HalfTyped>();
const open = new Set<HalfTyped>();

/**
 * Keeps what is typed in one place on this device until it is written or discarded: after a crash, it stands there again.
 * Not for secrets.
 */
export class HalfTyped {
  private name: string;
  private readonly clock = new TypingClock(() => this.keep());
  private readonly stopFollowing: () => void;
  private hasMore = false;

  constructor(
    private place: TypingPlace,
    /** What stands there. */
    private readonly read: () => string,
  ) {
    this.name = nameOf(place);
    open.add(this);
    this.stopFollowing = followOpenDocument(
      async () => this.keep(),
      () => true,
    );
  }

  /** What was left here by an earlier window, or as somebody went elsewhere. */
  takeLeft(): string | null {
    if ((held.get(this.name) ?? this) !== this || this.isLocked()) return null;
    const left = leftIn(this.name);
    if (left !== null) held.set(this.name, this);
    return left;
  }

  /** Something was typed, pasted or removed. */
  typed(): void {
    this.hasMore = true;
    this.clock.typed();
  }

  /** Keeps what was typed so far, without waiting for the clock. */
  keep(): void {
    this.clock.stop();
    if (!this.hasMore || this.isLocked()) return;
    this.hasMore = false;
    held.set(this.name, this);
    const text = this.read();
    if (text.trim() === "") halfTypedTexts.removeItem(this.name);
    else if (text !== leftIn(this.name)) {
      leaveWords(this.place, text);
    }
  }

  /** The words are discarded or written; then `written` tells which: others may have been typed since. */
  forget(written?: string): void {
    if (written !== undefined && (this.hasMore || written !== leftIn(this.name))) return;
    this.clock.stop();
    this.hasMore = false;
    if ((held.get(this.name) ?? this) !== this) return;
    held.delete(this.name);
    if (halfTypedTexts.getItem(this.name) !== null) halfTypedTexts.removeItem(this.name);
  }

  /** Somebody goes elsewhere. What isn't forgotten waits until they come back. */
  dispose(): void {
    this.keep();
    this.stopFollowing();
    open.delete(this);
    if (held.get(this.name) === this) held.delete(this.name);
  }

  /** The place is known by something else now. */
  follow(before: TypingPlace, after: TypingPlace): void {
    if (this.name !== nameOf(before)) return;
    const isHeld = held.get(this.name) === this;
    if (isHeld) held.delete(this.name);
    this.place = after;
    this.name = nameOf(after);
    if (isHeld) held.set(this.name, this);
  }

  /** What a locked note says lies nowhere in the clear. */
  private isLocked(): boolean {
    const { noteId } = this.place;
    return noteId !== undefined && getWorkspaceScope().dataLayer?.getFile(noteId)?.locked === true;
  }
}

/** What was left in a place in which nobody writes. */
export function leftWords(place: TypingPlace): string | null {
  // Lists ask for each of their titles.
  if (halfTypedTexts.length === 0) return null;
  const name = nameOf(place);
  return held.has(name) ? null : leftIn(name);
}

/** Leaves words for whoever comes to the place next. */
export function leaveWords({ at, noteId }: TypingPlace, text: string): void {
  halfTypedTexts.setItem(nameOf({ at, noteId }), JSON.stringify({ noteId, text }));
}

/** Has what is typed in a place, or was left there, come along when that is known by something else. */
export function moveWords(before: TypingPlace, after: TypingPlace): void {
  const left = leftIn(nameOf(before));
  if (left !== null) {
    halfTypedTexts.removeItem(nameOf(before));
    if (leftIn(nameOf(after)) === null) leaveWords(after, left);
  }
  for (const each of open) each.follow(before, after);
}

/** Forgets words that are written by now, or else discarded. */
export function forgetWords(place: TypingPlace, written?: string): void {
  const name = nameOf(place);
  const left = leftIn(name);
  if (left !== null && (written === undefined || written === left)) halfTypedTexts.removeItem(name);
}

/**
 * Brings here what was left in this vault while its folder lay in another place. There it stays, since this may be a copy,
 * and is brought only once.
 */
export function bringMovedWords(vaultKey: string, isHere: (noteId: string | undefined) => boolean): void {
  for (const name of allNames()) {
    const { isOffered, ...words } = recordIn(name);
    const noteId = typeof words["noteId"] === "string" ? words["noteId"] : undefined;
    if (isOffered === true || !isOfVault(name, vaultKey) || !isHere(noteId)) continue;
    const own = `${NAMES}${activeVaultKey()}${name.slice(name.lastIndexOf(":"))}`;
    if (halfTypedTexts.getItem(own) === null) halfTypedTexts.setItem(own, JSON.stringify(words));
    halfTypedTexts.setItem(name, JSON.stringify({ ...words, isOffered: true }));
  }
}

/** Forgets the words of notes that are locked or gone. */
export function forgetHalfTyped(noteIds: ReadonlySet<string>): void {
  for (const name of allNames()) {
    const { noteId } = recordIn(name);
    if (typeof noteId === "string" && noteIds.has(noteId)) halfTypedTexts.removeItem(name);
  }
}

function allNames(): readonly string[] {
  return Array.from({ length: halfTypedTexts.length }, (_, at) => halfTypedTexts.key(at)!);
}

function leftIn(name: string): string | null {
  const { text } = recordIn(name);
  return typeof text === "string" ? text : null;
}

function recordIn(name: string) {
  try {
    return asPlainObject(JSON.parse(halfTypedTexts.getItem(name) ?? "{}"));
  } catch {
    return {};
  }
}

function nameOf({ at, noteId }: TypingPlace): string {
  return `${NAMES}${activeVaultKey()}:${sha256Hex(JSON.stringify([at, noteId]))}`;
}
