import { messageOf } from "../../../shared/error-message";
import type { IVaultFs } from "../../../shared/fs/types";
import type { EstablishedWorkspace, VaultFolderChoice } from "../startup/vault-folder";
import { bindingForTree } from "./binding-records";
import type { SafPlugin } from "./saf-plugin";
import { AndroidSafVaultFs } from "./saf-vault-fs";
import type { AndroidVaultBindings } from "./vault-bindings";

export interface AndroidFolderPorts {
  readonly plugin: SafPlugin;
  readonly bindings: Pick<AndroidVaultBindings, "createAndroidVaultBindingForTree">;
}

/** Sets a shared workspace up in a folder that the person grants. Fails with an abort error when they cancel. */
export async function chooseAndroidVaultFolder<T extends EstablishedWorkspace>(
  establish: (fs: IVaultFs) => Promise<T>,
  { plugin, bindings }: AndroidFolderPorts,
): Promise<VaultFolderChoice<T>> {
  const { uri } = await plugin.pickTree();
  if (!uri) throw new DOMException("Folder selection cancelled.", "AbortError");
  const result = await establish(new AndroidSafVaultFs(plugin, uri)).catch((error: unknown) => {
    // Without its code: nobody can look for another folder but the person.
    throw new Error(messageOf(error), { cause: error });
  });
  return {
    result,
    record: { kind: "android", key: bindingForTree(uri).vaultKey },
    activate: async () => void (await bindings.createAndroidVaultBindingForTree(uri)),
  };
}
