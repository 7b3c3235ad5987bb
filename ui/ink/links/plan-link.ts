/*
 * Picks the one action that brings selected strokes to a target, or none if they have it already,
 * and returns it as a frozen plan or a rejection with its reason. The sheet is only read.
 */
import { canonicalJson } from "../../../shared/json/canonical-json";
import { normalizeInkLinkTarget } from "../../records/ink/links";
import { inkRecord } from "../../records/ink/sheet-versions";
import type { InkSheet } from "../../records/ink/types";
import type { InkLinkPlan } from "../contracts/links";

/** Plans a link from selected handwriting to a target. Exactly linked writing gets the other target. */
export function planInkLink(
  sheet: InkSheet,
  selected: readonly string[],
  target: unknown,
  { allocate }: { readonly allocate: () => string },
): InkLinkPlan {
  // Repeated ids and ids without a stroke on the sheet drop out first, so the size compared below
  // counts distinct strokes that exist.
  const strokeIds = [...new Set(selected)].filter((id) => inkRecord(sheet.strokes, id));
  if (strokeIds.length === 0) return reject("Select handwriting to link");
  const wanted = normalizeInkLinkTarget(target);
  if (!wanted) return reject("Choose a note or web address to link to");
  const chosen = new Set(strokeIds);
  const link = Object.values(sheet.links ?? {}).find(
    (one) => one.strokeIds.length === chosen.size && one.strokeIds.every((id) => chosen.has(id)),
  );
  if (link) {
    const isSame = canonicalJson(link.target) === canonicalJson(wanted);
    return plan(isSame ? [] : [{ kind: "setLinkTarget", id: link.id, target: wanted }]);
  }
  // A part of a linked text ends here too. An id is allocated only now, so the other outcomes use
  // none up.
  return plan([{ kind: "addLink", id: allocate(), strokeIds, target: wanted }]);
}

function plan(actions: Extract<InkLinkPlan, { status: "planned" }>["actions"]): InkLinkPlan {
  return Object.freeze({ status: "planned", actions });
}

function reject(reason: string): InkLinkPlan {
  return Object.freeze({ status: "rejected", reason });
}
