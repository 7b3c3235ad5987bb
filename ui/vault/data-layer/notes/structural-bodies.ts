import { convertPlainBlockIds } from "../../../note/structure/anchor-tokens";
import type { DataLayerInternals } from "../internals";
import { editLiveBody, inBodyTurn, reviseBody } from "./open-bodies";

const BLOCK_ID_CONVERSION = "block-id-conversion";

export async function applyStructuralBody(
  data: DataLayerInternals,
  noteId: string,
  change: (body: string) => string,
  { source }: { readonly source: string },
): Promise<void> {
  data.assertCanMutateNoteById(noteId, "update");
  const edit = (body: string) => data._normalizeBlockIdsForWrite(change(body));
  if (await editLiveBody(data, noteId, edit, source)) return;
  data.triggerDeferredScan();
  await inBodyTurn(data, noteId, () => reviseBody(data, noteId, edit, source));
}

export async function convertBlockIdsInVault(
  data: DataLayerInternals,
): Promise<{ readonly scanned: number; readonly converted: number }> {
  if (!data.workspace.isPersonal) data._assertWorkspaceMetadataMutation("update");
  const assertWorkspace = data.workspace.guard();
  await data._runDeferredScan();
  let scanned = 0;
  let converted = 0;
  for (const { id, locked } of data.index.listNoteMeta()) {
    assertWorkspace();
    scanned += 1;
    const body = locked ? null : await currentBody(data, id);
    if (body === null || convertPlainBlockIds(body) === body) continue;
    await applyStructuralBody(data, id, convertPlainBlockIds, { source: BLOCK_ID_CONVERSION });
    converted += 1;
  }
  return { scanned, converted };
}

/** The body as the person sees it: an open editor's, else the file's. Null without one. */
export async function currentBody(data: DataLayerInternals, noteId: string): Promise<string | null> {
  return data._openBody(noteId) ?? (await data.get(noteId))?.content ?? null;
}
