/*
 * Repairs links in given files around a move, in two steps. The plans are made while the files
 * still lie at their old places, and the returned function carries them out once the move is done.
 * A file that fails in either step is logged and passed over, so the rest still get their turn.
 */
import { messageOf } from "../../../../shared/error-message";
import { Slices } from "../../../../shared/slices";
import { createIndexChangeBatch } from "../../index/change-batch";
import { planReferenceRepair, type ReferenceRepairPlan } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/file-operations";
import { applyReferenceRewrite, REFERENCE_REPAIR_ORIGIN } from "./reference-rewrites";

/**
 * Notes what these files say of others that are about to move. Once they have, the answer lets these follow. All others go on
 * to name whatever comes to the old places.
 */
export async function planMoveIn(
  data: DataLayerInternals,
  moves: readonly FileMove[],
  paths: readonly string[],
  others: ReadonlyMap<string, string> = new Map(),
): Promise<() => Promise<void>> {
  const references = data._referenceSources();
  const plans: ReferenceRepairPlan[] = [];
  const slices = new Slices();
  for (const path of paths) {
    if (slices.due()) await slices.rest();
    // An unreadable file gives null, and so no plan.
    const record = await references.look(path).catch((error: unknown) => {
      console.warn(`What ${path} refers to can't be read: ${messageOf(error)}`);
      return null;
    });
    const plan = record && planReferenceRepair(record, moves);
    if (!plan || plan.edits.length === 0) continue;
    const text = others.get(path);
    // Where `others` has a text for this path, each edit carries it along.
    plans.push(text === undefined ? plan : { ...plan, edits: plan.edits.map((edit) => ({ ...edit, others: text })) });
  }
  return async () => {
    if (plans.length === 0) return;
    const batch = createIndexChangeBatch(REFERENCE_REPAIR_ORIGIN);
    for (const plan of plans) {
      await applyReferenceRewrite(data, plan, moves, batch).catch((error: unknown) => {
        const { path } = plan.record.source;
        console.warn(`Links in ${path} could not follow: ${messageOf(error)}`);
        // The move has already happened, so the caller is told which file kept its old links
        // instead of getting an error.
        data.deps.onLinksLeftBehind?.(path);
      });
    }
    // All rewrites share one batch, which is committed once, after the last.
    await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  };
}
