// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createLiveUiRenderer } from "./renderer";
import type { LiveUiNode } from "./ui-records";
import { ViewPlaceMemory } from "./view-place";

/**
 * Draws into a fresh container. The default memory is made anew at each call, so two renderers
 * share what was entered only if a test hands both the same one. One mock serves both components,
 * so its count covers them together.
 */
function open(memory = ViewPlaceMemory.of({}, "shelf")) {
  const container = document.body.appendChild(document.createElement("div"));
  const onAction = vi.fn();
  const mount = vi.fn(() => ({ destroy: vi.fn(), update: () => undefined }));
  const renderer = createLiveUiRenderer({
    ...{ container, pluginId: "shelf", instanceId: "view", memory, onAction, onFailure: () => undefined },
    components: { "components.searchView.mount": mount, "components.markdown.mount": mount },
  });
  const show = (...children: LiveUiNode[]) =>
    renderer.setView({ version: 1, root: { id: "root", type: "stack", children } });
  const node = (id: string) => container.querySelector<HTMLElement>(`[data-live-ui-node-id="${id}"]`)!;
  return { container, renderer, show, node, onAction, mount };
}

const text = (id: string, words: string): LiveUiNode => ({ id, type: "text", text: words });

it("changes one text among a thousand nodes, and nothing else", async () => {
  const { container, show } = open();
  const nodes = Array.from({ length: 999 }, (_, at) => text(`n${at}`, `${at}`));
  show(...nodes);
  const seen: MutationRecord[] = [];
  const observer = new MutationObserver((records) => void seen.push(...records));
  observer.observe(container, { subtree: true, childList: true, attributes: true, characterData: true });
  show(...nodes.map((each) => (each.id === "n500" ? text("n500", "changed") : each)));
  // Observers report in a microtask and nothing here awaits, so the pending records have to be
  // taken by hand.
  seen.push(...observer.takeRecords());
  // A bare text node has no dataset and would throw here, so the change has to be one of the
  // element itself.
  const places = new Set(seen.map(({ target }) => (target as HTMLElement).dataset["liveUiNodeId"]));
  expect([...places]).toEqual(["n500"]);
});

it("keeps elements by their ids, and what stands in them", () => {
  const { show, node, mount } = open();
  const search: LiveUiNode = { id: "s", type: "search", query: "type:task" };
  show(text("a", "A"), search, text("b", "B"));
  const before = [node("a"), node("s"), node("b")];
  // "a" goes, while "s" and "b" swap places: both stay the same elements, and the search isn't
  // mounted a second time.
  show(text("b", "B"), search);
  expect([node("a"), node("s"), node("b")]).toEqual([null, before[1], before[2]]);
  expect([node("b").textContent, mount.mock.calls.length]).toEqual(["B", 1]);
  show({ id: "b", type: "heading", text: "B" });
  expect(node("b")).not.toBe(before[2]);
});

it("refuses a view that keeps to no rule, and leaves the one that is shown", () => {
  const { show, node } = open();
  show(text("a", "A"));
  // The first "a" would be valid alone, yet its "B" must not appear: a refused view leaves nothing
  // of itself behind.
  expect(() => show(text("a", "B"), text("a", "C"))).toThrow("there twice");
  expect(() => show({ id: "x", type: "iframe", src: "https://example.org" } as never)).toThrow("Unknown live UI node");
  expect(node("a").textContent).toBe("A");
});

it("keeps what is being typed into a form until it has been sent", () => {
  const { renderer, show, node, onAction } = open();
  const form = (loading = false): LiveUiNode => ({
    ...{ id: "f", type: "form", action: "add", loading },
    fields: [
      { id: "what", type: "text", label: "What" },
      { id: "much", type: "number", label: "How much", min: 1 },
    ],
  });
  const field = (id: string) => node("f").querySelector<HTMLInputElement>(`[name="${id}"]`)!;
  // A dispatched event skips the browser's own validation, so the renderer's check of the values
  // has to answer.
  const send = () => node("f").dispatchEvent(new Event("submit", { cancelable: true }));
  show(form());
  field("what").value = "Pears";
  field("what").focus();
  field("what").setSelectionRange(2, 3);
  show(form(true));
  expect(field("what").value).toBe("Pears");
  expect([field("what").selectionStart, field("what").selectionEnd]).toEqual([2, 3]);
  show(form());
  // Without this field the form is refused and nothing is sent. "Pears" therefore counts as unsent
  // and outlives the two redraws below, which also bring the field back.
  field("much").remove();
  send();
  expect([onAction.mock.calls.length, node("f").querySelector('[role="alert"]')?.textContent]).toEqual([
    0,
    "The form values are invalid.",
  ]);
  show(form(true));
  show(form());
  field("much").value = "2";
  send();
  expect(onAction.mock.lastCall?.[0]).toMatchObject({ kind: "form-submit", values: { what: "Pears", much: 2 } });
  expect(node("f").querySelector('[role="alert"]')).toBeNull();
  show(form());
  expect(field("what").value).toBe("");

  field("what").value = "Plums";
  field("what").focus();
  send();
  // Typed after sending: the field holds "PlumsAp" with the caret at 7. The redraw takes off the
  // five characters that were sent, which leaves "Ap" and the caret at 2.
  field("what").value += "Ap";
  field("what").setSelectionRange(7, 7);
  show(form());
  expect([field("what").value, field("what").selectionStart]).toEqual(["Ap", 2]);

  field("what").value = "Figs";
  send();
  // LivePlugin calls this when an action has failed: what was sent then stays in the form instead
  // of being cleared.
  renderer.keepEntered();
  show(form(true));
  expect(field("what").value).toBe("Figs");
});

it("takes what was entered along into the next version of its plug-in, wherever that stands already", () => {
  const memory = ViewPlaceMemory.of({}, "shelf");
  const form = (...ids: readonly string[]): LiveUiNode => ({
    ...{ id: "f", type: "form", action: "add" },
    fields: ids.map((id) => ({ id, type: "text", label: id, value: `${id}…` })),
  });
  const old = open(memory);
  old.show(form("what", "where"));
  const fieldOf = ({ node }: typeof old, id: string) => node("f").querySelector<HTMLInputElement>(`[name="${id}"]`)!;
  fieldOf(old, "what").value = "Pears";
  fieldOf(old, "what").focus();
  fieldOf(old, "what").setSelectionRange(1, 2);
  const beside = open(memory);
  // Both versions stand at once, with their fields in a different order. Destroying the old one
  // hands over value, focus and selection by field id; "where" was never touched and keeps its
  // default.
  beside.show(form("where", "what"));
  old.renderer.destroy();
  const field = fieldOf(beside, "what");
  expect([field.value, fieldOf(beside, "where").value, document.activeElement]).toEqual(["Pears", "where…", field]);
  expect([field.selectionStart, field.selectionEnd]).toEqual([1, 2]);

  beside.renderer.destroy();
  const after = open(memory);
  // This view has no form to take the entry, so the memory has to hold it until one with that
  // field is drawn.
  after.show(text("a", "Loading"));
  after.show(form("what"));
  expect(fieldOf(after, "what").value).toBe("Pears");
});
