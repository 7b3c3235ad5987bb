// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { mountSyncStatusChip } from "./sync-chip";

/**
 * The chip learns of changes through this window event alone, so these tests need no running sync.
 */
const tell = (detail: unknown) => window.dispatchEvent(new CustomEvent("quimbel:sync-state", { detail }));

// Each row holds the name of the case, the event's detail, and a pattern that both the accessible
// name and the tooltip have to match.
it.each([
  [
    "how far it is",
    { status: "syncing", progress: { completed: 250, total: 1000 } },
    /^Syncing · 25% \(250 of 1,000\)$/,
  ],
  [
    "conflicts beside the rest",
    { status: "synced", conflictCount: 150 },
    /^Synced · 150 conflicts — some files need you/,
  ],
  ["a single conflict", { status: "synced", conflictCount: 1 }, /^Synced · 1 conflict — some/],
  ["private files that go nowhere", { status: "synced", keepsFilesHere: true }, /^Synced — .* on this device alone$/],
  ["conflicts alone", { status: "conflict", conflictCount: 2 }, /^Sync conflict · 2$/],
  ["how it starts", { status: "connecting", startup: { phase: "loading-key", startedAt: 0 } }, /^Connecting · Opening/],
  ["a word of a later version", { status: "resting" }, /^Sync is off/],
])("tells %s", (_, detail, told) => {
  const chip = mountSyncStatusChip(document.body);
  tell(detail);
  expect(chip.element.getAttribute("aria-label")).toMatch(told);
  // For "resting" the data attribute keeps the unknown word as it came, while the text falls back
  // to that of "off".
  expect(chip.element.dataset).toMatchObject({ status: detail.status, tooltip: expect.stringMatching(told) });
  chip.destroy();
});

it("shows progress, counts conflicts, keeps the last word, and leads to the settings", () => {
  const host = document.createElement("div");
  const { element, destroy } = mountSyncStatusChip(host);
  const navigate = vi.fn();
  window.addEventListener("quimbel:navigate", (event) => navigate((event as CustomEvent).detail), { once: true });
  tell({ status: "syncing", progress: { completed: 250, total: 1000 }, conflictCount: 150 });
  // A status that isn't a string is ignored as a whole. The checks below therefore still see the
  // event before it: 250 of 1000 gives "0.250", and 150 conflicts give "99+".
  tell({ status: 5 });
  const dot = element.querySelector<HTMLElement>(".sync-chip-dot")!;
  expect([element.dataset.activity, dot.style.getPropertyValue("--sync-progress")]).toEqual(["determinate", "0.250"]);
  expect(element.querySelector(".sync-chip-conflict-badge")!.textContent).toBe("99+");
  // Without `progress` the chip is still busy, but can't tell how far it is.
  tell({ status: "syncing" });
  expect(element.dataset.activity).toBe("indeterminate");
  element.click();
  expect(navigate).toHaveBeenCalledWith({ pageId: "settings", params: { section: "sync" } });
  destroy();
  // Sent after `destroy`, so nobody hears it: the detached element keeps "syncing" from the last
  // event before, and the host is empty.
  tell({ status: "synced" });
  expect([host.childElementCount, element.dataset.status]).toEqual([0, "syncing"]);
});
