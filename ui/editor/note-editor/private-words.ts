import { showConfirmDialog } from "../../kit/dialogs";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FileKey } from "../../vault/index/records";
import { isWithheld } from "../../vault/index/withheld";
import { whoGets } from "../kit/agree-to-carry";
import type { TextAudience } from "./joined-undo";

/** Who sees a note, for undo: it could bring back for everybody what was taken out while the note was private. */
export function audienceOf(data: VaultDataLayer | null, noteId: FileKey | null = null): TextAudience | null {
  if (!data || noteId === null) return null;
  return {
    isPrivate: () => isWithheld(data.getFile(noteId) ?? {}),
    hasOthers: () => data.isForOthers(noteId),
    async agree() {
      const { title = "", subdir = "" } = data.getFile(noteId) ?? {};
      const others = await whoGets(data, subdir);
      return showConfirmDialog({
        heading: "Bring back what was private?",
        message: `This was taken out while “${title}” was private. ${others ?? "Others see that now."}`,
        confirmText: "Bring it back",
        cancelText: "Cancel",
        careful: true,
      });
    },
  };
}
