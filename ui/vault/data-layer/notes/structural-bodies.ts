/*
 * Applies changes of structure to note bodies through `_text`, so that open editors are included,
 * and uses this to convert plain block ids in the whole vault.
 */
import { convertPlainBlockIds } from "../../../note/structure/anchor-tokens";
import { pathOfFileKey } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { TextChange } from "../operations/texts";

const BLOCK_ID_CONVERSION = "block-id-conversion";

export async function applyStructuralBody(
  data: DataLayerInternals,
  key: FileKey,
  change: (body: string) => string,
  { source, isUndoStep = false }: { readonly source: string; readonly isUndoStep?: boolean },
): Promise<void> {
  const path = pathOfFileKey(key);
  // Files without an id have no note to ask about, so their path is checked instead.
  if (path === null) data.assertCanMutateNoteById(key, "update");
  else data.workspace.policy.assertCanMutate(path, "update");
  data.triggerDeferredScan();
  const edit: TextChange = (body) => {
    // Compared after normalizing, so a change that comes to nothing writes nothing.
    const next = data._normalizeBlockIdsForWrite(change(body));
    return next === body ? null : { body: next, isUndoStep };
  };
  await data._text(key).revise(edit, { origin: source });
}

export async function convertBlockIdsInVault(
  data: DataLayerInternals,
): Promise<{ readonly scanned: number; readonly converted: number }> {
  if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("update");
  const assertWorkspace = data.workspace.guard();
  await data._runDeferredScan();
  let scanned = 0;
  let converted = 0;
  for (const { id, locked } of data.listFiles()) {
    // Asked again for every note, as the workspace may change during the awaits.
    assertWorkspace();
    scanned += 1;
    const body = locked ? null : await data._text(id).read();
    // Tried on the text first, so that only notes with something to convert are written and
    // counted. Locked ones count as scanned but are not read.
    if (body === null || convertPlainBlockIds(body) === body) continue;
    await applyStructuralBody(data, id, convertPlainBlockIds, { source: BLOCK_ID_CONVERSION });
    converted += 1;
  }
  return { scanned, converted };
}
