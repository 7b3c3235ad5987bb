import { contentRevision } from "../../../../shared/json/digest";
import type { NoteFrontmatter } from "../../../note/text/records";
import { buildBareFileMeta, buildNoteMeta } from "../../index/build-records";
import { pathOfFileKey } from "../../index/path-rules";
import { collectNotePropertyValues } from "../../index/property-rules";
import type { NoteMeta } from "../../index/records";

/** Changes with every save, and says nothing of the properties. */
const TIME_OF_CHANGE = "updated";

/** Pages of search results name those of many notes again and again. A record never changes. */
const revisions = new WeakMap<NoteMeta, string>();

/** Names the properties that a note has, as its record tells them: the same for the index and for the file. */
export function propertiesRevisionOf(meta: NoteMeta): string {
  const known = revisions.get(meta);
  if (known) return known;
  const values = collectNotePropertyValues(meta);
  values.delete(TIME_OF_CHANGE);
  const revision = contentRevision(JSON.stringify([...values]));
  revisions.set(meta, revision);
  return revision;
}

/** The record that a note has with this header. */
export function recordOfHeader(frontmatter: NoteFrontmatter, meta: NoteMeta): NoteMeta {
  const build = pathOfFileKey(meta.id) === null ? buildNoteMeta : buildBareFileMeta;
  return build(frontmatter, meta.filename, meta.subdir, meta.lastModified);
}

export function bodyRevisionOf(body: string): string {
  return contentRevision(body);
}
