/*
 * Works out who else can read the notes that an import updates and creates, and puts it into
 * sentences. Updates are judged by the folder of each existing note, new notes by the routine's
 * target folder. A private table or template makes new notes private, but it doesn't change who
 * reads the notes that exist already. An empty list means that there is nothing to say.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { listNames } from "../../../shared/list-names";
import { othersIn } from "../../../ui/editor/kit/agree-to-carry";
import type { ImportPreviewOperation } from "../../../ui/import/preview/contracts";
import type { ImportRoutine } from "../../../ui/import/routines/routine";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { isWithheld } from "../../../ui/vault/index/withheld";

type ReadersVault = Pick<VaultDataLayer, "findPrivateImportParts" | "getFile" | "workspacePolicy">;

/** Says, in sentences, who can read what an import writes. */
export async function describeReaders(
  data: ReadersVault,
  { source, create }: Pick<ImportRoutine, "source" | "create">,
  operations: readonly ImportPreviewOperation[],
): Promise<readonly string[]> {
  const { table, template } = await data.findPrivateImportParts({ source, create });
  // Holds one folder for each updated note that isn't withheld; notes that can't be found add
  // nothing. The folders may repeat, and the length below tells whether any readable note is
  // updated.
  const updated = operations.flatMap((operation) => {
    const note = operation.kind === "update" ? data.getFile(operation.note.id) : null;
    return note && !isWithheld(note) ? note.subdir : [];
  });
  const isCreating = operations.some(({ kind }) => kind === "create");
  const isPrivate = table || template;
  // New notes that will be private have no readers to look up, so an empty list is passed and an
  // empty text comes back.
  const [ofUpdated, ofCreated] = await Promise.all([
    readersOf(data, updated),
    readersOf(data, isCreating && !isPrivate ? [create.folder] : []),
  ]);
  const sentences: string[] = [];
  // The case of a private table goes first, since its contents end up in notes that are less
  // private. It speaks up even for folders that nobody shares.
  if (table && updated.length > 0) {
    const readers = ofUpdated || "the assistant and plug-ins";
    const name = fileNameOf(source.assetPath ?? "");
    sentences.push(`“${name}” is private, but ${readers} can read what it changes in existing notes.`);
  } else if (ofUpdated !== "") {
    // When both groups have the same readers, one sentence covers them, and the last condition
    // below keeps the second from repeating it.
    const what = ofUpdated === ofCreated ? "updated and created" : "updated";
    sentences.push(`What is ${what} also goes to ${ofUpdated}.`);
  }
  if (isCreating && isPrivate) sentences.push(`New notes are private, like the ${table ? "table" : "template"}.`);
  else if (ofCreated !== "" && ofCreated !== ofUpdated) sentences.push(`What is created also goes to ${ofCreated}.`);
  return sentences;
}

async function readersOf(data: ReadersVault, folders: readonly string[]): Promise<string> {
  // Duplicates are removed twice: equal folders are asked about once, and different folders with
  // the same readers are named once.
  const readers = await Promise.all([...new Set(folders)].map((folder) => othersIn(data, folder)));
  return listNames([...new Set(readers)].filter((each) => each !== null));
}
