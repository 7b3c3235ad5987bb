// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { VaultChange } from "../../vault/index/changes";
import { vaultWith } from "../kit/test-editor";
import { createTodayJournalFooter } from "./today-journal-footer";

// Months count from zero, so 4 is May. The clock starts one second before midnight on the day of
// the journal entry.
beforeEach(() => vi.useFakeTimers({ now: new Date(2026, 4, 1, 23, 59, 59) }));
afterEach(() => vi.useRealTimers());

/**
 * Builds a footer over a source in memory and hands out what a test needs to change the template,
 * report changes and count the draws.
 */
function openFooter() {
  const container = document.createElement("div");
  let hearChanges: (changes: VaultChange[]) => void = () => {};
  // The source returns this very object, so a test that alters it changes what the next draw
  // reads.
  const template = { type: "note", date: null, customProperties: { template: true } as Record<string, unknown> };
  // Called once for each draw that gets as far as the text, which makes its call count the number
  // of draws.
  const applyTemplate = vi.fn(async (_id: string, { title }: { title: string }) => `What went well on ${title}?`);
  const footer = createTodayJournalFooter({
    container,
    journalId: "today",
    journalDate: "2026-05-01",
    journalTitle: "Friday",
    source: {
      vault: vaultWith({}),
      getTemplateId: () => "template",
      get: async (id) => (id === "today" ? { type: "journal", date: "2026-05-01", customProperties: {} } : template),
      applyTemplate,
      isWorkspaceReadOnly: () => false,
      onSettingsChange: () => () => {},
      onWorkspaceChange: () => () => {},
      onVaultChange(listener) {
        hearChanges = listener;
        return () => {};
      },
    },
  });
  // Advancing by 0 ms lets the queued draw and its awaited steps finish before the test goes on.
  const change = async (id: string, changedKeys: string[], bodyChanged = false) => {
    hearChanges([{ kind: "updated", id, meta: null, changedKeys, bodyChanged }]);
    await vi.advanceTimersByTimeAsync(0);
  };
  return { container, footer, template, applyTemplate, change };
}

it("stands under today's entry until midnight, and isn't drawn again for each letter", async () => {
  const { container, applyTemplate, change, footer } = openFooter();
  await vi.advanceTimersByTimeAsync(0);
  expect(container.textContent).toContain("What went well on Friday?");
  // A changed body with no key but the timestamp is typing, so the count stays at one; another
  // property draws again.
  await change("today", ["updated"], true);
  expect(applyTemplate).toHaveBeenCalledTimes(1);
  await change("today", ["updated", "mood"]);
  expect(applyTemplate).toHaveBeenCalledTimes(2);
  // Passes the timer, due 1050 ms after the start.
  await vi.advanceTimersByTimeAsync(2000);
  expect(container.hidden).toBe(true);
  footer.destroy();
});

it("goes after a night through which the machine slept", async () => {
  vi.setSystemTime(new Date(2026, 4, 1, 22));
  const { container, footer } = openFooter();
  await vi.advanceTimersByTimeAsync(0);
  expect(container.hidden).toBe(false);
  // Moves the clock without running timers, as sleep does. The check due within a minute then
  // finds the new day.
  vi.setSystemTime(new Date(2026, 4, 2, 8));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(container.hidden).toBe(true);
  footer.destroy();
});

it("says so when the template is none any more", async () => {
  const { container, template, change, footer } = openFooter();
  await vi.advanceTimersByTimeAsync(0);
  template.customProperties = {};
  await change("template", ["template"]);
  expect(container.textContent).toMatch(/^Today journal footer template is unavailable/);
  footer.destroy();
  expect(container.childElementCount).toBe(0);
});
