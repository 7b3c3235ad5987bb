// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createNoteTypeRegistry } from "../../../ui/note/types/registry";
import { installNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import type { PageContext } from "../../../ui/shell/workspace-renderer/records/page-context";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../../ui/vault/data-layer/workspace-scope";
import { typesTab } from "./type-manager";

it("keeps the types that another device adds while it asks whether to delete one", async () => {
  const { data } = await openTestVault();
  const book = { label: "Book", properties: [] };
  const { sourceRevision } = await data.putNoteTypeDefs({ baseRevision: null, next: { book } });
  installActiveDataLayer(data);
  const registry = createNoteTypeRegistry({
    data,
    customProperties: { invalidateDefsCache() {}, getPropertyDefinitionsSnapshot: () => ({}) },
    markPropertyDefinitionsChanged: () => 0,
  });
  installNoteTypeRegistry(registry);
  const panel = document.body.appendChild(document.createElement("div"));
  const ctx = { navigate: vi.fn(), initialParams: {} } as unknown as PageContext;
  const page = { ctx, hasPage: () => true, openTab: vi.fn(), rebuild: vi.fn() };
  await typesTab.mount(panel, page, {});
  const press = (text: string) =>
    vi.waitFor(() => {
      const found = [...document.querySelectorAll("button")].filter((button) =>
        [button.textContent, button.getAttribute("aria-label")].includes(text),
      );
      found.at(-1)!.click();
    });
  await press("Actions for Book");
  await press("Delete");
  await vi.waitFor(() => expect(document.body.textContent).toContain("Delete Book?"));

  await data.putNoteTypeDefs({ baseRevision: sourceRevision, next: { book, film: { label: "Film", properties: [] } } });
  registry.refresh();
  await vi.waitFor(() => expect(panel.textContent).toContain("Film"));
  await press("Delete definition");
  await vi.waitFor(async () => expect(Object.keys((await data.getNoteTypeDefs()).definitions)).toEqual(["film"]));
});
