import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import {
  applyOverridePatch,
  diffOverrides,
  isEmptyPatch,
  readOverridePatch,
  readOverrides,
  type ShortcutOverridePatch,
} from "./override-patch";
import type { ShortcutOverrides, ShortcutRegistry } from "./shortcut-registry";

/** The file of the vault that keeps its user's shortcuts. */
export interface VaultShortcutOverrides {
  get(): Promise<ShortcutOverrides>;
  update(patch: ShortcutOverridePatch): Promise<unknown>;
  onChange(listener: () => void): () => void;
}

export interface ShortcutOverrideOptions {
  readonly device: DeviceStore;
  readonly onSaveFailed: (error: unknown) => void;
  readonly timers?: Timers;
}

interface Timers {
  set(work: () => void, delayMs: number): unknown;
  clear(timer: unknown): void;
}

/** Changes that the vault didn't take yet. */
const PENDING_KEY = "quimbel-shortcut-overrides-pending";
/** Changes of a device without such a file, also those from before there was one. */
const DEVICE_KEY = "quimbel-shortcut-overrides";
const FIRST_RETRY_MS = 2_000;
const LAST_RETRY_MS = 5 * 60_000;

const WINDOW_TIMERS: Timers = {
  set: (work, delayMs) => setTimeout(work, delayMs),
  clear: (timer) => clearTimeout(timer as number),
};

type Registry = Pick<ShortcutRegistry, "getOverrides" | "setOverrides" | "subscribe">;

/** Keeps the registry's changes and those of the vault's file the same. The answer ends that. */
export async function ShortcutOverrideStore(
  registry: Registry,
  vault: VaultShortcutOverrides,
  options: ShortcutOverrideOptions,
): Promise<() => void> {
  const { device, onSaveFailed, timers = WINDOW_TIMERS } = options;
  const readVault = async () => readOverrides(Object.fromEntries(await vault.get()));
  /** What the vault's file holds, as far as is known here. */
  let base: ShortcutOverrides = await readVault();
  let stopped = false;
  let failures = 0;
  let retry: unknown = null;
  let queue = Promise.resolve();

  const legacy = [...readDeviceOverrides(device)].filter(([id]) => !base.has(id));
  const pending = readOverridePatch(readDeviceKey(device, PENDING_KEY));
  registry.setOverrides(applyOverridePatch(new Map([...base, ...legacy]), pending));

  const stopFollowing = [
    registry.subscribe(() => void enqueue(save)),
    vault.onChange(() => {
      enqueue(reload).catch((error) => console.warn("[shortcuts] could not reload overrides", error));
    }),
  ];
  await enqueue(save);
  // Until the vault has them, the pending patch keeps them as well.
  writeDeviceKey(device, DEVICE_KEY, null);
  return () => {
    stopped = true;
    cancelRetry();
    for (const stop of stopFollowing) stop();
  };

  function enqueue(work: () => Promise<void>): Promise<void> {
    const result = queue.then(work);
    queue = result.catch(() => {});
    return result;
  }

  async function save(): Promise<void> {
    if (stopped) return;
    const patch = diffOverrides(registry.getOverrides(), base);
    if (isEmptyPatch(patch)) return settled();
    try {
      await vault.update(patch);
      base = applyOverridePatch(base, patch);
      settled();
    } catch (error) {
      writeDeviceKey(device, PENDING_KEY, JSON.stringify(patch));
      failures += 1;
      if (failures === 1) {
        console.warn("[shortcuts] could not save overrides", error);
        onSaveFailed(error);
      }
      scheduleRetry();
    }
  }

  async function reload(): Promise<void> {
    await save();
    if (stopped) return;
    const before = base;
    const remote = await readVault();
    if (stopped) return;
    // What couldn't be saved is newer than the file.
    const local = diffOverrides(registry.getOverrides(), before);
    base = remote;
    registry.setOverrides(applyOverridePatch(remote, local));
  }

  function settled(): void {
    writeDeviceKey(device, PENDING_KEY, null);
    failures = 0;
    cancelRetry();
  }

  function scheduleRetry(): void {
    cancelRetry();
    if (stopped) return;
    const delay = Math.min(FIRST_RETRY_MS * 2 ** (failures - 1), LAST_RETRY_MS);
    retry = timers.set(() => void enqueue(save), delay);
  }

  function cancelRetry(): void {
    if (retry !== null) timers.clear(retry);
    retry = null;
  }
}

/** Keeps changed shortcuts on this device alone. The answer ends that. */
export function keepOverridesOnDevice(registry: Registry, device: DeviceStore): () => void {
  const pending = readOverridePatch(readDeviceKey(device, PENDING_KEY));
  registry.setOverrides(applyOverridePatch(readDeviceOverrides(device), pending));
  return registry.subscribe(() => {
    writeDeviceKey(device, DEVICE_KEY, JSON.stringify(Object.fromEntries(registry.getOverrides())));
  });
}

function readDeviceOverrides(device: DeviceStore): ShortcutOverrides {
  try {
    return readOverrides(JSON.parse(readDeviceKey(device, DEVICE_KEY) ?? "null"));
  } catch {
    return new Map();
  }
}
