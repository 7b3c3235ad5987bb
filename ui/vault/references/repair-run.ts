import { nextTurn } from "../../../shared/fs/next-turn";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { prepareAhead } from "../index/prepare-ahead";
import { NAVIGATION_STEP, type ReferenceRecoveryRecord } from "./recovery-record";
import type { ReferenceRepairPlan } from "./repair-plan";

/** The first time progress is saved; from then on each time twice as many sources were tried. */
const FIRST_CHECKPOINT = 16;

export interface ReferenceRepairPorts {
  save(record: ReferenceRecoveryRecord): Promise<void>;
  /** Changes the source, which lies where the moves have put it. Rejects when it can't be repaired. */
  apply(plan: ReferenceRepairPlan, moves: readonly PathMove[]): Promise<void>;
  /** Lets favourites and saved workspaces follow. */
  navigation(moves: readonly PathMove[]): Promise<void>;
  /** Whether the workspace is still the one in which the repair began. */
  active(): boolean;
}

/** The disk takes most of the time, and takes several files as fast as one. */
const WRITTEN_AT_ONCE = 8;

/** Some references still lead to where files were before. */
class ReferenceRepairError extends Error {
  override readonly name = "ReferenceRepairError";
  readonly code = "repair-incomplete";

  constructor(
    readonly recordId: string,
    readonly failureCount: number,
  ) {
    super(
      failureCount === 1
        ? "The references in one file could not be repaired."
        : `The references in ${failureCount} files could not be repaired.`,
    );
  }
}

/** Lets references follow moved files, source by source, from where an earlier run stopped. Changes the record. */
export async function runReferenceRepair(record: ReferenceRecoveryRecord, ports: ReferenceRepairPorts): Promise<void> {
  if (record.stage === "prepared") {
    throw new Error("The physical move outcome needs review before reference repair");
  }
  if (record.stage === "complete") return;
  const completed = new Set(record.completed);
  const failures: string[] = [];
  record.failures = failures;
  const attempt = async (step: string, work: () => Promise<void>) => {
    try {
      await work();
      completed.add(step);
    } catch (error) {
      console.warn("References could not be repaired:", step, error);
      failures.push(step);
    }
  };

  let attempts = 0;
  let checkpoint = FIRST_CHECKPOINT;
  const left = record.plans.filter((plan) => !completed.has(plan.record.source.path));
  const apply = async (plan: ReferenceRepairPlan) => {
    assertActive(ports);
    await ports.apply(plan, record.moves);
  };
  for await (const { item, result } of prepareAhead(left, WRITTEN_AT_ONCE, apply)) {
    await attempt(item.record.source.path, () => result);
    assertActive(ports);
    record.stage = "repair-needed";
    attempts += 1;
    if (attempts === checkpoint) {
      record.completed = [...completed];
      await ports.save(record);
      checkpoint *= 2;
    }
    await nextTurn();
  }
  assertActive(ports);
  if (!completed.has(NAVIGATION_STEP)) await attempt(NAVIGATION_STEP, () => ports.navigation(record.moves));
  record.completed = [...completed];
  record.stage = failures.length > 0 ? "repair-needed" : "complete";
  await ports.save(record);
  if (failures.length > 0) throw new ReferenceRepairError(record.id, failures.length);
}

function assertActive(ports: ReferenceRepairPorts): void {
  if (!ports.active()) throw new Error("Workspace changed during reference repair");
}
