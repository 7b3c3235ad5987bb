/*
 * Stores the annotations of each PDF in a JSON document named after the hash of its content, so a
 * moved or copied PDF still finds them. The document also records the path where the PDF was last
 * known, which links the editions that followed each other there. Opening a PDF brings over marks
 * of former editions that still stand, and removing a mark removes it from those editions too.
 * Moves and deletions of files change only the recorded path.
 */
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { compareText, isPlainObject, type PlainObject } from "../../../../shared/json/values";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/moves";
import type { PdfAnnotationChange, PdfAnnotationOperations, PdfIdentity } from "../operations/pdf-annotations";
import { readDocument, unlessUnreadable, updateDocument } from "../writing/vault-documents";

const FOLDER = `${VAULT_CONFIG_FOLDER}/pdf-annotations`;
const READS_AT_ONCE = 16;

/** One document for each PDF that was ever annotated, named after the PDF's content. */
interface StoredDocument {
  readonly path: string;
  readonly content: PlainObject;
}

export function pdfAnnotationOperations(data: DataLayerInternals): PdfAnnotationOperations {
  // Moves are followed from the first time the phase becomes active, and the phase listener then
  // removes itself. `leave` has no value until `onChange` returns, so the callback must not run
  // during the registration.
  const leave = data.phases.onChange((phase) => {
    if (phase !== "active") return;
    leave();
    data.onFilePathMoves((moves) => followMoves(data, moves));
  });
  return {
    openPdfAnnotations: (pdf, stillStands) => openAnnotations(data, pdf, stillStands),
    async readPdfAnnotations(pdf) {
      data._assertDerivedPathRead(pdf.path, "read");
      // Looks at this content's document alone. Marks of former editions come in only through
      // `openPdfAnnotations`.
      return annotationsOf(await readDocument(data, documentPath(pdf)));
    },
    changePdfAnnotations: (pdf, change) => changeAnnotations(data, pdf, change),
    onPdfAnnotationsChange: (pdf, listener) => data.index.subscribeVaultFile(documentPath(pdf), listener),
  };
}

function documentPath({ contentHash }: PdfIdentity): string {
  // The hash becomes part of a file name, so anything but 64 lower-case hex digits is refused. The
  // first 32 of them make the name.
  if (!/^[0-9a-f]{64}$/.test(contentHash)) throw new TypeError("A PDF is known by the SHA-256 of its content.");
  return `${FOLDER}/${contentHash.slice(0, 32)}.json`;
}

async function openAnnotations(
  data: DataLayerInternals,
  pdf: PdfIdentity,
  stillStands: (record: unknown) => Promise<boolean>,
): Promise<readonly unknown[]> {
  data._assertDerivedPathRead(pdf.path, "read");
  const own = await readDocument(data, documentPath(pdf));
  const known = annotationsOf(own);
  const isKnown = Array.isArray(own.annotations);
  const isHere = own.pdfPath === pdf.path;
  // The content is known from another path where a file still stands, so this is a copy. The
  // document keeps its recorded place, and nothing is written.
  if (isKnown && !isHere && (await hasFile(data, own.pdfPath))) return known;
  // Also for one that is known here: another device may have marked the edition before it in the meantime.
  const former = isKnown && !isHere ? own : await findByPlace(data, pdf.path);
  const ownKeys = new Set(known.map(keyOf));
  const found: unknown[] = [];
  for (const record of annotationsOf(former)) {
    // `stillStands` is asked only about records the own document lacks, one at a time and in
    // order.
    if (!ownKeys.has(keyOf(record)) && (await stillStands(record))) found.push(record);
  }
  // Nothing to bring over, and either the place is right or there is nothing to file, so opening
  // an unmarked PDF creates no document.
  if (found.length === 0 && (isHere || known.length === 0)) return known;
  try {
    // Stands inside the `try` so that where writing is refused, the marks are still returned.
    data.workspace.policy.assertCanMutate(pdf.path, "sidecar");
    return await updateDocument(data, documentPath(pdf), (document) => {
      // A new document takes over the other fields of the former one but starts without marks, so
      // those that `stillStands` turned down stay out.
      if (!Array.isArray(document.annotations)) Object.assign(document, former, { annotations: [] });
      // The document may have gained marks during the waits above, so the keys are taken anew from
      // what it holds now.
      const keys = new Set(annotationsOf(document).map(keyOf));
      const annotations = [...annotationsOf(document), ...found.filter((record) => !keys.has(keyOf(record)))];
      Object.assign(document, { pdfPath: pdf.path, updatedAt: new Date(data.now()).toISOString(), annotations });
      return { changed: true, value: annotations };
    });
  } catch (error) {
    // They can be read all the same, and are filed when the PDF is opened again.
    console.warn("Annotations of a changed PDF could not be filed under its new content", error);
    return [...known, ...found];
  }
}

async function hasFile({ fs }: DataLayerInternals, path: unknown): Promise<boolean> {
  return typeof path === "string" && (await fs.stat(path).catch(() => null)) !== null;
}

async function changeAnnotations(
  data: DataLayerInternals,
  pdf: PdfIdentity,
  change: PdfAnnotationChange,
): Promise<readonly unknown[]> {
  data.workspace.policy.assertCanMutate(pdf.path, "sidecar");
  // Runs even when this edition lacks the mark, since a former one may still hold it.
  if ("remove" in change) await removeFromFormerEditions(data, pdf, change.remove.id);
  return updateDocument(data, documentPath(pdf), (document) => {
    const before = annotationsOf(document);
    // An added record replaces one with the same id and goes to the end: adding "one" to "one",
    // "two" gives "two", "one".
    const others = withoutId(before, "add" in change ? change.add.id : change.remove.id);
    if ("remove" in change && others.length === before.length) return { changed: false, value: before };
    const annotations = "add" in change ? [...others, change.add] : others;
    Object.assign(document, { pdfPath: pdf.path, updatedAt: new Date(data.now()).toISOString(), annotations });
    return { changed: true, value: annotations };
  });
}

/** Another edition would bring it back from there. */
async function removeFromFormerEditions(data: DataLayerInternals, pdf: PdfIdentity, id: string): Promise<void> {
  for (const { path, content } of await listDocuments(data)) {
    if (content.pdfPath !== pdf.path || path === documentPath(pdf)) continue;
    await updateDocument(data, path, (document) => {
      const before = annotationsOf(document);
      const annotations = withoutId(before, id);
      const changed = annotations.length < before.length;
      // `updatedAt` stays as it is, so the edition keeps its rank in `findByPlace`.
      if (changed) Object.assign(document, { annotations });
      return { changed, value: null };
    });
  }
}

function withoutId(records: readonly unknown[], id: unknown): readonly unknown[] {
  // Entries that aren't plain objects have no id to match and are kept.
  return records.filter((record) => !isPlainObject(record) || record.id !== id);
}

function keyOf(record: unknown): unknown {
  return (isPlainObject(record) ? record.id : null) ?? record;
}

function annotationsOf({ annotations }: PlainObject): readonly unknown[] {
  return Array.isArray(annotations) ? annotations : [];
}

/**
 * The document that was last written for a PDF at this path, with what was marked in any edition of it: the last one may
 * have lacked pages that are there again.
 */
async function findByPlace(data: DataLayerInternals, path: string): Promise<PlainObject> {
  const dateOf = ({ updatedAt }: PlainObject) => (typeof updatedAt === "string" ? updatedAt : "");
  const editions = (await listDocuments(data))
    .map(({ content }) => content)
    .filter(({ pdfPath }) => pdfPath === path)
    .sort((a, b) => compareText(dateOf(a), dateOf(b)));
  // For the same key the later edition's record wins but keeps the earlier position: "one", "two"
  // followed by a newer "two" and "three" gives "one", the newer "two", "three".
  const annotations = new Map(editions.flatMap(annotationsOf).map((record) => [keyOf(record), record]));
  // Without any edition this is just an empty list of annotations.
  return { ...editions.at(-1), annotations: [...annotations.values()] };
}

async function followMoves(data: DataLayerInternals, moves: readonly FileMove[]): Promise<void> {
  const folders = new Set(data.index.listFolders());
  // A folder's move names no PDF, so a target that the index lists as a folder counts as well.
  // Other moves spare the reading of all documents.
  const mayMovePdfs = moves.some(({ from, to }) => isPdf(from) || folders.has(to));
  if (mayMovePdfs) await changePlaces(data, (path) => pathAfterMoves(path, moves));
}

/** What was marked in a deleted PDF is found by its content alone, should it come back. Another may take its place. */
export async function forgetPdfPlace(data: DataLayerInternals, deleted: string): Promise<void> {
  if (isPdf(deleted)) await changePlaces(data, (path) => (path === deleted ? null : path));
}

const isPdf = (path: string) => /\.pdf$/i.test(path);

async function changePlaces(data: DataLayerInternals, placeOf: (path: string) => string | null): Promise<void> {
  for (const { path, content } of await listDocuments(data)) {
    const { pdfPath } = content;
    // A place that was forgotten is null and stays so, whatever is moved later.
    if (typeof pdfPath !== "string" || placeOf(pdfPath) === pdfPath) continue;
    await updateDocument(data, path, (document) => {
      // The document may have been given another place since it was listed, and that newer one is
      // kept.
      const changed = document.pdfPath === pdfPath;
      if (changed) document.pdfPath = placeOf(pdfPath);
      return { changed, value: null };
    });
  }
}

async function listDocuments(data: DataLayerInternals): Promise<readonly StoredDocument[]> {
  const paths: string[] = [];
  try {
    for await (const { path, kind } of data.fs.list(FOLDER)) {
      if (kind === "file" && path.endsWith(".json")) paths.push(path);
    }
  } catch (error) {
    // The folder is missing as long as nothing was annotated. Other errors are passed on, so a
    // failed listing isn't taken for an empty one.
    if (isMissingEntryError(error)) return [];
    throw error;
  }
  const documents: StoredDocument[] = [];
  for (let start = 0; start < paths.length; start += READS_AT_ONCE) {
    // The fallback `{}` has no `pdfPath`, so such a document matches no place and is left alone by
    // the callers. Reading goes in batches: 40 documents are read as 16, 16 and 8.
    const read = async (path: string) => ({ path, content: await unlessUnreadable(readDocument(data, path), {}) });
    documents.push(...(await Promise.all(paths.slice(start, start + READS_AT_ONCE).map(read))));
  }
  return documents;
}
