/*
 * Turns chosen canvas cards into one Markdown or OPML file and tells the outcome in a toast. The
 * chosen ids are widened by what their containers hold, each card is read into an outline item
 * with a bounded number of reads at once, and the items go to the writer of the wanted format.
 * Cards that are neither note nor link yield no item, and loose texts are only counted for the
 * message.
 */
import { countOf } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { exportFileName } from "../../../ui/import/export-file-name";
import { exportTextFile } from "../../../ui/import/file-export";
import { showToast } from "../../../ui/kit/toast";
import { ANNOTATION_NODE } from "../../../ui/records/canvas/constants";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import { NoteLockedError } from "../../../ui/vault/data-layer/notes/note-files";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { cardNoteId } from "../arrange/sort-keys";
import { nodesToCopy } from "../clipboard/copied-nodes";
import type { ArrangeOperations, CanvasEditorInternals } from "../contracts/editor";
import {
  type CanvasExportItem,
  DEFAULT_OUTLINE_TITLE,
  MAX_EXPORTED_CARDS,
  writeCanvasMarkdown,
  writeCanvasOpml,
} from "./write-outline";

/** Notes that are read at once. */
const NOTE_READS = 8;

/** Saves the notes and links of chosen cards as one file. */
export function createExportOperations(editor: CanvasEditorInternals): Pick<ArrangeOperations, "exportCanvasCards"> {
  return {
    async exportCanvasCards(ids, format, title = "") {
      const nodes = editor.canvasNodes();
      const byId = new Map(nodes.map((node) => [node.id, node]));
      // What lies in a chosen pile or frame comes after what was chosen by itself.
      const chosen = new Set([...ids, ...nodesToCopy(nodes, ids).map(({ id }) => id)]);
      // The set keeps the order of insertion and drops a card that was chosen both by itself and
      // with its frame. Ids without a node on the canvas fall out here.
      const cards = [...chosen].flatMap((id) => byId.get(id) ?? []);
      try {
        const read = await runWithConcurrency(cards, NOTE_READS, (card) => exportItem(editor.data, card));
        // Null stands for a card that has nothing to export; a read that failed altogether is left
        // out in the same way.
        const items = read.flatMap((outcome) => (outcome.status === "fulfilled" ? (outcome.value ?? []) : []));
        const unread = items.filter(({ isUnread }) => isUnread).length;
        if (items.length === 0) {
          showToast({ message: "There are no note or link cards to export." });
          return;
        }
        const name = title.trim() || DEFAULT_OUTLINE_TITLE;
        const result = await exportTextFile(
          format === "markdown"
            ? {
                filename: exportFileName(name, "md", DEFAULT_OUTLINE_TITLE),
                mimeType: "text/markdown",
                text: writeCanvasMarkdown(items),
              }
            : {
                filename: exportFileName(name, "opml", DEFAULT_OUTLINE_TITLE),
                mimeType: "text/x-opml",
                text: writeCanvasOpml(items, { title: name }),
              },
        );
        // Any other outcome means that no file was written, so nothing is reported as exported.
        if (result !== "saved") return;
        // Only the OPML writer cuts the list. With 6000 items it writes 5000, and the message says
        // "the first 5000 of 6000 cards"; Markdown holds all 6000.
        const isWhole = format === "markdown" || items.length <= MAX_EXPORTED_CARDS;
        const exported = isWhole
          ? countOf(items.length, "card")
          : `the first ${MAX_EXPORTED_CARDS} of ${items.length} cards`;
        const missing = unread === 0 ? "" : ` The text of ${countOf(unread, "note")} is missing: it could not be read.`;
        // Blank annotations are no loss, so they aren't counted.
        const texts = cards.filter(({ type, props }) => type === ANNOTATION_NODE && String(props["text"] ?? "").trim());
        const beside = texts.length === 0 ? "" : ` Not in the file: ${countOf(texts.length, "text")} beside the cards.`;
        showToast({ message: `Exported ${exported}.${missing}${beside}` });
      } catch (error) {
        // An abort ends quietly, without a message of failure.
        if (error instanceof Error && error.name === "AbortError") return;
        showToast({ message: `Export failed: ${messageOf(error)}` });
      }
    },
  };
}

interface ReadItem extends CanvasExportItem {
  /** The note is there and isn't locked, but its text can't be read now. */
  readonly isUnread?: boolean;
}

async function exportItem(data: VaultDataLayer, card: CanvasNode): Promise<ReadItem | null> {
  const noteId = cardNoteId(card);
  if (noteId !== null) {
    // A note that is gone or locked still has its place in the outline.
    let isLocked = false;
    // The rejection is caught here so that the card keeps its place; only the reason is
    // remembered, because a locked note must not be reported as unreadable.
    const note = await data.get(noteId).catch((error: unknown) => {
      isLocked = error instanceof NoteLockedError;
      return null;
    });
    const file = data.getFile(noteId);
    // The title falls back from the note to its file, and only without a file to the title kept
    // for deleted notes. If all fail it is empty, and the writers put "Untitled".
    return {
      title: note?.title || file?.title || (!file && (await data.titleOfDeleted(noteId).catch(() => null))) || "",
      content: note?.content ?? "",
      isUnread: !note && !isLocked && Boolean(file),
    };
  }
  const { title, url } = card.props;
  // A card without a note is exported only as a link, so frames, texts and the like end here.
  if (typeof url !== "string" || url.trim() === "") return null;
  return { title: typeof title === "string" && title.trim() ? title : url, content: "", url };
}
