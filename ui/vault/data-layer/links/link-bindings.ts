import {
  createLinkBindingPreparation,
  createTargetLinkBinding,
  createTombstoneLinkBinding,
  createUnresolvedLinkBinding,
  linkBindingKey,
  parseLinkBinding,
} from "../../../note/links/link-bindings";
import { ownerBindingFromShareBinding } from "../../../note/links/share-link-bindings";
import { readTitleLast } from "../../../note/links/wikilinks";
import type { DataLayerInternals } from "../internals";
import type { LinkBindingOperations } from "../operations/bindings";
import { prepareVaultForSharing } from "./sharing-preparation";
import { ownerVaultId, VaultLinkBindings } from "./vault-link-bindings";

export function linkBindingOperations(data: DataLayerInternals): LinkBindingOperations {
  const bindings = new VaultLinkBindings(data);
  const { document } = bindings;
  const now = () => new Date(data.now()).toISOString();
  return {
    getLinkBindings: () => document.snapshot(),
    getLinkBinding: (sourceNoteId, link) => document.get(linkBindingKey(sourceNoteId, link).key),
    onLinkBindingsChange: (listener) => bindings.onChange(listener),
    setLinkBindingTarget: (sourceNoteId, link, target, { updatedAt = now() } = {}) =>
      bindings.put(createTargetLinkBinding(sourceNoteId, link, target, { updatedAt })),
    setLinkBindingUnresolved: (sourceNoteId, link, { updatedAt = now() } = {}) =>
      bindings.put(createUnresolvedLinkBinding(sourceNoteId, link, { updatedAt })),
    tombstoneLinkBinding: (sourceNoteId, link, { updatedAt = now(), deletedAt = updatedAt } = {}) =>
      bindings.put(createTombstoneLinkBinding(sourceNoteId, link, { updatedAt, deletedAt })),
    async setLinkBindingPreparation(fields) {
      const preparation = createLinkBindingPreparation(fields);
      await document.change((draft) => draft.prepare({ ...draft.preparation, ...preparation }));
      await bindings.changed(null);
      return preparation;
    },
    async intakeSharedLinkBinding(shared, accessibleNoteIds, { updatedAt = now() } = {}) {
      const originVaultId = ownerVaultId(data);
      const binding = ownerBindingFromShareBinding(shared, accessibleNoteIds, { updatedAt, originVaultId });
      await bindings.put(binding);
      return binding;
    },
    prepareVaultForSharing: (options) => prepareVaultForSharing(data, bindings, options),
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
