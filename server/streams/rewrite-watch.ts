import type { StoredRevision } from "../records/stream-records";

const MINUTE = 60_000;
const ALTERNATIONS = 10;
/** Revisions that a report counts at the most. */
const MAX_REPORTED = 128;
const MAX_ADDRESSES = 1000;
/** By so much a program's own form may differ each time, as with the time that it was written. */
const SAME_FORM_BYTES = 4;

export interface RewriteIncident {
  readonly detectedAt: number;
  readonly revisionCount: number;
  readonly uniquePathCount: number;
  readonly uniqueSourceCount: number;
}

interface WatchedAddress {
  readonly last: StoredRevision;
  /** How long each author's version was, in sealed bytes. */
  readonly sizes: ReadonlyMap<string, number>;
}

/**
 * Notices when devices keep replacing each other's versions, as two programs do that each insist on their own form. They
 * return to what they had; what people write together has another length with every few words.
 */
export class RewriteWatch {
  /** The address written last is at the end. */
  private readonly watched = new Map<string, WatchedAddress>();
  /** Revisions that put an author's own version back in place of another's. */
  private rewrites: readonly StoredRevision[] = [];
  private warnedAt = Number.NEGATIVE_INFINITY;

  /** Takes in a revision with its sealed bytes. Gives an incident once, and the next one only after a minute of rest. */
  note(revision: StoredRevision, size: number): RewriteIncident | null {
    const { address, author, createdAt } = revision;
    const since = createdAt - MINUTE;
    const before = this.watched.get(address);
    const isRecent = before !== undefined && before.last.createdAt > since;
    const sizes = new Map(isRecent ? before.sizes : []);
    const own = sizes.get(author);
    const isOwnForm = own !== undefined && Math.abs(size - own) <= SAME_FORM_BYTES;
    if (!isOwnForm) {
      sizes.set(author, size);
      // Somebody writes here.
      if (own !== undefined) this.rewrites = this.rewrites.filter((other) => other.address !== address);
    }
    this.watched.delete(address);
    this.watched.set(address, { last: revision, sizes });
    if (this.watched.size > MAX_ADDRESSES) this.watched.delete(this.watched.keys().next().value ?? "");
    if (!isOwnForm || !isRecent || before.last.author === author) return null;

    this.rewrites = [...this.rewrites, revision].filter((other) => other.createdAt > since).slice(-MAX_REPORTED);
    const authors = new Set(this.rewrites.map((other) => other.author));
    // One device that replaces much of another's does so once.
    if (this.rewrites.length < ALTERNATIONS || authors.size < 2) return null;
    const isTheSame = this.warnedAt > since;
    this.warnedAt = createdAt;
    if (isTheSame) return null;
    return {
      detectedAt: createdAt,
      revisionCount: this.rewrites.length,
      uniquePathCount: new Set(this.rewrites.map((other) => other.address)).size,
      uniqueSourceCount: authors.size,
    };
  }
}
