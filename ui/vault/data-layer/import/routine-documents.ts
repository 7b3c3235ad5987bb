/*
 * Keeps import routines as entries of one JSON document, keyed by routine ID, and runner hints in
 * a second one. Reading loads the bytes and a property classifier together, parses the document
 * and lists its entries. Writing goes through change, which hands the parsed document to a
 * mutation within data.reviseDocument and passes on new bytes only if the JSON came out different.
 * The operations that touch either document take a workspace guard before they first wait and call
 * it before they use what they waited for.
 */
import { isPlainObject } from "../../../../shared/json/values";
import { MAX_ROUTINE_DOCUMENT_BYTES, MAX_RUNNER_HINT_DOCUMENT_BYTES } from "../../../import/routines/limits";
import { type ImportRoutine, ImportRoutineError, type PropertyClassifier } from "../../../import/routines/routine";
import {
  assertRoomForRoutine,
  documentTooLarge,
  type ImportRoutineDocument,
  invalidDocument,
  listImportRoutineRecords,
  type PreparedRoutine,
  parseImportedRoutineJson,
  parseImportRoutineDocument,
  prepareImportRoutineCreate,
  prepareImportRoutineUpdate,
  readStoredRoutine,
  routineIds,
  SCHEMA_KEY,
  type StoredRoutine,
} from "../../../import/routines/routine-document";
import {
  type ImportRunnerHint,
  parseImportRunnerHint,
  validateImportRunnerHintDocument,
} from "../../../import/routines/runner-hints";
import { buildPropertyCatalog, createPropertyClassifier, type PropertyCatalog } from "../../../note/properties/catalog";
import { NOTE_TEXT_KEY } from "../../../note/properties/property-keys";
import type { DataLayerInternals } from "../internals";
import type { ImportOperations } from "../operations/imports";
import { IMPORT_ROUTINES_PATH, IMPORT_RUNNERS_PATH } from "../vault-files";
import { encodeDocument } from "../writing/vault-documents";

type RoutineOperations = Pick<
  ImportOperations,
  | "listImportRoutines"
  | "listImportRoutineProblems"
  | "getImportRoutine"
  | "createImportRoutine"
  | "updateImportRoutine"
  | "deleteImportRoutine"
  | "exportImportRoutine"
  | "importImportRoutine"
  | "_reviseImportRoutines"
  | "readImportRoutineRunnerHints"
  | "setImportRoutineRunnerHint"
  | "getImportPropertyDefinitionSnapshot"
>;

/** Where import routines are kept: all of them in one document, which nothing but a change writes. */
export function routineDocumentOperations(data: DataLayerInternals): RoutineOperations {
  // Plain reads and changes both get their bytes here, so the size limit holds for both.
  const readDocument = () => readRoutines(data);
  const catalogue = async () => buildPropertyCatalog(await data.getPropertyDefs());
  // Built anew for each call, so a routine is judged by the property definitions of that moment.
  const classifier = async (): Promise<PropertyClassifier> => createPropertyClassifier(await catalogue());

  const list = async () => {
    const assertWorkspace = importGuard(data);
    const [bytes, classify] = await Promise.all([readDocument(), classifier()]);
    assertWorkspace();
    return listImportRoutineRecords(parseImportRoutineDocument(bytes), classify);
  };

  /** Runs a change in the document's turn. One that throws leaves the document as it is. */
  const change = <T>(mutate: (document: ImportRoutineDocument, classify: PropertyClassifier) => T): Promise<T> => {
    // Taken when the change is asked for, not when its turn comes, so one that had to wait stays
    // tied to the workspace it was meant for.
    const assertWorkspace = importGuard(data);
    return data.reviseDocument(
      IMPORT_ROUTINES_PATH,
      async (stored) => {
        const document = parseImportRoutineDocument(stored);
        // The mutation edits the document in place, so its earlier state has to be kept as text to
        // compare with afterwards.
        const before = JSON.stringify(document);
        const classify = await classifier();
        // The last step before the mutation. The mutations here don't wait, so the workspace can't
        // change between this check and the encoding.
        assertWorkspace();
        const value = mutate(document, classify);
        // Null stands for nothing to write. An update that changes nothing ends here with its
        // record as the value and no new bytes.
        return { bytes: JSON.stringify(document) === before ? null : encodeDocument(document), value };
      },
      readDocument,
    );
  };

  // The document gets the raw form while the caller gets the parsed record. An entry with the same
  // ID is replaced without a question, so whoever brings an ID from outside has to look for it
  // first.
  const add = (document: Record<string, unknown>, { raw, record }: PreparedRoutine): ImportRoutine => {
    document[record.id] = raw;
    return record;
  };

  return {
    // The routines and the problems are two halves of one listing, but each call reads the
    // document again, so two calls in a row can describe different states.
    listImportRoutines: async () => (await list()).routines,
    listImportRoutineProblems: async () => (await list()).diagnostics,
    // An ID that isn't in the listing gives null here, whereas update, delete and export throw for
    // it.
    getImportRoutine: async (routineId) => (await list()).routines.find(({ id }) => id === routineId) ?? null,
    getImportPropertyDefinitionSnapshot: async () => withoutNoteText(await catalogue()),
    createImportRoutine: (input) =>
      change((document, classify) => {
        // Asked within the turn, so the answer is about the document that will be written and not
        // about an earlier read.
        assertRoomForRoutine(document);
        return add(document, prepareImportRoutineCreate(data.createId(), input, classify));
      }),
    updateImportRoutine: (routineId, expectedRevision, update) =>
      change((document, classify) => {
        // The revision is compared within the turn. If another change was stored after the caller
        // opened the routine, this throws before anything is edited.
        const { raw } = expectRoutine(document, routineId, classify, expectedRevision);
        const next = prepareImportRoutineUpdate(routineId, raw, update, classify);
        // Without a change the entry isn't touched, so the comparison in change finds equal JSON.
        return next.changed ? add(document, next) : next.record;
      }),
    deleteImportRoutine: (routineId, expectedRevision) =>
      change((document, classify) => {
        // Called for its errors only: a missing routine or an outdated revision stops the
        // deletion.
        expectRoutine(document, routineId, classify, expectedRevision);
        delete document[routineId];
      }),
    async exportImportRoutine(routineId) {
      const assertWorkspace = importGuard(data);
      const [bytes, classify] = await Promise.all([readDocument(), classifier()]);
      assertWorkspace();
      // No revision is passed, so the export is of whatever is stored now. It gives the raw entry
      // and not the parsed record.
      const { raw } = expectRoutine(parseImportRoutineDocument(bytes), routineId, classify);
      return JSON.stringify(raw, null, 2);
    },
    async importImportRoutine(text) {
      // Only the immediate refusal of a workspace that isn't personal matters here, before the
      // text is parsed. The later check comes from the guard that change takes itself.
      importGuard(data);
      const raw = parseImportedRoutineJson(text);
      const id = typeof raw["id"] === "string" ? raw["id"] : "";
      return change((document, classify) => {
        assertRoomForRoutine(document);
        // An imported routine keeps the ID from its text, so add would overwrite a routine that
        // has it. Only own keys count, so an ID such as "toString" isn't taken for a stored entry.
        if (Object.hasOwn(document, id)) {
          throw new ImportRoutineError("import-routine-exists", "An import routine with this ID already exists.");
        }
        return add(document, prepareImportRoutineCreate(id, raw, classify));
      });
    },

    async _reviseImportRoutines(revise) {
      const rewrite = change((document) => {
        const routines = document as Record<string, unknown>;
        for (const id of routineIds(document)) {
          const stored = document[id];
          // Entries that aren't plain objects stay as they are. The callback gets the raw entry,
          // and if its results serialise as before, nothing is written.
          if (isPlainObject(stored)) routines[id] = revise(stored);
        }
      });
      // One that can't be read has nothing that could follow.
      await rewrite.catch((error: unknown) => {
        // An error of any other class still rejects.
        if (!(error instanceof ImportRoutineError)) throw error;
      });
    },

    async readImportRoutineRunnerHints() {
      const assertWorkspace = importGuard(data);
      const document = parseRunners(await readRunners(data));
      assertWorkspace();
      // The schema key marks the document and is no routine. A missing file is parsed as a
      // document with just that key, so it gives an empty map.
      return new Map(
        Object.entries(document)
          .filter(([key]) => key !== SCHEMA_KEY)
          .map(([id, hint]) => [id, parseImportRunnerHint(hint) as ImportRunnerHint]),
      );
    },
    async setImportRoutineRunnerHint(routineId, given) {
      const assertWorkspace = importGuard(data);
      const hint = given && parseImportRunnerHint(given);
      // A hint that is given must parse and its routine must exist. Without one the call means
      // removal and skips both tests, so a hint can still be cleared after its routine is gone.
      if (given && !(hint && (await data.getImportRoutine(routineId)))) {
        throw new Error("The import routine runner hint is invalid.");
      }
      await data.reviseDocument(
        IMPORT_RUNNERS_PATH,
        (stored) => {
          // Covers the routine lookup as well as the wait for the document's turn.
          assertWorkspace();
          const document: Record<string, unknown> = parseRunners(stored);
          // Clearing a hint that isn't there gives no bytes, so it doesn't bring a document into
          // being.
          if (!hint && !Object.hasOwn(document, routineId)) return { bytes: null, value: undefined };
          if (hint) document[routineId] = hint;
          else delete document[routineId];
          return { bytes: encodeDocument(validateImportRunnerHintDocument(document)), value: undefined };
        },
        () => readRunners(data),
      );
    },
  };
}

/** A routine that fills such a property can still be opened and changed, but its previews say that nothing is written. */
function withoutNoteText(catalogue: PropertyCatalog): PropertyCatalog {
  // Only this snapshot is restricted. The classifier used for saving is built from the unaltered
  // catalogue.
  const definitions = catalogue.definitions.map((each) =>
    each.id === NOTE_TEXT_KEY ? { ...each, writable: false } : each,
  );
  return { ...catalogue, definitions };
}

/** A check to call after each wait: imports belong to the person's own vault, and to the one in which they began. */
export function importGuard(data: DataLayerInternals): () => void {
  // Thrown at once and not by the returned check, so a caller that wants just this test can drop
  // the result.
  if (!data.workspace.isPersonal) throw new Error("Import routines work in your own vault only.");
  return data.workspace.guard();
}

/**
 * Looks up an entry for a change or an export. A missing entry and one that yields no record give
 * the same error, which comes before the comparison of revisions; without an expected revision
 * that comparison is skipped.
 */
function expectRoutine(
  document: ImportRoutineDocument,
  routineId: string,
  classify: PropertyClassifier,
  expectedRevision?: string,
): { readonly raw: StoredRoutine; readonly record: ImportRoutine } {
  const raw = Object.hasOwn(document, routineId) ? (document[routineId] as StoredRoutine) : null;
  const record = raw && readStoredRoutine(routineId, raw, classify);
  if (!raw || !record) throw new ImportRoutineError("import-routine-not-found", "Import routine not found.");
  if (expectedRevision !== undefined && record.revision !== expectedRevision) {
    const message = "The import routine changed since it was opened.";
    // The stored record goes along with the error, so the caller has the current version without
    // another read.
    throw new ImportRoutineError("import-routine-stale", message, record);
  }
  return { raw, record };
}

/**
 * Null means that there is no document yet, which the parser accepts as its input.
 */
export function readRoutines(data: DataLayerInternals): Promise<Uint8Array | null> {
  return readBounded(data, IMPORT_ROUTINES_PATH, MAX_ROUTINE_DOCUMENT_BYTES);
}

async function readBounded(data: DataLayerInternals, path: string, maxBytes: number): Promise<Uint8Array | null> {
  const stat = await data.fs.stat(path);
  if (!stat) return null;
  if (stat.kind !== "file") throw invalidDocument("The import routine document path is not a file.");
  // Refused by its size before any bytes are loaded. The limit is passed to the read too, since
  // the file can grow between the two steps.
  if (stat.size > maxBytes) throw documentTooLarge();
  return data.fs.readBounded(path, maxBytes);
}

/**
 * Stricter than the reader for routines: a symbolic link is refused as well, and one message
 * covers every unusable state.
 */
async function readRunners(data: DataLayerInternals): Promise<Uint8Array | null> {
  const stat = await data.fs.stat(IMPORT_RUNNERS_PATH);
  if (!stat) return null;
  if (stat.kind !== "file" || stat.symbolicLink || stat.size > MAX_RUNNER_HINT_DOCUMENT_BYTES) {
    throw new Error("The import routine runner-hint document is unavailable.");
  }
  return data.fs.readBounded(IMPORT_RUNNERS_PATH, MAX_RUNNER_HINT_DOCUMENT_BYTES);
}

function parseRunners(bytes: Uint8Array | null): Record<string, unknown> {
  if (!bytes) return { [SCHEMA_KEY]: 1 };
  let value: unknown = null;
  try {
    value = JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    // Refused below, as anything else that is no such document.
  }
  // Copied, because the caller that sets a hint adds and deletes keys on the result.
  return { ...validateImportRunnerHintDocument(value) };
}
