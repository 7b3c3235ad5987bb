import type { ItemCardDataApi } from "../../../ui/item-card/contracts";
import { vaultCardData } from "../../../ui/item-card/vault-card-data";
import type { CanvasEditorInternals } from "../contracts/editor";
import type { CanvasNodeData } from "../contracts/node-data";

const apis = new WeakMap<CanvasEditorInternals, ItemCardDataApi>();

/** What the cards of a board read of the vault. The same object for all of them. */
export function itemCardApi(editor: CanvasEditorInternals, { invalidationStore }: CanvasNodeData): ItemCardDataApi {
  const known = apis.get(editor);
  if (known) return known;
  const api = vaultCardData(editor.data, invalidationStore, editor.canvasId);
  apis.set(editor, api);
  return api;
}
