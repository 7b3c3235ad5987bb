import type { AssistantContext, AssistantData, ContextScope } from "../../../ui/ai/assistant/contracts";

/** What a conversation may know of the note that is attached to it. */
export interface ContextSource extends Pick<AssistantData, "get" | "ownerShareRootForNote"> {
  /** Also of notes whose text stays here: their title is shown, and named to the model. */
  findHidden(noteId: string): { readonly title: string } | null;
}

/** Loads the attached note, whole and as it is now. */
export async function resolveAssistantContext(
  scope: ContextScope | null | undefined,
  data: ContextSource,
): Promise<AssistantContext> {
  if (!scope || scope.type === "none") return { items: [] };
  if (scope.type !== "file") {
    throw new Error(`[ai/context-resolver] Unknown scope type: ${(scope as { type: unknown }).type}`);
  }
  const { fileId } = scope;
  const hidden = data.findHidden(fileId);
  if (hidden) return { title: hidden.title, items: [], private: true };
  const note = await data.get(fileId);
  if (!note) return { items: [], missing: true };
  const { id, type, content } = note;
  const title = note.title ?? "";
  return {
    title,
    items: [{ id, title, type, content }],
    ...(data.ownerShareRootForNote(fileId) && { shared: true as const }),
  };
}
