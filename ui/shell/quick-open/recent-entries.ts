/*
 * Turns the stored recent items into Quick Open rows, in the order they are stored. A PDF or file
 * preview is shown from the fields saved with the item, while for everything else the note is
 * looked up, so its row has the note's present title and folder.
 */
import { declaredTypeOfMeta } from "../../note/types/type-names";
import type { RecentItem } from "../../records/workspace/recent-items";
import type { ItemRecord } from "../workspace-renderer/ports";
import type { QuickOpenEntry } from "./entries";

/** What was opened last, as rows. Notes that are gone are left out. */
export function recentEntries(
  items: readonly RecentItem[],
  findNote: (id: string) => ItemRecord | null | undefined,
): QuickOpenEntry[] {
  return items.flatMap((item): QuickOpenEntry[] => {
    const { key, pageId, params } = item;
    const target = { kind: "recent", key, pageId, params } as const;
    if (pageId === "pdf" || pageId === "file-preview") {
      const { title, type, subdir, filename } = item;
      return [{ title, type, subdir, filename, typeLabel: type === "pdf" ? "PDF" : "File", target }];
    }
    // The id is the value of the first parameter, whatever that parameter is called.
    const note = findNote(String(Object.values(params)[0]));
    if (!note) return [];
    const { id, title, subdir, filename } = note;
    return [{ id, title: title || "Untitled", type: declaredTypeOfMeta(note), subdir, filename, target }];
  });
}
