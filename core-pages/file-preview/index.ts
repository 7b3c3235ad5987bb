/*
 * Builds the page, waits for its first render and hands it back, with openVault fitting the
 * vault's data layer to the smaller interface the page works through.
 */
import type { PageContext } from "../../ui/records/workspace/page-context";
import { requireVaultData, workspaceKeyOf } from "../../ui/vault/data-layer/workspace-scope";
import { FilePreviewPage, type FilePreviewVault } from "./file-preview-page";

/** Shows a file of the vault that is no note. */
export async function mount(container: HTMLElement, ctx: PageContext): Promise<FilePreviewPage> {
  const page = new FilePreviewPage(container, ctx, openVault);
  await page.render();
  return page;
}

/**
 * Passed to the page as a function, so the vault is looked up when the page asks for it.
 */
function openVault(): FilePreviewVault {
  const data = requireVaultData();
  return {
    data,
    kind: data.workspacePolicy.kind,
    workspaceKey: workspaceKeyOf(data),
    stat: data.statFile,
    read: data.readFile,
    listFolder: data.listFolderChildren,
    onFileChange: data.onVaultFileChange,
  };
}
