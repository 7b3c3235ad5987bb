import type { ManifestModel } from "./manifest";
import type { CatalogueModel } from "./ports";

export type FitLabel = CatalogueModel["fit"];
export type FittedModel = Pick<ManifestModel, "id" | "parametersB" | "maxContextTokens" | "memory">;

export interface DeviceFacts {
  readonly totalMemoryBytes: number;
  readonly accelerators: readonly string[];
}

/** Kept free on the disk beside what a download still needs. */
export const STORAGE_MARGIN_BYTES = 512 * 1024 ** 2;
/** Held back for whatever else the application does. */
const RESERVE_BYTES = 512 * 1024 ** 2;
const FIXED_CONTEXT_BYTES = 400_000_000;
const CONTEXT_STEP = 1024;
/** With less, a conversation breaks off before it is one. */
const MINIMUM_CONTEXT = 2048;
/** What a model should have that is recommended. */
const COMFORTABLE_CONTEXT = 8192;

/** The part of a device's memory that a model may take without making everything else slow. */
export function memoryBudgetBytes(totalMemoryBytes: number, platform?: "android"): number {
  return Math.floor(totalMemoryBytes * (platform === "android" ? 0.35 : 0.5));
}

/** How much more than its file a model's weights take: without an accelerator they are laid out anew. */
export function residentFactorFor(accelerators: readonly string[]): number {
  return accelerators.length > 0 ? 1 : 1.15;
}

/** How many tokens a model can work with; 0 when it doesn't fit. */
export function selectEffectiveContext(
  { memory, maxContextTokens }: Pick<ManifestModel, "memory" | "maxContextTokens">,
  budgetBytes: number,
  residentFactor: number,
): number {
  const { weightsBytes, kvLayout, kvBytesPerToken = 0, kvFlatBytes = 0 } = memory;
  const fixed = memory.fixedContextBytes ?? FIXED_CONTEXT_BYTES;
  const free = budgetBytes - RESERVE_BYTES - weightsBytes * residentFactor - fixed;
  const candidate =
    kvLayout === "flat" ? (free >= kvFlatBytes ? maxContextTokens : 0) : Math.floor(free / kvBytesPerToken);
  const stepped = Math.floor(Math.min(candidate, maxContextTokens) / CONTEXT_STEP) * CONTEXT_STEP;
  return stepped >= MINIMUM_CONTEXT ? stepped : 0;
}

function contextOn(model: FittedModel, { totalMemoryBytes, accelerators }: DeviceFacts): number {
  return selectEffectiveContext(model, memoryBudgetBytes(totalMemoryBytes), residentFactorFor(accelerators));
}

/** How well each model fits: one is recommended where any runs well. */
export function labelModels(models: readonly FittedModel[], device: DeviceFacts): ReadonlyMap<string, FitLabel> {
  const isSlow = device.accelerators.length === 0;
  const fitting = models.filter((model) => contextOn(model, device) > 0);
  const comfortable = fitting.filter((model) => contextOn(model, device) >= COMFORTABLE_CONTEXT);
  const [best] = [...(comfortable.length > 0 ? comfortable : fitting)].sort((a, b) => b.parametersB - a.parametersB);
  return new Map(
    models.map((model) => {
      if (!fitting.includes(model)) return [model.id, "no-fit"];
      return [model.id, isSlow ? "slow" : model === best ? "default" : "fits"];
    }),
  );
}

export function canInstall(label: FitLabel): boolean {
  return label !== "no-fit";
}

/** What a model needs at least beside what it may have, for a note about it. */
export function explainFit(
  { memory }: FittedModel,
  { totalMemoryBytes, accelerators }: DeviceFacts,
): { readonly neededBytes: number; readonly budgetBytes: number; readonly totalBytes: number } {
  const { weightsBytes, kvLayout, kvBytesPerToken = 0, kvFlatBytes = 0 } = memory;
  const conversation = kvLayout === "flat" ? kvFlatBytes : kvBytesPerToken * MINIMUM_CONTEXT;
  const fixed = memory.fixedContextBytes ?? FIXED_CONTEXT_BYTES;
  return {
    neededBytes: Math.ceil(RESERVE_BYTES + weightsBytes * residentFactorFor(accelerators) + fixed + conversation),
    budgetBytes: memoryBudgetBytes(totalMemoryBytes),
    totalBytes: totalMemoryBytes,
  };
}
