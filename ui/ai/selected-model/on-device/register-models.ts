/*
 * Fills the shared on-device state with the engine and the installed models and keeps it current.
 * Events of the model manager and changes of the "enabled" preference lead to a new listing, which
 * replaces the models and tells the holders of the selection. Overlapping wishes for a listing are
 * merged into one rerun. The function that registration returns ends the subscriptions and empties
 * the state.
 */
import { CATALOGUE_MANIFEST } from "../../../../shared/ai/local/catalogue-manifest";
import { memoryBudgetBytes, residentFactorFor, selectEffectiveContext } from "../../../../shared/ai/local/device-fit";
import type { ModelManifest } from "../../../../shared/ai/local/manifest";
import type {
  CatalogueModel,
  InstalledModel,
  LocalLlmCapabilities,
  LocalLlmPort,
  LocalModelManagerPort,
} from "../../../../shared/ai/local/ports";
import type { OnDeviceModelEntry } from "../../../records/ai/providers";
import { refreshModelSelection } from "../selection-changes";
import { DEFAULT_CONTEXT_TOKENS } from "./context-fit";
import { onDevicePreferences } from "./preferences";
import { setOnDeviceState } from "./state";

export interface OnDeviceRegistration {
  readonly llm: (LocalLlmPort & { setIdleUnloadMs?(ms: number): Promise<void> }) | null | undefined;
  readonly models: Pick<LocalModelManagerPort, "listCatalogue" | "listInstalled" | "subscribe"> | null | undefined;
  readonly manifest?: ModelManifest;
}

const nothing = () => {};

/**
 * Makes the models on this device known, and keeps their list up to date. Answers once it stands, with what ends
 * that. Where no model can run, nothing changes.
 */
export async function registerOnDeviceModels(registration: OnDeviceRegistration): Promise<() => void> {
  const { llm, models: manager, manifest = CATALOGUE_MANIFEST } = registration;
  if (!llm || !manager) return nothing;
  const capabilities = await llm.getCapabilities().catch(() => null);
  if (!capabilities) return nothing;
  if (!capabilities.supported) {
    setOnDeviceState({ engine: null, models: [] });
    return nothing;
  }

  let isOver = false;
  const list = async () => {
    // Read anew for each listing, so turning the preference off empties the list while the engine
    // stays in the state.
    if (!onDevicePreferences.enabled) return [];
    const [installed, catalogue] = await Promise.all([manager.listInstalled(), manager.listCatalogue()]);
    return installed.map((model) => {
      const known = catalogue.find(({ id }) => id === model.id);
      return onDeviceModelEntry(model, known ?? null, capabilities, manifest);
    });
  };
  const refresh = coalesced(async () => {
    if (isOver) return;
    // A list that can't be read leaves the one before in force.
    const models = await list().catch(() => null);
    // Checked again because the registration can end while the list is being read; a late result
    // would otherwise put models back into the emptied state.
    if (isOver || !models) return;
    setOnDeviceState({ models });
    refreshModelSelection();
  });
  // The setter is optional: without it the whole chain, `catch` included, is skipped. A failure to
  // set the time is ignored.
  const applyIdleUnload = () => void llm.setIdleUnloadMs?.(onDevicePreferences.idleUnloadMs).catch(nothing);

  setOnDeviceState({ engine: llm });
  applyIdleUnload();
  // Subscribing comes before the first listing, so that a change during that listing leads to
  // another one instead of being missed.
  const stopManager = manager.subscribe(({ type }) => {
    if (type === "installed-changed") void refresh();
  });
  const stopPreferences = onDevicePreferences.onChange((changed) => {
    if (changed === "enabled") void refresh();
    else applyIdleUnload();
  });
  await refresh();
  return () => {
    // Set first, so that a listing still under way finds it and leaves the state alone.
    isOver = true;
    stopManager();
    stopPreferences();
    setOnDeviceState({ engine: null, models: [] });
  };
}

/** An installed model as one that can be chosen, with the context that this device can give it. */
export function onDeviceModelEntry(
  { id, sizeBytes, verified }: InstalledModel,
  catalogued: CatalogueModel | null,
  capabilities: LocalLlmCapabilities,
  manifest: ModelManifest,
): OnDeviceModelEntry {
  const { totalMemoryBytes, accelerators, platform, contextTokenCaps } = capabilities;
  const model = manifest.models.find((entry) => entry.id === id);
  const budget = memoryBudgetBytes(totalMemoryBytes, platform);
  // A model that the manifest doesn't know gets 0 here, which the fallback below turns into the
  // default context.
  const fitting = model ? selectEffectiveContext(model, budget, residentFactorFor(accelerators)) : 0;
  // A cap can only lower the context: 32,768 with a cap of 2048 gives 2048, with a cap of 65,536
  // it stays. Zero, negative or infinite caps are ignored.
  const cap = contextTokenCaps?.[id];
  const context = fitting || DEFAULT_CONTEXT_TOKENS;
  return {
    id,
    label: `${catalogued?.label ?? id} (on-device)`,
    ...(catalogued && { tier: catalogued.tier }),
    sizeBytes,
    verified: verified === true,
    supportsTools: false,
    supportsVision: false,
    supportsWebResearch: false,
    supportsWebResearchWithTools: false,
    supportsConstrainedOutput: true,
    contextTokens: cap !== undefined && Number.isFinite(cap) && cap > 0 ? Math.min(context, cap) : context,
  };
}

/** Runs `work` once at a time. However often it is asked for meanwhile, it runs once more. */
function coalesced(work: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null;
  let isWanted = false;
  return () => {
    // Three calls during one run set the same flag and so cause one more run. They share the
    // promise, which resolves after that rerun.
    if (running) isWanted = true;
    running ??= (async () => {
      do {
        // Cleared before the work, not after it, so that a call arriving during the work still
        // counts.
        isWanted = false;
        await work();
      } while (isWanted);
      running = null;
    })();
    return running;
  };
}
