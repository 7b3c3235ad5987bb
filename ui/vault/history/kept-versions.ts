import type { IVaultFs } from "../../../shared/fs/types";
import {
  DAY_MS,
  HISTORY_DEDUP_INTERVAL_MS,
  normalizeVersionHistoryRetentionDays,
} from "../../records/history/constants";

interface KeptVersion {
  readonly path: string;
  readonly timestamp: number;
}

/** A note seldom goes back further than this within the time in which it matters. */
const REMEMBERED_PER_NOTE = 8;

/**
 * Which texts of a note were put into its History lately, so that none is written twice. It is a shortcut only:
 * when in doubt a text counts as not kept, since one copy too many costs little and one too few costs the text.
 */
export class KeptVersions {
  /** By note, then by the digest of the text; the latest version stands last. */
  private readonly notes = new Map<string, Map<string, KeptVersion>>();

  remember(key: string, digest: string, version: KeptVersion): void {
    const versions = this.notes.get(key) ?? new Map<string, KeptVersion>();
    this.notes.set(key, versions);
    versions.delete(digest);
    versions.set(digest, version);
    const oldest = versions.keys().next().value;
    if (versions.size > REMEMBERED_PER_NOTE && oldest !== undefined) versions.delete(oldest);
  }

  /** Whether a version that is really there, and will be for long, holds the text. */
  async holds(fs: IVaultFs, key: string, digest: string, now: number, retentionDays?: number): Promise<boolean> {
    const versions = this.notes.get(key);
    const version = versions?.get(digest);
    if (!versions || !version) return false;
    const isLatest = [...versions.values()].at(-1) === version;
    const lasts = isLatest
      ? outlivesRetention(version.timestamp, now, retentionDays)
      : Math.abs(now - version.timestamp) < HISTORY_DEDUP_INTERVAL_MS;
    if (!lasts) return false;
    const stat = await fs.stat(version.path).catch(() => null);
    return stat?.kind === "file";
  }
}

/** Whether a version has at least half of its life before it, and so can stand for the same text kept now. */
function outlivesRetention(timestamp: number, now: number, retentionDays?: number): boolean {
  return now - timestamp < (normalizeVersionHistoryRetentionDays(retentionDays) * DAY_MS) / 2;
}
