import { diffTextToEdits } from "../../note/text/diff-text";
import { parseNoteFile } from "../data-layer/notes/note-files";
import { applyFrontmatterToLiveMap } from "./live-fields";
import type { LiveDoc } from "./ports";
import { applyTextEdits } from "./text-edits";
import { TRANSACTION_ORIGINS, type TransactionOriginName } from "./transaction-origins";

export interface AppliedBytes {
  readonly frontmatterChanged: boolean;
  readonly bodyChanged: boolean;
}

/** Brings a live document to what a file holds, in one transaction and with the least change. */
export function applyBytesToLiveDoc(
  live: Pick<LiveDoc, "body"> & Partial<LiveDoc>,
  bytes: Uint8Array,
  originName: TransactionOriginName = "remote",
): AppliedBytes {
  const { body, frontmatter } = live;
  const file = parseNoteFile(bytes);
  const edits = diffTextToEdits(body.toString(), liveBodyText(file.content));
  let frontmatterChanged = false;
  const apply = () => {
    if (frontmatter) frontmatterChanged = applyFrontmatterToLiveMap(frontmatter, file.frontmatter);
    applyTextEdits(body, edits);
  };
  const ydoc = live.ydoc ?? body.doc ?? frontmatter?.doc;
  if (ydoc) ydoc.transact(apply, TRANSACTION_ORIGINS[originName]);
  else apply();
  return { frontmatterChanged, bodyChanged: edits.length > 0 };
}

/** The body of a file as editors hold it: they know line feeds only. The file keeps its own line ends. */
export function liveBodyText(fileBody: string): string {
  return fileBody.includes("\r") ? fileBody.replace(/\r\n?/g, "\n") : fileBody;
}
