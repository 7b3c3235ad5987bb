import { WriteQueues } from "../../../shared/write-queues";
import type { AssistantData, ToolApprovalRequest } from "../../../ui/ai/assistant/contracts";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { buildToolConfirmationPreview } from "./previews";
import { isReadByOthers } from "./reach";

/** How far an approval reaches. */
export type ApprovalMode = "every-time" | "same-note" | "session";

/** What the person approved for longer than one call. It ends with the conversation. */
export class RememberedApprovals {
  allowedSession = false;
  readonly allowedNoteIds = new Set<string>();

  clear(): void {
    this.allowedSession = false;
    this.allowedNoteIds.clear();
  }
}

export interface ApprovalPorts {
  getMode(): ApprovalMode;
  readonly approvals: RememberedApprovals;
  /** The assistant adds notes and sees none: it needs no leave, but for what tells others of the conversation. */
  readonly onlyAdds: boolean;
  readonly data: AssistantData;
  /** The model has seen nothing but one shared folder: whoever reads there may know all that it can write. */
  readonly knowsSharedAlone: boolean;
  /** Resolves when a question tears nobody out of a word. */
  readonly whenQuiet: () => Promise<void>;
}

const WIDE = 640;
const NARROW = 560;

/** Of all conversations. One question that came over another would get the press that was meant for that. */
const questions = new WriteQueues();

/** Asks the person before a tool writes, with what it would change. */
export function createToolApprovalPolicy(ports: ApprovalPorts) {
  const { getMode, approvals, onlyAdds, data, knowsSharedAlone, whenQuiet } = ports;
  return async (request: ToolApprovalRequest): Promise<boolean> => {
    const { toolName, noteId, preview: review, bringsPictures, signal } = request;
    const mode = getMode();
    const isReviewed = review !== undefined && review !== null;
    const isAllowed =
      onlyAdds ||
      (mode === "session" && approvals.allowedSession) ||
      (mode === "same-note" && noteId !== undefined && approvals.allowedNoteIds.has(noteId));
    const tellsOthers = !knowsSharedAlone && isReadByOthers(request, data);
    if (isAllowed && !isReviewed && !bringsPictures && !tellsOthers) return true;

    const { heading, message, bodyNode } = await buildToolConfirmationPreview(request, data);
    // Keys reach it to scroll what doesn't fit.
    bodyNode.tabIndex = 0;
    const approved = await questions.run("", async () => {
      await whenQuiet();
      return showConfirmDialog({
        heading,
        message: tellsOthers ? `${message} People with whom you share a folder may read this.` : message,
        bodyNode,
        confirmText: "Approve",
        cancelText: "Decline",
        careful: true,
        width: toolName === "vault_action" || isReviewed ? WIDE : NARROW,
        ...(signal && { signal }),
      });
    });
    if (approved && !isReviewed && !onlyAdds) {
      if (mode === "session") approvals.allowedSession = true;
      if (mode === "same-note" && noteId !== undefined) approvals.allowedNoteIds.add(noteId);
    }
    return approved;
  };
}
