import { fileNameOf, isMarkdownPath } from "../../../../shared/fs/paths";
import { asPlainObject } from "../../../../shared/json/values";
import { inSlices } from "../../../../shared/slices";
import { recordFrom } from "../../../note/properties/plain-data";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import { fileKeyOf, notePath } from "../../index/path-rules";
import { buildReferenceRecordInSlices, extractInSteps } from "../../references/extract";
import type { ReferenceSource } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import { readDocument, updateDocument } from "../writing/vault-documents";
import { filesOutside, type ShownChoice } from "./shown-files";

/**
 * Which files from elsewhere others have named in notes of shared folders. The owner's other devices have it, too: whichever
 * of them joins two texts sends the words of others as its own.
 */
const NAMED_PATH = `${VAULT_CONFIG_FOLDER}/named-by-others.json`;

export async function readNamedByOthers(data: DataLayerInternals): Promise<ShownChoice["theirs"]> {
  const notes = Object.entries(asPlainObject((await readDocument(data, NAMED_PATH))["notes"]));
  return new Map(notes.map(([note, names]) => [data.index.currentKeyOf(note), new Set(namesIn(names))]));
}

function namesIn(value: unknown): readonly string[] {
  return Array.isArray(value) ? value.filter((name) => typeof name === "string") : [];
}

/** Takes note of what somebody else's text of a note names for the first time outside its shared folder. */
export async function noteNamedByOthers(
  data: DataLayerInternals,
  folder: string,
  path: string,
  bytes: Uint8Array,
): Promise<void> {
  // What lies beside notes can name no such file, or it isn't taken in.
  if (!isMarkdownPath(path)) return;
  const text = decodeNoteText(bytes);
  const key = data.index.getFileKey(path) ?? fileKeyOf(path);
  const { id = key } = parseFrontmatter(text).data;
  const note = String(id);
  const source: ReferenceSource = { path, ownerPath: path, noteId: note, title: "", format: "markdown" };
  const found = await inSlices(extractInSteps("markdown", text));
  const next = await buildReferenceRecordInSlices(source, found, "", await data._referenceResolution());
  const named = filesOutside(data, [folder], next.references);
  if (named.size === 0) return;
  const file = data.getFile(note);
  const present = await data._referenceSources().look(file ? notePath(file) : path);
  const known = filesOutside(data, [folder], present?.references ?? []);
  const names = [...named].filter((each) => !known.has(each)).map(fileNameOf);
  if (names.length === 0) return;
  await updateDocument(data, NAMED_PATH, (document) => {
    const notes = recordFrom(Object.entries(asPlainObject(document["notes"])));
    notes[note] = [...new Set([...namesIn(notes[note]), ...names])].toSorted();
    Object.assign(document, { version: 1, notes });
    return { changed: true, value: undefined };
  });
}
