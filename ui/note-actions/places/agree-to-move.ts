import { countOf } from "../../../shared/count-of";
import { isInFolder, isMarkdownPath, splitPath } from "../../../shared/fs/paths";
import { listNames } from "../../../shared/list-names";
import { whoGets } from "../../editor/kit/agree-to-carry";
import { editorServices } from "../../editor/kit/services";
import { sharedFolderOf } from "../../editor/kit/shared-folder-of";
import { askToTell } from "../../editor/pane/ask-to-tell";
import { buildElement } from "../../kit/build-element";
import { showConfirmDialog } from "../../kit/dialogs";
import { showToast } from "../../kit/toast";
import type { LinkAnswer } from "../../vault/data-layer/operations/moves";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

export interface FileToMove {
  readonly name: string;
  readonly path: string;
  /** A note for its owner's eyes alone goes to nobody, wherever it lies. */
  readonly isWithheld?: boolean;
}

/**
 * Says who gets files that go into a folder which other people have, too, and asks. Otherwise it asks before links tell others
 * where the files are now. Gives how links follow, and null when the files are to stay, as a shared folder has to.
 */
export async function agreeToMove(
  data: Pick<VaultDataLayer, "workspacePolicy" | "findFilesComingAlong" | "isSecretFile" | "findNotesTelling">,
  files: readonly FileToMove[],
  folder: string,
): Promise<LinkAnswer | null> {
  const shared = await sharedFolderOf(data.workspacePolicy.roots, folder);
  const coming = files.filter(({ path, isWithheld }) => shared !== null && !isInFolder(path, shared) && !isWithheld);
  const secret = await secretFilesOf(data, coming);
  if (secret.length > 0) tellWhoSees(secret);
  const going = coming.filter((file) => !secret.includes(file));
  const [first] = going;
  if (!first) return agreeToTell(data, files, folder);
  const inner = await sharedFolderIn(going);
  if (inner !== undefined) {
    const names = [inner, shared!].map((path) => `“${splitPath(path).filename}”`);
    const why = `People have ${names[0]} already, and it would go to those of ${names[1]}, too.`;
    showToast({ message: `A shared folder can’t go into another one. ${why} Stop sharing one of them first.` });
    return null;
  }
  const isOne = going.length === 1;
  const others = await whoGets(data, folder, isOne ? "it" : "them");
  // In a large vault nobody knows at once what shows which files.
  const along = buildElement("p", { role: "status", hidden: true });
  data
    .findFilesComingAlong(
      going.map(({ path }) => path),
      shared!,
    )
    .then(
      ({ length }) => {
        const [show, come] = [isOne ? "it shows" : "they show", length === 1 ? "comes" : "come"];
        along.hidden = length === 0;
        along.textContent = `${countOf(length, "file")} that ${show} from elsewhere ${come} along.`;
      },
      (error: unknown) => console.warn("Nobody knows which files come along", error),
    );
  const mayTell = buildElement("input", { type: "checkbox" });
  const telling = buildElement("label", { class: "kit-check", hidden: true }, [
    mayTell,
    buildElement("span", { text: "Update links that would tell them names of what isn’t shared" }),
  ]);
  data.findNotesTelling(itemsOf(files), { folder }).then(
    ({ length }) => {
      telling.hidden = length === 0;
    },
    (error: unknown) => console.warn("Nobody knows what links would tell others", error),
  );
  const answer = await showConfirmDialog({
    heading: `Move ${isOne ? `“${first.name}”` : `${going.length} items`} to “${splitPath(folder).filename}”?`,
    message: others ?? "",
    bodyNode: buildElement("div", {}, [along, telling]),
    confirmText: "Move",
    cancelText: "Cancel",
    careful: true,
  });
  if (answer !== true) return null;
  return telling.hidden ? {} : { tellsOthers: mayTell.checked };
}

function itemsOf(files: readonly FileToMove[]): readonly string[] {
  return files.map(({ path }) => `raw:${path}`);
}

function agreeToTell(
  data: Pick<VaultDataLayer, "findNotesTelling">,
  files: readonly FileToMove[],
  folder: string,
): Promise<LinkAnswer | null> {
  const [first] = files;
  const to = first && files.length === 1 ? `to “${first.name}”` : "to what you are moving";
  return askToTell(data, itemsOf(files), { folder }, { to, news: `where that is now: “${folder}”` });
}

/** Those that belong to private notes, and go to nobody either. While nobody can tell, the person is asked. */
async function secretFilesOf(
  data: Pick<VaultDataLayer, "isSecretFile">,
  files: readonly FileToMove[],
): Promise<readonly FileToMove[]> {
  const found: FileToMove[] = [];
  for (const file of files) {
    // A note says itself who may see it.
    if (!isMarkdownPath(file.path) && (await data.isSecretFile(file.path).catch(() => false))) found.push(file);
  }
  return found;
}

function tellWhoSees(files: readonly FileToMove[]): void {
  const names = listNames(files.map(({ name }) => `“${name}”`));
  const [belong, get] = files.length === 1 ? ["belongs", "it"] : ["belong", "them"];
  showToast({
    message: `${names} ${belong} to a private note: nobody else gets ${get}. Settings → Sync can share ${get}.`,
  });
}

async function sharedFolderIn(files: readonly FileToMove[]): Promise<string | undefined> {
  const shared = (await editorServices().listSharedFolders?.()) ?? [];
  return shared.find((folder) => files.some(({ path }) => isInFolder(folder, path)));
}
