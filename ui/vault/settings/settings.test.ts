// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from "vitest";
import type { AppSettings, Patch } from "./app-settings";
import { preserveColourKeysOnMerge } from "./colour-keys";
import { getDefaults } from "./defaults";
import { styleFromProfile } from "./profiles";
import { SettingsStore } from "./settings-store";
import { applyShortcutOverridesEdit } from "./shortcut-overrides";
import { applySettingsStyle, styleDeclarations } from "./style-writer";

beforeEach(() => localStorage.clear());

function openStore(stored?: unknown, { isFull = false } = {}) {
  if (stored !== undefined) localStorage.setItem("quimbel-settings", JSON.stringify(stored));
  const steps: string[] = [];
  const store = new SettingsStore({
    store: {
      getItem: (key) => localStorage.getItem(key),
      setItem(key, value) {
        steps.push(`store ${key}`);
        if (isFull) throw new DOMException("Full", "QuotaExceededError");
        localStorage.setItem(key, value);
      },
    },
    applyStyle: () => steps.push("style"),
    announce: () => steps.push("event"),
  });
  store.onChange(() => steps.push("listener"));
  store.installMirrors({
    writeGeneral: () => steps.push("general mirror"),
    writeStyle: () => steps.push("style mirror"),
  });
  return { store, steps };
}

it("stores a change before anybody sees it, and tells the vault last", () => {
  const { store, steps } = openStore();
  expect(store.getSettings()).toEqual(getDefaults());
  expect(steps).toEqual([]);
  store.updateSettings({ general: { aiDefaultMode: "vault" } });
  expect(steps).toEqual(["store quimbel-settings", "style", "listener", "event", "general mirror"]);
  const defaults = getDefaults();
  expect(store.getSettings()).toEqual({ ...defaults, general: { ...defaults.general, aiDefaultMode: "vault" } });
  expect(openStore().store.getSettings()).toEqual(store.getSettings());
});

it("brings a change to the window and the vault also where the device has no room for it", () => {
  vi.spyOn(console, "warn").mockImplementationOnce(() => {});
  const { store, steps } = openStore(undefined, { isFull: true });
  store.updateSettings({ general: { aiDefaultMode: "vault" } });
  expect(steps).toEqual(["store quimbel-settings", "style", "listener", "event", "general mirror"]);
});

it.each<[string, Patch<AppSettings>, string[]]>([
  ["the history", { history: { retentionDays: 30 } }, []],
  ["what belongs to the screen", { style: { fontSize: "1rem" } }, []],
  ["a key nobody knows", { style: { sparkle: "1" } } as Patch<AppSettings>, []],
  ["a colour", { style: { dark: { colorBg: "#000" } } }, ["style mirror"]],
  ["links", { wikilinks: { autoUpdate: false } }, ["general mirror"]],
])("sends to the vault what belongs there: %s", (_, patch, expected) => {
  const { store, steps } = openStore();
  store.updateSettings(patch);
  expect(steps.filter((step) => step.endsWith("mirror"))).toEqual(expected);
});

it("reads whatever is stored, and never fails", () => {
  const { general, externalLinks, history, wikilinks } = openStore({
    history: { retentionDays: "soon", extra: 1 },
    general: { aiDefaultMode: "web", weekStart: "monday", searchTablePageSize: "1e9", inboxFolder: "../x", later: 1 },
    externalLinks: { allowedProtocols: ["Zotero://", "zotero", 3] },
    wikilinks: null,
  }).store.getSettings();
  const defaults = getDefaults();
  expect(history).toEqual(defaults.history);
  expect(general).toMatchObject({ aiDefaultMode: "", weekStart: "monday", searchTablePageSize: 500, later: 1 });
  expect(general.inboxFolder).toBe(defaults.general.inboxFolder);
  expect(externalLinks).toEqual({ allowedProtocols: ["zotero"], blockedProtocols: [] });
  expect(wikilinks).toEqual(defaults.wikilinks);
  expect(openStore([1]).store.getSettings()).toEqual(defaults);
  localStorage.setItem("quimbel-settings", "{");
  expect(openStore().store.getSettings()).toEqual(defaults);
});

it.each([
  ["switched off", { general: { readableLineWidth: false } }, null, "0"],
  ["a number", { general: { readableLineWidth: 60 } }, "false", "60"],
  ["only the key beside", { general: {} }, "false", "0"],
  ["already moved", { general: { readableLineWidth: false }, style: { readableLineWidth: "50" } }, "false", "50"],
])("takes over the old line width: %s", (_, stored, key, expected) => {
  if (key) localStorage.setItem("quimbel-readable-width", key);
  const { store } = openStore(stored);
  expect(store.getStyle().readableLineWidth).toBe(expected);
  expect(store.getGeneral()).not.toHaveProperty("readableLineWidth");
});

it("leaves lines as wide as their button made them, until another width is set", () => {
  const { store } = openStore();
  const choice = () => localStorage.getItem("quimbel-readable-width");
  store.getSettings();
  localStorage.setItem("quimbel-readable-width", "false");
  store.updateSettings({ general: { weekStart: "monday" } });
  expect(choice()).toBe("false");
  store.updateSettings({ style: { readableLineWidth: "50" } });
  expect(choice()).toBe("true");
  store.updateSettings({ style: { readableLineWidth: "0" } });
  localStorage.setItem("quimbel-readable-width", "true");
  store.updateSettings({ style: { fontSize: "1rem" } });
  expect(choice()).toBe("true");
  store.updateSettings({ style: { readableLineWidth: "40" } });
  store.updateSettings({ style: { readableLineWidth: "0" } });
  expect(choice()).toBe("false");
  store.updateSettings({ style: { readableLineWidth: "40" } });
  expect(choice()).toBe("true");
});

it.each([
  ["1.2rem", "1.2632"],
  ["19px", "1.25"],
  ["0.95rem", "1"],
  [".9rem", undefined],
  ["large", undefined],
])("scales the interface with a font size of %s", (fontSize, scale) => {
  const declarations = new Map(styleDeclarations({ ...getDefaults().style, fontSize }, "dark"));
  expect([declarations.get("--settings-font-size"), declarations.get("--settings-ui-scale")]).toEqual([
    fontSize,
    scale,
  ]);
});

it("takes sizes without a unit for pixels", () => {
  const style = { ...getDefaults().style, fontSize: "19", h1Size: "40", h2Size: "1.5rem", h1PaddingTop: "8 px" };
  const declarations = new Map(styleDeclarations(style, "dark"));
  const names = ["--settings-ui-scale", "--heading-1-size", "--heading-2-size", "--heading-1-padding-top"];
  expect(names.map((name) => declarations.get(name))).toEqual([
    "1.25",
    "max(0.7rem, 40px)",
    "max(0.7rem, 1.5rem)",
    "8px",
  ]);
});

it("dresses the page in the colours of its theme, and takes back what was unset", () => {
  const { style } = getDefaults();
  const mine = {
    ...style,
    readableLineWidth: "0",
    dark: { ...style.dark, colorBg: "#010101" },
    light: { ...style.light, colorBg: "#fefefe", h2Color: "red" },
  };
  const rule = () => (document.adoptedStyleSheets[0]!.cssRules[0] as CSSStyleRule).style;
  document.documentElement.setAttribute("data-theme", "light");
  applySettingsStyle(mine, document);
  expect(rule().getPropertyValue("--color-bg")).toBe("#fefefe");
  expect(rule().getPropertyValue("--heading-2-color")).toBe("red");
  expect(rule().getPropertyValue("--readable-line-width")).toBe("");
  document.documentElement.removeAttribute("data-theme");
  applySettingsStyle(mine, document);
  expect(rule().getPropertyValue("--color-bg")).toBe("#010101");
  expect(rule().getPropertyValue("--heading-2-color")).toBe("");
  expect(document.adoptedStyleSheets).toHaveLength(1);
});

it.each([
  [null, "Style profile must be a JSON object."],
  [{ kind: "other" }, "Not a Quimbel style profile."],
  [{ kind: "quimbel-style-profile" }, "Unsupported style profile version: unknown."],
  [{ kind: "quimbel-style-profile", version: 1, style: [] }, "Style profile is missing a style object."],
])("says why a file is no style profile: %j", (profile, message) => {
  expect(() => styleFromProfile(profile)).toThrow(message);
});

it("edits the shortcuts of a vault", () => {
  const encode = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
  const current = encode({ "new-note": "Alt+N", broken: "Alt+" });
  const { bytes, value } = applyShortcutOverridesEdit(current, {
    set: { "ask-ai": "Mod+\\", gone: "Alt+G", "close-tab": null },
    remove: ["gone"],
  });
  expect(new TextDecoder().decode(bytes)).toBe(
    '{\n  "ask-ai": "Mod+\\\\",\n  "close-tab": null,\n  "new-note": "Alt+N"\n}',
  );
  expect(Object.fromEntries(value)).toEqual({ "ask-ai": "Mod+\\", "close-tab": null, "new-note": "Alt+N" });
  expect(() => applyShortcutOverridesEdit(null, { set: { a: "Shift+Mod+K" } })).toThrow(
    'Invalid shortcut override for "a"',
  );
});

it("gives back the colours that an older version dropped", () => {
  const encode = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
  const earlier = encode({ home: { color: "#111", bg: "#222" }, work: { color: "#333" } });
  const next = encode({ home: { icon: "house" }, work: { color: "" } });
  const carried = JSON.parse(new TextDecoder().decode(preserveColourKeysOnMerge(earlier, next)));
  expect(carried).toEqual({ home: { icon: "house", color: "#111", bg: "#222" }, work: { color: "" } });
  const broken = new TextEncoder().encode("{");
  expect(preserveColourKeysOnMerge(earlier, broken)).toBe(broken);
  expect(preserveColourKeysOnMerge(broken, next)).toBe(next);
});

it("keeps what a listener adds or removes out of the running round", () => {
  const { store } = openStore();
  const late = vi.fn();
  const stop = store.onChange(() => {
    stop();
    store.onChange(late);
  });
  store.updateSettings({});
  expect(late).not.toHaveBeenCalled();
});
