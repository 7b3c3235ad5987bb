import { isHabitRecentStale } from "../../../records/routines/habit-today";
import { createIndexChangeBatch, hasIndexChanges } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { pathOfFileKey } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { HabitRefresh } from "../operations/habits";
import { abortError } from "../workspace/workspace-state";

/** So many habits are told of at once. */
const BATCH_SIZE = 32;

/** Brings what the index knows of the habits' recent days up to the present day, one habit after the other. */
export class HabitRefresher {
  private running: Promise<HabitRefresh> | null = null;
  private isOver = false;

  constructor(private readonly data: DataLayerInternals) {
    data.phases.onChange((phase) => {
      this.isOver = phase === "ended";
    });
  }

  /** Whoever asks while it runs, shares the answer. */
  run(): Promise<HabitRefresh> {
    if (this.running) return this.running;
    const run = this.refreshAll().finally(() => {
      if (this.running === run) this.running = null;
    });
    this.running = run;
    return run;
  }

  private async refreshAll(): Promise<HabitRefresh> {
    const { data } = this;
    const guard = data.workspace.guard();
    const check = () => {
      guard();
      if (this.isOver) throw abortError("Workspace changed");
    };
    let batch = createIndexChangeBatch();
    const publish = () => {
      if (hasIndexChanges(batch)) data.index.commitIndexChanges(batch);
      batch = createIndexChangeBatch();
    };
    let [refreshed, failed] = [0, 0];
    for (const habit of data.listFilesOfType("habit")) {
      if (!isHabitRecentStale(habit, data.now())) continue;
      try {
        check();
        if (await this.refresh(habit, batch, check)) refreshed += 1;
      } catch (error) {
        check();
        failed += 1;
        console.warn("The recent days of a habit are unknown:", habit.id, error);
      }
      // A habit that was read anew as a whole belongs into the search at once.
      if (batch.indexedDocuments.size > 0 || (refreshed + failed) % BATCH_SIZE === 0) publish();
    }
    check();
    publish();
    if (failed > 0) console.warn("Habit calendar refresh incomplete", failed);
    return { refreshed, failed };
  }

  private async refresh(habit: NoteMeta, batch: IndexChangeBatch, check: () => void): Promise<boolean> {
    const { data } = this;
    const path = pathOfFileKey(habit.id);
    if (path !== null) {
      await data.index.reindexVaultPath(data.backgroundFs, path, "modified", batch, { authoritative: true });
      return true;
    }
    return data._lockedWrite(habit.id, async () => {
      check();
      // Whoever changed it meanwhile has brought it up to date.
      if (data.index.getNoteMeta(habit.id) !== habit) return false;
      data._assertNoteRead(habit);
      await data.index.refreshHabitIndexEntry(data.backgroundFs, habit, batch, check);
      return true;
    });
  }
}
