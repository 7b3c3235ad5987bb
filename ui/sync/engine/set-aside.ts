import type { FileRevision } from "../../../shared/account/vault-frames";
import { isNewer } from "../safety/manifest-entry";
import type { SuppressedPathRecord, SuppressedPathStore, SuppressionReason } from "../safety/set-aside";

/** Revisions of the server that this device can't use, by their paths. Nothing is sent there before there are newer ones. */
export class SetAside {
  private readonly records = new Map<string, SuppressedPathRecord>();
  /** Until the next connection, with the numbers of their files where these are known. */
  private readonly skipped = new Map<string, SuppressedPathRecord & { readonly file: string | null }>();
  /** Revisions that the person has seen, and that are passed over again and again. */
  private readonly dismissed = new Set<string>();

  constructor(
    private readonly store: SuppressedPathStore,
    /** Whether a reason still holds: rules, storages and this application change. */
    private readonly holds: (record: SuppressedPathRecord) => boolean,
    private readonly changed: () => void,
  ) {}

  async load(): Promise<void> {
    for (const record of await this.store.entries()) this.records.set(record.path, record);
  }

  /** Whether something was set aside there, for another reason than `but`. */
  has(path: string, but: SuppressionReason | null = null): boolean {
    const record = this.records.get(path);
    return (record !== undefined && record.reason !== but) || this.skipped.has(path);
  }

  /** Whether something else than a revision that this device has was set aside there. */
  hasOther(path: string, revId: string): boolean {
    return [this.records.get(path), this.skipped.get(path)].some((record) => record && record.revId !== revId);
  }

  /** Whether something was set aside there that came after a revision, if there was one. */
  hasNewer(path: string, revId: string | null): boolean {
    return [this.records.get(path), this.skipped.get(path)].some((record) => record && isNewer(record.revId, revId));
  }

  /** Whether a revision was passed over that is to come again. */
  get hasSkipped(): boolean {
    return this.skipped.size > 0;
  }

  /** The files whose revisions were passed over since this line began. */
  skippedFiles(): readonly string[] {
    return [...this.skipped.values()].flatMap(({ file }) => file ?? []);
  }

  /** For people to see. */
  list(): readonly SuppressedPathRecord[] {
    return [...this.records.values(), ...this.skipped.values()];
  }

  async refuse(
    { path, revId }: FileRevision,
    problem: string,
    reason: SuppressionReason = "invalid-revision",
  ): Promise<void> {
    await this.store.put(path, revId, reason, problem);
    this.records.set(path, { path, revId, reason, problem });
    this.changed();
  }

  /** Passes over a revision that may well be taken another time. */
  skip({ path, revId }: FileRevision, problem: string, file: string | null): void {
    const isDismissed = this.dismissed.has(revId) && { dismissed: true as const };
    this.skipped.set(path, { path, revId, reason: "invalid-revision", problem, file, ...isDismissed });
    this.changed();
  }

  /** The file whose revision was passed over at a path. */
  skippedFile(path: string): string | undefined {
    return this.skipped.get(path)?.file ?? undefined;
  }

  /** The path has a revision that could be used, or is to be tried again. */
  async release(path: string): Promise<void> {
    const isSkipped = this.skipped.delete(path);
    const isRefused = this.records.delete(path);
    if (isRefused) await this.store.delete(path);
    if (isSkipped || isRefused) this.changed();
  }

  async dismiss(path: string): Promise<void> {
    const skipped = this.skipped.get(path);
    if (skipped) {
      this.skipped.set(path, { ...skipped, dismissed: true });
      this.dismissed.add(skipped.revId);
    }
    const record = this.records.get(path);
    if (!record) return skipped && this.changed();
    await this.store.dismiss(path);
    this.records.set(path, { ...record, dismissed: true });
    this.changed();
  }

  /** What the server needn't send again. */
  async forServer(): Promise<Readonly<Record<string, string>>> {
    this.skipped.clear();
    await this.releaseUsable();
    const revisions = Object.create(null) as Record<string, string>;
    for (const { path, revId } of this.records.values()) revisions[path] = revId;
    return revisions;
  }

  /** Forgets what this device could take by now, all or what these reasons kept out, and tells whether there was any. */
  async releaseUsable(...reasons: readonly SuppressionReason[]): Promise<boolean> {
    const isDue = ({ reason }: SuppressedPathRecord) => reasons.length === 0 || reasons.includes(reason);
    const usable = [...this.records.values()].filter((record) => isDue(record) && !this.holds(record));
    for (const { path } of usable) await this.release(path);
    return usable.length > 0;
  }
}
