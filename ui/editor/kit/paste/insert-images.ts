import type { EditorState } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { countOf } from "../../../../shared/count-of";
import { messageOf } from "../../../../shared/error-message";
import { joinPath } from "../../../../shared/fs/paths";
import { readLineStart } from "../../../note/text/line-start";
import { ATTACHMENTS_FOLDER } from "../../../vault/data-layer/operations/assets";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { notePath } from "../../../vault/index/path-rules";
import { insertLate } from "../late-change";
import { editorServices } from "../services";
import { editorSourceNoteId, editorVault } from "../state-values";
import { trackRange } from "../tracked-range";
import { attachmentsFolderOf } from "./attachments-folder";
import { showImageNameDialog } from "./image-name-dialog";
import { getExtensionFromMime, imageFilesFromTransfer } from "./transfers";

/** Where files are being stored. A long film can't be found in the vault yet. */
const taken = new Set<string>();

/** A file by the name under which notes show it, and by its place in the vault. */
export interface StoredFile {
  readonly name: string;
  readonly path: string;
}

/** What storing files asks of the vault. */
export type FileStore = Pick<
  VaultDataLayer,
  "saveAsset" | "resolveAssetPath" | "statFile" | "workspacePolicy" | "getFile"
>;

/**
 * Stores a file that a note is to show, under the wanted name, or one with a number when another file has it. Without a
 * note it goes to the vault's attachments.
 */
export async function saveNewFile(
  vault: FileStore | null,
  wanted: string,
  file: File,
  noteId: string | null,
): Promise<StoredFile> {
  if (!vault) throw new Error("No vault is open.");
  const note = noteId === null ? null : vault.getFile(noteId);
  const folder = await attachmentsFolderOf(vault, noteId);
  const { name, path, place } = await takeFreeName(vault, wanted, folder);
  try {
    await vault.saveAsset(folder === ATTACHMENTS_FOLDER ? name : path, file, note ? notePath(note) : undefined);
    return { name, path };
  } finally {
    taken.delete(place);
  }
}

/**
 * Stores files that came together, one after the other. What can't be read, such as a folder, keeps none of the others
 * out: it is told of in the end.
 */
export async function storeEach(
  files: readonly File[],
  store: (file: File, index: number) => Promise<void>,
): Promise<void> {
  const failed: { readonly name: string; readonly error: unknown }[] = [];
  for (const [index, file] of files.entries()) {
    await store(file, index).catch((thrown: unknown) => {
      // The browser can't read a folder, and only says that it found no file.
      const isNoFile = thrown instanceof DOMException && thrown.name === "NotFoundError";
      const error = isNoFile ? new Error("Copy folders into your vault's own folder instead.") : thrown;
      failed.push({ name: file.name, error });
    });
  }
  const [first] = failed;
  if (!first) return;
  if (failed.length === files.length) throw first.error;
  const others = failed.length > 1 ? ` and ${countOf(failed.length - 1, "other")}` : "";
  throw new Error(`“${first.name}”${others}: ${messageOf(first.error)}`);
}

/** Stores a picture or another file for a note, under its own name. */
export function uploadFile(vault: FileStore | null, file: File, noteId: string | null): Promise<StoredFile> {
  return saveNewFile(vault, file.name || `image.${getExtensionFromMime(file.type)}`, file, noteId);
}

/** The same, and gives the name by which notes show it. */
export async function uploadImageAsset(vault: FileStore | null, file: File, noteId: string | null): Promise<string> {
  return (await uploadFile(vault, file, noteId)).name;
}

/** No other picture may be replaced, or shown in its place. */
async function takeFreeName(
  vault: FileStore,
  wanted: string,
  folder: string,
): Promise<StoredFile & { readonly place: string }> {
  const dot = wanted.includes(".") ? wanted.lastIndexOf(".") : wanted.length;
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? wanted : `${wanted.slice(0, dot)}-${number}${wanted.slice(dot)}`;
    const path = joinPath(folder, name);
    const found = await Promise.all([
      ...[...new Set([name, path])].map((each) => vault.resolveAssetPath(each)),
      // A note is no attachment, and is there all the same.
      vault.statFile(path),
    ]);
    const place = path.toLowerCase();
    if (found.some(Boolean) || taken.has(place)) continue;
    taken.add(place);
    return { name, path, place };
  }
}

/**
 * Stores all pictures of a paste or a drop, and shows them where the caret was: whoever has written on meanwhile goes on
 * behind them.
 */
export async function insertImageFiles(
  view: EditorView,
  anchor: HTMLElement | null,
  source: DataTransfer | { readonly files: readonly File[] },
): Promise<void> {
  const { head } = view.state.selection.main;
  const from = placeOfEmbeds(view.state, head);
  const caret = trackRange(view, { from: head, to: head });
  const place = trackRange(view, { from, to: from });
  await storeImageFiles(view.state, anchor, source, async (names) => {
    const at = place.read()?.from ?? view.state.doc.length;
    const isWaiting = view.state.selection.main.head === caret.read()?.from;
    caret.release();
    place.release();
    // All at once, so that one undo takes them back.
    if (names.length > 0) await insertEmbeds(view, names, at, isWaiting);
  });
}

/**
 * Stores all pictures of a paste or a drop, and hands over the names of those that are stored. Only a single picture is
 * asked about; nothing happens when its name is cancelled.
 */
export async function storeImageFiles(
  state: EditorState,
  anchor: HTMLElement | null,
  source: DataTransfer | { readonly files: readonly File[] },
  show: (names: readonly string[]) => Promise<void>,
): Promise<void> {
  // A transfer is empty once its event is over, so its files are read before anything else.
  const files = Array.isArray(source.files) ? (source.files as File[]) : imageFilesFromTransfer(source as DataTransfer);
  const time = new Date().toISOString().replace(/[:.]/g, "-").slice(0, 19);
  const endings = files.map(({ type }) => getExtensionFromMime(type));
  const wanted =
    files.length === 1
      ? [await showImageNameDialog(anchor, `image-${time}`, endings[0]!)]
      : endings.map((ending, index) => `image-${time}-${index + 1}.${ending}`);
  const [vault, noteId] = [state.facet(editorVault), state.facet(editorSourceNoteId)];
  const names: string[] = [];
  const store = async () => {
    try {
      await storeEach(files, async (file, index) => {
        const name = wanted[index];
        if (name) names.push((await saveNewFile(vault, name, file, noteId)).name);
      });
    } finally {
      await show(names);
    }
  };
  await finishBeforeClosing(store());
}

/** For files that somebody adds and then closes the window: they are to be in the note all the same. */
export function finishBeforeClosing(storing: Promise<void>): Promise<void> {
  return editorServices().storeBeforeClosing?.(storing) ?? storing;
}

/** Shows a picture of the vault on a line of its own. */
export function insertImageEmbed(view: EditorView, name: string, position = view.state.selection.main.head): void {
  const { state } = view;
  const at = Math.max(0, Math.min(position, state.doc.length));
  void insertEmbeds(view, [name], placeOfEmbeds(state, at), true);
}

/** Pictures take an empty line or item. Elsewhere they come below its words, from the end of the line. */
function placeOfEmbeds({ doc }: EditorState, position: number): number {
  const line = doc.lineAt(position);
  const { textFrom } = readLineStart(line.text);
  const isEmpty = line.text.slice(textFrom).trim() === "";
  return isEmpty ? Math.max(position, line.from + textFrom) : line.to;
}

/** `from` is what `placeOfEmbeds` gave. What has been written there since comes behind the pictures. */
async function insertEmbeds(
  view: EditorView,
  names: readonly string[],
  from: number,
  takesCaret: boolean,
): Promise<void> {
  const line = view.state.doc.lineAt(from);
  const { quote, indent, marker, textFrom } = readLineStart(line.text);
  const isFirst = line.text.slice(textFrom, from - line.from).trim() === "";
  // In an item or a quote, pictures stand below its words.
  const begin = `\n${quote}${marker === "" ? indent : " ".repeat(indent.length + marker.length + 1)}`;
  const embeds = names.map((name) => `![[${name}]]`);
  const insert = view.state.toText((isFirst ? "" : begin) + embeds.join(begin));
  await insertLate(view, embeds.join("\n"), {
    changes: { from, insert },
    ...(takesCaret && { selection: { anchor: from + insert.length }, scrollIntoView: true }),
    userEvent: "input.image",
  });
  if (takesCaret) view.focus();
}
