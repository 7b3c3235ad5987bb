import { fileChangedError } from "../../../../shared/fs/errors";
import type { VaultCondition, VaultFsStat } from "../../../../shared/fs/types";
import { writeAndLook } from "../../../../shared/fs/write-and-look";
import { HISTORY_DEDUP_INTERVAL_MS } from "../../../records/history/constants";
import { createIndexChangeBatch, recordPathChange } from "../../index/change-batch";
import type { DataLayerInternals } from "../internals";
import { writeOver } from "./replacing";

interface WritingRun {
  readonly source: string;
  readonly size: number;
  readonly modifiedAt: number;
  readonly keptAt: number;
}

export interface RunWriteOptions {
  /** That of `writeOver`. Without one, whatever is there is replaced. */
  readonly condition?: VaultCondition;
  /** Looks at the file once more at the last moment; for those that are too large to be read for a condition. */
  readonly isStill?: ((present: VaultFsStat | null) => boolean) | undefined;
}

/**
 * Writes files that editors save again and again, such as canvases. What they replace is kept once in ten minutes of
 * one editor's work, and always when somebody else wrote it.
 */
export class WritingRuns {
  private readonly runs = new Map<string, WritingRun>();

  constructor(private readonly data: DataLayerInternals) {}

  /**
   * `keep` puts what the file holds where nobody loses it. It isn't called where there is no file. Gives what the file
   * is after this write, and fails with a "FileChangedError" rather than replace anything else than the options say.
   */
  async write(
    path: string,
    bytes: Uint8Array,
    source: string,
    keep: () => Promise<void>,
    { condition, isStill }: RunWriteOptions = {},
  ): Promise<VaultFsStat | null> {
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
    const written = await this.data._mutateSynced([path], async () => {
      if (isStill && !isStill(await fs.stat(path))) throw fileChangedError();
      if (!condition) return writeAndLook(fs, path, bytes);
      await writeOver(fs, path, bytes, condition);
      return null;
    });
    const after = written ?? (await fs.stat(path).catch(() => null));
    if (after) this.runs.set(path, { source, size: after.size, modifiedAt: after.modifiedAt, keptAt });
    // What it shows may be other files than before.
    const batch = createIndexChangeBatch();
    recordPathChange(batch, path, before ? "modified" : "created");
    index.commitIndexChanges(batch);
    return after;
  }
}
