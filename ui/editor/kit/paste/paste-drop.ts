import type { EditorState, Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { markdownLink } from "../../../../shared/links/markdown-link";
import { showToast } from "../../../kit/toast";
import { decodeNoteText } from "../../../note/text/decode-utf8";
import { EMBED } from "../../../note/text/plain-links";
import { hasVaultDragPayload, readVaultDragItems, type VaultDragItem } from "../../../records/navigation/vault-drag";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { linkInnerForFile, linkInnerForNote } from "../block-links/link-text";
import type { TextRange } from "../contracts/view-modes";
import { withoutLineSigns } from "../formatting/format-segments";
import { wordRangeAt } from "../formatting/text-ranges";
import { insertLate } from "../late-change";
import { allLinksInLine, isCode } from "../links-in-line";
import { isImageTarget } from "../preview/asset-links";
import { editorSourceNoteId, editorVault } from "../state-values";
import { getStructureIndex } from "../structure/structure-index";
import { trackRange } from "../tracked-range";
import { wordsOfCopiedDrawing } from "./copied-drawing";
import { finishBeforeClosing, insertImageEmbed, insertImageFiles, storeEach, uploadFile } from "./insert-images";
import { draggedVaultFilePath, imageFilesFromTransfer } from "./transfers";
import { resolveVaultDragTargets } from "./vault-drag-targets";

const WEB_ADDRESS = /^https?:\/\/\S+$/;

/** Takes pictures, files and addresses into the text as they are meant there. */
export function editorPasteDropHandlers(anchor: HTMLElement | null = null): Extension {
  return EditorView.domEventHandlers({
    paste(event, view) {
      const { clipboardData } = event;
      if (!clipboardData || view.state.readOnly) return false;
      const text = clipboardData.getData("text/plain").trim();
      if (WEB_ADDRESS.test(text) && linkSelection(view, text)) return true;
      const words = wordsOfCopiedDrawing(text);
      if (words !== null) {
        // An empty text would take the place of the selected words.
        if (words !== "") view.dispatch(view.state.replaceSelection(words), { userEvent: "input.paste" });
        return true;
      }
      // Spreadsheets and word processors add a picture of the text that is meant.
      if (text !== "") return false;
      const texts = textsFromTransfer(clipboardData);
      if (texts.length > 0) {
        void insertTexts(view, texts, view.state.selection.main.head);
        return true;
      }
      const documents = documentsFromTransfer(clipboardData);
      if (documents.length > 0) void storeDocuments(view, documents, view.state.selection.main.head);
      if (imageFilesFromTransfer(clipboardData).length > 0) {
        event.stopPropagation();
        void storeImages(view, anchor, clipboardData);
        return true;
      }
      // An empty text would take the place of the selected words.
      return documents.length > 0 || !["text/plain", "text/uri-list"].some((type) => clipboardData.getData(type));
    },
    drop(event, view) {
      const { dataTransfer } = event;
      if (!dataTransfer || view.state.readOnly) return false;
      const position = view.posAtCoords({ x: event.clientX, y: event.clientY }, false);
      if (hasVaultDragPayload(dataTransfer)) {
        void insertDraggedItems(view, readVaultDragItems(dataTransfer), position);
        return true;
      }
      const path = draggedVaultFilePath(dataTransfer);
      if (path) {
        insertFile(view, path, position);
        return true;
      }
      const texts = textsFromTransfer(dataTransfer);
      if (texts.length > 0) {
        void insertTexts(view, texts, position);
        return true;
      }
      const documents = documentsFromTransfer(dataTransfer);
      const hasImages = imageFilesFromTransfer(dataTransfer).length > 0;
      if (!hasImages && documents.length === 0) return false;
      event.stopPropagation();
      view.dispatch({ selection: { anchor: position } });
      if (documents.length > 0) void storeDocuments(view, documents, position);
      if (hasImages) void storeImages(view, anchor, dataTransfer);
      return true;
    },
  });
}

/**
 * An address that is pasted over words becomes their link, in place of the one that they have. Over another address, or
 * in code, it is only a text.
 */
function linkSelection(view: EditorView, address: string): boolean {
  const { state } = view;
  const { from: start, to: end } = withoutLineSigns(state, state.selection.main);
  const line = state.doc.lineAt(start);
  // Whoever selects a line by the keys selects its end, too.
  const main = { from: start, to: end === line.to + 1 ? line.to : end };
  if (main.from === main.to || main.to > line.to || WEB_ADDRESS.test(state.sliceDoc(main.from, main.to).trim()))
    return false;
  if (getStructureIndex(state).fenced[line.number - 1] || isCode(state, main.from)) return false;
  const isTouched = ({ from, to }: TextRange) => from < main.to && to > main.from;
  const embeds = Array.from(line.text.matchAll(EMBED), ({ 0: { length }, index }) => ({
    from: line.from + index,
    to: line.from + index + length,
  }));
  // The words of a picture can be no link.
  if (embeds.some(isTouched)) return false;
  const links = allLinksInLine(state, line).filter(isTouched);
  const from = Math.min(main.from, ...links.map((link) => link.from));
  const to = Math.max(main.to, ...links.map((link) => link.to));
  let words = "";
  let at = from;
  for (const link of links.sort((a, b) => a.from - b.from)) {
    words += state.sliceDoc(at, link.from) + state.sliceDoc(link.labelFrom, link.labelTo);
    at = link.to;
  }
  const insert = markdownLink(words + state.sliceDoc(at, to), address);
  view.dispatch({
    changes: { from, to, insert },
    selection: { anchor: from + insert.length },
    scrollIntoView: true,
    userEvent: "input.paste",
  });
  return true;
}

async function storeImages(
  view: EditorView,
  anchor: HTMLElement | null,
  source: Parameters<typeof insertImageFiles>[2],
) {
  try {
    await insertImageFiles(view, anchor, source);
  } catch (error) {
    showToast({ message: `The image could not be saved. ${messageOf(error)}` });
  }
}

/** Stores files, and shows them where the caret is. */
export async function insertFiles(view: EditorView, files: readonly File[]): Promise<void> {
  const images = files.filter(isImage);
  const documents = files.filter((file) => !isImage(file));
  if (documents.length > 0) await storeDocuments(view, documents, view.state.selection.main.head);
  if (images.length > 0) await storeImages(view, view.dom, { files: images });
}

export const isImage = ({ type }: File) => type.startsWith("image/");

/** Texts are taken in as words only where nothing else comes with them. */
function textsFromTransfer({ files }: DataTransfer): readonly File[] {
  const given = Array.from(files ?? []);
  return given.every(({ type }) => type.startsWith("text/")) ? given : [];
}

/** Other files are kept as they are: their bytes, read as words, would stand in the note, or nothing at all. */
function documentsFromTransfer({ files }: DataTransfer): File[] {
  return Array.from(files ?? []).filter((file) => !isImage(file));
}

/** Puts the words of files into the text, in whichever encoding they were written. */
function insertTexts(view: EditorView, files: readonly File[], position: number): Promise<void> {
  const wordsOf = async (file: File) => {
    const text = decodeNoteText(new Uint8Array(await file.arrayBuffer()));
    // Some films go by the ending of a text.
    if (/[\u0000-\u0008\u000e-\u001f]{2}/.test(text)) throw new Error("It isn't a text.");
    return text;
  };
  const insertWords = async (words: string, from: number) => {
    const insert = view.state.toText(words);
    const spec = { changes: { from, insert }, selection: { anchor: from + insert.length }, scrollIntoView: true };
    if (insert.length > 0) await insertLate(view, insert.toString(), { ...spec, userEvent: "input.drop" });
    view.focus();
  };
  return takeIn(view, files, position, wordsOf, insertWords, "The file could not be read.");
}

/** Keeps the files with the vault's attachments, and links to them where they were dropped, each on its line. */
export function storeDocuments(
  view: EditorView,
  files: readonly File[],
  position: number,
  insertLinks = (links: string, at: number): Promise<void> => insertText(view, links, at),
): Promise<void> {
  const [vault, noteId] = [view.state.facet(editorVault), view.state.facet(editorSourceNoteId)];
  const linkTo = async (file: File) => fileLink((await uploadFile(vault, file, noteId)).path);
  return takeIn(view, files, position, linkTo, insertLinks, "The file could not be saved.");
}

/** Makes a text of each file, and inserts those that could be made where the files were dropped. */
async function takeIn(
  view: EditorView,
  files: readonly File[],
  position: number,
  textOf: (file: File) => Promise<string>,
  insert: (text: string, at: number) => Promise<void>,
  failure: string,
): Promise<void> {
  const place = trackRange(view, { from: position, to: position });
  const texts: string[] = [];
  const work = async () => {
    try {
      await storeEach(files, async (file) => void texts.push(await textOf(file)));
    } finally {
      const at = place.read()?.from ?? view.state.doc.length;
      place.release();
      if (texts.length > 0) await insert(texts.join("\n"), at);
    }
  };
  try {
    await finishBeforeClosing(work());
  } catch (error) {
    showToast({ message: `${failure} ${messageOf(error)}` });
  }
}

async function insertDraggedItems(view: EditorView, items: readonly VaultDragItem[], position: number): Promise<void> {
  const place = trackRange(view, { from: position, to: position });
  const texts = await linksToDragged(view.state.facet(editorVault), items);
  const at = place.read()?.from ?? view.state.doc.length;
  place.release();
  const picture = texts.length === 1 ? /^!\[\[(.*)\]\]$/.exec(texts[0]!)?.[1] : undefined;
  if (picture) insertImageEmbed(view, picture, at);
  else if (texts.length > 0) void insertText(view, texts.join("\n"), at);
}

/** What stands in a text for things of the vault that are dropped there: pictures show, and all else becomes links. */
export async function linksToDragged(
  vault: VaultDataLayer | null,
  items: readonly VaultDragItem[],
): Promise<readonly string[]> {
  if (!vault) return [];
  const { targets, unavailable } = await resolveVaultDragTargets(items, {
    getMetaById: (id) => vault.getFile(id),
    getFilePlacements: () => vault.getFilePlacements(),
    statFile: (path) => vault.statFile(path),
  });
  if (unavailable > 0) showToast({ message: "Some of what was dropped is no longer there." });
  return targets.map((target) => {
    if (target.kind === "asset") return (isImageTarget(target.path) ? "!" : "") + fileLink(target.path);
    return `[[${linkInnerForNote(vault.getFile(target.id)!, vault)}]]`;
  });
}

function insertFile(view: EditorView, path: string, position: number): void {
  if (isImageTarget(path)) insertImageEmbed(view, linkInnerForFile(path), position);
  else void insertText(view, fileLink(path), position);
}

const fileLink = (path: string) => `[[${linkInnerForFile(path)}]]`;

async function insertText(view: EditorView, text: string, dropped: number): Promise<void> {
  const { at, before, after } = placeBetweenWords(view.state, dropped);
  const written = insertLate(view, text, {
    changes: { from: at, insert: before + text + after },
    selection: { anchor: at + before.length + text.length },
    scrollIntoView: true,
    userEvent: "input.drop",
  });
  view.focus();
  await written;
}

/** Where a text comes between words and links, never into one, and the blanks that it needs there. */
export function placeBetweenWords(state: EditorState, dropped: number) {
  const position = behindLink(state, dropped);
  const word = wordRangeAt(state, position);
  const at = word && word.from < position ? word.to : position;
  const isBlank = (sign: string) => sign === "" || /\s/.test(sign);
  const before = isBlank(state.sliceDoc(at - 1, at)) ? "" : " ";
  const after = word && at === word.from ? " " : "";
  return { at, before, after };
}

function behindLink(state: EditorState, position: number): number {
  const line = state.doc.lineAt(position);
  const links = allLinksInLine(state, line);
  return links.find(({ from, to }) => from < position && to > position)?.to ?? position;
}

/** Pastes without a key or a menu of the browser. True when there was something to paste. */
export async function pasteFromClipboard(view: EditorView, anchor: HTMLElement = view.dom): Promise<boolean> {
  const { clipboard } = navigator;
  try {
    if (typeof clipboard?.readText !== "function") throw new Error("Clipboard read is not available.");
    const text = await clipboard.readText();
    // As by the key: a picture counts only where it is no picture of a text.
    const files = text.trim() === "" ? await readClipboardImages(clipboard).catch(() => []) : [];
    if (files.length > 0) {
      await storeImages(view, anchor, { files });
      return true;
    }
    if (text === "") return false;
    view.focus();
    // As if it came by the key, so that it becomes the same here.
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    view.contentDOM.dispatchEvent(paste);
    return true;
  } catch (error) {
    showToast({ message: `Could not paste: ${messageOf(error)}` });
    return false;
  }
}

async function readClipboardImages(clipboard: Clipboard): Promise<File[]> {
  const items = (await clipboard.read?.()) ?? [];
  const files = items.map(async (item) => {
    const type = item.types.find((name) => name.startsWith("image/"));
    return type ? new File([await item.getType(type)], "image", { type }) : null;
  });
  return (await Promise.all(files)).filter((file) => file !== null);
}
