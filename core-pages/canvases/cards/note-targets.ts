import { isMarkdownPath } from "../../../shared/fs/paths";
import type { ItemTarget } from "../../../ui/records/item-card/targets";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { sidecarKindOf } from "../../../ui/vault/fs/classification";
import { fileKeyOf } from "../../../ui/vault/index/path-rules";

/**
 * What a new card of a canvas points at. Cards name notes by their ids, by which they follow them, so a note or a drawing of another
 * program gets one. Where no disk takes it, the card shows the file as it is.
 */
export async function cardTargetOf(
  data: Pick<VaultDataLayer, "ensureId" | "openBoardFile" | "pathOnBoard">,
  target: ItemTarget,
  canvasId: string,
): Promise<ItemTarget> {
  try {
    if (target.kind === "meta") return { kind: "meta", id: await data.ensureId(target.id) };
    if (target.kind !== "asset") return target;
    const { path } = target;
    if (isMarkdownPath(path)) return { kind: "meta", id: await data.ensureId(fileKeyOf(path)) };
    if (sidecarKindOf(path)) return { kind: "meta", id: await data.openBoardFile(path, canvasId) };
  } catch {
    // It is shown as it is.
  }
  return target.kind === "asset" ? { ...target, path: data.pathOnBoard(canvasId, target.path) } : target;
}
