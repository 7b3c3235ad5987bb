import { contentRevision } from "../../../../shared/json/digest";
import type { NoteFrontmatter } from "../../../note/text/records";
import { buildBareFileMeta, buildNoteMeta } from "../../index/build-records";
import { pathOfFileKey } from "../../index/path-rules";
import { collectNotePropertyValues } from "../../index/property-rules";
import type { NoteMeta } from "../../index/records";

/** Changes with every save, and says nothing of the properties. */
const TIME_OF_CHANGE = "updated";

/** Names the properties that a note has, as its record tells them: the same for the index and for the file. */
export function propertiesRevisionOf(meta: NoteMeta): string {
  const values = collectNotePropertyValues(meta);
  values.delete(TIME_OF_CHANGE);
  return contentRevision(JSON.stringify([...values]));
}

/** The record that a note has with this header. */
export function recordOfHeader(frontmatter: NoteFrontmatter, meta: NoteMeta): NoteMeta {
  const build = pathOfFileKey(meta.id) === null ? buildNoteMeta : buildBareFileMeta;
  return build(frontmatter, meta.filename, meta.subdir, meta.lastModified);
}

export function bodyRevisionOf(body: string): string {
  return contentRevision(body);
}
