import { isBuiltinNoteType } from "../note/types/builtins";
import type { NoteMeta } from "../vault/index/records";

/** Notes of these types are more than their text. */
const OWN_FILES: ReadonlySet<string> = new Set(["canvas", "drawing", "ink"]);

/** Whether a note can go into another one, or take another one in. */
export function isMergeableNote({ id, type, locked }: Pick<NoteMeta, "id" | "type" | "locked">): boolean {
  return id !== "" && !locked && isBuiltinNoteType(type) && !OWN_FILES.has(type);
}
