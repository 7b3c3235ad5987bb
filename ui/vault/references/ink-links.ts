/*
 * Picks the links to notes out of a parsed ink document; whatever can't be read sets a flag
 * instead of throwing, and the readable links are still returned.
 */
import { isPlainObject } from "../../../shared/json/values";
import { normalizeInkLinkTarget } from "../../records/ink/links";

export interface InkNoteLinks {
  readonly links: readonly { readonly id: string; readonly targetId: string }[];
  /** Some links couldn't be read. */
  readonly unsupported: boolean;
}

/** The links to notes that were written by hand. */
export function readInkNoteLinks(document: unknown): InkNoteLinks {
  if (!isPlainObject(document) || document["version"] !== 1) return { links: [], unsupported: true };
  const records = document["links"];
  // No links at all is a valid document, unlike links of a wrong shape.
  if (records === undefined) return { links: [], unsupported: false };
  if (!isPlainObject(records)) return { links: [], unsupported: true };
  const links: { id: string; targetId: string }[] = [];
  let unsupported = false;
  for (const [id, record] of Object.entries(records)) {
    // A record stored under "a" whose own id is "b" counts as unreadable.
    const target = isPlainObject(record) && record["id"] === id ? normalizeInkLinkTarget(record["target"]) : null;
    if (!target) unsupported = true;
    else if (target.kind === "note") links.push({ id, targetId: target.id });
  }
  return { links, unsupported };
}
