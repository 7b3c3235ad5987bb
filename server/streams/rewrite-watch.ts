import type { StoredRevision } from "../records/stream-records";

const MINUTE = 60_000;
const ALTERNATIONS = 10;
/** Revisions that a report counts at the most. */
const MAX_REPORTED = 128;
const MAX_ADDRESSES = 1000;

export interface RewriteIncident {
  readonly detectedAt: number;
  readonly revisionCount: number;
  readonly uniquePathCount: number;
  readonly uniqueSourceCount: number;
}

/** Notices when devices keep replacing each other's versions, as two programs do that each insist on their own form. */
export class RewriteWatch {
  /** The last revision of each address, the latest at the end. */
  private readonly latest = new Map<string, StoredRevision>();
  /** Revisions that replaced another device's. */
  private rewrites: readonly StoredRevision[] = [];
  private warnedAt = Number.NEGATIVE_INFINITY;

  /** Takes in a revision. Gives an incident once, and the next one only after a minute of rest. */
  note(revision: StoredRevision): RewriteIncident | null {
    const since = revision.createdAt - MINUTE;
    const before = this.latest.get(revision.address);
    this.latest.delete(revision.address);
    this.latest.set(revision.address, revision);
    if (this.latest.size > MAX_ADDRESSES) this.latest.delete(this.latest.keys().next().value ?? "");
    if (!before || before.author === revision.author || before.createdAt <= since) return null;

    this.rewrites = [...this.rewrites, revision].filter(({ createdAt }) => createdAt > since).slice(-MAX_REPORTED);
    const authors = new Set(this.rewrites.map(({ author }) => author));
    // One device that replaces much of another's does so once.
    if (this.rewrites.length < ALTERNATIONS || authors.size < 2) return null;
    const isTheSame = this.warnedAt > since;
    this.warnedAt = revision.createdAt;
    if (isTheSame) return null;
    return {
      detectedAt: revision.createdAt,
      revisionCount: this.rewrites.length,
      uniquePathCount: new Set(this.rewrites.map(({ address }) => address)).size,
      uniqueSourceCount: authors.size,
    };
  }
}
