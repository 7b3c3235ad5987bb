import { randomUUID } from "node:crypto";
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { isMissing } from "../../shared/fs/node/lstat-many";

export interface StoredVault {
  /** Absolute. */
  readonly root: string;
  /** Milliseconds since the epoch. */
  readonly lastOpened: number;
  readonly customName?: string;
  /** The system's number for the folder. The place of a disk that isn't connected has another. */
  readonly inode?: number;
}

export interface StoredSelection {
  /** The vault that was open last; empty when none is to be opened again. */
  readonly activeRoot: string;
  /** `null` in a file that knows only the open vault, as the first version wrote it. */
  readonly recentVaults: readonly StoredVault[] | null;
}

/** Which vaults this person has opened, in a file of the host's own folder. */
export class SelectionFile {
  constructor(private readonly file: string) {}

  /** `null` when there is no file, or none that can be understood. */
  async read(): Promise<StoredSelection | null> {
    let content: { version?: unknown; root?: unknown; activeRoot?: unknown; recentVaults?: unknown } | null;
    try {
      content = JSON.parse(await readFile(this.file, "utf8"));
    } catch {
      return null;
    }
    if (content?.version === 1 && typeof content.root === "string") {
      return { activeRoot: content.root, recentVaults: null };
    }
    if (content?.version !== 2 || !Array.isArray(content.recentVaults)) return null;
    return {
      activeRoot: typeof content.activeRoot === "string" ? content.activeRoot : "",
      recentVaults: content.recentVaults.filter(isStoredVault),
    };
  }

  /** Replaces the content; the answer brings back what was there before. */
  async write({ activeRoot, recentVaults }: StoredSelection): Promise<() => Promise<void>> {
    await mkdir(path.dirname(this.file), { recursive: true });
    const before = await readFile(this.file).catch((error) => {
      if (isMissing(error)) return null;
      throw error;
    });
    await this.replace(JSON.stringify({ version: 2, activeRoot, recentVaults }));
    return () => (before ? this.replace(before) : rm(this.file, { force: true }));
  }

  private async replace(content: string | Uint8Array): Promise<void> {
    const temp = `${this.file}.${randomUUID()}.tmp`;
    try {
      // Else a power cut may leave an empty file, and the next start would know of no vault.
      await writeFile(temp, content, { mode: 0o600, flush: true });
      await rename(temp, this.file);
    } catch (error) {
      await rm(temp, { force: true }).catch(() => {});
      throw error;
    }
  }
}

function isStoredVault(value: unknown): value is StoredVault {
  const vault = value as Partial<StoredVault> | null;
  return typeof vault?.root === "string" && path.isAbsolute(vault.root) && Number.isFinite(vault.lastOpened);
}
