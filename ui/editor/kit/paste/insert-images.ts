import type { EditorView } from "@codemirror/view";
import { openEditorData } from "../open-vault-data";
import { showImageNameDialog } from "./image-name-dialog";
import { getExtensionFromMime, imageFilesFromTransfer } from "./transfers";

/** Where the vault keeps files that are given without a folder. */
export const ATTACHMENTS_FOLDER = "assets";

/** Stores a picture with the vault's attachments and shows it at the caret. Nothing happens when the name is cancelled. */
export async function saveImageAndEmbed(
  view: EditorView,
  anchor: HTMLElement | null,
  file: File,
  suffix = "",
  asksForName = true,
): Promise<void> {
  const name = await saveImage(anchor, file, suffix, asksForName);
  if (name !== null) insertImageEmbed(view, name);
}

/** Null when the person cancels the name. */
async function saveImage(
  anchor: HTMLElement | null,
  file: File,
  suffix: string,
  asksForName: boolean,
): Promise<string | null> {
  const data = openEditorData();
  if (!data?.saveAsset) throw new Error("The vault can't store images.");
  const extension = getExtensionFromMime(file.type);
  const time = new Date().toISOString().replace(/[:.]/g, "-").slice(0, 19);
  const baseName = `image-${time}${suffix && `-${suffix}`}`;
  const wanted = asksForName ? await showImageNameDialog(anchor, baseName, extension) : `${baseName}.${extension}`;
  if (wanted === null) return null;
  const name = await findFreeName(wanted);
  await data.saveAsset(name, file);
  return name;
}

/** Stores a picture or another file with the vault's attachments, and gives the name by which notes show it. */
export async function uploadImageAsset(file: File): Promise<string> {
  const data = openEditorData();
  if (!data?.saveAsset) throw new Error("The vault can't store images.");
  const name = await findFreeName(file.name || `image.${getExtensionFromMime(file.type)}`);
  await data.saveAsset(name, file);
  return name;
}

/** The wanted name, with a number when another file has it: no other picture may be replaced, or shown in its place. */
export async function findFreeName(wanted: string): Promise<string> {
  const data = openEditorData();
  const dot = wanted.includes(".") ? wanted.lastIndexOf(".") : wanted.length;
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? wanted : `${wanted.slice(0, dot)}-${number}${wanted.slice(dot)}`;
    const places = name.includes("/") ? [name] : [name, `${ATTACHMENTS_FOLDER}/${name}`];
    const found = await Promise.all(places.map((place) => data?.resolveAssetPath?.(place)));
    if (!found.some(Boolean)) return name;
  }
}

/** Stores all pictures of a paste or a drop. Only a single one is asked about. */
export async function insertImageFiles(
  view: EditorView,
  anchor: HTMLElement | null,
  source: DataTransfer | { readonly files: readonly File[] },
): Promise<void> {
  // A transfer is empty once its event is over, so its files are read before anything else.
  const files = Array.isArray(source.files) ? (source.files as File[]) : imageFilesFromTransfer(source as DataTransfer);
  const [only] = files;
  if (only && files.length === 1) return saveImageAndEmbed(view, anchor, only);
  const names: string[] = [];
  try {
    for (const [index, file] of files.entries()) {
      const name = await saveImage(anchor, file, String(index + 1), false);
      if (name !== null) names.push(name);
    }
  } finally {
    // All at once, so that one undo takes them back.
    if (names.length > 0) insertEmbeds(view, names);
  }
}

/** Shows a picture of the vault on a line of its own. */
export function insertImageEmbed(view: EditorView, name: string, position?: number): void {
  insertEmbeds(view, [name], position);
}

function insertEmbeds(view: EditorView, names: readonly string[], position = view.state.selection.main.head): void {
  const { doc } = view.state;
  const at = Math.max(0, Math.min(position, doc.length));
  const line = doc.lineAt(at);
  const isBlank = line.text.trim() === "";
  const from = isBlank ? at : line.to;
  const insert = view.state.toText((isBlank ? "" : "\n") + names.map((name) => `![[${name}]]`).join("\n"));
  view.dispatch({
    changes: { from, insert },
    selection: { anchor: from + insert.length },
    scrollIntoView: true,
    userEvent: "input.image",
  });
  view.focus();
}
