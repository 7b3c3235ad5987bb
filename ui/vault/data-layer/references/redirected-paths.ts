import { messageOf } from "../../../../shared/error-message";
import { planReferenceRepair } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import { applyReferenceRewrite } from "./reference-rewrites";

/**
 * Notes what names a file by its path. Where that leads can't be told once the file is gone; then the answer lets it name
 * another file instead.
 */
export async function planRedirect(data: DataLayerInternals, from: string, to: string): Promise<() => Promise<void>> {
  const moves = [{ from, to }];
  // Also what was typed a moment ago.
  await data.getFileReferences([{ kind: "path", path: from }], { limit: 0 });
  const plans = data
    ._referenceSources()
    .index.affectedByMoves(moves)
    .filter(({ source }) => source.path !== from && source.ownerPath !== from)
    .map((record) => planReferenceRepair(record, moves))
    .filter(({ edits }) => edits.length > 0);
  const redirect = async () => {
    for (const plan of plans) {
      const { path } = plan.record.source;
      await applyReferenceRewrite(data, plan, []).catch((error) => {
        console.warn(`Links in ${path} could not be led on: ${messageOf(error)}`);
        data.deps.onLinksLeftBehind?.(path);
      });
    }
  };
  return () => data._lockedVaultConfigWrite(data._referenceOperationPath, redirect);
}
