import type { LocalLlmPort } from "../../../../shared/ai/local/ports";
import type { OnDeviceModelEntry } from "../../../records/ai/providers";

interface OnDeviceState {
  /** Null where no model can run on the device. */
  readonly engine: LocalLlmPort | null;
  readonly models: readonly OnDeviceModelEntry[];
}

let state: OnDeviceState = { engine: null, models: [] };

/** The engine and the installed models as they are now. Ask again for each request. */
export function onDeviceState(): OnDeviceState {
  return state;
}

export function setOnDeviceState(changes: Partial<OnDeviceState>): void {
  state = { ...state, ...changes };
}
