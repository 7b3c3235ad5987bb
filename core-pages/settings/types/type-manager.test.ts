// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import type { NoteTypeDefinitions } from "../../../ui/note/types/note-type";
import { createNoteTypeRegistry } from "../../../ui/note/types/registry";
import { installNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import type { PageContext } from "../../../ui/records/workspace/page-context";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { typesTab } from "./type-manager";

/** The settings of a vault with one type. `store` changes the types as another device does. */
async function openTypes() {
  const { data } = await openTestVault();
  const book = { label: "Book", properties: [] };
  // The first write has no revision to build on, so the base is null; later writes go through
  // `store`, which asks for the current one.
  await data.putNoteTypeDefs({ baseRevision: null, next: { book } });
  onTestFinished(() => document.body.replaceChildren());
  const registry = createNoteTypeRegistry({
    data,
    customProperties: { invalidateDefsCache() {}, getPropertyDefinitionsSnapshot: () => ({}) },
    markPropertyDefinitionsChanged: () => 0,
  });
  // The tab fetches its registry from the shared place when it mounts, so this has to come first.
  installNoteTypeRegistry(registry);
  const panel = document.body.appendChild(document.createElement("div"));
  const ctx = { navigate: vi.fn(), initialParams: {} } as unknown as PageContext;
  const page = { ctx, data, hasPage: () => true, openTab: vi.fn(), rebuild: vi.fn() };
  await typesTab.mount(panel, page, {});
  // A button that isn't there yet makes the click throw, and `waitFor` tries again until it
  // appears. Of several matches the last in the document is pressed.
  const press = (text: string) =>
    vi.waitFor(() => {
      const found = [...document.querySelectorAll("button")].filter((button) =>
        [button.textContent, button.getAttribute("aria-label")].includes(text),
      );
      found.at(-1)!.click();
    });
  // Reads the revision just before writing, so that this write isn't itself a conflict. The
  // refresh then lets the open tab hear of it.
  const store = async (next: NoteTypeDefinitions) => {
    const { sourceRevision: baseRevision } = await data.getNoteTypeDefs();
    await data.putNoteTypeDefs({ baseRevision, next });
    registry.refresh();
  };
  return { data, panel, press, store, book };
}

/** Begins to call the type "Novel", and gives the field of that name, which is made anew with the editor. */
async function beginNovel(press: (text: string) => Promise<void>) {
  await press("Actions for Book");
  await press("Edit");
  const label = () => document.querySelector<HTMLInputElement>('[data-type-field="label"]')!;
  label().value = "Novel";
  // Setting `value` from a script fires no event, so the editor has to be told of the typing by
  // hand.
  label().dispatchEvent(new Event("input"));
  return label;
}

it("keeps the types that another device adds while it asks whether to delete one", async () => {
  const { data, panel, press, store, book } = await openTypes();
  await press("Actions for Book");
  await press("Delete");
  await vi.waitFor(() => expect(document.body.textContent).toContain("Delete Book?"));
  await store({ book, film: { label: "Film", properties: [] } });
  // Once Film is in the list, the tab holds newer types than when the question opened. The
  // deletion must build on those, or Film would be lost.
  await vi.waitFor(() => expect(panel.textContent).toContain("Film"));
  await press("Delete definition");
  await vi.waitFor(async () => expect(Object.keys((await data.getNoteTypeDefs()).definitions)).toEqual(["film"]));
});

it("keeps what was changed of a type that another device deletes meanwhile", async () => {
  const { data, press, store } = await openTypes();
  const label = await beginNovel(press);
  await store({});
  await vi.waitFor(() => expect(document.body.textContent).toContain("deleted elsewhere"));
  const before = label();
  // This save is refused, since the stored type no longer matches what the editor opened with.
  // Loading the change renews that basis, so the second save goes through and writes "book" again.
  await press("Save type");
  await press("Load the change");
  await vi.waitFor(() => expect(before.isConnected).toBe(false));
  await press("Save type");
  await vi.waitFor(async () => expect((await data.getNoteTypeDefs()).definitions["book"]?.label).toBe("Novel"));
});

it("joins what was changed of a type with what another device has changed of it meanwhile", async () => {
  const { data, press, store } = await openTypes();
  const label = await beginNovel(press);
  // Colour and properties change only here and the label only in the editor, so both sides can
  // survive. Nothing waits for the tab to follow: an unnoticed change is met by the revision check
  // instead, with the same question.
  await store({ book: { label: "Book", color: "#123456", properties: [{ key: "rating" }] } });
  const before = label();
  await press("Save type");
  await press("Load the change");
  await vi.waitFor(() => expect(before.isConnected).toBe(false));
  await press("Save type");
  await vi.waitFor(async () =>
    expect((await data.getNoteTypeDefs()).definitions["book"]).toMatchObject({
      label: "Novel",
      color: "#123456",
      properties: [{ key: "rating" }],
    }),
  );
});

it("keeps the button in place whose press ends the typing in a field", async () => {
  const { press } = await openTypes();
  await beginNovel(press);
  const save = document.querySelector('[data-type-action="save"]')!;
  const field = document.querySelector('[data-type-field="folderMode"]')!;
  // A browser sends `change` before the click that took the focus away. If the redraw replaced the
  // save button too, that click would be lost, so only the field may be new.
  field.dispatchEvent(new Event("change"));
  expect([field.isConnected, save.isConnected]).toEqual([false, true]);
});
