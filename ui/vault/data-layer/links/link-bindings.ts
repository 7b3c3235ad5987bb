/*
 * Answers which note a bound wikilink leads to, and changes the stored bindings when a link is
 * given a note, or when those of a note are dropped or restored. The operations share one
 * document: reads use what it holds in memory, and changes go through a draft that is written in
 * one turn. Only after that write are the source notes reported as changed.
 */
import { createTargetLinkBinding, linkBindingKey, parseLinkBinding } from "../../../note/links/link-bindings";
import { readTitleLast } from "../../../note/links/wikilinks";
import type { DataLayerInternals } from "../internals";
import type { LinkBindingOperations } from "../operations/bindings";
import { ownerVaultId, VaultLinkBindings } from "./vault-link-bindings";

export function linkBindingOperations(data: DataLayerInternals): LinkBindingOperations {
  const bindings = new VaultLinkBindings(data);
  const { document } = bindings;
  return {
    getLinkBindings: () => document.snapshot(),
    onLinkBindingsChange: (listener) => bindings.onChange(listener),
    _resolveBoundWikilinkNoteId(sourceNoteId, link) {
      if (!document.isPrepared) return null;
      const binding = document.get(linkBindingKey(sourceNoteId, readTitleLast(link)).key);
      // A link whose binding is missing, unresolved or a tombstone gets an answer without a note.
      // That differs from null, which leaves the link to its title.
      if (binding?.state !== "target") return { noteId: null, stable: true };
      const { noteId } = binding.target;
      // The note is gone. Another one that has its title now, or gets it, is what the link means.
      return data.index.getNoteMeta(noteId) ? { noteId, stable: true } : null;
    },
    async setLinkBindingNoteTarget(sourceNoteId, link, noteId) {
      if (!data.workspace.isPersonal) {
        await data.sharedScope?.writeCollaborativeNoteLink?.(sourceNoteId, readTitleLast(link), noteId);
        return;
      }
      // Where titles decide, nothing else may; and what a locked note links to is its secret.
      if (!document.isPrepared || data.index.getNoteMeta(sourceNoteId)?.locked) return;
      const target = { originVaultId: ownerVaultId(data), noteId };
      const updatedAt = new Date(data.now()).toISOString();
      // The work may run again on another draft if another program writes meanwhile. Target and
      // time are made outside, so each run puts the same binding.
      await document.change((draft) => {
        draft.put(createTargetLinkBinding(sourceNoteId, readTitleLast(link), target, { updatedAt }));
      });
      await bindings.changed(sourceNoteId);
    },
    _bindNoteLinks: (...args) => bindings.bindBody(...args),
    async _dropLinkBindings(noteId) {
      const own = document.snapshot().records.filter(({ sourceNoteId }) => sourceNoteId === noteId);
      if (own.length === 0) return;
      await document.change((draft) => {
        // Searched anew in the draft, which may hold bindings that came after the snapshot above.
        for (const binding of draft.all()) if (binding.sourceNoteId === noteId) draft.drop(binding.key);
      });
      await bindings.changed(noteId);
    },
    async _restoreLinkBindings(stored) {
      // Where titles decide, nothing else may.
      if (!document.isPrepared) return;
      // Entries that do not parse as bindings are left out.
      const own = stored.flatMap((binding) => parseLinkBinding(binding.key, binding) ?? []);
      if (own.length === 0) return;
      await document.change((draft) => {
        for (const binding of own) draft.put(binding);
      });
      // A note with several restored bindings is reported once.
      for (const noteId of new Set(own.map(({ sourceNoteId }) => sourceNoteId))) await bindings.changed(noteId);
    },
    _reconcileLinkBindingsForBodyChange: (...args) => bindings.followBody(...args),
  };
}
