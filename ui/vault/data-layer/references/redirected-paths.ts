/*
 * Leads references from one file on to another in two steps. The first, run while the old file is
 * still there, collects the sources that name it and turns them into edits; the function it
 * returns carries these out. That function rewrites sources and cards under a lock and commits
 * them as one batch, then turns to handwriting, favourites, properties and templates, which need a
 * note at both ends.
 */
import { messageOf } from "../../../../shared/error-message";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import { planReferenceRepair, type ReferenceRepairPlan } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { tellOfKeptLinks } from "../workspace/kept-links";
import { PrivateNames } from "../workspace/private-names";
import {
  inkLinkingTo,
  planRedirectedCards,
  planRedirectedDrawings,
  redirectInkLinks,
  redirectNoteId,
} from "./redirected-ids";
import { redirectTemplate } from "./redirected-templates";
import { applyReferenceRewrite, REFERENCE_REPAIR_ORIGIN } from "./reference-rewrites";

/**
 * Notes what names a file by its path, or a note by its id. Where that leads can't be told once the file is gone; then the
 * answer lets it name another file instead.
 */
export async function planRedirect(
  data: DataLayerInternals,
  from: string,
  to: string,
): Promise<() => Promise<IndexChangeBatch>> {
  const moves = [{ from, to }];
  // Either is missing when its path belongs to no note; then only references by path are led on.
  const [source, target] = [from, to].map((path) => data.index.getNoteMetaByPath(path));
  // Also what was typed a moment ago.
  await data.getFileReferences([{ kind: "path", path: from }], { limit: 0 });
  // What the old file itself refers to is left out, since only references to it matter here.
  const records = data
    ._referenceSources()
    .index.affectedByMoves(moves)
    .filter(({ source }) => source.path !== from && source.ownerPath !== from);
  const names = await PrivateNames.of(data, moves);
  const plans: ReferenceRepairPlan[] = [];
  const kept: ReferenceRepairPlan[] = [];
  for (const record of records) {
    const told = await names.without(record);
    const plan = planReferenceRepair(told, moves);
    if (plan.edits.length > 0) plans.push(plan);
    // A different object means that some names were held back. The full plan is kept for the
    // callback below, which can still apply it.
    if (told !== record) kept.push(planReferenceRepair(record, moves));
  }
  if (source && target) plans.push(...planRedirectedCards(data, source.id, target.id));
  const handwritten = source && target ? inkLinkingTo(data, source.id) : [];
  const leaveBehind = (path: string) => (error: unknown) => {
    console.warn(`Links in ${path} could not be led on: ${messageOf(error)}`);
    data.deps.onLinksLeftBehind?.(path);
  };
  const redirect = async () => {
    const batch = createIndexChangeBatch(REFERENCE_REPAIR_ORIGIN);
    // Drawings are read only now, so cards added since the planning count too.
    const drawings = source && target ? await planRedirectedDrawings(data, source.id, target.id) : [];
    for (const plan of [...plans, ...drawings]) {
      // Caught for each plan, so that one failing source doesn't keep the others from being
      // rewritten.
      await applyReferenceRewrite(data, plan, [], batch).catch(leaveBehind(plan.record.source.path));
    }
    await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
    tellOfKeptLinks(data, names.kept, async () => {
      for (const plan of kept) await data._applyReferenceRewrite(plan, []);
    });
    return batch;
  };
  return async () => {
    const batch = await data._lockedVaultConfigWrite(data._referenceOperationPath, redirect);
    if (!source || !target) return batch;
    for (const id of handwritten) {
      const page = data.index.getNoteMeta(id);
      // A page may have left the index since the planning.
      if (page) await redirectInkLinks(data, id, source.id, target.id).catch(leaveBehind(notePath(page)));
    }
    await redirectNoteId(data, source, target);
    if (source.custom?.["template"] === true) {
      await redirectTemplate(data, source, target).catch((error: unknown) => {
        console.warn("Not everything goes on with the template into which another one went:", messageOf(error));
      });
    }
    // The later steps don't get this batch, so it lacks their changes.
    return batch;
  };
}
