/*
 * A stubbed note carries a managed block between the two markers, and the loader has to give back
 * only the text under the block's description heading, where the word None counts as no
 * description.
 */
import { expect, it } from "vitest";
import { CALENDAR_MANAGED_END_MARKER, CALENDAR_MANAGED_START_MARKER } from "../../../shared/calendar/constants";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { loadItemDetails } from "./item-details";

it.each([
  ["None", ""],
  ["Bring what is open.", "Bring what is open."],
])("tells only what an outside event is about: %s", async (text, description) => {
  const block = `Time: 2026-12-31T18:00:00.000Z\n\nDescription:\n${text}\n\nAttendees:\nNone`;
  const content = `${CALENDAR_MANAGED_START_MARKER}\n${block}\n${CALENDAR_MANAGED_END_MARKER}\n\n## Notes\n`;
  // Only `get` is needed: a managed block is answered before previews are loaded.
  const data = { get: async () => ({ content }) } as unknown as VaultDataLayer;
  expect(await loadItemDetails(data, { noteId: "a", itemType: "event" }, true)).toEqual({ description });
});
