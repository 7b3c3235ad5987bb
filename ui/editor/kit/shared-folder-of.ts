import { isInFolder } from "../../../shared/fs/paths";
import type { WorkspacePolicy } from "../../vault/data-layer/workspace/workspace-context";
import { editorServices } from "./services";

/** The folder that others have as well, and in which a folder of the vault lies. Null where nobody else has it. */
export async function sharedFolderOf(
  roots: Pick<WorkspacePolicy, "roots">["roots"],
  folder: string,
): Promise<string | null> {
  const mounted = roots.map(({ localMountPath }) => localMountPath);
  const shared = [...mounted, ...((await editorServices().listSharedFolders?.()) ?? [])];
  const [innermost = null] = shared.filter((each) => isInFolder(folder, each)).sort((a, b) => b.length - a.length);
  return innermost;
}
