import { bindApiKeysToVault, startApiKeys } from "../ai/selected-model/keys/api-keys";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import type { VaultIndexChangeEvent } from "../vault/index/changes";
import { fileKeyOf, notePath } from "../vault/index/path-rules";
import { becameWithheld } from "../vault/index/withheld";
import { openVaultData, whenVaultOpens } from "./workspace-vault";

/** Only on machines that have an engine. */
async function followOnDeviceModels(): Promise<void> {
  const { registerOnDeviceModels } = await import("../ai/selected-model/on-device/register-models");
  await registerOnDeviceModels({ llm: globalThis.quimbelLocalLlm, models: globalThis.quimbelLocalModels });
}

/** A note that is private by now must not go on to be read in what the assistant knew of it. */
function forgetHiddenTexts(event: VaultIndexChangeEvent): void {
  const hidden = becameWithheld(event);
  if (hidden.length === 0) return;
  // A file that had no id until then was read under its path.
  const ids = new Set(hidden.flatMap((meta) => [meta.id, fileKeyOf(notePath(meta))]));
  const isHidden = (id: string) => ids.has(id) || ids.has(openVaultData()?.getFile(id)?.id ?? id);
  import("../ai/assistant/conversation-store")
    .then(async ({ openConversations, withholdNotesEverywhere }) =>
      withholdNotesEverywhere(await openConversations(), isHidden),
    )
    .catch((error: unknown) => console.warn("[ai] conversations still hold the text of a hidden note", error));
}

/** Reads the API keys into memory, and lets them go with each vault that opens. Nothing on screen waits for it. */
export function startAiServices(): void {
  if (globalThis.quimbelLocalLlm) void followOnDeviceModels();
  const tellOfFailure = (error: unknown) => console.warn("[ai] the API keys could not be read", error);
  startApiKeys().catch(tellOfFailure);
  const sync = getGlobalSyncHandle();
  const bind = (vault: VaultDataLayer) => void bindApiKeysToVault(sync, vault).catch(tellOfFailure);
  // The folder may get another vault of the account, or none.
  sync.onWorkspaceStatusChange(() => {
    const vault = openVaultData();
    if (vault) bind(vault);
  });
  whenVaultOpens((vault) => {
    bind(vault);
    return vault.onVaultChange(forgetHiddenTexts);
  });
}
