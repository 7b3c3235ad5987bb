import { fileNameOf } from "../../../shared/fs/paths";
import { keepLast } from "../../../shared/keep-last";
import { diffLists } from "../../note/text/compare-lists";
import { MOVE_WINDOW_MS, SHORT_BYTES } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { extensionOf } from "../../vault/fs/classification";
import { isNewer } from "../safety/manifest-entry";
import { SharedVersions, type Versions } from "./shared-versions";

/** Nobody moves that many at the same time. */
const MAX_KEPT = 100;
/** Another folder may have seen a file that was moved there so long before its own one misses it. */
const SEEN_BEFORE_MS = 5000;
/** By then, whoever has a line has heard what the server was told. */
const HEARD_MS = 5000;
/** So many others may write in a note one after the other before it is known here that somebody has moved it out. */
const MAX_VERSIONS = 4;
/** While somebody types, there is one in each second. */
const MAX_JOINED = 20;

/** A file that went along with another device, and what the server had of it. */
interface Brought {
  readonly entry: ManifestEntry;
  readonly bytes: Uint8Array | null;
  /** The revision of the shared folder with which it went. */
  readonly broughtBy?: string;
}

/** A note that somebody has moved out of a shared folder, with what this device had of it. */
interface Left {
  readonly bytes: Uint8Array;
  readonly revId: string | null;
  readonly isOutdated: boolean;
}

/**
 * What is remembered of files that went from here, by their numbers, as long as the application runs. Where a start has
 * forgotten it, such a file is joined so that the words of both sides stay.
 */
export class Departed {
  /** To shared folders from another device, with what was agreed on. Their shares ask for it. */
  readonly brought = new Map<string, Brought>();
  /** What another device has of files of shared folders that no share takes so, and is here before the vault has these. */
  readonly ownVersions = new Map<string, Uint8Array>();
  /** Of these, the ones of which this device itself has told the server that they aren't there any more. */
  readonly toldLeft = new Set<string>();
  /** Those that a shared folder has found in it under these numbers. In the folder, those that the vault found outside. */
  readonly givenToShare = new Set<string>();
  /** Of files without an id among these, what the storage calls them: another one in such a file's old place is new. */
  readonly movedOver = new Map<string, number | undefined>();
  /** What the storage calls private files in whose places others lie, and since when: they are elsewhere by now. */
  readonly exchanged = new Map<number, { readonly at: number; readonly changedAt: number | undefined }>();
  /** Private files that another program has taken from where they were, or moved and changed, and when. */
  private secretsGone: readonly { readonly path: string; readonly at: number }[] = [];
  /** When their owner has published private notes here last, by their files' numbers. */
  readonly published = new Map<string, number>();
  /** Files with the id of a note that lay elsewhere at the same time, in a folder that is shared no longer. */
  readonly copies = new Set<string>();
  /** Those that somebody has moved out of a shared folder here. The vault has found them under their numbers in it. */
  readonly foundOutside = new Set<string>();
  /** Since the server had them no more: nobody has deleted them here. */
  readonly takenAway = new Set<string>();
  /** Notes that were made private here since another device of their owner had done so, and where they lie. */
  readonly hiddenHere = new Map<string, { readonly path: string; readonly noteId: string | null }>();
  /** When the owner of a shared folder has published files again that they had taken back. */
  readonly publishedAgain = new Map<string, number>();
  /** What the others last had of notes that somebody has moved out of this shared folder. */
  private readonly left = new Map<string, Left>();
  /** The revisions of each file that have come, also those that another one replaced at once. */
  private readonly revisions = new Map<string, readonly { readonly revId: string; readonly contentHash: string }[]>();
  /** What was last written in notes of this shared folder: one that somebody has moved out may have begun with that. */
  private readonly texts = new Map<string, readonly Uint8Array[]>();
  /** Of shared folders in this vault. */
  readonly shared = new SharedVersions();
  /** What came of such notes, also what another revision replaced at once, and what went from here. */
  private readonly come = new Map<string, readonly Uint8Array[]>();
  /** What notes have taken up of such a folder since somebody moved them out of there, until the vault's server has that. */
  private readonly joined = new Map<string, Versions>();
  private readonly missedAt = new Map<string, number>();
  private readonly toldGoneAt = new Map<string, number>();
  private readonly followers = new Map<string, string>();
  /** The numbers of notes, by their ids. A shared folder may find one of them only later. */
  private readonly numbers = new Map<string, string>();
  /** What notes said as they left, until words of others joined them. */
  private readonly sent = new Map<string, string>();
  /** What came of notes from others, the latest first. */
  private readonly ofOthers = new Map<string, readonly string[]>();

  loseSecret(path: string, at: number): void {
    this.secretsGone = [...this.secretsGone, { path, at }].slice(-MAX_KEPT);
  }

  /** Whether a new file came just as a private one was gone of its kind, or of its name: pictures are converted, too. */
  mayBeSecret(path: string, cameAt: number): boolean {
    const isAlike = (other: string) => extensionOf(other) === extensionOf(path) || stemOf(other) === stemOf(path);
    return this.secretsGone.some((gone) => isAlike(gone.path) && Math.abs(gone.at - cameAt) < MOVE_WINDOW_MS);
  }

  keepSent(file: string, bytes: Uint8Array): void {
    keepLast(this.sent, file, new TextDecoder().decode(bytes), MAX_KEPT);
  }

  /** What came of a note from others, for a while. */
  keepOfOthers(file: string, bytes: Uint8Array): void {
    if (bytes.length > SHORT_BYTES) return;
    const texts = [new TextDecoder().decode(bytes), ...(this.ofOthers.get(file) ?? [])].slice(0, MAX_JOINED);
    keepLast(this.ofOthers, file, texts, MAX_KEPT);
  }

  /**
   * A text with the lines alone that others have written of those in which a note names a file. Null if nobody can tell them from
   * those that were written here.
   */
  linesOfOthers(file: string, present: string, name: string): string | null {
    const count = (text: string) => text.split("\n").filter((line) => namesFile(line, name)).length;
    const all = count(present);
    const isPart = (text: string) => count(text) > 0 && count(text) < all;
    const [theirs = null] = (this.ofOthers.get(file) ?? []).filter(isPart).sort((a, b) => count(a) - count(b));
    const sent = this.sent.get(file);
    if (theirs !== null || sent === undefined || !isPart(sent)) return theirs;
    // Theirs have come with the ones from here, which had left alone.
    const lines = present.split("\n");
    const differences = diffLists(sent.split("\n"), lines);
    const isNew = (at: number) => differences.some(({ after: [from, length] }) => at >= from && at < from + length);
    return lines.filter((line, at) => isNew(at) || !namesFile(line, name)).join("\n");
  }

  /** Whether a file named another one as it left. */
  hasSent(file: string, name: string): boolean {
    return namesFile(this.sent.get(file) ?? "", name);
  }

  contentBroughtTo(path: string, file: string): Uint8Array | null {
    const { entry, bytes = null } = this.brought.get(file) ?? {};
    return entry?.path === path ? bytes : null;
  }

  leave(file: string, bytes: Uint8Array, revId: string | null, isOutdated = false): void {
    keepLast(this.left, file, { bytes, revId, isOutdated }, MAX_KEPT);
  }

  contentOf(file: string): Uint8Array | null {
    return this.left.get(file)?.bytes ?? null;
  }

  /** With which revision a file went from here. */
  leftWith(file: string): string | null {
    return this.left.get(file)?.revId ?? null;
  }

  /** Whether the others had a newer version as it went, which never came here. */
  hasLeftOutdated(file: string): boolean {
    return this.left.get(file)?.isOutdated === true;
  }

  keepRevision(file: string, revId: string, contentHash: string): void {
    const known = this.revisions.get(file) ?? [];
    if (known[0]?.revId !== revId)
      keepLast(this.revisions, file, [{ revId, contentHash }, ...known].slice(0, MAX_VERSIONS), MAX_KEPT);
  }

  /** What came of a file after one revision and before another, the latest last. */
  hashesBetween(file: string, after: string | null, before: string): readonly string[] {
    const isBetween = ({ revId }: { readonly revId: string }) =>
      (after === null || isNewer(revId, after)) && isNewer(before, revId);
    const between = this.revisions.get(file)?.filter(isBetween) ?? [];
    return between.map(({ contentHash }) => contentHash).reverse();
  }

  /** Whether a file held something else, which the server may have lost since. */
  hasHeldElse(file: string, contentHash: string): boolean {
    return this.revisions.get(file)?.some((one) => one.contentHash !== contentHash) === true;
  }

  /** Whether revisions of a file are known, and none of them brought this. */
  hasOnlyHeldElse(file: string, contentHash: string): boolean {
    return this.hasHeldElse(file, contentHash) && this.revisionWith(file, contentHash) === null;
  }

  /** The last revision of a file that brought this. */
  revisionWith(file: string, contentHash: string): string | null {
    return this.revisions.get(file)?.find((one) => one.contentHash === contentHash)?.revId ?? null;
  }

  keepText(file: string, bytes: Uint8Array): void {
    const known = this.lastTexts(file);
    if (bytes.length > SHORT_BYTES) this.texts.delete(file);
    else if (!known[0] || !sameBytes(known[0], bytes))
      keepLast(this.texts, file, [bytes, ...known].slice(0, MAX_VERSIONS), MAX_KEPT);
  }

  keepCome(file: string, bytes: Uint8Array): void {
    const known = this.lastCome(file);
    if (bytes.length > SHORT_BYTES || known.some((one) => sameBytes(one, bytes))) return;
    keepLast(this.come, file, [bytes, ...known].slice(0, MAX_VERSIONS), MAX_KEPT);
  }

  /** The latest first. */
  lastCome(file: string): readonly Uint8Array[] {
    return this.come.get(file) ?? [];
  }

  /** The latest first. */
  lastTexts(file: string): readonly Uint8Array[] {
    return this.texts.get(file) ?? [];
  }

  keepJoined(file: string, versions: Versions): void {
    keepLast(this.joined, file, [...versions, ...this.joinedVersions(file)].slice(0, MAX_JOINED), MAX_KEPT);
  }

  forgetJoined(file: string): void {
    this.joined.delete(file);
  }

  /** What a file has from shared folders, by the hashes. Other devices may have it from there as well. */
  namesInShare(path: string, file: string): readonly string[] {
    const joined = this.joinedVersions(file).slice(0, MAX_VERSIONS);
    return [...new Set([...joined.map(({ contentHash }) => contentHash), ...this.shared.lastNames(path)])];
  }

  /** The latest first. */
  joinedVersions(file: string): Versions {
    return this.joined.get(file) ?? [];
  }

  miss(file: string, at: number): void {
    keepLast(this.missedAt, file, at, MAX_KEPT);
  }

  /** Since when another folder may have a file that is gone from this one. What it had before that is a copy. */
  goneSince(file: string): number {
    return (this.missedAt.get(file) ?? Number.POSITIVE_INFINITY) - SEEN_BEFORE_MS;
  }

  tellGone(file: string, at: number): void {
    keepLast(this.toldGoneAt, file, at, MAX_KEPT);
  }

  /** Whether the server knows only since a moment ago that a file has gone from here: others may not have heard of it. */
  isJustTold(file: string, now: number): boolean {
    return now - (this.toldGoneAt.get(file) ?? Number.NEGATIVE_INFINITY) < HEARD_MS;
  }

  keepFollower(file: string, from: string, here: string): void {
    keepLast(this.followers, `${file} ${from}`, here, MAX_KEPT);
  }

  /** The number that a file has here which somebody has moved from another shared folder, once it took up words from there. */
  followerOf(file: string, from: string): string | null {
    return this.followers.get(`${file} ${from}`) ?? null;
  }

  keepNumber(noteId: string, file: string): void {
    keepLast(this.numbers, noteId, file, MAX_KEPT);
  }

  numberOf(noteId: string | null): string | null {
    return this.numbers.get(noteId ?? "") ?? null;
  }
}

/** Whether a text has the name of a file somewhere, as links write it. */
export function namesFile(text: string, name: string): boolean {
  return text.includes(name) || text.includes(encodeURI(name.toWellFormed()));
}

/** A file's name without what tells its kind. */
export function stemOf(path: string): string {
  return fileNameOf(path).replace(/\.[^.]*$/, "");
}
