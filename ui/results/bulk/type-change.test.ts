/*
 * Plans a change of type for twelve notes in a test vault, loads the registry again so that the
 * plan is out of date, and checks that applying it still gives each note the type.
 */
import { expect, it, onTestFinished } from "vitest";
import { createNoteTypeRegistry } from "../../note/types/registry";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { applyBulkTypeChange, planBulkTypeChange } from "./type-change";

it("changes all notes although the types are read anew after the plan was made", async () => {
  // Counts from 10 to 21, so each day has two digits without padding.
  const days = Array.from({ length: 12 }, (_, day) => `2026-12-${day + 10}`);
  const { data } = await openTestVault(Object.fromEntries(days.map((day) => [`${day}.md`, "Rain\n"])));
  onTestFinished(() => data.shutdown());
  const registry = createNoteTypeRegistry({
    data,
    customProperties: { invalidateDefsCache() {}, getPropertyDefinitionsSnapshot: () => ({}) },
    markPropertyDefinitionsChanged: () => 0,
  });
  onTestFinished(registry.subscribe(() => {}));
  const keys = data.listFiles().map(({ id }) => id);
  const plan = await planBulkTypeChange(keys, "journal", { data, registry });
  await registry.load();
  let before: Promise<unknown> = Promise.resolve();
  // Puts the commits in a queue: each starts when the one before has finished, although
  // `applyBulkTypeChange` calls for them together.
  const oneByOne: typeof data.commitNoteTypeChange = (...change) => {
    const own = before.then(() => data.commitNoteTypeChange(...change));
    before = own;
    return own;
  };
  await applyBulkTypeChange(plan, { data: { get: data.get, commitNoteTypeChange: oneByOne }, registry });
  expect(data.listFiles().map(({ type }) => type)).toEqual(days.map(() => "journal"));
});
