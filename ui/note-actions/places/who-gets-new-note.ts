import { isInFolder } from "../../../shared/fs/paths";
import { whoGets } from "../../editor/kit/agree-to-carry";
import { editorServices } from "../../editor/kit/services";
import { isSameEntry } from "../../vault/data-layer/notes/note-names";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FolderTreeNode } from "../../vault/index/listings";

/** Says who gets a new note of a folder, which may be typed in other letter case. */
export async function whoGetsNewNote(
  data: Pick<VaultDataLayer, "workspacePolicy" | "listFolderTree">,
  folder: string,
): Promise<string | null> {
  const folded = (path: string) => path.normalize("NFC").toLowerCase();
  const own = (await editorServices().listSharedFolders?.()) ?? [];
  const shared = [...data.workspacePolicy.roots.map(({ localMountPath }) => localMountPath), ...own];
  // The tree is made of the whole vault: nobody waits for it who writes elsewhere.
  const isNear = shared.some((each) => isInFolder(folded(folder), folded(each)));
  return isNear ? whoGets(data, knownPartOf(folder, await data.listFolderTree())) : null;
}

/** The innermost folder that is there of a path, which may be typed in other letter case. */
function knownPartOf(path: string, root: FolderTreeNode): string {
  let known = root;
  for (const name of path.split("/")) {
    const { children } = known;
    const next =
      children.find((child) => child.name === name) ?? children.find((child) => isSameEntry(child.name, name));
    if (!next) break;
    known = next;
  }
  return known.path;
}
