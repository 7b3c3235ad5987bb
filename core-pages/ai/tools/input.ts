import type { AssistantNote, AssistantToolContext, ToolInput } from "../../../ui/ai/assistant/contracts";
import { type NoteWords, newWebPicturesIn } from "../../../ui/plugins/services/web-pictures";
import { aiActionSource } from "../../../ui/records/ai/actions";

/** The source under which a tool writes. */
export function writeSource({ actionId }: AssistantToolContext): string {
  return aiActionSource(actionId);
}

export function textInput(input: ToolInput, name: string): string {
  const value = input[name];
  if (typeof value !== "string" || value.trim() === "") throw new Error(`${name} must be a non-empty string.`);
  return value;
}

/** Undefined for a member that wasn't given. */
export function optionalText(input: ToolInput, name: string): string | undefined {
  const value = input[name];
  if (value === undefined || value === null) return undefined;
  if (typeof value !== "string") throw new Error(`${name} must be a string.`);
  return value;
}

export async function requireNote({ data }: AssistantToolContext, noteId: string): Promise<AssistantNote> {
  const note = await data.get(noteId);
  if (!note) throw new Error(`Note not found: ${noteId}`);
  return note;
}

/**
 * Refuses a whole new version of something that the model may have read before the conversation was taken up again: what
 * was written since then would be taken out.
 */
export function assertRead({ lastRead }: AssistantToolContext, kind: "bodies" | "canvases", noteId: string): void {
  if (!lastRead?.isIncomplete || lastRead[kind].has(noteId)) return;
  const tool = kind === "bodies" ? "read_note" : "get_canvas";
  throw new Error(`This may have changed since you read it, so nothing was written. Call "${tool}" first.`);
}

/** A folder as the tools read it; empty for the vault's root. */
export function trimFolderPath(value: unknown): string {
  return String(value ?? "")
    .trim()
    .replace(/^\/+|(?<!\/)\/+$/g, "");
}

/** Whether what the model wrote has pictures of the web that weren't in the words before. */
export function bringsPictures(words: NoteWords, before: NoteWords = {}): boolean {
  for (const address of newWebPicturesIn(words, before)) if (address !== null) return true;
  return false;
}
