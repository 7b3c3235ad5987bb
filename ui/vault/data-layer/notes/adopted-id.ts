import { splitPath } from "../../../../shared/fs/paths";
import { pathOfFileKey } from "../../index/path-rules";
import type { MarkdownFileOperations } from "../operations/markdown-files";

/** The id of a note that is about to be opened or changed. A file without one gets it now. */
export async function adoptedNoteId(data: Pick<MarkdownFileOperations, "adoptAndOpen">, id: string): Promise<string> {
  const path = pathOfFileKey(id);
  return path === null ? id : data.adoptAndOpen(splitPath(path));
}
