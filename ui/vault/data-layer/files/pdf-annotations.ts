import { isMissingEntryError } from "../../../../shared/fs/errors";
import { isPlainObject, type PlainObject } from "../../../../shared/json/values";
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
  const leave = data.phases.onChange((phase) => {
    if (phase !== "active") return;
    leave();
    data.onFilePathMoves((moves) => followMoves(data, moves));
  });
  return {
    async readPdfAnnotations(pdf) {
      data._assertDerivedPathRead(pdf.path, "read");
      return annotationsOf(await readAnnotations(data, pdf));
    },
    changePdfAnnotations: (pdf, change) => changeAnnotations(data, pdf, change),
    onPdfAnnotationsChange: (pdf, listener) => data.index.subscribeVaultFile(documentPath(pdf), listener),
  };
}

function documentPath({ contentHash }: PdfIdentity): string {
  if (!/^[0-9a-f]{64}$/.test(contentHash)) throw new TypeError("A PDF is known by the SHA-256 of its content.");
  return `${FOLDER}/${contentHash.slice(0, 32)}.json`;
}

async function readAnnotations(data: DataLayerInternals, pdf: PdfIdentity): Promise<PlainObject> {
  const content = await readDocument(data, documentPath(pdf));
  return Array.isArray(content.annotations) ? content : ((await findByPlace(data, pdf.path)) ?? {});
}

function changeAnnotations(
  data: DataLayerInternals,
  pdf: PdfIdentity,
  change: PdfAnnotationChange,
): Promise<readonly unknown[]> {
  data.workspace.policy.assertCanMutate(pdf.path, "sidecar");
  return updateDocument(data, documentPath(pdf), async (document) => {
    // The first change after another program has written the PDF: what was marked before stays marked.
    if (!Array.isArray(document.annotations)) Object.assign(document, await findByPlace(data, pdf.path));
    const before = annotationsOf(document);
    const others = before.filter((record) => !isPlainObject(record) || record.id !== idOf(change));
    if ("remove" in change && others.length === before.length) return { changed: false, value: before };
    const annotations = "add" in change ? [...others, change.add] : others;
    Object.assign(document, { pdfPath: pdf.path, updatedAt: new Date(data.now()).toISOString(), annotations });
    return { changed: true, value: annotations };
  });
}

function idOf(change: PdfAnnotationChange): string {
  return "add" in change ? change.add.id : change.remove.id;
}

function annotationsOf({ annotations }: PlainObject): readonly unknown[] {
  return Array.isArray(annotations) ? annotations : [];
}

/** The document that was last written for a PDF at this path. */
async function findByPlace(data: DataLayerInternals, path: string): Promise<PlainObject | null> {
  const found = (await listDocuments(data)).map(({ content }) => content).filter(({ pdfPath }) => pdfPath === path);
  const dateOf = ({ updatedAt }: PlainObject) => (typeof updatedAt === "string" ? updatedAt : "");
  return found.reduce<PlainObject | null>((a, b) => (a && dateOf(a) >= dateOf(b) ? a : b), null);
}

async function followMoves(data: DataLayerInternals, moves: readonly FileMove[]): Promise<void> {
  if (!moves.some(({ from }) => /\.pdf$/i.test(from))) return;
  for (const { path, content } of await listDocuments(data)) {
    const { pdfPath } = content;
    if (typeof pdfPath !== "string" || pathAfterMoves(pdfPath, moves) === pdfPath) continue;
    await updateDocument(data, path, (document) => {
      const changed = document.pdfPath === pdfPath;
      if (changed) document.pdfPath = pathAfterMoves(pdfPath, moves);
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
    if (isMissingEntryError(error)) return [];
    throw error;
  }
  const documents: StoredDocument[] = [];
  for (let start = 0; start < paths.length; start += READS_AT_ONCE) {
    const read = async (path: string) => ({ path, content: await unlessUnreadable(readDocument(data, path), {}) });
    documents.push(...(await Promise.all(paths.slice(start, start + READS_AT_ONCE).map(read))));
  }
  return documents;
}
