import { messageOf } from "../../shared/error-message";
import type { ToastOptions } from "../kit/toast";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { fileKeyOf } from "../vault/index/path-rules";

/**
 * A program that moves a file by copying it has it twice for a moment. So has another device when a note goes into a
 * shared folder: it comes there before it goes here.
 */
const SETTLE_MS = 6000;

export interface HiddenCopiesPorts {
  readonly data: Pick<VaultDataLayer, "listHiddenCopies" | "onVaultChange" | "ensureId">;
  showToast(options: ToastOptions): (reason?: "programmatic") => void;
}

/**
 * Says which files aren't shown because another note has their id, as happens when somebody copies a note in a file
 * manager, and makes them notes of their own when asked. The answer ends that.
 */
export function tellOfHiddenCopies({ data, showToast }: HiddenCopiesPorts): () => void {
  let told = "";
  let timer: ReturnType<typeof setTimeout> | null = null;
  let takeBack: (reason?: "programmatic") => void = () => {};

  const hiddenPaths = () => data.listHiddenCopies().map(({ path }) => path);
  const tell = () => {
    timer = null;
    const paths = hiddenPaths();
    if (paths.join("\n") === told) return;
    told = paths.join("\n");
    takeBack();
    if (paths.length === 0) return;
    const isOne = paths.length === 1;
    takeBack = showToast({
      message: isOne
        ? `“${paths[0]}” isn't shown, because another note has the same id.`
        : `${paths.length} files aren't shown, because other notes have the same ids.`,
      ...(!isOne && { detail: { label: "Which files?", text: told } }),
      action: { label: isOne ? "Show as its own note" : "Show as their own notes", onClick: () => void adopt(paths) },
      duration: 0,
    });
  };
  const adopt = async (paths: readonly string[]) => {
    const failed: string[] = [];
    for (const path of paths) {
      // Meanwhile the other file may be gone, and this one shown.
      if (!hiddenPaths().includes(path)) continue;
      await data.ensureId(fileKeyOf(path)).catch((error: unknown) => {
        failed.push(`${path}: ${messageOf(error)}`);
      });
    }
    if (failed.length === 0) return;
    const message =
      failed.length === 1 ? "A file could not be changed." : `${failed.length} files could not be changed.`;
    showToast({ message, detail: { label: "Show details", text: failed.join("\n") }, duration: 0 });
  };
  const look = () => {
    if (timer === null && hiddenPaths().join("\n") !== told) timer = setTimeout(tell, SETTLE_MS);
  };
  const leave = data.onVaultChange(look);
  look();
  return () => {
    leave();
    if (timer !== null) clearTimeout(timer);
    takeBack();
  };
}
