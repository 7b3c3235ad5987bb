import { afterEach, expect, it } from "vitest";
import { createNoteTypeRegistry } from "../note/types/registry";
import { installNoteTypeRegistry } from "../note/types/shared-registry";
import { DEFAULT_CONFIG } from "../records/search/search-config";
import { withSearchQuery } from "./query-columns";

let uninstall = () => {};
afterEach(() => uninstall());

it("has columns for what the notes of a type hold, until somebody arranges them", async () => {
  const registry = createNoteTypeRegistry({
    data: {
      getNoteTypeDefs: async () => ({ definitions: { book: { label: "Book", properties: [{ key: "pages" }] } } }),
    },
    customProperties: {
      invalidateDefsCache() {},
      getPropertyDefinitionsSnapshot: () => ({ pages: { type: "number" } }),
    },
    markPropertyDefinitionsChanged: () => 0,
  });
  await registry.ensureLoaded();
  uninstall = installNoteTypeRegistry(registry);
  const columnsOf = (config: typeof DEFAULT_CONFIG) => config.views[0]!.columns.map(({ key }) => key);
  const books = withSearchQuery(DEFAULT_CONFIG, "type:book tag:read");
  expect(columnsOf(books)).toEqual(["title", "pages", "tags", "updated"]);
  expect(columnsOf(withSearchQuery(books, "type:task"))).toEqual(["title", "tags", "updated"]);
  const [view] = books.views;
  const arranged = { ...books, views: [{ ...view!, columns: [{ key: "title" }] }] };
  expect(columnsOf(withSearchQuery(arranged, "type:task"))).toEqual(["title"]);
});
