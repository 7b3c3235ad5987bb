import { Text } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../shared/error-message";
import { agreeToCarry } from "../editor/kit/agree-to-carry";
import { bindInsertedWikilink } from "../editor/kit/autocomplete/wikilink-insertion";
import { linkInnerForNote, plainBlockText } from "../editor/kit/block-links/link-text";
import { insertionOf } from "../editor/kit/commands/block-gaps";
import type { TextRange } from "../editor/kit/contracts/view-modes";
import { noteAround } from "../editor/kit/state-values";
import { trackRange } from "../editor/kit/tracked-range";
import { describeColumnsStructure, markerTornOff } from "../editor/note-editor/blocks/columns-structure";
import { whenLastStepUndone } from "../editor/note-editor/shared-text";
import { moveHomes } from "../editor/note-editor/stored-blocks/stored-block";
import { openWhenLoaded } from "../kit/keep-typing";
import { showToast } from "../kit/toast";
import { withDefinitions } from "../note/links/carried-definitions";
import { computeHeadingExtents, scanFencesAndHeadings } from "../note/text/headings";
import { copyNoteBlocksForText, findBlockAnchors, pruneMovedNoteBlocks } from "../records/editor/block-anchors";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { lastChangedFirst } from "../vault/index/changed-at";
import { isWithheld } from "../vault/index/withheld";
import { liveBodyText } from "../vault/live/file-bytes";
import { createRequestedNote } from "./create-note";
import type { ExtractionChoice, ExtractionHeading } from "./dialogs/extract-dialog";
import type { QuickNoteOptions, QuickNoteResult } from "./dialogs/new-note-request";
import type { NoteTemplates } from "./templates";
import { trashUntouched } from "./trash-untouched";

/** Where an extracted text goes. `createOptions` tells more about a note that is to be made. */
export type ExtractionDestination =
  | Extract<ExtractionChoice, { readonly kind: "existing" }>
  | {
      readonly kind: "new";
      readonly targetTitle: string;
      readonly replaceWithLink: boolean;
      readonly createOptions?: QuickNoteResult;
    };

export interface ExtractionResult {
  /**
   * "copied": the text stands in both notes, for it could not be taken out of the first. "kept": the person wants nobody
   * else to read it, and it went nowhere.
   */
  readonly status: "extracted" | "copied" | "extracted-with-warning" | "kept";
  readonly targetId: string;
}

export interface ExtractionPorts {
  readonly data: VaultDataLayer;
  readonly templates: NoteTemplates;
  /** What the new-note dialog knows of the vault. */
  readonly newNoteOptions: () => QuickNoteOptions;
}

interface ExtractionRequest {
  readonly sourceNoteId: string | null;
  readonly selectedText: string;
  readonly destination: ExtractionDestination;
  /** Replaces the text in the source. False when that can't be done any more. `takeBack` is for whoever undoes that. */
  readonly removeFromSource: (
    replacement: string,
    targetId: string,
    takeBack: () => void,
  ) => boolean | Promise<boolean>;
  readonly sourceText: () => string;
}

const SOURCE = { source: "selection-extract" } as const;
const MAX_TITLE_LENGTH = 120;

/** Null when the person changed their mind. */
export async function chooseExtractionDestination(
  { data, newNoteOptions }: ExtractionPorts,
  request: { readonly mode: "new" | "existing"; readonly sourceNoteId: string | null; readonly selectedText: string },
): Promise<ExtractionDestination | null> {
  const loading = import("./dialogs/extract-dialog");
  if (request.mode === "new") {
    const defaultTitle = titleFromText(request.selectedText);
    const created = await openWhenLoaded(loading, ({ showExtractNewFileDialog }) =>
      showExtractNewFileDialog({ ...newNoteOptions(), defaultTitle }),
    );
    return created && { kind: "new", targetTitle: created.title, replaceWithLink: true, createOptions: created };
  }
  return openWhenLoaded(loading, ({ showExtractDialog }) =>
    showExtractDialog({
      getAllItems: () => lastChangedFirst(data.listFiles()),
      excludeItemId: request.sourceNoteId,
      getHeadings: async (noteId) =>
        parseExtractionHeadings((await data.get(noteId))?.content ?? (await data.readNoteBody(noteId)) ?? ""),
    }),
  );
}

/** Moves selected text of an editor to another note. It stays where it is unless it has arrived there. */
export async function performSelectionExtraction(
  ports: ExtractionPorts,
  request: {
    readonly view: EditorView;
    readonly sourceNoteId: string | null;
    readonly range: TextRange;
    readonly selectedText: string;
    readonly destination: ExtractionDestination;
  },
): Promise<ExtractionResult> {
  const { view, range, selectedText } = request;
  if (view.state.readOnly) throw new Error("The source note is read-only.");
  if (view.state.sliceDoc(range.from, range.to) !== selectedText) {
    throw new Error("The selected text changed before extraction could finish.");
  }
  const place = trackRange(view, range);
  try {
    return await performExtraction(ports, {
      ...request,
      // The footnotes of a column stand outside of it, at the end of the note.
      sourceText: () => noteAround(view.state).text,
      removeFromSource(replacement, targetId, takeBack) {
        const now = place.read();
        const isUnchanged = now !== null && view.state.sliceDoc(now.from, now.to) === selectedText;
        if (!isUnchanged || view.state.readOnly || !view.dom.isConnected) return false;
        // A link takes the place of the words alone, or the next line would stand right behind it.
        const words = replacement === "" ? selectedText : selectedText.trim();
        const from = now.from + selectedText.indexOf(words);
        view.dispatch({
          changes: { from, to: from + words.length, insert: replacement },
          selection: { anchor: from + replacement.length },
          userEvent: "move.extract",
        });
        whenLastStepUndone(view, takeBack);
        if (replacement) bindInsertedWikilink(view, replacement.slice(2, -2), targetId);
        return true;
      },
    });
  } finally {
    if (view.dom.isConnected) place.release();
  }
}

/** Writes the text to its destination, makes sure that it is there, and only then takes it out of the source. */
export async function performExtraction(
  { data, templates }: ExtractionPorts,
  request: ExtractionRequest,
): Promise<ExtractionResult> {
  const { sourceNoteId, selectedText, destination, removeFromSource, sourceText } = request;
  if (destination.kind === "existing" && destination.targetId === sourceNoteId) {
    throw new Error("Choose a different file for extraction.");
  }
  const isPrivate = sourceNoteId !== null && isWithheld(data.getFile(sourceNoteId) ?? {});
  const place =
    destination.kind === "existing"
      ? destination.targetId
      : { folder: newNoteOf(destination).subdir, private: isPrivate };
  const agreement = await agreeToCarry(data, sourceNoteId, place);
  if (!agreement) return { status: "kept", targetId: "" };
  const hasBlocks = findBlockAnchors(selectedText).length > 0;
  if (hasBlocks && !sourceNoteId) throw new Error("Sidecar-backed blocks require a saved source note.");
  // Fails before anything is made when a block can't go along.
  if (hasBlocks && sourceNoteId) copyNoteBlocksForText(await data.getNoteBlocks(sourceNoteId), null, selectedText);

  const { targetId, insertInto } = await openDestination();
  // A note can't begin with a blank line.
  const whole = withDefinitions(selectedText.replace(/^(?:[^\S\n]*\n)+/, ""), sourceText(), "");
  const { text: carried, blockIds: movedIds } = sourceNoteId
    ? await data.carryText(whole, { from: sourceNoteId, to: targetId, ...SOURCE, ...agreement })
    : { text: whole, blockIds: [] };
  let before = "";
  let body: string | undefined;
  const change = (current: string) => {
    before = current;
    body = insertInto(current, carried);
    return body;
  };
  await data.applyStructuralBody(targetId, change, SOURCE);
  const written = await data.get(targetId);
  if (!written || body === undefined || liveBodyText(written.content) !== liveBodyText(body)) {
    throw new Error("The extracted content could not be verified in the destination.");
  }

  const meta = data.getFile(targetId) ?? {
    id: targetId,
    title: destination.targetTitle,
    subdir: "",
  };
  const replacement = destination.replaceWithLink === false ? "" : `[[${linkInnerForNote(meta, data)}]]`;
  const after = body;
  const withoutText = (current: string) => {
    const left = withoutInserted(liveBodyText(current), liveBodyText(before), liveBodyText(after));
    if (left === null) throw new Error("It was changed there since.");
    return left;
  };
  const isSealed = agreement.agreed === "locked";
  const takeOut = async () => {
    await data.applyStructuralBody(targetId, withoutText, SOURCE);
    if (isSealed) await data.forgetWords(targetId, carried);
  };
  /** Live blocks have their settings in the source again before the other note loses them. */
  const bringBlocksBack = async () => {
    if (!sourceNoteId || movedIds.length === 0) return;
    const moved = await data.getNoteBlocks(targetId);
    const withMoved = (stored: unknown) => {
      const { targetBlocks, changed } = copyNoteBlocksForText(moved, stored, carried);
      return changed ? targetBlocks : null;
    };
    await data.reviseNoteBlocks(sourceNoteId, withMoved, SOURCE);
    moveHomes(movedIds, sourceNoteId);
  };
  const takeBack = async () => {
    try {
      await bringBlocksBack();
      if (destination.kind === "existing") await takeOut();
      else await trashUntouched(data, [written], { sourceNoteId, isSealed, ...SOURCE });
    } catch (error) {
      showToast({ message: `The text also stays in “${meta.title}”: ${messageOf(error)}` });
    }
  };
  if (!(await removeFromSource(replacement, targetId, () => void takeBack()))) {
    showToast({ message: "The selection was copied, but the original could not be removed. Both copies were kept." });
    return { status: "copied", targetId };
  }
  try {
    if (sourceNoteId && movedIds.length > 0) {
      const prune = (stored: unknown) => {
        const left = pruneMovedNoteBlocks(stored, movedIds, sourceText());
        return left.changed ? left.sourceBlocks : null;
      };
      await data.reviseNoteBlocks(sourceNoteId, prune, SOURCE);
      moveHomes(movedIds, targetId);
    }
  } catch (error) {
    console.warn("Settings of moved blocks stayed with the note that they came from:", error);
    showToast({ message: "Extracted successfully, but the old block settings could not be cleaned up." });
    return { status: "extracted-with-warning", targetId };
  }
  return { status: "extracted", targetId };

  async function openDestination(): Promise<{
    readonly targetId: string;
    insertInto(body: string, text: string): string;
  }> {
    if (destination.kind === "existing") {
      const note = await data.get(await data.ensureId(destination.targetId));
      if (!note) throw new Error(`Could not find destination file "${destination.targetTitle}".`);
      const { heading, placement } = destination;
      return {
        targetId: note.id,
        insertInto: (body, text) =>
          insertExtractedText(body, withDefinitions(text, text, body), heading && headingIn(body, heading), placement),
      };
    }
    const title = destination.targetTitle.trim();
    if (title === "") throw new Error("Enter a file name.");
    const wanted = { ...newNoteOf(destination), title };
    const { id } = await createRequestedNote(data, templates, wanted, { body: "", origin: SOURCE.source, isPrivate });
    return { targetId: id, insertInto: (_, text) => text };
  }

  function newNoteOf({ createOptions }: Extract<ExtractionDestination, { readonly kind: "new" }>) {
    const subdir = data.getSubdirForType("note");
    return createOptions ?? { type: "note", subdir, templateId: null, insertLink: false };
  }
}

/**
 * A text without what made `after` of `before`, or null when that doesn't stand there any more as it did, or more than
 * once. Words that somebody has added to its lines would be left without their beginning.
 */
function withoutInserted(text: string, before: string, after: string): string | null {
  let from = 0;
  while (from < before.length && before[from] === after[from]) from += 1;
  const inserted = after.slice(from, from + after.length - before.length);
  const at = text.indexOf(inserted);
  if (inserted === "" || at < 0 || text.lastIndexOf(inserted) !== at) return null;
  const besides = (whole: string, start: number) =>
    [start - 1, start + inserted.length].map((place) => whole[place] ?? "\n").join("");
  if (besides(text, at) !== besides(after, from)) return null;
  return text.slice(0, at) + text.slice(at + inserted.length);
}

/** A chosen heading in the text as it is by now. Of several with its words, the nearest. */
function headingIn(text: string, chosen: ExtractionHeading): ExtractionHeading {
  const distance = ({ lineStart }: ExtractionHeading) => Math.abs(lineStart - chosen.lineStart);
  const [found] = parseExtractionHeadings(text)
    .filter((heading) => heading.text === chosen.text)
    .sort((a, b) => distance(a) - distance(b));
  if (!found) throw new Error(`The heading “${chosen.text}” is no longer in the destination.`);
  return found;
}

export function insertExtractedText(
  text: string,
  extracted: string,
  heading: ExtractionHeading | null,
  placement: "top" | "bottom",
): string {
  const lines = text.split("\n");
  if (heading) {
    const line = placement === "top" ? heading.lineStart + 1 : heading.sectionEnd + 1;
    const doc = Text.of(lines);
    const position = line < doc.lines ? doc.line(line + 1).from : doc.length;
    // Right below a table or a paragraph, words would be a part of it.
    const { insert } = insertionOf(doc, position, extracted.trimEnd(), true);
    return text.slice(0, position) + insert + text.slice(position);
  }
  const added = extracted.split("\n");
  if (placement === "top") {
    lines.unshift(...added, ...(lines[0]?.trim() ? [""] : []));
  } else lines.push(...(lines.at(-1)?.trim() ? [""] : []), ...added);
  return lines.join("\n");
}

/** The headings of a text that stand outside of code and comments. Their sections end where columns begin or end. */
export function parseExtractionHeadings(text: string): ExtractionHeading[] {
  const { lines, headings } = scanFencesAndHeadings(text);
  const { bodyEnd, sectionEnd } = computeHeadingExtents(headings, lines.length);
  const columns = describeColumnsStructure(text);
  return headings.map(({ level, text: title, lineStart }, index) => {
    const end = sectionEnd[index]! + 1;
    const marker = markerTornOff(columns, lineStart, end);
    return {
      level,
      text: title,
      lineStart,
      lineEnd: bodyEnd[index]!,
      sectionEnd: (marker?.lineStart ?? end) - 1,
    };
  });
}

function titleFromText(text: string): string {
  const [first = ""] = text.split("\n");
  // The cut may leave half an emoji.
  return plainBlockText(first)
    .slice(0, MAX_TITLE_LENGTH)
    .replace(/\p{Surrogate}$/u, "");
}
