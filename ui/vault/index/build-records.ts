/*
 * Turns a header that is already parsed, and the body if the caller has it, into the flat record
 * that the index keeps for a file. A locked header leaves the usual path at once and gets a much
 * smaller record. A file without an id is given one made from its path, then takes the same path
 * as a note and loses a few fields at the end. Note records pass through `withoutGaps` last.
 */
import { joinPath, splitPath } from "../../../shared/fs/paths";
import { recordFrom } from "../../note/properties/plain-data";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import { canonicalNoteType, noteTypeOf } from "../../note/types/type-names";
import { isChecked } from "../../note/yes-no";
import { firstClashLine } from "../../records/editor/clash-blocks";
import { isLockedNoteHeader } from "../../records/locked-notes/locked-note-file";
import { extensionOf } from "../fs/classification";
import { derivedFields } from "./feature-fields";
import { baseNameOf, fileKeyOf } from "./path-rules";
import { fitsNoField, readPlanningFields, textOf } from "./planning-fields";
import { isCustomPropertyEntry } from "./property-rules";
import type { AssetMeta, CustomProperties, NoteMeta } from "./records";

/**
 * The record of a note file. Its header must hold an id and a title. Without the body, the record lacks what is
 * read from there. `inner` is what stands within the header's properties.
 */
export function buildNoteMeta(
  properties: NoteFrontmatter,
  filename: string,
  subdir: string,
  lastModified: number,
  body?: string,
  inner: NoteFrontmatter = {},
): NoteMeta {
  // This comes before anything else is read, so neither the body nor `inner` can reach a locked
  // note's record.
  if (isLockedNoteHeader(properties)) return buildLockedNoteMeta(properties, filename, subdir, lastModified);
  // A key that the header has itself doesn't count as an inner one, even if its value there is
  // null. With `status` in both and `due` only in `inner`, `innerKeys` is just `due`.
  const innerKeys = Object.keys(inner).filter((key) => !Object.hasOwn(properties, key));
  const frontmatter =
    innerKeys.length > 0 ? recordFrom([...Object.entries(inner), ...Object.entries(properties)]) : properties;
  const value = (key: string) => frontmatter[key];
  const { tags } = frontmatter;
  // The id is cast, not checked, so the caller must have made sure of it. `derivedFields` is
  // spread last and wins where it gives a key that stands above it.
  return withoutGaps({
    id: value("id") as string,
    type: noteTypeOf(frontmatter),
    title: titleOf(frontmatter, filename),
    subdir,
    filename,
    lastModified,
    tags: Array.isArray(tags) ? tags : undefined,
    ...readPlanningFields(frontmatter),
    private: isChecked(value("private")) ? true : undefined,
    created: textOf(value("created")),
    updated: textOf(value("updated")),
    drawingFile: textOf(value("drawingFile")),
    inkFile: textOf(value("inkFile")),
    custom: customPropertiesOf(frontmatter),
    innerKeys: innerKeys.length > 0 ? innerKeys : undefined,
    ...derivedFields(frontmatter, body),
  });
}

function titleOf({ title }: NoteFrontmatter, filename: string): string {
  // An empty title is kept here; only one that isn't a string, such as a number, gives way to the
  // file name.
  return typeof title === "string" ? title : baseNameOf(filename);
}

/** A locked note's record holds nothing of its text and none of its properties. */
export function buildLockedNoteMeta(
  frontmatter: NoteFrontmatter,
  filename: string,
  subdir: string,
  lastModified: number,
): NoteMeta {
  const { id, type } = frontmatter;
  const listed = frontmatter["lockedAssets"];
  const lockedAssets = Array.isArray(listed) ? listed.filter((path) => typeof path === "string") : [];
  // A missing or blank type counts as a plain note. One that isn't built in, such as `recipes`, is
  // the single header value that `custom` keeps for a locked note.
  const writtenType = typeof type === "string" && type.trim() !== "" ? type : "note";
  return withoutGaps({
    id: id as string,
    type: noteTypeOf(frontmatter),
    title: titleOf(frontmatter, filename),
    subdir,
    filename,
    lastModified,
    private: true,
    locked: true,
    custom: canonicalNoteType(writtenType) === null ? recordFrom([["type", writtenType]]) : undefined,
    lockedAssets: lockedAssets.length > 0 ? lockedAssets : undefined,
  });
}

/** The record of a Markdown file without an id; `frontmatter` is null when it has no header. */
export function buildBareFileMeta(
  frontmatter: NoteFrontmatter | null,
  filename: string,
  subdir: string,
  lastModified: number,
  body?: string,
  inner?: NoteFrontmatter,
): NoteMeta {
  // Unlike in `titleOf`, a title of nothing but spaces also gives way to the file name.
  const written = frontmatter?.["title"];
  const title = typeof written === "string" && written.trim() !== "" ? written : baseNameOf(filename);
  const id = fileKeyOf(joinPath(subdir, filename));
  // Without a header there are no properties to read, so the body is only searched for a clash.
  if (!frontmatter) {
    const clashLine = firstClashLine(body);
    return { id, type: "note", title, subdir, filename, lastModified, ...(clashLine !== undefined && { clashLine }) };
  }
  // `id` and `title` come last to replace whatever the header says, which also gives
  // `buildNoteMeta` the two values it requires.
  const header = { ...frontmatter, id, title };
  // These fields are taken out of a bare file's record, while the rest passes through, including
  // `private`.
  const {
    calendarManagedBodyValid: _body,
    drawingFile: _drawing,
    inkFile: _ink,
    locked: _locked,
    lockedAssets: _assets,
    ...meta
  } = buildNoteMeta(header, filename, subdir, lastModified, body, inner);
  return meta;
}

export function buildAssetMeta(path: string, lastModified: number): AssetMeta {
  return { path, ...splitPath(path), extension: extensionOf(path), lastModified };
}

function customPropertiesOf(frontmatter: NoteFrontmatter): CustomProperties | undefined {
  // Besides true custom properties, this keeps built-in ones whose value their field can't hold,
  // such as `date: 1939`, so that the value isn't lost.
  const entries = Object.entries(frontmatter).filter(
    (entry): entry is [string, FrontmatterValue] =>
      entry[1] !== undefined && (isCustomPropertyEntry(...entry) || fitsNoField(...entry)),
  );
  return entries.length > 0 ? recordFrom(entries) : undefined;
}

/** Fields without a value are left out, so that a record reads the same after it was stored. */
function withoutGaps<T extends object>(record: { [Key in keyof T]: T[Key] | undefined }): T {
  const whole: Partial<T> = {};
  // Only undefined is dropped. False, 0, null and empty text are values and stay, as `isRecurring:
  // false` does.
  for (const key in record) if (record[key] !== undefined) whole[key] = record[key];
  return whole as T;
}
