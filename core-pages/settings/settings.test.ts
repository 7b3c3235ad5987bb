// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { buildElement } from "../../ui/kit/build-element";
import { createSettingsRow, createSettingsSection } from "../../ui/kit/settings/controls";
import { describePickedNote } from "../../ui/plugins/settings/note-picker";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import { createChipList } from "../../ui/shell/settings/chip-list";
import { createColorInput } from "../../ui/shell/settings/color-input";
import { SETTINGS_TABS } from "../../ui/shell/settings/settings-tabs";
import { showShortcutDialog } from "../../ui/shell/shortcuts/shortcut-dialog";
import { ShortcutRegistry } from "../../ui/shell/shortcuts/shortcut-registry";
import { appSettings } from "../../ui/vault/settings/settings";
import { appearanceTab } from "./appearance-tab";
import { createDeepLinksSection } from "./deep-links";
import { keyboardTab } from "./keyboard-tab";
import { createRetentionRows } from "./maintenance";
import { mealsTab } from "./meals-tab";
import { formatFontSizeRem, parseFontSizeRem } from "./ranges";
import { buildSettingsSearchIndex } from "./search-index";
import { SettingsPage } from "./settings-page";
import type { MountedTab, SettingsTabContent } from "./tab";
import { templateSelectOptions } from "./template-options";

/**
 * The double cast lets two members stand for a whole page context; a tab that reads anything else
 * from it gets undefined.
 */
const context = { navigate: vi.fn(), initialParams: {} } as unknown as PageContext;

// The document and appSettings are shared by the tests here. Without this, a week start or a
// protocol list set in one test would still hold in the next.
afterEach(() => {
  document.body.replaceChildren();
  appSettings.resetAll();
});

it("finds tabs, titles and rows, and tells where each is", () => {
  const panel = buildElement("div", null, createSettingsRow("Alone", "", buildElement("input")));
  const outer = createSettingsSection(
    "Links",
    createSettingsRow("Follow", "When renamed", buildElement("input"), { keywords: "wiki" }),
  );
  // A section without a title adds no step to the path: Inner is expected under General and Links,
  // the titled section around it.
  const untitled = buildElement(
    "section",
    { class: "settings-section" },
    createSettingsRow("Inner", "", buildElement("input")),
  );
  outer.lastElementChild!.append(untitled);
  // Rows inside a hidden element must stay out of the index, so Secret is missing below.
  const hidden = buildElement("div", { hidden: true }, createSettingsRow("Secret", "", buildElement("input")));
  // The last row has no label, and nothing is expected for it either. Alone stands before the
  // section in the panel, yet the expected order puts the section entry ahead of the settings.
  panel.append(outer, hidden, createSettingsRow("", "", buildElement("input")));
  const entries = buildSettingsSearchIndex([{ id: "general", label: "General", groupLabel: "Application", panel }]);
  expect(entries.map(({ kind, label, path }) => [kind, label, ...path])).toEqual([
    ["tab", "General", "Application"],
    ["section", "Links", "General"],
    ["setting", "Alone", "General"],
    ["setting", "Follow", "General", "Links"],
    ["setting", "Inner", "General", "Links"],
  ]);
  expect(entries[3]).toMatchObject({ desc: "When renamed", keywords: "wiki", sectionId: "general" });
});

/** Tabs that are filled when the test says so. */
function openPage() {
  // Collects the mounts in the order in which the page starts them, so a test can settle them
  // later and in any order it likes.
  const mounts: {
    readonly id: string;
    finish(): MountedTab & { destroy: ReturnType<typeof vi.fn> };
    fail(error: Error): void;
  }[] = [];
  // The promise stays pending until finish or fail is called, which holds a tab in its loading
  // state for as long as a test needs.
  const content = (id: string): SettingsTabContent => ({
    mount: () =>
      new Promise((resolve, reject) => {
        mounts.push({
          id,
          fail: reject,
          finish() {
            // The page receives the very object that the test gets back, so the spy shows whether
            // the page has destroyed it.
            const mounted = { destroy: vi.fn() };
            resolve(mounted);
            return mounted;
          },
        });
      }),
  });
  const container = document.body.appendChild(buildElement("div"));
  // With controllable content under every tab id, no real tab is loaded, whichever one the page
  // opens.
  const contents = Object.fromEntries(SETTINGS_TABS.map(({ id }) => [id, content(id)]));
  const page = new SettingsPage(container, context, contents);
  return { page, mounts, container };
}

it("fills a tab once, and lets go of what arrives after the page has closed", async () => {
  const { page, mounts, container } = openPage();
  page.openTab("tags");
  page.openTab("general");
  page.openTab("tags");
  // The list follows the mounts and not the openTab calls: general comes before tags, though tags
  // was asked for first. Opening tags again while it is still loading adds no second mount.
  expect(mounts.map(({ id }) => id)).toEqual(["general", "tags"]);
  const early = mounts[0]!.finish();
  // One turn of the promise queue lets the page take in the finished tab before it closes.
  // Otherwise general would also count as arriving late, and the ordinary way of destroying a tab
  // would go untested.
  await Promise.resolve();
  page.destroy();
  // This tab resolves after the page has closed, so nobody would hold it any more. The page has to
  // destroy it on arrival, which happens in a later promise turn and is therefore waited for.
  const late = mounts[1]!.finish();
  await vi.waitFor(() => expect(late.destroy).toHaveBeenCalledOnce());
  expect(early.destroy).toHaveBeenCalledOnce();
  expect(container.childElementCount).toBe(0);
});

it("says what is missing when a tab can't be filled", async () => {
  // The failure is intended, so its warning is kept out of the test output.
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { page, mounts, container } = openPage();
  page.openTab("types");
  // The types mount is the last one started, hence the last in the list.
  mounts.at(-1)!.fail(new Error("The disk is gone."));
  // Title and message are joined without a space because textContent adds none between elements.
  await vi.waitFor(() => expect(container.textContent).toContain("Types unavailableThe disk is gone."));
  page.destroy();
});

it("shows what another device has set, once nobody fills in a field there", async () => {
  const general: SettingsTabContent = {
    followsSettings: true,
    mount: (panel) =>
      panel.replaceChildren(buildElement("input", { value: appSettings.getSettings().general.weekStart })),
  };
  const container = document.body.appendChild(buildElement("div"));
  const contents = Object.fromEntries(SETTINGS_TABS.map(({ id }) => [id, { mount() {} }]));
  const page = new SettingsPage(container, context, { ...contents, general });
  // Looks the field up anew at each call, since a fresh mount replaces the input and a kept
  // reference would point at the removed one.
  const field = () => container.querySelector<HTMLInputElement>(".settings-panel input")!;
  page.openTab("general");
  appSettings.updateSettings({ general: { weekStart: "sunday" } });
  await vi.waitFor(() => expect(field().value).toBe("sunday"));
  // A focused field with half-typed text stands for somebody at work; filling the tab again now
  // would throw that text away.
  field().focus();
  field().value = "Half a wo";
  appSettings.updateSettings({ general: { weekStart: "monday" } });
  // Waiting for a condition can't show that nothing happens, so a whole timer turn passes in which
  // a refresh could have run.
  await new Promise((resolve) => setTimeout(resolve));
  expect(field().value).toBe("Half a wo");
  // Opening the tab again brings the refresh that was held back, and the draft gives way to the
  // stored value.
  page.openTab("general");
  await vi.waitFor(() => expect(field().value).toBe("monday"));
  page.destroy();
});

it("adds to a list before what is fixed, and nothing twice", () => {
  const onChange = vi.fn();
  // The value "Other" counts as fixed although the fixed list spells it "other", so case makes no
  // difference there.
  const list = createChipList({ values: ["Milk", "Other"], fixed: ["other"], max: 3, onChange });
  const input = list.querySelector("input")!;
  const enter = (text: string) => {
    input.value = text;
    input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  };
  // "milk" is already there as "Milk"; a repeated entry must not even report a change.
  enter("milk");
  expect(onChange).not.toHaveBeenCalled();
  // The spaces are trimmed, and the new value goes before the fixed one: Milk, Eggs, Other.
  enter(" Eggs ");
  expect(onChange).toHaveBeenCalledWith(["Milk", "Eggs", "Other"]);
  // Whoever removes another one goes on typing, and whoever leaves means what is there.
  input.value = "Tea";
  // In a focusout event relatedTarget is the element that receives the focus, or null if none
  // does. That tells moving within the list from leaving it.
  const leaveFor = (relatedTarget: Element | null) =>
    input.dispatchEvent(new FocusEvent("focusout", { relatedTarget, bubbles: true }));
  // The focus goes to a button of the list itself, so "Tea" stays a draft and the count of calls
  // remains at one.
  leaveFor(list.querySelector("button"));
  expect(onChange).toHaveBeenCalledTimes(1);
  // Now the focus leaves the list, and the draft is added as if Enter had been pressed. Eggs is
  // missing from the result because the list reports a change without adopting it; the owner has
  // to hand the new values back through setValues.
  leaveFor(null);
  expect(onChange).toHaveBeenLastCalledWith(["Milk", "Tea", "Other"]);
  // Three values reach the maximum of 3, so the input is disabled. Two buttons for three values
  // means that the fixed one can't be removed.
  list.setValues(["Milk", "Eggs", "Other"]);
  expect(input.disabled).toBe(true);
  expect(list.querySelectorAll("button")).toHaveLength(2);
});

// The columns are the typed text, what gets written, and what the colour picker shows. The picker
// takes six digits without alpha, so #abc becomes #aabbcc by doubling digits, and #abcd shows the
// same while its fourth digit survives in the written value. A colour name is refused and leaves
// the fallback in place.
it.each([
  ["#abc", ["#abc"], "#aabbcc"],
  ["#abcd", ["#abcd"], "#aabbcc"],
  ["red", [], "#112233"],
  ["", [""], "#112233"],
])("takes the colour %s as it was typed", (typed, written, shown) => {
  const write = vi.fn();
  const group = createColorInput("", "#112233", write);
  const hex = group.querySelector<HTMLInputElement>(".settings-color-hex")!;
  hex.value = typed;
  hex.dispatchEvent(new Event("change"));
  // Flattening the calls checks their number along with their arguments: an empty list means that
  // nothing was written at all.
  expect(write.mock.calls.flat()).toEqual(written);
  expect(group.querySelector<HTMLInputElement>('[type="color"]')!.value).toBe(shown);
});

it("changes what was decided about links to other programs", () => {
  appSettings.updateSettings({ externalLinks: { allowedProtocols: ["ssh"], blockedProtocols: ["zotero"] } });
  const section = createDeepLinksSection();
  const press = (name: string) => section.querySelector<HTMLElement>(`[aria-label="${name}"]`)!.click();
  const lists = () => appSettings.getSettings().externalLinks;
  // Allowing moves zotero from the blocked list to the end of the allowed one.
  press("Allow zotero");
  expect(lists()).toEqual({ allowedProtocols: ["ssh", "zotero"], blockedProtocols: [] });
  press("Remove zotero");
  // It came with the vault.
  press("Allow ssh");
  // Blocking also takes ssh out of the allowed list, so it never stands in both.
  press("Block ssh");
  expect(lists()).toEqual({ allowedProtocols: [], blockedProtocols: ["ssh"] });
  press("Remove ssh");
  expect(lists()).toEqual({ allowedProtocols: [], blockedProtocols: [] });
  const input = section.querySelector<HTMLInputElement>('[aria-label="Deep link protocol"]')!;
  // Three kinds of refusal: a protocol that needs no permission, one that can't get any, and text
  // that is no protocol name. The answer appears in the status element.
  for (const [typed, answer] of [
    ["https", "Web links are always allowed"],
    ["javascript", "is always blocked"],
    ["?!", "Enter what stands before"],
  ] as const) {
    input.value = typed;
    input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
    expect(section.querySelector('[role="status"]')!.textContent).toContain(answer);
  }
  // None of the three refused entries has left a trace in the settings.
  expect(lists()).toEqual({ allowedProtocols: [], blockedProtocols: [] });
});

it("shows of the meal settings what holds, wherever it was changed", async () => {
  const panel = document.body.appendChild(buildElement("div"));
  const page = { ctx: context, data: null, hasPage: () => true, openTab: vi.fn(), rebuild: vi.fn() };
  const mounted = await mealsTab.mount(panel, page, {});
  const recipes = panel.querySelector<HTMLInputElement>('[data-setting-id="meals-recipeFolder"] input')!;
  // The second path climbs out of the vault. The field keeps it so that it can be corrected, while
  // the setting stays at Food/Recipes.
  for (const [typed, kept] of [
    ["Food/Recipes", "Food/Recipes"],
    ["../Elsewhere", "Food/Recipes"],
  ]) {
    recipes.value = typed!;
    recipes.dispatchEvent(new Event("change"));
    expect([recipes.value, appSettings.getSettings().mealPlanning.recipeFolder]).toEqual([typed, kept]);
  }
  expect(document.querySelector(".quimbel-toast-message")?.textContent).toContain("“../Elsewhere” lies outside");
  // The week start belongs to the general settings, not to the meal settings, yet the mounted
  // panel has to follow it. The day's name runs into the text beside it, hence "SundayChange".
  for (const weekStart of ["sunday", "monday"] as const) {
    appSettings.updateSettings({ general: { weekStart } });
    expect(panel.textContent).toContain(weekStart === "sunday" ? "SundayChange" : "MondayChange");
  }
  // Another device adds a staple while somebody is about to add one here.
  const staple = panel.querySelector<HTMLInputElement>('[data-setting-id="meals-staples"] input')!;
  // The draft is older than the update that brings Salt. Adding must start from the list as it is
  // now; starting from the one seen at mounting would store Pepper alone and lose Salt.
  staple.value = "Pepper";
  appSettings.updateSettings({ mealPlanning: { staples: ["Salt"] } });
  staple.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  expect(appSettings.getSettings().mealPlanning.staples).toEqual(["Salt", "Pepper"]);
  mounted?.destroy?.();
});

// Each row gives the setting's id, the visible choice, the path under which it is stored and the
// stored value. The font is matched in part, so the other families in its list may change.
it.each([
  ["code-font", "Typewriter", "style.codeFontFamily", expect.stringContaining("Courier New")],
  ["corners", "Square", "style.borderRadius", "0px"],
  ["canvas-arrow-path", "Straight", "general.canvasArrowPathStyle", "straight"],
])("keeps what is chosen among the looks: %s", async (id, choice, path, value) => {
  const panel = document.body.appendChild(buildElement("div"));
  const page = { ctx: context, data: null, hasPage: () => true, openTab: vi.fn(), rebuild: vi.fn() };
  const mounted = await appearanceTab.mount(panel, page, {});
  const select = panel.querySelector<HTMLSelectElement>(`[data-setting-id="${id}"] select`)!;
  // The option is found by its visible text, so the test needn't know the option values. Setting a
  // value from code fires no event, which is why change is dispatched by hand.
  select.value = [...select.options].find(({ text }) => text === choice)!.value;
  select.dispatchEvent(new Event("change"));
  expect(appSettings.getSettingByPath(path)).toEqual(value);
  mounted?.destroy?.();
});

it("keeps versions for as long as somebody wants", () => {
  const input = createRetentionRows({ data: null } as never)[0]!.querySelector("input")!;
  // The rows build on one another: the empty text and 0 are refused and put the field back to 365
  // from the first row, whereas 400 shows that a year is no upper limit.
  for (const [typed, days] of [
    ["365", 365],
    ["", 365],
    ["0", 365],
    ["400", 400],
  ] as const) {
    input.value = typed;
    input.dispatchEvent(new Event("change"));
    expect([input.value, appSettings.getSettingByPath("history.retentionDays")]).toEqual([String(days), days]);
  }
});

it("keeps a choice in sight whose note is gone", () => {
  const templates = [
    { id: "a", title: "A" },
    { id: "b", title: "B", targetType: "task" },
  ];
  // No template has the id "gone", so an extra option is added at the end to stand for it. B is
  // meant for tasks and is still offered for a note, with its target in the label.
  expect(templateSelectOptions("gone", templates, "note").map(({ label }) => label)).toEqual([
    "— None —",
    "A  (any)",
    "B  (for task)",
    "(missing template — was deleted?)",
  ]);
  expect(describePickedNote("gone", [])).toBe("Missing note — was it deleted?");
});

it("reads a font size back as it was stored", () => {
  // An empty value falls back to 0.95, 16px is read as 1 rem, and 1.1 survives being formatted and
  // parsed again.
  expect([parseFontSizeRem(""), parseFontSizeRem("16px"), parseFontSizeRem(formatFontSizeRem(1.1))]).toEqual([
    0.95, 1, 1.1,
  ]);
});

it("stays at the shortcut that one has changed or removed", async () => {
  const shortcutRegistry = new ShortcutRegistry();
  for (const id of ["one", "two"]) {
    shortcutRegistry.register({ id, label: id, source: "user", defaultCombo: id === "one" ? "Alt+1" : "Alt+2" });
  }
  // The keyboard tab takes its registry from these shared actions, so they must be in place before
  // it is mounted. Clearing works on the same registry, without any storage behind it.
  Object.assign(shellActions, {
    shortcutRegistry,
    shortcutsApi: { clear: async (id: string) => shortcutRegistry.assign(id, null) },
  });
  const panel = document.body.appendChild(buildElement("div"));
  const tab = await keyboardTab.mount(panel, {} as Parameters<typeof keyboardTab.mount>[1], {});
  const focused = () => (document.activeElement as HTMLElement).dataset.action;
  panel.querySelector<HTMLElement>('[data-action="two"]')!.focus();
  // The promise settles when the dialog closes, so it is awaited after the key presses; awaiting
  // it here would never end.
  const changed = showShortcutDialog({ registry: shortcutRegistry, actionId: "two" });
  // Keys go to whatever has the focus, which is how they reach the dialog while it is open.
  const press = (init: KeyboardEventInit) =>
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...init }));
  press({ key: "9", code: "Digit9", altKey: true });
  press({ key: "Enter", code: "Enter" });
  expect((await changed)?.combo).toBe("Alt+9");
  // The closed dialog gives the focus back to the row it was opened from.
  expect(focused()).toBe("two");

  const remove = panel.querySelector<HTMLElement>('[aria-label="Remove shortcut for two"]')!;
  remove.focus();
  remove.click();
  // There is no wait after the click: an async function runs up to its first await at once, so the
  // combo is already null. The focus has moved from the remove button to the row's own action.
  expect([focused(), shortcutRegistry.getCombo("two")]).toEqual(["two", null]);
  (tab as MountedTab).destroy?.();
  // The shared actions outlive this test and the clean-up after each test doesn't touch them.
  Object.assign(shellActions, { shortcutRegistry: undefined, shortcutsApi: undefined });
});
