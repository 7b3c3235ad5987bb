import type { IncomingRevision, ServerAddressing } from "../../records/sync/apply";
import { STATE_KEYS } from "../../records/sync/constants";
import type { AskForLeftovers } from "../../records/sync/deletions";
import type { ManifestEntry, ManifestStore } from "../../records/sync/manifest";
import type { SyncStateStore } from "../../records/sync/state-store";
import { isLeftover } from "../safety/manifest-entry";
import { isAfter } from "../safety/payload";

export interface OlderCopyPorts {
  readonly vaultId: string;
  readonly state: SyncStateStore;
  readonly manifest: ManifestStore;
  readonly addressing: ServerAddressing;
  /** Missing where nobody can be asked. */
  readonly askForLeftovers?: AskForLeftovers;
  /** Does something in the engine's own turn. */
  do(work: () => Promise<void>): Promise<void>;
  onError(error: unknown): void;
}

type Deletion = Pick<IncomingRevision, "revId" | "meta">;

/**
 * Whether the folder may be an older copy, as after a restored backup. Without records, a file that was deleted elsewhere
 * since looks like a new one there, and would come back on every device.
 */
export class OlderCopy {
  /** Until all that was here has been compared with the server for the first time. */
  private isOpen = false;
  /** Whether this was possible when the engine began. */
  wasPossible = false;
  /** Files that are to be sent although others were deleted at their paths. */
  private readonly wanted = new Set<string>();
  /** Files of folders that a share had until just now, with their deletions if any came. This device may have been away. */
  private readonly returned = new Map<string, Deletion | null>();
  private isAsked = false;
  /** Whether somebody has yet to decide. */
  isPutOff = false;

  constructor(private readonly ports: OlderCopyPorts) {}

  get isPossible(): boolean {
    return this.isOpen;
  }

  get mayAsk(): boolean {
    return this.ports.askForLeftovers !== undefined;
  }

  /** After the records were read: only a device that has none begins with files of which it knows nothing. */
  async load(): Promise<void> {
    const { vaultId, state, manifest, addressing, askForLeftovers } = this.ports;
    if (!askForLeftovers || addressing !== "by-path") return;
    this.isOpen = (await state.get(vaultId, STATE_KEYS.joining)) === true;
    const isNew = [manifest.entries(), manifest.heads()].every((records) => records[Symbol.iterator]().next().done);
    if (!this.isOpen && isNew) await state.write(vaultId, new Map([[STATE_KEYS.joining, true]]));
    this.isOpen ||= isNew;
    this.wasPossible = this.isOpen;
  }

  /** All that is here has been compared. */
  async end(): Promise<void> {
    const { vaultId, state } = this.ports;
    await state.write(vaultId, new Map([[STATE_KEYS.joining, undefined]]));
    this.isOpen = false;
    this.wanted.clear();
  }

  /** Whether a file may be one that was deleted elsewhere. It doesn't leave before that is known. */
  mayHave(entry: ManifestEntry): boolean {
    const { file, path, serverRevId } = entry;
    const isInDoubt = this.returned.has(file) || (this.isOpen && !this.wanted.has(file));
    if (!isInDoubt || path === null || serverRevId !== null) return false;
    return this.ports.manifest.head(path)?.file === null || this.deletionOf(entry) !== null;
  }

  /** The revision with which a file was deleted that is back as it was then. Another one may have its place by now. */
  deletionOf({ file, contentHash }: ManifestEntry): string | null {
    const { revId, meta } = this.returned.get(file) ?? {};
    return revId !== undefined && meta?.after !== undefined && isAfter(meta, contentHash) ? revId : null;
  }

  /** A file is the vault's again, which may have had it in the meantime, and deleted it. */
  returns(file: string, deletion: Deletion | null = null): void {
    this.returned.set(file, deletion ?? this.returned.get(file) ?? null);
  }

  hasReturned(file: string): boolean {
    return this.returned.has(file);
  }

  /** The server has it by now, or it is gone. Whoever brings it back from the trash means that. */
  hasSettled(file: string): void {
    this.returned.delete(file);
  }

  /** A file leaves like any other. */
  want(file: string): void {
    this.returned.delete(file);
    this.wanted.add(file);
  }

  /** They want to decide now. */
  askAgain(): void {
    if (this.isPutOff) this.isAsked = false;
    this.isPutOff = false;
  }

  /** Asks what becomes of these files. Whoever decides later is asked again when they want to be, or at the next start. */
  ask(files: ReadonlySet<string>): void {
    if (files.size === 0 || this.isAsked) return;
    this.isAsked = true;
    this.decide([...files]).catch((error: unknown) => {
      // What they wanted can't be done now, as on a full disk: they see that it waits.
      this.isPutOff = true;
      this.ports.onError(error);
    });
  }

  private async decide(asked: readonly string[]): Promise<void> {
    const { manifest, askForLeftovers } = this.ports;
    const answer = await askForLeftovers!(asked.flatMap((file) => manifest.get(file)?.path ?? []));
    await this.ports.do(async () => {
      this.isPutOff = answer === "later";
      if (this.isPutOff) return;
      const entries = asked.flatMap((file) => manifest.get(file) ?? []).filter(isLeftover);
      const decided = entries.map((entry) =>
        answer === "keep" ? { ...entry, leftover: undefined } : toBeDeleted(entry),
      );
      await manifest.write({ files: new Map(decided.map((entry) => [entry.file, entry])) });
      if (answer === "keep") for (const { file } of entries) this.want(file);
      this.isAsked = false;
    });
  }
}

/** The entry of a leftover that goes like all that is deleted elsewhere: the server has it no longer. */
export function toBeDeleted(entry: ManifestEntry): ManifestEntry {
  const { contentHash, size, leftover } = entry;
  return { ...entry, leftover: undefined, serverRevId: leftover!.revId, baseHash: contentHash, baseSize: size };
}
