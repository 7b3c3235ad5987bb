import { notePath } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";

const LOOK_AGAIN_MS = 100;
/** Where nobody tells of changes, a file may be found much later. */
const PATIENCE_MS = 5000;

/**
 * Changes a file beside a note, in the note's turn. Another program may have renamed both a moment ago, and the index hears
 * of that next: until then the file would be written anew under the old name.
 */
export async function writeInPlace<T>(data: DataLayerInternals, noteId: string, work: () => Promise<T>): Promise<T> {
  for (let waited = 0; waited < PATIENCE_MS; waited += LOOK_AGAIN_MS) {
    const meta = data.getFile(noteId);
    if (!meta || (await data.fs.stat(notePath(meta)))) break;
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
  }
  return data._lockedWrite(noteId, work);
}
