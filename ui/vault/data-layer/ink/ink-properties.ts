import { isPlainObject, jsonEqual } from "../../../../shared/json/values";
import { recordFrom } from "../../../note/properties/plain-data";
import { isAuditablePropertyKey } from "../../../note/properties/property-keys";
import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import { serializeFrontmatter } from "../../../note/text/frontmatter-writer";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { InkFileOperationError } from "../../../records/ink/errors";

const MAX_BYTES = 64 * 1024;
/** What the creation of an ink note writes itself, and what belongs to other kinds of notes. */
const RESERVED = new Set(["id", "type", "title", "created", "updated", "tags", "inkFile", "drawingFile", "content"]);

/** Properties that a new ink note can carry; refuses those that its file would not give back unchanged. */
export function checkInkCreationProperties(properties: unknown): NoteFrontmatter {
  if (properties === undefined || properties === null) return {};
  if (!isPlainObject(properties)) throw new InkFileOperationError("invalid-input");
  const entries = Object.entries(properties) as [string, FrontmatterValue][];
  const ordered = recordFrom([
    ...entries.filter(([key]) => key === "private"),
    ...entries.filter(([key]) => key !== "private"),
  ]);
  const isSound =
    entries.every(([key]) => isAuditablePropertyKey(key) && !RESERVED.has(key)) &&
    JSON.stringify(ordered).length <= MAX_BYTES &&
    jsonEqual(parseFrontmatter(`${serializeFrontmatter(ordered)}\n`).data, ordered);
  if (!isSound) throw new InkFileOperationError("invalid-input");
  return ordered;
}

/** The properties of an ink note that a copy of it can carry, too. */
export function customInkProperties(header: NoteFrontmatter): NoteFrontmatter {
  return recordFrom(Object.entries(header).filter(([key, value]) => !RESERVED.has(key) && value !== undefined));
}
