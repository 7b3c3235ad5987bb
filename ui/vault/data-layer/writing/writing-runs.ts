import type { VaultCondition } from "../../../../shared/fs/types";
import { HISTORY_DEDUP_INTERVAL_MS } from "../../history/records/constants";
import type { DataLayerInternals } from "../internals";
import { writeOver } from "./replacing";

interface WritingRun {
  readonly source: string;
  readonly size: number;
  readonly modifiedAt: number;
  readonly keptAt: number;
}

/**
 * Writes files that editors save again and again, such as canvases. What they replace is kept once in ten minutes of
 * one editor's work, and always when somebody else wrote it.
 */
export class WritingRuns {
  private readonly runs = new Map<string, WritingRun>();

  constructor(private readonly data: DataLayerInternals) {}

  /**
   * `keep` puts what the file holds where nobody loses it. It isn't called where there is no file. The condition is that
   * of `writeOver`; without one, whatever is there is replaced.
   */
  async write(
    path: string,
    bytes: Uint8Array,
    source: string,
    keep: () => Promise<void>,
    condition?: VaultCondition,
  ): Promise<void> {
    const { fs, index, now } = this.data;
    const before = await fs.stat(path);
    const run = this.runs.get(path);
    const goesOn =
      run !== undefined &&
      run.source === source &&
      source !== "restore" &&
      run.size === before?.size &&
      run.modifiedAt === before.modifiedAt &&
      Math.abs(now() - run.keptAt) < HISTORY_DEDUP_INTERVAL_MS;
    if (before && !goesOn) await keep();
    const keptAt = goesOn ? run.keptAt : before ? now() : Number.NEGATIVE_INFINITY;
    await this.data._mutateSynced([path], () =>
      condition ? writeOver(fs, path, bytes, condition) : fs.write(path, bytes),
    );
    const after = await fs.stat(path).catch(() => null);
    if (after) this.runs.set(path, { source, size: after.size, modifiedAt: after.modifiedAt, keptAt });
    index.notifyVaultFileChanged(path);
  }
}
