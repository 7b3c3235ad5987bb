import { bindApiKeysToVault, startApiKeys } from "../ai/selected-model/keys/api-keys";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { openWhenLoaded } from "./kit/keep-typing";
import { provideQuickOpenCommands } from "./quick-open/command-entries";
import { workspaceState } from "./workspace-renderer/records/workspace-state";
import { whenVaultOpens } from "./workspace-vault";

/** The settings of models and translation, for as long as no page shows them among all others. */
function offerAiSettings(): void {
  provideQuickOpenCommands(() => {
    if (workspaceState.pages.some(({ id }) => id === "settings")) return [];
    const run = () =>
      openWhenLoaded(import("../ai/settings/ai-settings-dialog"), async ({ showAiSettingsDialog }) =>
        showAiSettingsDialog(),
      );
    return [
      {
        id: "command:ai-settings",
        title: "Settings: AI and translation",
        type: "command",
        typeLabel: "Command",
        keywords: "api key model assistant explain deepl azure anthropic openai gemini language",
        target: { kind: "command", run },
      },
    ];
  });
}

/** Only on machines that have an engine. */
async function followOnDeviceModels(): Promise<void> {
  const { registerOnDeviceModels } = await import("../ai/selected-model/on-device/register-models");
  await registerOnDeviceModels({ llm: globalThis.quimbelLocalLlm, models: globalThis.quimbelLocalModels });
}

/** Reads the API keys into memory, and lets them go with each vault that opens. Nothing on screen waits for it. */
export function startAiServices(): void {
  offerAiSettings();
  if (globalThis.quimbelLocalLlm) void followOnDeviceModels();
  const tellOfFailure = (error: unknown) => console.warn("[ai] the API keys could not be read", error);
  startApiKeys().catch(tellOfFailure);
  whenVaultOpens((vault) => {
    bindApiKeysToVault(getGlobalSyncHandle(), vault).catch(tellOfFailure);
  });
}
