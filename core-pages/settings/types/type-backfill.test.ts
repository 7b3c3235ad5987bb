// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { getNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import { installVaultSchema } from "../../../ui/shell/vault-schema";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { runTypeBackfill } from "./type-backfill";

// Each note has a property of its own that the definitions file doesn't name, so the known
// properties can change while the run goes on.
it("gives all files of another program the missing properties, also while theirs become known", async () => {
  const books = ["Amok", "Emil", "Momo"].map((title) => [`${title}.md`, `---\ntype: book\nshelf ${title}: 3\n---\n`]);
  const { data } = await openTestVault({
    ...Object.fromEntries(books),
    ".quimbel/property-defs.json": '{"pages":{"type":"number"}}',
    ".quimbel/note-types.json": '{"book":{"label":"Book","properties":[{"key":"pages"}]}}',
  });
  // Vitest calls these in reverse order: the subscription ends first, and the data layer shuts
  // down last.
  onTestFinished(() => data.shutdown());
  onTestFinished(installVaultSchema(data));
  const registry = getNoteTypeRegistry();
  onTestFinished(registry.subscribe(() => {}));
  await registry.settle();
  const said: string[] = [];
  // Not awaited yet, since the run waits for the dialog that is answered below.
  const run = runTypeBackfill("book", {
    data,
    labelOf: (type) => type,
    say: (text) => void said.push(text),
    isDestroyed: () => false,
    onCommitted: async () => {},
  });
  // The dialog comes only after the planning. Until then no button is found, the click throws, and
  // waitFor tries again.
  await vi.waitFor(() => {
    const buttons = [...document.querySelectorAll("button")];
    buttons.find(({ textContent }) => textContent === "Add missing properties")!.click();
  });
  await run;
  expect(said.at(-1)).toBe("Added to 3 notes.");
});
