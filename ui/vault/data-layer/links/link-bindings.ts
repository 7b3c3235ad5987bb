import { linkBindingKey, parseLinkBinding } from "../../../note/links/link-bindings";
import { readTitleLast } from "../../../note/links/wikilinks";
import type { DataLayerInternals } from "../internals";
import type { LinkBindingOperations } from "../operations/bindings";
import { VaultLinkBindings } from "./vault-link-bindings";

export function linkBindingOperations(data: DataLayerInternals): LinkBindingOperations {
  const bindings = new VaultLinkBindings(data);
  const { document } = bindings;
  return {
    getLinkBindings: () => document.snapshot(),
    onLinkBindingsChange: (listener) => bindings.onChange(listener),
    _resolveBoundWikilinkNoteId(sourceNoteId, link) {
      if (!document.isPrepared) return null;
      const binding = document.get(linkBindingKey(sourceNoteId, readTitleLast(link)).key);
      const noteId = binding?.state === "target" ? binding.target.noteId : null;
      return { noteId: noteId !== null && data.index.getNoteMeta(noteId) ? noteId : null, stable: true };
    },
    _bindNoteLinks: (...args) => bindings.bindBody(...args),
    async _dropLinkBindings(noteId) {
      const own = document.snapshot().records.filter(({ sourceNoteId }) => sourceNoteId === noteId);
      if (own.length === 0) return;
      await document.change((draft) => {
        for (const binding of draft.all()) if (binding.sourceNoteId === noteId) draft.drop(binding.key);
      });
      await bindings.changed(noteId);
    },
    async _restoreLinkBindings(stored) {
      // Where titles decide, nothing else may.
      if (!document.isPrepared) return;
      const own = stored.flatMap((binding) => parseLinkBinding(binding.key, binding) ?? []);
      if (own.length === 0) return;
      await document.change((draft) => {
        for (const binding of own) draft.put(binding);
      });
      for (const noteId of new Set(own.map(({ sourceNoteId }) => sourceNoteId))) await bindings.changed(noteId);
    },
    _reconcileLinkBindingsForBodyChange: (...args) => bindings.followBody(...args),
  };
}
