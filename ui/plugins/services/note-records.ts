/*
 * Builds the description of a note that leaves out its body, from its index entry and, when the
 * caller has them, its frontmatter and a time.
 */
import type { NoteFrontmatter } from "../../note/text/records";
import type { PluginNotePropertiesDto } from "../../records/plugin-api/method-values";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { propertiesRevisionOf } from "../../vault/data-layer/notes/revisions";
import { notePath } from "../../vault/index/path-rules";
import { collectNotePropertyValues } from "../../vault/index/property-rules";
import type { NoteMeta } from "../../vault/index/records";

/** What a plug-in learns of a note without its text. */
export function notePropertiesDto(
  meta: NoteMeta,
  { frontmatter, updatedAt }: { readonly frontmatter?: NoteFrontmatter; readonly updatedAt?: string } = {},
): PluginNotePropertiesDto {
  // A time given by the caller wins over the indexed one, and a note with neither gets an empty
  // string rather than a missing field.
  return {
    id: meta.id,
    title: meta.title,
    path: notePath(meta),
    values: Object.fromEntries(collectNotePropertyValues(meta, frontmatter)) as Readonly<Record<string, JsonValue>>,
    propertiesRevision: propertiesRevisionOf(meta),
    updatedAt: updatedAt ?? meta.updated ?? "",
  };
}
