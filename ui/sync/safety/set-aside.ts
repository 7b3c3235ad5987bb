import { holding, isText, optional } from "../../../shared/account/checks";
import { isMarkdownPath } from "../../../shared/fs/paths";
import { compareNames } from "../../../shared/name-order";
import { STATE_KEYS } from "../../records/sync/constants";
import type { SyncStateStore } from "../../records/sync/state-store";

export const SUPPRESSION_REASONS = [
  /** Left out on this device. */
  "custom-ignore",
  /** It could not be applied, and waits for an edit, another revision or the person. */
  "invalid-revision",
  /** No file of this name can be stored here. */
  "unrepresentable-path",
  /** The file lives on in a shared folder. */
  "moved-to-share",
  /** A note that its owner has made private, or a file that may not be for all. It comes once its share can tell. */
  "made-private",
  "legacy-noncanonical-tombstone",
  "absent-case-alias-tombstone",
] as const;
export type SuppressionReason = (typeof SUPPRESSION_REASONS)[number];

/** A revision of the server that this device doesn't apply. */
export interface SuppressedPathRecord {
  readonly path: string;
  readonly revId: string;
  readonly reason: SuppressionReason;
  /** What was wrong with an invalid revision, in a word or a few. */
  readonly problem?: string;
  /** The person has seen it. */
  readonly dismissed?: true;
}

/**
 * Earlier versions of the application left whatever had a name in a shared folder to its share, also an owner's private
 * file, which nobody brought then. What they set aside for that is asked for once more.
 */
interface StoredRecord extends SuppressedPathRecord {
  readonly isLookedInto?: true;
}

const PROBLEM = /^[a-z][a-z0-9-]{0,63}$/;

const isSuppressed = holding<StoredRecord>({
  path: isText,
  revId: isText,
  // What a later version wrote counts as left out, until its rule no longer says so.
  reason: isText,
  problem: optional(() => true),
  dismissed: optional(() => true),
  isLookedInto: optional(() => true),
});

/** One record for each path. Those that can't be read are passed over. */
class PathRecords<T extends { readonly path: string }> {
  constructor(
    private readonly state: SyncStateStore,
    private readonly scope: string,
    private readonly prefix: string,
    private readonly isRecord: (value: unknown) => value is T,
  ) {}

  async get(path: string): Promise<T | null> {
    const value = await this.state.get(this.scope, this.prefix + path);
    return this.isRecord(value) && value.path === path ? value : null;
  }

  write(records: ReadonlyMap<string, T | null>): Promise<void> {
    const changes = [...records].map(([path, record]) => [this.prefix + path, record ?? undefined] as const);
    return this.state.write(this.scope, new Map(changes));
  }

  /** As people sort names. */
  async entries(): Promise<T[]> {
    const records: T[] = [];
    for await (const [key, value] of this.state.entries(this.scope, this.prefix)) {
      if (this.isRecord(value) && this.prefix + value.path === key) records.push(value);
    }
    return records.sort((a, b) => compareNames(a.path, b.path));
  }
}

/** The revisions that this device has set aside. The server is told, so that it doesn't send them again and again. */
export class SuppressedPathStore {
  private readonly records: PathRecords<StoredRecord>;

  constructor(state: SyncStateStore, scope: string) {
    this.records = new PathRecords(state, scope, STATE_KEYS.suppressed, isSuppressed);
  }

  /** A new revision is one that nobody has seen yet. */
  put(path: string, revId: string, reason: SuppressionReason = "custom-ignore", problem?: string): Promise<void> {
    const record = normalized({ path, revId, reason, ...(problem !== undefined && { problem }) });
    return this.records.write(new Map([[path, { ...record, isLookedInto: true }]]));
  }

  async dismiss(path: string): Promise<void> {
    const record = await this.records.get(path);
    if (record?.reason === "invalid-revision") {
      await this.records.write(new Map([[path, { ...normalized(record), dismissed: true }]]));
    }
  }

  delete(path: string): Promise<void> {
    return this.records.write(new Map([[path, null]]));
  }

  async entries(): Promise<SuppressedPathRecord[]> {
    return (await this.records.entries()).map((record) => {
      const mayBePrivate = record.reason === "moved-to-share" && !record.isLookedInto && !isMarkdownPath(record.path);
      // That rule doesn't hold there, so that the server is asked again.
      return normalized(mayBePrivate ? { ...record, reason: "custom-ignore" } : record);
    });
  }
}

function normalized({ path, revId, reason, problem, dismissed }: SuppressedPathRecord): SuppressedPathRecord {
  if (reason !== "invalid-revision") {
    return { path, revId, reason: SUPPRESSION_REASONS.includes(reason) ? reason : "custom-ignore" };
  }
  const isWord = typeof problem === "string" && PROBLEM.test(problem);
  return { path, revId, reason, ...(isWord && { problem }), ...(dismissed === true && { dismissed }) };
}
