import { isMissingEntryError } from "../../../../shared/fs/errors";
import { isPlainObject, type PlainObject } from "../../../../shared/json/values";
import { recordFrom } from "../../../note/properties/plain-data";
import type { DataLayerInternals } from "../internals";
import type { DocumentMutation } from "../operations/views";
import type { DocumentReviser, DocumentText } from "../operations/writes";
import { sameBytes } from "./file-comparison";
import { assertNotEmptied, ifStill, untilReplaced, writeOver } from "./replacing";

/** A document of the vault holds something else than it should. It stays as it is, for whoever can mend it. */
class UnreadableDocumentError extends Error {
  override readonly name = "UnreadableDocumentError";

  constructor(readonly path: string) {
    super(`This file of the vault can't be read: ${path}`);
  }
}

/** `reviseDocument` for a caller that has the document's turn. Without bytes in the answer nothing was written. */
export function reviseInTurn<T>(
  data: DataLayerInternals,
  path: string,
  revise: DocumentReviser<T>,
  read = () => readOrNull(data.fs, path),
): Promise<DocumentText<T>> {
  return untilReplaced(path, async (isFirst) => {
    const before = await read();
    if (before && !isFirst) assertNotEmptied(before.length);
    const { bytes, value } = await revise(before);
    if (!bytes || (before && sameBytes(before, bytes))) return { bytes: null, value };
    const condition = before ? await ifStill(before) : {};
    await data._mutateSynced([path], () => writeOver(data.fs, path, bytes, condition));
    data.index.notifyVaultFileChanged(path);
    return { bytes, value };
  });
}

/** Changes a JSON document of records in its turn. `mutate` changes the one it gets, and may be asked again. */
export function updateDocument<T>(
  data: Pick<DataLayerInternals, "reviseDocument">,
  path: string,
  mutate: DocumentMutation<T>,
): Promise<T> {
  return data.reviseDocument(path, mutating(path, mutate));
}

/** `updateDocument` for a caller that has the document's turn. */
export async function updateInTurn<T>(data: DataLayerInternals, path: string, mutate: DocumentMutation<T>): Promise<T> {
  return (await reviseInTurn(data, path, mutating(path, mutate))).value;
}

function mutating<T>(path: string, mutate: DocumentMutation<T>): DocumentReviser<T> {
  return async (current) => {
    const document = parseDocument(path, current);
    const { changed, value } = await mutate(document);
    return { bytes: changed ? encodeDocument(document) : null, value };
  };
}

/** A JSON document of records; empty where there is no file. */
export async function readDocument({ fs }: Pick<DataLayerInternals, "fs">, path: string): Promise<PlainObject> {
  return parseDocument(path, await readOrNull(fs, path));
}

function parseDocument(path: string, bytes: Uint8Array | null): PlainObject {
  let document: unknown;
  try {
    document = parseJson(bytes) ?? {};
  } catch {
    throw new UnreadableDocumentError(path);
  }
  if (!isPlainObject(document)) throw new UnreadableDocumentError(path);
  // Its keys are people's words, and ids of files that others wrote.
  return recordFrom(Object.entries(document));
}

/** Null for a blank file, and where there is none. Malformed JSON fails. */
export function parseJson(bytes: Uint8Array | null): unknown {
  const text = new TextDecoder().decode(bytes ?? undefined);
  return text.trim() === "" ? null : JSON.parse(text);
}

export function encodeDocument(document: unknown): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(`${JSON.stringify(document, null, 2)}\n`);
}

export async function readOrNull(fs: Pick<DataLayerInternals["fs"], "read">, path: string): Promise<Uint8Array | null> {
  try {
    return await fs.read(path);
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    throw error;
  }
}

/** For what follows a change of files: a broken document must not make the change look as if it had failed. */
export async function unlessUnreadable<T>(work: Promise<T>, otherwise: T): Promise<T> {
  try {
    return await work;
  } catch (error) {
    if (!(error instanceof UnreadableDocumentError)) throw error;
    console.warn(error.message);
    return otherwise;
  }
}
