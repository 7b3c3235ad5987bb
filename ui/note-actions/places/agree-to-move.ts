import { isInFolder, splitPath } from "../../../shared/fs/paths";
import { type GuardedData, othersIn } from "../../editor/kit/agree-to-carry";
import { sharedFolderOf } from "../../editor/kit/shared-folder-of";
import { showConfirmDialog } from "../../kit/dialogs";

export interface FileToMove {
  readonly name: string;
  readonly path: string;
  /** A note for its owner's eyes alone goes to nobody, wherever it lies. */
  readonly isWithheld?: boolean;
}

/** Says who gets files that go into a folder which other people have, too, and asks. False when they are to stay. */
export async function agreeToMove(
  data: Pick<GuardedData, "workspacePolicy">,
  files: readonly FileToMove[],
  folder: string,
): Promise<boolean> {
  const shared = await sharedFolderOf(data.workspacePolicy.roots, folder);
  const going = files.filter(({ path, isWithheld }) => shared !== null && !isInFolder(path, shared) && !isWithheld);
  const [first] = going;
  if (!first) return true;
  const isOne = going.length === 1;
  const others = (await othersIn(data, folder)) ?? "";
  const answer = await showConfirmDialog({
    heading: `Move ${isOne ? `“${first.name}”` : `${going.length} items`} to “${splitPath(folder).filename}”?`,
    message: `${others.charAt(0).toUpperCase()}${others.slice(1)} gets ${isOne ? "it" : "them"}.`,
    confirmText: "Move",
    cancelText: "Cancel",
    careful: true,
  });
  return answer === true;
}
