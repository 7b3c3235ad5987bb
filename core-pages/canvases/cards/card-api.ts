import type { ItemCardDataApi } from "../../../ui/item-card/contracts";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasNodeData } from "../contracts/node-data";

const apis = new WeakMap<CanvasEditorInternals, ItemCardDataApi>();

/** What the cards of a board read of the vault. The same object for all of them. */
export function itemCardApi(editor: CanvasEditorInternals, { invalidationStore }: CanvasNodeData): ItemCardDataApi {
  const known = apis.get(editor);
  if (known) return known;
  const { data } = editor;
  const api: ItemCardDataApi = {
    getMetaById: (id) => data.getDerivedReadableMetaById(id),
    get: (id) => data.get(id),
    getDrawing: (id) => data.getDrawing(id),
    getAssetUrl: (path) => data.getAssetUrl(path),
    readFileBytes: (path) => data.readFile(path),
    statFile: (path) => data.statFile(path),
    subscribe(target, listener) {
      const stop = invalidationStore.subscribe(target, listener);
      const release = target?.kind === "asset" ? invalidationStore.retainAsset(target.path) : () => {};
      return () => {
        stop();
        release();
      };
    },
    getRevision: (target) => invalidationStore.getRevision(target),
  };
  apis.set(editor, api);
  return api;
}
