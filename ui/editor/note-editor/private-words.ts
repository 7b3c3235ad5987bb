import { showConfirmDialog } from "../../kit/dialogs";
import { acquireNoteSession } from "../../note-session/note-sessions";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FileKey } from "../../vault/index/records";
import { whoGets } from "../kit/agree-to-carry";
import type { TextAudience } from "./joined-undo";

/**
 * Who sees a note, for undo: it could bring back for everybody what was taken out before they had the note. And the links of
 * what it brings back, which followed no new names meanwhile.
 */
export function audienceOf(data: VaultDataLayer | null, noteId: FileKey | null = null): TextAudience | null {
  if (!data || noteId === null) return null;
  return {
    hasOthers: () => data.isForOthers(noteId),
    async open(text) {
      const lease = await acquireNoteSession(noteId);
      const close = () => void lease.release();
      if (lease.ytext === text && !lease.getAuthority().readOnly) return close;
      close();
      return null;
    },
    renewLinks(since) {
      data.renewUndoneLinks(noteId, since).catch((error: unknown) => {
        console.warn("Links that undo has brought back may lead nowhere:", error);
      });
    },
    async agree() {
      const { title = "", subdir = "" } = data.getFile(noteId) ?? {};
      const others = await whoGets(data, subdir);
      return showConfirmDialog({
        heading: "Bring back what nobody else has seen?",
        message: `This was taken out before others could see “${title}”. ${others ?? "Now they can."}`,
        confirmText: "Bring it back",
        cancelText: "Cancel",
        careful: true,
      });
    },
  };
}
