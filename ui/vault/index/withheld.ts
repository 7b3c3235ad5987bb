import type { NoteMeta } from "./records";

/** Whether a note is for its owner's eyes alone. Who has the open vault asks its `mayRead`. */
export function isWithheld(file: Partial<Pick<NoteMeta, "private" | "locked">>): boolean {
  return Boolean(file.private || file.locked);
}
