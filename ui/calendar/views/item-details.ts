import { extractManagedCalendarDescription, splitManagedCalendarBody } from "../../records/calendar/managed-body";
import { loadNotePreviewTexts } from "../../search/index/previews";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { CalendarDayRow } from "./day-rows";
import type { CalendarItemDetails } from "./item-preview";

/** What an outside calendar says of its event, and the first words of any other note. */
export async function loadItemDetails(
  data: VaultDataLayer,
  { noteId, itemType }: Pick<CalendarDayRow, "noteId" | "itemType">,
  includePrivate: boolean,
): Promise<CalendarItemDetails> {
  const note = itemType === "event" ? await data.get(noteId) : null;
  // The block's other lines, such as the time, stand in the preview already.
  if (note && splitManagedCalendarBody(note.content)) {
    return { description: extractManagedCalendarDescription(note.content) };
  }
  return { description: (await loadNotePreviewTexts(data, [noteId], { includePrivate }))[noteId] ?? "" };
}
