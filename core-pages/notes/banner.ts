/*
 * Places a banner above the note's content and keeps it in step with the note's properties. The
 * banner reads them from one variable, which starts with the pane's frontmatter and is then
 * replaced by the snapshots of the note session and by the banner's own writes. One abort signal
 * marks the end for everything that is still waiting.
 */
import { writeNoteProperty } from "../../ui/editor/pane/note-property-write";
import { createPaneData } from "../../ui/editor/pane/vault-pane-data";
import { buildElement } from "../../ui/kit/build-element";
import type { NoteFrontmatter } from "../../ui/note/text/records";
import { createNoteBanner } from "../../ui/note-actions/banner/note-banner";
import type { NoteSessionLease } from "../../ui/note-session/lease";
import { acquireNoteSession } from "../../ui/note-session/note-sessions";
import type { NoteExtraFactory } from "./contracts";

/** The image above the note's title. */
export const createBanner: NoteExtraFactory = ({ noteId, data, pane }) => {
  const host = buildElement("div", { class: "notes-banner" });
  pane.getMainEl().prepend(host);
  const closing = new AbortController();
  const listeners = new Set<() => void>();
  let values: NoteFrontmatter = pane.getFrontmatter();
  let session: NoteSessionLease | null = null;

  const banner = createNoteBanner({
    vault: data,
    el: host,
    noteId,
    getFrontmatter: () => values,
    onFrontmatterChange(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    isReadOnly: () => pane.isReadOnly(),
    onReadOnlyChange: (listener) => pane.onReadOnlyChange(listener),
    async write(key, value) {
      // The write comes first, so when it fails neither the values here nor the pane change.
      await writeNoteProperty(noteId, key, value as never, { data: createPaneData(data) });
      if (closing.signal.aborted) return;
      values = { ...values, [key]: value as never };
      pane.updateProperty(key, value);
      pane.refreshProperties();
    },
    getAssetUrl: (reference) => data.getAssetUrl(reference, { sourceNoteId: noteId }),
  });
  acquireNoteSession(noteId, { signal: closing.signal }).then(
    (lease) => {
      // A lease that arrives after dispose was not there to be released by it, so it is given back
      // here.
      if (closing.signal.aborted) return void lease.release();
      session = lease;
      lease.subscribeProperties((snapshot) => {
        values = snapshot.values;
        // Goes through a copy, so listeners may come or go during the round.
        for (const listener of [...listeners]) listener();
      });
    },
    // The pane says why the note can't be opened.
    () => {},
  );
  const add = () => void banner.addOrChange();
  const root = pane.getPaneEl();
  root.dataset.takesBanner = "true";
  root.addEventListener("quimbel:addBannerCommand", add);
  const isAvailable = () => !pane.isReadOnly();
  return {
    isForText: true,
    actions: [
      { label: "Add banner…", icon: "image", isAvailable: () => isAvailable() && !banner.hasBanner(), run: add },
      { label: "Change banner…", icon: "image", isAvailable: () => isAvailable() && banner.hasBanner(), run: add },
    ],
    dispose() {
      // Comes first, so that a write or a lease still under way finds the signal aborted and
      // leaves the closed pane alone.
      closing.abort();
      root.removeEventListener("quimbel:addBannerCommand", add);
      banner.destroy();
      void session?.release();
      host.remove();
    },
  };
};
