import type { ReferenceSourceRecord } from "../../references/records";
import type { ReferenceRecoveryRecord } from "../../references/recovery-record";
import { pathAfterMoves, planReferenceRepair, type ReferenceRepairPlan } from "../../references/repair-plan";
import { composeMoves } from "../file-operations/move-outcomes";
import type { FileMove } from "../operations/file-operations";

/** One repair of what an earlier one has left and of what the moves touch. */
export function joinRepairs(
  earlier: ReferenceRecoveryRecord | null,
  moves: readonly FileMove[],
  sources: readonly ReferenceSourceRecord[],
): Pick<ReferenceRecoveryRecord, "moves" | "plans"> {
  const plan = (records: readonly ReferenceSourceRecord[], all: readonly FileMove[]) =>
    records.map((source) => planReferenceRepair(source, all)).filter(isNeeded);
  if (!earlier) return { moves, plans: plan(sources, moves) };
  const all = composeMoves(earlier.moves, moves);
  const left = earlier.plans
    .map(({ record }) => record)
    .filter(({ source }) => !earlier.completed.includes(source.path));
  const places = new Set(left.map(({ source }) => pathAfterMoves(source.path, earlier.moves)));
  const own = sources.filter(({ source }) => !places.has(source.path));
  return { moves: all, plans: plan([...left, ...own], all) };
}

/** What a source that can't be read needs is found out when it is its turn. */
function isNeeded({ record, edits }: ReferenceRepairPlan): boolean {
  return edits.length > 0 || record.unread === true;
}
