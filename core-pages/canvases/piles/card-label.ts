import { fileNameOf } from "../../../shared/fs/paths";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import type { NoteMeta } from "../../../ui/vault/index/records";
import { cardNoteId } from "../arrange/sort-keys";

/** What a card is called: by its note, its own title, the beginning of its text, its address, or its file. */
export function canvasCardLabel(
  node: Pick<CanvasNode, "props">,
  lookUp?: (noteId: string) => Pick<NoteMeta, "title"> | null | undefined,
): string {
  const noteId = cardNoteId(node);
  const noteTitle = noteId === null ? "" : lookUp?.(noteId)?.title;
  if (noteTitle) return noteTitle;
  const { title, lastKnownText, url } = node.props;
  const [firstLine = ""] = trimmed(lastKnownText).split("\n");
  const target = normalizeItemCardTarget(node.props.target);
  const fileName = target?.kind === "asset" ? fileNameOf(target.path) : "";
  return trimmed(title) || firstLine.trim() || trimmed(url) || fileName;
}

function trimmed(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
