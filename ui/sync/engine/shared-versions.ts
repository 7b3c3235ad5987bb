import type { SharedVersion } from "../../records/sync/apply";
import { SHORT_BYTES } from "../../records/sync/constants";
import type { FilePayloadMeta } from "../../records/sync/file-payload";
import { isAfter } from "../safety/payload";

/** Nobody writes in that many at the same time. */
const MAX_FILES = 100;
/** While somebody types, there are some in each second. */
const MAX_VERSIONS = 100;
/** The vault goes on with one of the last. */
const MAX_TEXTS = 8;

/** So many may be on their way at the same moment. */
const MAX_NAMES = 4;

/** The latest first. */
export type Versions = readonly SharedVersion[];

interface SharedFile {
  readonly path: string;
  readonly versions: Versions;
  /** The storage's number for it there. */
  readonly inode?: number;
  /** The one with which the vault has gone on. */
  readonly joined?: string;
}

/**
 * What the files of shared folders held on this device, as long as the application runs. Once such a folder is shared no
 * longer, its share ends as soon as one device has everything. For the others, nothing else tells then which of two versions
 * is the newer one, and what both began with.
 */
export class SharedVersions {
  /** By their numbers. */
  private readonly files = new Map<string, SharedFile>();

  keep(path: string, file: string, { contentHash, bytes }: SharedVersion, inode?: number): void {
    const { versions: known = [], ...before } = this.files.get(file) ?? {};
    const isNew = known[0]?.contentHash !== contentHash;
    const text = bytes && bytes.length <= SHORT_BYTES ? bytes : null;
    const versions = isNew ? [{ contentHash, bytes: text }, ...known].slice(0, MAX_VERSIONS) : known;
    const kept = versions.map((one, index) => (index < MAX_TEXTS ? one : { ...one, bytes: null }));
    // Those in which nobody has written for long are forgotten first.
    this.files.delete(file);
    this.files.set(file, { ...before, path, versions: kept, ...(inode !== undefined && { inode }) });
    if (this.files.size > MAX_FILES) this.files.delete(this.files.keys().next().value!);
  }

  /** The vault has gone on with this, and tells from now on what came before it. */
  forgetBefore(path: string, contentHash: string): void {
    for (const [file, { path: at, versions }] of this.files) {
      if (at !== path) continue;
      const kept = versions.slice(0, versions.findIndex((one) => one.contentHash === contentHash) + 1);
      if (kept.length > 0) this.files.set(file, { path, versions: kept, joined: contentHash });
      else this.files.delete(file);
    }
  }

  /** What others may have as well, since it was in the share. */
  lastNames(path: string): readonly string[] {
    return (this.at(path) ?? []).slice(0, MAX_NAMES).map(({ contentHash }) => contentHash);
  }

  /** With which of them the vault has gone on. What came later in the vault has all of that. */
  joinedAt(path: string): string | null {
    return [...this.files.values()].findLast((file) => file.path === path)?.joined ?? null;
  }

  /** Whether a file outside is the one that a shared folder had, as the storage tells. */
  isVeryFile(file: string, inode: number | undefined): boolean {
    return inode !== undefined && this.files.get(file)?.inode === inode;
  }

  of(file: string): Versions {
    return this.files.get(file)?.versions ?? [];
  }

  /**
   * Of the file that lay at a path in its folder. The vault may have given it another number before it heard that the folder
   * is shared. What was moved out of there since is no concern of this.
   */
  at(path: string): Versions | null {
    return [...this.files.values()].findLast((file) => file.path === path)?.versions ?? null;
  }
}

/** Whether one device has gone on with what another one sends. Whoever has gone back to such a text names a later one. */
export function isEarlier(versions: Versions, { contentHash, after }: RevisionMeta): boolean {
  const at = versions.findIndex((one) => one.contentHash === contentHash);
  return at >= 0 && versions.slice(at).some((one) => isAfter({ after }, one.contentHash));
}

/** The last version since `agreed` that this device has had as well as whoever sent these names. */
export function versionNamed(
  versions: Versions,
  names: readonly string[],
  agreed: string | null,
): SharedVersion | null {
  const end = versions.findIndex(({ contentHash }) => contentHash === agreed);
  const since = end < 0 ? versions : versions.slice(0, end);
  return since.find(({ contentHash }) => names.some((after) => isAfter({ after }, contentHash))) ?? null;
}

type RevisionMeta = Pick<FilePayloadMeta, "contentHash" | "after">;
