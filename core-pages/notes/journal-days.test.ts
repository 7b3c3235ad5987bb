// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { localDateKey } from "../../ui/records/routines/completion-inputs";
import { addDaysToDateKey } from "../../ui/records/routines/date-keys";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import { createJournalDays } from "./journal-days";

// The first assertion proves that the day starts empty. After that nothing calls the component
// directly, so each change has to reach it through the vault's change events, and the redraw must
// be done by the time create or delete_ resolves.
it("shows which days have an entry, also once another window has made or deleted one", async () => {
  const { data } = await openTestVault({});
  const [date, before] = [localDateKey(Date.now()), addDaysToDateKey(localDateKey(Date.now()), -1)];
  const noteId = await data.create("journal", { title: date, date }, "");
  const container = document.createElement("div");
  const days = createJournalDays(data, container, { noteId, date }, () => {});
  // Queried afresh each time, since a redraw may replace the elements. A day that isn't drawn
  // gives undefined and fails both expectations.
  const hasEntry = () => container.querySelector(`[data-date="${before}"]`)?.classList.contains("has-entry");
  expect(hasEntry()).toBe(false);
  const other = await data.create("journal", { title: before, date: before }, "");
  expect(hasEntry()).toBe(true);
  await data.delete_(other);
  expect(hasEntry()).toBe(false);
  days.destroy();
  await data.shutdown();
});
