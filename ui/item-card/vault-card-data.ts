import { createItemCardChangeHub, type ItemCardChangeHub } from "../records/item-card/change-hub";
import { canvasTargetKey, type ItemTarget } from "../records/item-card/targets";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { keyedChangesOf } from "../vault/index/file-changes";
import { notePath } from "../vault/index/path-rules";
import type { FileKey } from "../vault/index/records";
import type { ItemCardDataApi } from "./contracts";

/** What the cards of one page read of the open vault. They follow it until `destroy` is called. */
export function createVaultCardData(data: VaultDataLayer, board: FileKey): ItemCardDataApi & { destroy(): void } {
  const hub = createItemCardChangeHub({
    subscribeChanges: (listener) => data.onVaultChange((event) => listener(keyedChangesOf(event).map(({ id }) => id))),
    onVaultFileChange: (path, listener) => data.onVaultFileChange(path, listener),
  });
  hub.start();
  return { ...vaultCardData(data, hub, board), destroy: () => hub.destroy() };
}

/** An item of a canvas or drawing as this device knows it: others may have put it there. */
export async function findOnBoard<Target extends ItemTarget>(
  data: Pick<VaultDataLayer, "fileMeantBy" | "getFile" | "listOtherPlaces" | "statFile">,
  board: FileKey,
  target: Target,
): Promise<Target> {
  if (target.kind !== "asset") return target;
  // Outside of what is shared with this person, nobody may look.
  const isThere = (path: string) => data.statFile(path).then(Boolean, () => false);
  let { path } = target;
  if (!(await isThere(path))) {
    for (const place of await data.listOtherPlaces(board, path).catch(() => [])) {
      if (!(await isThere(place))) continue;
      path = place;
      break;
    }
  }
  const note = data.getFile(board);
  return { ...target, path: note ? data.fileMeantBy(notePath(note), path) : path };
}

/** The same for a page that hears of changes already. */
export function vaultCardData(data: VaultDataLayer, hub: ItemCardChangeHub, board: FileKey): ItemCardDataApi {
  /** How often files have changed of which the hub knows nothing, by their cards' targets. */
  const changes = new Map<string, number>();
  const find = async (path: string) => (await findOnBoard(data, board, { kind: "asset", path })).path;
  return {
    vault: data,
    getMetaById: (id) => data.getFile(id),
    titleOfDeleted: (id) => data.titleOfDeleted(id),
    ensureMetaById: (id, options) => data.ensureMetaById(id, options),
    get: (id) => data.get(id, { backgroundIo: true }),
    getDrawing: (id) => data.getDrawing(id),
    getAssetUrl: async (path, options) => data.getAssetUrl(await find(path), options),
    readFileBytes: async (path) => data.readFile(await find(path)),
    statFile: async (path) => data.statFile(await find(path)),
    getRevision: (target) => hub.getRevision(target) + (changes.get(canvasTargetKey(target)) ?? 0),
    subscribe(target, listener) {
      const endings = [hub.subscribe(target, listener)];
      let isLive = true;
      const changed = () => {
        const key = canvasTargetKey(target);
        changes.set(key, (changes.get(key) ?? 0) + 1);
        listener();
      };
      const watch = (paths: readonly string[]) => {
        for (const path of isLive ? paths : []) endings.push(data.onVaultFileChange(path, changed));
      };
      if (target?.kind === "asset") {
        endings.push(hub.retainAsset(target.path));
        data.listOtherPlaces(board, target.path).then(watch, () => {});
      }
      // Its note doesn't tell.
      if (target?.kind === "meta" && data.getFile(target.id)?.type === "drawing") {
        data.resolveDrawingPath(target.id).then(
          (path) => watch([path]),
          () => {},
        );
      }
      return () => {
        isLive = false;
        for (const end of endings) end();
      };
    },
  };
}
