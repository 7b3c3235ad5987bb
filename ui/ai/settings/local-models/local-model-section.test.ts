// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from "vitest";
import type {
  CatalogueModel,
  InstalledModel,
  LocalLlmCapabilities,
  LocalModelManagerPort,
  ModelManagerEvent,
} from "../../../../shared/ai/local/ports";
import { OnDevicePreferences } from "../../selected-model/on-device/preferences";
import { LocalModelSection } from "./local-model-section";
import { downloadStatus } from "./model-texts";

const GB = 1024 ** 3;
/**
 * With a 1 GB model marked as the default and a 3 GB one that doesn't fit, the small model is the
 * only one that can be recommended.
 */
const small: CatalogueModel = { id: "s", label: "Small", tier: "compact", sizeBytes: GB, fit: "default" };
const large: CatalogueModel = { id: "l", label: "Large", tier: "standard", sizeBytes: 3 * GB, fit: "no-fit" };

beforeEach(() => document.body.replaceChildren());

/**
 * Builds a section on stubbed ports and returns the means to act on it. Every call has its own
 * stubs and its own preferences, so a test can open two sections in turn without one's stored
 * settings reaching the other.
 */
async function open(options: {
  readonly catalogue?: readonly CatalogueModel[];
  readonly installed?: readonly InstalledModel[];
  readonly enabled?: boolean;
  readonly capabilities?: Partial<LocalLlmCapabilities>;
  /** Of the first look at the device. */
  readonly failure?: Error;
}) {
  const { catalogue = [small, large], installed = [], enabled = true } = options;
  // Replaced when the section subscribes in its constructor. The returned tell looks it up at each
  // call, so events reach that listener and not this placeholder.
  let hear: (event: ModelManagerEvent) => void = () => {};
  const done = () => vi.fn(async (_id: string) => {});
  const models = {
    listCatalogue: async () => catalogue,
    listInstalled: async () => installed,
    ...{ install: done(), pause: done(), resume: done(), cancel: done(), remove: done(), verify: done() },
    subscribe: (listener: typeof hear) => {
      hear = listener;
      return () => {};
    },
  } satisfies LocalModelManagerPort;
  const stored = new Map<string, string>();
  const store = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  const preferences = new OnDevicePreferences(() => store);
  preferences.setEnabled(enabled);
  const device = { engine: "", engineVersion: "", totalMemoryBytes: 16 * GB, accelerators: ["metal"] };
  // The test's own values are spread last and so win over the defaults. With 9 GB free there is
  // room for either model unless a test says otherwise.
  const capabilities = { supported: true, ...device, freeStorageBytes: 9 * GB, ...options.capabilities };
  const getCapabilities = vi.fn(async () => capabilities);
  // Only the first call fails. The next one gets the normal answer, which lets a test see a retry
  // succeed.
  if (options.failure) getCapabilities.mockRejectedValueOnce(options.failure);
  const section = new LocalModelSection({ models, preferences, llm: { getCapabilities } });
  document.body.append(section.element);
  // The section loads in its constructor without handing out a promise. A timer runs after the
  // pending promise steps, and as the stubs answer at once, loading is over by then.
  await new Promise((resolve) => setTimeout(resolve));
  const find = (name: string) =>
    [...document.querySelectorAll("button")].find(
      (button) => (button.getAttribute("aria-label") ?? button.textContent) === name,
    );
  const press = async (name: string) => {
    find(name)!.click();
    await new Promise((resolve) => setTimeout(resolve));
  };
  const toggle = async () => {
    section.element.querySelector<HTMLInputElement>('[role="switch"]')!.click();
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { section, models, preferences, find, press, toggle, tell: (event: ModelManagerEvent) => hear(event) };
}

it.each([
  ["no model can run", { capabilities: { supported: false } }],
  ["there is none to be had", { catalogue: [] }],
])("says nothing where %s", async (_, options) => {
  // The two cases leave the loading at different points: the first before the models are listed,
  // the second after an empty list has come back. Both must leave the element without children.
  expect((await open(options)).section.element.childElementCount).toBe(0);
});

it("says why the models can't be listed, and lists them at the next try", async () => {
  const { section, press, find } = await open({ failure: new Error("The engine is gone.") });
  expect(section.element.textContent).toContain("could not be listed: The engine is gone.");
  await press("Try again");
  expect([section.element.childElementCount, find("Try again"), find("Download Small")?.disabled]).toEqual([
    ...[1, undefined, false],
  ]);
});

it("follows a download without taking away the button that somebody is about to press", async () => {
  const { section, tell, find } = await open({ catalogue: [{ ...small, state: "downloading" }, large] });
  const pause = find("Pause Small")!;
  pause.focus();
  // The state is the same as before, so the card is updated in place. Comparing the button itself
  // below proves that it wasn't rebuilt: 0.25 GB of 1 GB gives 25% and 256.0 MB.
  tell({ type: "state", modelId: "s", state: "downloading", bytesDownloaded: GB / 4 });
  expect([find("Pause Small"), section.element.textContent]).toEqual([
    pause,
    expect.stringContaining("Downloading 25% (256.0 MB of 1.0 GB)"),
  ]);
  // The wait of 1500 ms is shown as 2 s, in whole seconds.
  tell({ type: "state", modelId: "s", state: "downloading", bytesDownloaded: GB / 4, retryInMs: 1500 });
  expect(section.element.textContent).toContain("Connection lost. Trying again in 2 s…");
  // A new state rebuilds the list, and the focused "Pause Small" is gone. The focus must move to a
  // button of the same model, not be lost.
  tell({ type: "state", modelId: "s", state: "paused", bytesDownloaded: GB / 4 });
  expect(document.activeElement).toBe(find("Resume Small"));
  expect(find("Not enough memory")!.disabled).toBe(true);
});

it("offers the recommended model, and only what there is room for", async () => {
  const { toggle, press, models, preferences } = await open({ enabled: false });
  await toggle();
  // Opening the dialog alone must not turn the feature on; only the answer does.
  expect(preferences.enabled).toBe(false);
  await press("Download");
  expect([preferences.enabled, models.install.mock.calls]).toEqual([true, [["s"]]]);

  // Exactly 1 GB is free for a 1 GB model. That isn't enough, as the dialog asks for 1.5 GB, so
  // the download must be blocked.
  const full = await open({ enabled: false, capabilities: { freeStorageBytes: GB } });
  await full.toggle();
  expect(document.querySelector('[role="alert"]')!.textContent).toContain("Free at least 1.5 GB");
  expect(full.find("Download")!.disabled).toBe(true);
  await full.press("Cancel");
  expect(full.preferences.enabled).toBe(false);
});

it("is turned off with or without its models", async () => {
  const installed = [{ id: "s", sizeBytes: GB, source: "catalogue", verified: true }] as const;
  const { section, toggle, press, models, preferences } = await open({
    catalogue: [
      { ...small, state: "installed" },
      { ...large, state: "paused" },
    ],
    installed,
  });
  await toggle();
  await press("Cancel");
  expect(preferences.enabled).toBe(true);
  await toggle();
  await press("Keep model");
  expect(section.element.textContent).toContain("A downloaded model (1.0 GB) is kept on this device");
  // The first toggle turns the feature on again without a dialog, because a model is still
  // installed. The second turns it off and asks once more.
  await toggle();
  await toggle();
  // One download that can't be cancelled must not keep the installed model from being deleted, so
  // both calls are expected below.
  models.cancel.mockRejectedValueOnce(new Error("internal"));
  await press("Also delete downloaded model (1.0 GB)");
  expect([models.cancel.mock.calls, models.remove.mock.calls]).toEqual([[["l"]], [["s"]]]);
});

it.each<[Partial<CatalogueModel>, string]>([
  [{ state: "queued" }, "Waiting to start…"],
  [{ state: "paused", bytesDownloaded: GB * 0.999 }, "Paused at 99%"],
  [{ state: "verifying" }, "Checking the file…"],
  [{ state: "failed" }, "Failed. The download did not finish."],
  [{ state: "failed", errorCode: "insufficient-storage" }, "Failed. There is not enough free disk space."],
])("says of %j: %s", (model, text) => {
  expect(downloadStatus({ ...small, ...model })).toBe(text);
});
