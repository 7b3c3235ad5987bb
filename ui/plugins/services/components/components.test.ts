// @vitest-environment happy-dom
import { IDBFactory } from "fake-indexeddb";
import { afterEach, expect, it, vi } from "vitest";
import { askBeforeLeaving } from "../../../editor/kit/ask-before-leaving";
import type { PluginSearchViewOptions } from "../../../records/plugin-api/method-types";
import { noteText, openTestVault } from "../../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../../vault/data-layer/workspace-scope";
import { PluginStorage } from "../storage";
import { activateTestPlugin, createTestServices } from "../test-services";
import { checkSearchViewOptions } from "./search-view";

afterEach(() => installActiveDataLayer(null));

async function openComponents(permissions: readonly string[]) {
  const files = {
    "A.md": noteText("a", "Apple"),
    "B.md": noteText("b", "Banana"),
    "S.md": noteText("s", "Secret", "", "private: true\n"),
  };
  const { data } = await openTestVault(files, { personalVaultIdentity: "vault" });
  installActiveDataLayer(data);
  const { services, navigation } = createTestServices(new PluginStorage(new IDBFactory()));
  const container = document.body.appendChild(document.createElement("div"));
  const { methods, ...activation } = activateTestPlugin(services, { permissions });
  return { services, activation, methods, navigation, container };
}

/** False when something kept the press from what it does by itself. */
function press(element: Element, type: string): boolean {
  return element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }));
}

function pressAll(container: HTMLElement): void {
  for (const element of container.querySelectorAll("p *")) press(element, "mousedown");
}

const MARKDOWN = { markdown: "[[Banana]] [[Secret]]", sourceNoteId: "a", interactive: true };

it("draws a text whose links lead only to notes that the plug-in may know of", async () => {
  const { methods, navigation, container } = await openComponents(["ui.markdown.render", "workspace.navigate"]);
  const component = methods["components.markdown.mount"](container, MARKDOWN);
  await vi.waitFor(() => expect(container.textContent?.trim()).toBe("Banana Secret"));
  pressAll(container);
  await vi.waitFor(() => expect(navigation.openNote.mock.calls).toEqual([["b"]]));
  component.update({ markdown: "**Other**" });
  await vi.waitFor(() => expect(container.textContent?.trim()).toBe("Other"));
  component.destroy();
  expect(container.childElementCount).toBe(0);
});

it("leads nowhere for a plug-in that may not navigate, and draws nothing as if from a private note", async () => {
  const { methods, navigation, container } = await openComponents(["ui.markdown.render"]);
  const mount = methods["components.markdown.mount"];
  mount(container, MARKDOWN);
  await vi.waitFor(() => expect(container.textContent).toContain("Banana"));
  pressAll(container);
  await new Promise((resolve) => setTimeout(resolve));
  expect(navigation.openNote).not.toHaveBeenCalled();
  expect(() => mount(container, { ...MARKDOWN, sourceNoteId: "s" })).toThrow(
    "The Markdown source note is unavailable.",
  );
});

it("lets no press of a dead text lead out, with whichever button", async () => {
  const { methods, container } = await openComponents(["ui.markdown.render"]);
  methods["components.markdown.mount"](container, { ...MARKDOWN, markdown: "https://x.example/?words" });
  await vi.waitFor(() => expect(container.querySelector("a")).not.toBeNull());
  for (const type of ["click", "auxclick"]) expect(press(container.querySelector("a")!, type)).toBe(false);
});

it.each([
  [{ ...MARKDOWN, look: 1 }, "Markdown mount options are invalid."],
  [{ ...MARKDOWN, markdown: undefined }, "Markdown mount options are invalid."],
  [{ ...MARKDOWN, interactive: "yes" }, "Markdown interactive must be an explicit boolean."],
])("says what is wrong with the options for a text (%#)", async (options, message) => {
  const { methods, container } = await openComponents(["ui.markdown.render"]);
  const mount = methods["components.markdown.mount"];
  expect(() => mount(container, options as typeof MARKDOWN)).toThrow(message);
  expect(() => mount(null as never, MARKDOWN)).toThrow("Markdown needs an element to stand in.");
});

it.each([
  [{ noteId: "a", mode: "write" }, 'Note editor mode must be "edit" or "read".'],
  [{ noteId: "a", features: { toc: 1 } }, "Note editor feature flags are invalid."],
  [undefined, "Note editor mount options are invalid."],
])("says what is wrong with the options for an editor (%#)", async (options, message) => {
  const { methods, container } = await openComponents(["ui.editor.embed", "notes.read"]);
  const mounting = methods["components.noteEditor.mount"](container, options as { noteId: string });
  await expect(mounting).rejects.toThrow(message);
});

it("edits no private note in a plug-in's view", async () => {
  const { methods, container } = await openComponents(["ui.editor.embed", "notes.read"]);
  const mounting = methods["components.noteEditor.mount"](container, { noteId: "s" });
  await expect(mounting).rejects.toMatchObject({ code: "not-found" });
});

const SEARCH: PluginSearchViewOptions = {
  ...{ configuration: {}, resultsReadOnly: true, configurationReadOnly: true },
  ...{ allowMutations: false, allowCreate: false, configurationPersistence: "none" },
};
const editable = { configurationReadOnly: false, configurationPersistence: "callback" } as const;

it.each<[string, Partial<PluginSearchViewOptions>, string]>([
  ["changes in results that are only read", { allowMutations: true }, "cannot enable mutation"],
  ["new notes where nothing can change", { resultsReadOnly: false, allowCreate: true }, "requires mutations"],
  ["a search that changes and that nobody keeps", { configurationReadOnly: false }, "caller-owned callback"],
  ["a keeper without a function", editable, "caller-owned callback"],
  ["a keeper of what never changes", { onConfigurationChange: () => undefined }, "cannot own persistence"],
  ["pages without rows", { pageSize: 0 }, "pageSize must be between 1 and 200"],
])("refuses %s", (_, options, message) => {
  expect(() => checkSearchViewOptions(SEARCH)).not.toThrow();
  expect(() => checkSearchViewOptions({ ...SEARCH, ...options })).toThrow(message);
});

it("sends nothing to the web for code in a cage by the addresses of pictures, and of links only what somebody saw", async () => {
  const permissions = ["ui.markdown.render", "workspace.navigate"];
  const { services, activation, container } = await openComponents(permissions);
  const plugin = { ...activation.plugin, runtime: "live-sandboxed" } as const;
  const { methods } = services.open({ ...activation, plugin, caller: "live-view", preview: false });
  const markdown = "![Apple](https://a.example/?apple) [Pear](https://a.example/?pear)";
  methods["components.markdown.mount"]!(container, { ...MARKDOWN, markdown });
  await vi.waitFor(() => expect(container.textContent?.trim()).toBe("Apple Pear"));
  expect(container.querySelector("img")).toBeNull();
  const opened = vi.spyOn(window, "open").mockReturnValue(null);
  expect(press(container.querySelector("a:last-of-type")!, "click")).toBe(false);
  expect(opened).not.toHaveBeenCalled();
  const confirm = await vi.waitFor(() => {
    const dialog = document.querySelector('[role="dialog"]')!;
    expect(dialog.textContent).toContain("https://a.example/?pear");
    return dialog.querySelector<HTMLElement>('[data-testid="confirm-dialog-confirm"]')!;
  });
  confirm.click();
  await vi.waitFor(() => expect(opened).toHaveBeenCalledWith("https://a.example/?pear", "_blank", "noopener"));
});

it("asks before a link of a diagram leads out of a cage, too", async () => {
  const element = document.body.appendChild(document.createElement("div"));
  element.innerHTML = '<svg><a xlink:href="https://b.example/?words"><g></g></a></svg>';
  askBeforeLeaving(element, "A plugin");
  expect(press(element.querySelector("g")!, "click")).toBe(false);
  await vi.waitFor(() =>
    expect(document.body.textContent).toContain("learns what the address holds: https://b.example/?words"),
  );
});
