import { isPlainObject, type PlainObject } from "../../../../shared/json/values";
import type { DataLayerInternals } from "../internals";
import type { DocumentChange } from "../operations/views";

/** A document of the vault holds something else than it should. It stays as it is, for whoever can mend it. */
class UnreadableDocumentError extends Error {
  override readonly name = "UnreadableDocumentError";

  constructor(readonly path: string) {
    super(`This file of the vault can't be read: ${path}`);
  }
}

/** A JSON document of records; empty where there is no file. */
export async function readDocument(data: DataLayerInternals, path: string): Promise<PlainObject> {
  const document = await data._readJson<unknown>(path, {}).catch((error: unknown) => {
    throw error instanceof SyntaxError ? new UnreadableDocumentError(path) : error;
  });
  if (!isPlainObject(document)) throw new UnreadableDocumentError(path);
  return document;
}

/** Reads, changes and writes the document in one turn of its queue. */
export function updateDocument<T>(
  data: DataLayerInternals,
  path: string,
  mutate: (document: PlainObject) => DocumentChange<T> | Promise<DocumentChange<T>>,
): Promise<T> {
  return data._lockedVaultConfigWrite(path, async () => {
    const document = await readDocument(data, path);
    const { changed, value } = await mutate(document);
    if (changed) await data._writeJsonSynced(path, document);
    return value;
  });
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
