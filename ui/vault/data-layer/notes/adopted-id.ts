import { splitPath } from "../../../../shared/fs/paths";
import { pathOfBareFileId } from "../../index/path-rules";
import type { FeedOperations } from "../operations/lifecycle";

/** The id of a note that is about to be opened or changed. A file without one gets it now. */
export async function adoptedNoteId(data: Pick<FeedOperations, "adoptAndOpen">, id: string): Promise<string> {
  const path = pathOfBareFileId(id);
  return path === null ? id : data.adoptAndOpen(splitPath(path));
}
