/*
 * Checks how a model and its key are picked for a request, how a choice is saved and read back,
 * and which AI mode a session begins in. The modules under test run against a map in place of
 * localStorage and a plain object in place of the settings. Both must be in place before those
 * modules load, so they are imported dynamically after the mocks. Storage and settings start
 * afresh before each test, but the on-device state lives in its module, so a test that fills it
 * has to empty it again.
 */
import { afterAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { AiProvider, OnDeviceModelEntry } from "../../records/ai/providers";

const stored = new Map<string, string>();
vi.stubGlobal("localStorage", {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => stored.set(key, value),
  removeItem: (key: string) => stored.delete(key),
});
let settings: Record<string, string | boolean>;
// The mock is hoisted above the imports, yet its functions read `settings` only when called. That
// is why the fresh object from beforeEach reaches modules that were loaded long before.
vi.mock("../../vault/settings/settings", () => ({
  getSettings: () => ({ general: settings }),
  updateSettings: ({ general }: { general: object }) => Object.assign(settings, general),
}));
// Other test files may have loaded these modules with the real settings, and later ones want them so.
vi.resetModules();
afterAll(() => void vi.resetModules());
/**
 * These imports follow one reset and so share one set of module instances: what setOnDeviceState
 * stores below is what the model choice looks up.
 */
const choice = await import("./model-choice");
const { getAiDefaultMode, rememberAiWebOnly, setAiDefaultMode } = await import("./default-mode");
const { onDevicePreferences } = await import("./on-device/preferences");
const { onModelSelectionChange } = await import("./selection-changes");
const { setOnDeviceState } = await import("./on-device/state");

/**
 * Serves three ends: the base that each made-up model overrides, the list of names for EVERYTHING,
 * and the type of the overrides.
 */
const NOTHING = {
  supportsTools: false,
  supportsVision: false,
  supportsWebResearch: false,
  supportsWebResearchWithTools: false,
  supportsConstrainedOutput: false,
};
const EVERYTHING = Object.fromEntries(Object.keys(NOTHING).map((name) => [name, true])) as typeof NOTHING;

/**
 * The first model listed becomes the default, and only the id "local" makes a provider the
 * device's own.
 */
function provider(id: string, models: Record<string, Partial<typeof NOTHING>>): AiProvider {
  const entries = Object.entries(models).map(([name, can]) => ({ id: name, label: name, ...NOTHING, ...can }));
  return { id, label: id, models: entries, defaultModel: entries[0]?.id ?? "", isLocal: id === "local" };
}

/**
 * The default a1 can't read images, so a request for vision has to pass over it to a2.
 */
const A = provider("a", { a1: { supportsTools: true }, a2: { supportsTools: true, supportsVision: true } });
const B = provider("b", { b1: { supportsTools: true } });
const LOCAL = provider("local", { small: { supportsConstrainedOutput: true } });
const keys = (...names: string[]) => ({
  readApiKey: (name: string) => (names.includes(name) ? `key-${name}` : null),
});

beforeEach(() => {
  stored.clear();
  // This pair differs from the default selection, so it counts as chosen even though aiModelChosen
  // is not set.
  settings = { aiProvider: "anthropic", aiModel: "claude-haiku-4-5", aiDefaultMode: "" };
});

describe("choosing a provider", () => {
  const providers = [LOCAL, A, B];
  // The device is first in the list, yet without being preferred it comes after the providers with
  // keys. No requirements are given, so the model stays undefined in each row.
  it.each([
    ["the preferred one with a key", { preferredProviderId: "b", ...keys("a", "b") }, "b", "key-b"],
    ["another one with a key", { preferredProviderId: "b", ...keys("a") }, "a", "key-a"],
    ["the device when nobody has a key", { preferredProviderId: "b", ...keys() }, "local", null],
    ["the device when it is preferred", { preferredProviderId: "local", ...keys("a", "b") }, "local", null],
  ])("takes %s", (_, options, id, apiKey) => {
    const chosen = choice.chooseProviderModel({ providers, ...options });
    expect([chosen.provider?.id, chosen.apiKey, chosen.model]).toEqual([id, apiKey, undefined]);
  });

  it("takes a model that can do what is needed, and says so when none can", () => {
    const choose = (options: object) => choice.chooseProviderModel({ providers, ...keys("b"), ...options });
    expect(choose({ requires: ["tools"] })).toMatchObject({ provider: B, model: "b1", apiKey: "key-b" });
    // Only a2 reads images, and A has no key. B's key doesn't help, as B has no suitable model, so
    // A comes back with a null key rather than an error.
    expect(choose({ requires: ["vision"] })).toMatchObject({ provider: A, model: "a2", apiKey: null });
    // Some model has tools but none has webResearch, so the first requirement that no model meets
    // is named, not simply the first one asked for.
    expect(choose({ requires: ["tools", "webResearch"] })).toMatchObject({
      provider: null,
      missingCapability: "webResearch",
    });
    expect(choose({ localOnly: true })).toMatchObject({ provider: LOCAL, model: "small", apiKey: null });
    // The vision of a2 doesn't count here, because a local request looks at the device's models
    // alone.
    expect(choose({ localOnly: true, requires: ["vision"] })).toMatchObject({ missingCapability: "vision" });
    expect(choose({ localOnly: true, providers: [A] }).error).toBe("No on-device model is available.");
  });
});

describe("the selected model", () => {
  // Only the third row holds the default pair with no mark of a choice, so only there may another
  // provider's key decide. In the last row the provider is known but its model isn't, so the
  // provider's own default steps in.
  it.each([
    ["stays without any key", "claude-haiku-4-5", [], ["anthropic", "claude-haiku-4-5", null]],
    ["gives way to no other company", "claude-haiku-4-5", ["openai"], ["anthropic", "claude-haiku-4-5", null]],
    ["gives way where nobody has chosen it", "claude-sonnet-4-5", ["openai"], ["openai", "gpt-5.1", "key-openai"]],
    ["is the default where it is gone", "claude-1", ["anthropic"], ["anthropic", "claude-sonnet-4-5", "key-anthropic"]],
  ])("%s", (_, model, withKeys, expected) => {
    settings["aiModel"] = model;
    const { provider, model: resolved, apiKey } = choice.resolveSelectedModel(keys(...withKeys));
    expect([provider, resolved, apiKey]).toEqual(expected);
  });

  it("is the default for good once somebody has chosen that", () => {
    settings["aiModel"] = "claude-sonnet-4-5";
    expect(choice.readChosenModel()).toBeNull();
    // Saves the very same pair as before; only aiModelChosen changes, and from then on OpenAI's
    // key no longer draws the request away.
    choice.saveModelSelection({ provider: "anthropic", model: "claude-sonnet-4-5" });
    expect(choice.resolveSelectedModel(keys("openai"))).toMatchObject({ provider: "anthropic", apiKey: null });
  });

  it("never gives way to a provider's where it is one of this device", () => {
    const resolve = (model: string) =>
      choice.resolveSelectedModel({ selection: { provider: "local", model }, providers: [A, LOCAL], ...keys("a") });
    expect(resolve("small")).toEqual({ provider: "local", model: "small", apiKey: null });
    // A missing model on the device gives an empty name instead of falling back to A, although A
    // has a key.
    expect(resolve("deleted")).toEqual({ provider: "local", model: "", apiKey: null });
  });

  it("is saved when it is known, and apart from the one on the device", () => {
    const heard = vi.fn();
    onModelSelectionChange(heard);
    // An unknown model returns before anything is written or announced, which is why the listener
    // hears of one change and not two.
    choice.saveModelSelection({ provider: "openai", model: "gpt-0" });
    choice.saveModelSelection({ provider: "openai", model: "gpt-5-mini" });
    expect(choice.readModelSelection()).toEqual({ provider: "openai", model: "gpt-5-mini" });
    expect(heard).toHaveBeenCalledTimes(1);

    const model: OnDeviceModelEntry = {
      id: "tiny",
      label: "Tiny",
      ...EVERYTHING,
      sizeBytes: 1,
      verified: true,
      contextTokens: 2048,
    };
    // Saving looks the model up first, so "tiny" has to be installed before it can be chosen.
    setOnDeviceState({ models: [model] });
    choice.saveModelSelection({ provider: "local", model: "tiny" });
    expect(onDevicePreferences.modelChoice).toBe("tiny");
    expect(choice.readModelSelection().provider).toBe("openai");
    onDevicePreferences.recordUse("tiny", 5);
    onDevicePreferences.forget("tiny");
    expect([onDevicePreferences.modelChoice, onDevicePreferences.lastUsed("tiny")]).toEqual([null, null]);
    // beforeEach doesn't reset this state, so the model would otherwise still be listed in later
    // tests.
    setOnDeviceState({ models: [] });
  });
});

it("begins in the mode of the settings, or as the switch was left", () => {
  expect(getAiDefaultMode()).toBe("vault");
  rememberAiWebOnly(true);
  expect(getAiDefaultMode()).toBe("web-only");
  // "both" is answered with false and "vault" with true; the read that follows shows that "vault"
  // replaces the web-only mode remembered above.
  expect([setAiDefaultMode("both"), setAiDefaultMode("vault")]).toEqual([false, true]);
  expect(getAiDefaultMode()).toBe("vault");
});

it("tells when a preference of on-device models changes, and keeps the delay within reach of the engine", () => {
  const heard: string[] = [];
  const stop = onDevicePreferences.onChange((name) => heard.push(name));
  onDevicePreferences.setEnabled(false);
  // A billion minutes is cut to 1440, one day: 1440 * 60,000 = 86,400,000 ms.
  onDevicePreferences.setIdleUnloadMinutes(1e9);
  stop();
  onDevicePreferences.setEnabled(true);
  expect(heard).toEqual(["enabled", "idleUnloadMinutes"]);
  expect(onDevicePreferences.idleUnloadMs).toBe(86_400_000);
});
