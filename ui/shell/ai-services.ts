import { bindApiKeysToVault, startApiKeys } from "../ai/selected-model/keys/api-keys";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { whenVaultOpens } from "./workspace-vault";

/** Only on machines that have an engine. */
async function followOnDeviceModels(): Promise<void> {
  const { registerOnDeviceModels } = await import("../ai/selected-model/on-device/register-models");
  await registerOnDeviceModels({ llm: globalThis.quimbelLocalLlm, models: globalThis.quimbelLocalModels });
}

/** Reads the API keys into memory, and lets them go with each vault that opens. Nothing on screen waits for it. */
export function startAiServices(): void {
  if (globalThis.quimbelLocalLlm) void followOnDeviceModels();
  const tellOfFailure = (error: unknown) => console.warn("[ai] the API keys could not be read", error);
  startApiKeys().catch(tellOfFailure);
  whenVaultOpens((vault) => {
    bindApiKeysToVault(getGlobalSyncHandle(), vault).catch(tellOfFailure);
  });
}
