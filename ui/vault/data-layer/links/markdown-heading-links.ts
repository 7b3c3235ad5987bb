import { decodeReadable } from "../../../../shared/decode-readable";
import { extractLinkDestinations } from "../../../note/links/link-destinations";
import { listHeadingNames } from "../../../note/text/headings";
import type { IndexChangeBatch } from "../../index/changes";
import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { ReferenceRepairEdit } from "../../references/ports";
import type { ReferenceSourceRecord } from "../../references/records";
import { withBodyEdits } from "../../references/repair-edits";
import type { DataLayerInternals } from "../internals";
import { PrivateNames } from "../workspace/private-names";

/** What stood behind the "#" of a link, and what stands there now. */
export type HeadingNames = ReadonlyMap<string, string>;

/**
 * The names of renamed headings in Markdown links: "Our goals!" is `our-goals`, or the text itself. A second heading of
 * one name gets a number, so the names of others can change, too. Both bodies have the same outline.
 */
export function renamedHeadingNames(
  oldBody: string,
  newBody: string,
  renames: readonly { readonly oldText: string; readonly newText: string }[],
): HeadingNames {
  const newTexts = new Map(renames.map(({ oldText, newText }) => [oldText, newText]));
  const after = listHeadingNames(newBody);
  const texts = new Map<string, string>();
  const names = new Map<string, string>();
  for (const [index, { text, linkName }] of listHeadingNames(oldBody).entries()) {
    const now = after[index];
    if (!now || now.text !== (newTexts.get(text) ?? text)) continue;
    if (now.linkName !== linkName && now.linkName !== "") names.set(linkName, now.linkName);
    if (now.text !== text) texts.set(text, encodeURIComponent(now.text).replace(/[()]/g, percentEncode));
  }
  return new Map([...texts, ...names]);
}

function percentEncode(sign: string): string {
  return `%${sign.charCodeAt(0).toString(16).toUpperCase()}`;
}

/** Whether a Markdown link may lead to a heading of the note. */
export function mayHaveMarkdownLinks(data: DataLayerInternals, noteId: string, body: string): boolean {
  const file = data.index.getFile(noteId);
  const references = data._referenceSources();
  if (!file) return false;
  return body.includes("](#") || !references.isPrepared || references.index.dependingOnPath(notePath(file)).size > 0;
}

export interface RenamedHeadings {
  readonly noteId: string;
  readonly names: HeadingNames;
  readonly sessionId: string;
  /** The only files whose links follow. Without it, all do. */
  readonly sources?: ReadonlySet<FileKey> | undefined;
}

/** Lets Markdown links follow the renamed headings of a note. The caller has the turn of all links. */
export async function followInMarkdownLinks(
  data: DataLayerInternals,
  { noteId, names, sessionId, sources }: RenamedHeadings,
  batch: IndexChangeBatch,
): Promise<void> {
  const file = data.index.getFile(noteId);
  if (!file || names.size === 0) return;
  const path = notePath(file);
  const { index } = data._referenceSources();
  const hidden = await PrivateNames.of(data);
  for (const source of [...index.dependingOnPath(path)]) {
    const record = index.get(source);
    if (!record || record.source.path === path) continue;
    const key = data.index.getFileKey(record.source.ownerPath) ?? "";
    if (hidden.hidesText(key, noteId) || sources?.has(key) === false) continue;
    const edits = record.references.flatMap(({ kind, target, raw, locator }) => {
      const isLink = kind === "markdown-link" && target.kind === "path" && target.path === path;
      const after = isLink ? withNewHeading(raw, names) : null;
      return after === null ? [] : [{ kind, locator, before: raw, after }];
    });
    await rewrite(data, record, edits, batch, sessionId);
  }
  if (sources?.has(noteId) !== false) await followInOwnLinks(data, noteId, path, names, batch, sessionId);
}

/** The files with Markdown links to headings of a file that was at this path. */
export function markdownHeadingSources(data: DataLayerInternals, path: string): readonly FileKey[] {
  const { index } = data._referenceSources();
  return [...index.dependingOnPath(path)].flatMap((source) => {
    const record = index.get(source);
    const isLinked = record?.references.some(
      ({ kind, target, raw }) =>
        kind === "markdown-link" && target.kind === "path" && target.path === path && raw.includes("#"),
    );
    return (isLinked && data.index.getFileKey(record!.source.ownerPath)) || [];
  });
}

/** What stands behind the "#" of all Markdown links to a note. */
export async function listMarkdownHeadingNames(data: DataLayerInternals, key: FileKey): Promise<readonly string[]> {
  const file = data.index.getFile(key);
  if (!file) return [];
  const path = notePath(file);
  await data.getFileReferences([{ kind: "path", path }], { limit: 0 });
  const { index } = data._referenceSources();
  const others = [...index.dependingOnPath(path)].flatMap((source) =>
    (index.get(source)?.references ?? []).flatMap(({ kind, target, raw }) =>
      kind === "markdown-link" && target.kind === "path" && target.path === path ? raw : [],
    ),
  );
  return [...others, ...(await ownLinks(data, key, path))].flatMap((destination) => headingNameIn(destination) ?? []);
}

/** The Markdown links of a note that lead into itself. */
async function ownLinks(data: DataLayerInternals, key: FileKey, path: string): Promise<readonly string[]> {
  const body = (await data._text(key).read()) ?? "";
  const own = new Set(
    (data._referenceSources().index.get(path)?.references ?? []).flatMap(({ target, raw }) =>
      target.kind === "path" && target.path === path ? [raw] : [],
    ),
  );
  return extractLinkDestinations(body).flatMap(({ kind, destination }) =>
    kind === "markdown-link" && (destination.startsWith("#") || own.has(destination)) ? destination : [],
  );
}

async function followInOwnLinks(
  data: DataLayerInternals,
  noteId: string,
  path: string,
  names: HeadingNames,
  batch: IndexChangeBatch,
  sessionId: string,
): Promise<void> {
  const edits = (await ownLinks(data, noteId, path)).flatMap((before) => {
    const after = withNewHeading(before, names);
    return after === null ? [] : [{ kind: "markdown-link", locator: "body", before, after } as const];
  });
  if (edits.length === 0) return;
  // The heading may have been typed on meanwhile. Saved from here, nobody would follow those letters.
  if (data._text(noteId).retype((text) => withBodyEdits(text, edits))) return;
  const source = { path, ownerPath: path, noteId, title: "", format: "markdown" } as const;
  await rewrite(data, { source, revision: "", references: [], unsupported: false }, edits, batch, sessionId);
}

async function rewrite(
  data: DataLayerInternals,
  record: ReferenceSourceRecord,
  edits: readonly ReferenceRepairEdit[],
  batch: IndexChangeBatch,
  sessionId: string,
): Promise<void> {
  if (edits.length === 0) return;
  await data._applyReferenceRewrite({ record, edits }, [], batch, { sessionId }).catch((error) => {
    console.warn("The links of a file could not follow a renamed heading", record.source.path, error);
  });
}

function withNewHeading(destination: string, names: HeadingNames): string | null {
  const written = headingNameIn(destination);
  const name = written === null ? undefined : (names.get(written) ?? names.get(written.toLowerCase()));
  return name === undefined ? null : destination.slice(0, destination.indexOf("#") + 1) + name;
}

function headingNameIn(destination: string): string | null {
  const start = destination.indexOf("#") + 1;
  return start === 0 ? null : decodeReadable(destination.slice(start));
}
