import { getWorkspaceScope } from "../../vault/data-layer/workspace-scope";
import type { EditorVaultData } from "./contracts/vault-data";

/** The open vault, as the editor's commands use it. */
export function openEditorData(): EditorVaultData | null {
  return getWorkspaceScope().dataLayer;
}
