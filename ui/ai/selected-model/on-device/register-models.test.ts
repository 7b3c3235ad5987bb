/*
 * Tests how installed models get into the shared on-device state and which context each is given.
 * A fake device stands in for engine and model manager, and its `tell` plays the manager's events.
 * Preferences and state are the real module-wide objects, so storage is replaced before each test,
 * while the state carries over from one test to the next.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { CATALOGUE_MANIFEST } from "../../../../shared/ai/local/catalogue-manifest";
import type { InstalledModel, LocalLlmCapabilities, ModelManagerEvent } from "../../../../shared/ai/local/ports";
import { onDevicePreferences } from "./preferences";
import { onDeviceModelEntry, registerOnDeviceModels } from "./register-models";
import { onDeviceState } from "./state";

const CAPABILITIES: LocalLlmCapabilities = {
  supported: true,
  engine: "llama.cpp",
  engineVersion: "1",
  totalMemoryBytes: 16 * 1024 ** 3,
  freeStorageBytes: 0,
  accelerators: ["metal"],
};
const installed = (id: string): InstalledModel => ({ id, sizeBytes: 1, source: "catalogue", verified: true });

beforeEach(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  // The preference is off in an empty store, and the list would then stay empty.
  onDevicePreferences.setEnabled(true);
});

function createDevice(capabilities: Partial<LocalLlmCapabilities> = {}) {
  // Does nothing until the registration subscribes; from then on `tell` reaches the registered
  // listener.
  let hear: (event: ModelManagerEvent) => void = () => {};
  const models = {
    listInstalled: vi.fn(async () => [installed("b"), installed("a")]),
    listCatalogue: async () => [{ id: "a", label: "Model A", tier: "compact", sizeBytes: 1, fit: "fits" }] as const,
    subscribe: (listener: typeof hear) => {
      hear = listener;
      return () => {};
    },
  };
  const llm = {
    getCapabilities: async () => ({ ...CAPABILITIES, ...capabilities }),
    generate: vi.fn(),
    countTokens: vi.fn(),
    unload: vi.fn(),
    setIdleUnloadMs: vi.fn(async () => {}),
  };
  return { llm, models, tell: (event: ModelManagerEvent) => hear(event) };
}

const ids = () => onDeviceState().models.map(({ id }) => id);

it("lists the installed models, and follows them and the preferences until it ends", async () => {
  const device = createDevice();
  const end = await registerOnDeviceModels(device);
  expect(onDeviceState().models.map(({ label }) => label)).toEqual(["b (on-device)", "Model A (on-device)"]);

  // The first event starts a listing at once, the second after that of the registration. The other
  // two events and the switch below fall into that run and share one rerun, which finds the
  // preference off and never asks the manager. Hence two calls.
  for (let times = 0; times < 3; times++) device.tell({ type: "installed-changed" });
  onDevicePreferences.setEnabled(false);
  await vi.waitFor(() => expect(ids()).toEqual([]));
  expect(device.models.listInstalled).toHaveBeenCalledTimes(2);
  onDevicePreferences.setEnabled(true);
  await vi.waitFor(() => expect(ids()).toEqual(["b", "a"]));

  // Turning the preference on was the third call, so this failing one is the fourth. The list from
  // before must survive it.
  device.models.listInstalled.mockRejectedValueOnce(new Error("away"));
  device.tell({ type: "installed-changed" });
  onDevicePreferences.setIdleUnloadMinutes(3);
  // Three minutes of 60,000 ms each, passed on without waiting for the listing under way.
  expect(device.llm.setIdleUnloadMs).toHaveBeenLastCalledWith(180_000);
  await vi.waitFor(() => expect(device.models.listInstalled).toHaveBeenCalledTimes(4));
  expect(ids()).toEqual(["b", "a"]);
  end();
  expect(onDeviceState()).toEqual({ engine: null, models: [] });
});

// Without an engine the registration returns before it touches the state, so the first row sees
// what the test above left on ending; the second row has the state emptied explicitly.
it.each([
  ["there is no engine", { ...createDevice(), llm: undefined }],
  ["the device can't run one", createDevice({ supported: false, reason: "unsupported-platform" })],
])("knows of no models where %s", async (_, device) => {
  await registerOnDeviceModels(device);
  expect(onDeviceState()).toEqual({ engine: null, models: [] });
});

// The cap of 2048 wins because it is lower than what fits. With one byte of memory the result is
// 4096, the default used when the fit comes out as 0.
it.each<[string, Partial<LocalLlmCapabilities>, number]>([
  ["what fits", {}, 32_768],
  ["a lower ceiling", { contextTokenCaps: { "qwen3-1.7b-q4km": 2048 } }, 2048],
  ["the usual size where it hardly fits", { totalMemoryBytes: 1 }, 4096],
])("gives a model %s as its context", (_, capabilities, contextTokens) => {
  const entry = onDeviceModelEntry(
    installed("qwen3-1.7b-q4km"),
    null,
    { ...CAPABILITIES, ...capabilities },
    CATALOGUE_MANIFEST,
  );
  expect(entry.contextTokens).toBe(contextTokens);
});
