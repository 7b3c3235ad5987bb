import { isHiddenVaultPath, splitPath } from "../../../shared/fs/paths";
import { compareNames } from "../../../shared/name-order";
import { sortInSlices } from "../../../shared/sliced-sort";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FolderTreeNode } from "../../vault/index/listings";

/** Something of the vault that people can choose for a plug-in. */
export interface VaultChoice {
  readonly value: string;
  readonly title: string;
  readonly detail: string;
}

const compareTitles = (a: VaultChoice, b: VaultChoice) => compareNames(a.title, b.title);

/** The notes that plug-ins may know of, by their titles. */
export function listNoteChoices(data: Pick<VaultDataLayer, "listFiles" | "mayRead">): Promise<readonly VaultChoice[]> {
  const choices = data
    .listFiles()
    .filter((meta) => data.mayRead(meta, "outside") && meta.id.length <= PLUGIN_LIMITS.identityCharacters)
    .map(({ id, title, filename, type, subdir }) => ({
      value: id,
      title: title || filename || "Untitled",
      detail: [type, subdir].filter(Boolean).join(" · "),
    }));
  return sortInSlices(choices, compareTitles);
}

/** The folders, each before what it holds. */
export async function listFolderChoices(data: Pick<VaultDataLayer, "listFolderTree">): Promise<readonly VaultChoice[]> {
  const choices: VaultChoice[] = [];
  const visit = ({ path, children }: FolderTreeNode) => {
    if (path !== "" && isHiddenVaultPath(path)) return;
    choices.push({ value: path, title: path || "Vault root", detail: path === "" ? "Personal vault" : "" });
    for (const child of children) visit(child);
  };
  visit(await data.listFolderTree());
  return choices;
}

/** The files that are no notes, of these extensions or of any. */
export async function listFileChoices(
  data: Pick<VaultDataLayer, "listAssets">,
  extensions: readonly string[] = [],
): Promise<readonly VaultChoice[]> {
  const choices = (await data.listAssets()).flatMap(({ path, extension }) => {
    if (isHiddenVaultPath(path) || (extensions.length > 0 && !extensions.includes(extension))) return [];
    const { subdir, filename } = splitPath(path);
    return [{ value: path, title: filename, detail: subdir }];
  });
  return sortInSlices(choices, compareTitles);
}
