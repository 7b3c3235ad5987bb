import { isBuiltinNoteType } from "../note/types/builtins";
import { TYPES_WITH_OWN_FILES } from "../records/files/companions";
import type { NoteMeta } from "../vault/index/records";

/** Whether a note can go into another one, or take another one in. */
export function isMergeableNote({ id, type, locked }: Pick<NoteMeta, "id" | "type" | "locked">): boolean {
  return id !== "" && !locked && isBuiltinNoteType(type) && !TYPES_WITH_OWN_FILES.has(type);
}
