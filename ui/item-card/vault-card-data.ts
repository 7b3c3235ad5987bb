import { createItemCardChangeHub, type ItemCardChangeHub } from "../records/item-card/change-hub";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { keyedChangesOf } from "../vault/index/file-changes";
import type { ItemCardDataApi } from "./contracts";

/** What the cards of one page read of the open vault. They follow it until `destroy` is called. */
export function createVaultCardData(data: VaultDataLayer): ItemCardDataApi & { destroy(): void } {
  const hub = createItemCardChangeHub({
    subscribeChanges: (listener) => data.onVaultChange((event) => listener(keyedChangesOf(event).map(({ id }) => id))),
    onVaultFileChange: (path, listener) => data.onVaultFileChange(path, listener),
  });
  hub.start();
  return { ...vaultCardData(data, hub), destroy: () => hub.destroy() };
}

/** The same for a page that hears of changes already. */
export function vaultCardData(data: VaultDataLayer, hub: ItemCardChangeHub): ItemCardDataApi {
  /** How often the scenes of shown drawings have changed: their notes don't tell. */
  const scenes = new Map<string, number>();
  return {
    vault: data,
    getMetaById: (id) => data.getFile(id),
    titleOfDeleted: (id) => data.titleOfDeleted(id),
    ensureMetaById: (id, options) => data.ensureMetaById(id, options),
    get: (id) => data.get(id, { backgroundIo: true }),
    getDrawing: (id) => data.getDrawing(id),
    getAssetUrl: (path, options) => data.getAssetUrl(path, options),
    readFileBytes: (path) => data.readFile(path),
    statFile: (path) => data.statFile(path),
    getRevision: (target) => hub.getRevision(target) + (target?.kind === "meta" ? (scenes.get(target.id) ?? 0) : 0),
    subscribe(target, listener) {
      const endings = [hub.subscribe(target, listener)];
      if (target?.kind === "asset") endings.push(hub.retainAsset(target.path));
      let isLive = true;
      if (target?.kind === "meta" && data.getFile(target.id)?.type === "drawing") {
        const changed = () => {
          scenes.set(target.id, (scenes.get(target.id) ?? 0) + 1);
          listener();
        };
        const watch = (path: string) => {
          if (isLive) endings.push(data.onVaultFileChange(path, changed));
        };
        data.resolveDrawingPath(target.id).then(watch, () => {});
      }
      return () => {
        isLive = false;
        for (const end of endings) end();
      };
    },
  };
}
