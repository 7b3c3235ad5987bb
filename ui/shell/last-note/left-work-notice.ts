import { showToast } from "../../kit/toast";
import { notesWithLeftWork } from "../../note-session/left-work";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** The canvas that the start shows takes what was left of it by itself. */
const SETTLE_MS = 6000;

/** Says which canvases and drawings hold what an earlier window could not save. The answer ends that. */
export function tellOfLeftWork(data: Pick<VaultDataLayer, "getFile">, open: (noteId: string) => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isOver = false;
  const tell = async (earlier: readonly string[]) => {
    const left = new Set(await notesWithLeftWork());
    for (const noteId of earlier) {
      const title = data.getFile(noteId)?.title;
      if (isOver || title === undefined || !left.has(noteId)) continue;
      showToast({
        message: `What was last done on “${title}” could not be saved. It is saved once you open it.`,
        action: { label: "Open", onClick: () => open(noteId) },
        duration: 0,
      });
    }
  };
  notesWithLeftWork()
    .then((earlier) => {
      if (earlier.length > 0 && !isOver) timer = setTimeout(() => void tell(earlier).catch(console.warn), SETTLE_MS);
    })
    .catch(console.warn);
  return () => {
    isOver = true;
    clearTimeout(timer);
  };
}
