// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { installEditorServices } from "../editor/kit/services";
import {
  confirmFileDeletion,
  fileDeleteConfirmationOptions,
  fileDeleteImpactTitle,
  withDeletionProgress,
} from "./file-delete-confirmation";
import { showFileSortDialog } from "./file-sort-dialog";

/**
 * No hook in this file clears the recorded calls, so a count of calls in a test also includes what
 * earlier tests have caused.
 */
const preview = vi.fn();
const vault = { previewFileDeletion: preview };

beforeEach(() => {
  // The patience of the check and the delay of the progress toast pass only when a test moves the
  // clock. The async variants of advancing also let promises settle between timers.
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  // Dialogs and toasts left by one test would otherwise be found by the queries of the next.
  document.body.replaceChildren();
});

const later = <T>(ms: number, value: T) => new Promise<T>((resolve) => setTimeout(() => resolve(value), ms));
/**
 * Compares the whole text, so "Delete" does not find "Delete without checking". Without a match
 * this is undefined in spite of the cast, and the click on it throws.
 */
const button = (name: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name) as HTMLButtonElement;
const plan = { id: "plan", title: "Plan" };

it("names what is deleted", () => {
  // Empty entries are dropped before counting, so `[null, "  "]` is one file. A blank title still
  // wins over the path, because it is truthy, and only then is trimmed to nothing: hence
  // "Untitled" and not "a.md".
  const headings = [[], [null], [null, "  "], { title: "  ", path: "a.md" }, ["a", "b"]].map(
    (items) => fileDeleteConfirmationOptions(items)?.heading,
  );
  expect(headings).toEqual([undefined, undefined, 'Delete "Untitled"?', 'Delete "Untitled"?', "Delete 2 files?"]);
});

it.each([
  [null, "Couldn’t check references"],
  [{ count: 0, sourceCount: 0 }, "No references found"],
  [{ count: 1, sourceCount: 1 }, "1 reference in 1 other file will break"],
  [{ count: 3, sourceCount: 2 }, "3 references in 2 other files will break"],
])("tells what breaks: %o", (impact, title) => {
  expect(fileDeleteImpactTitle(impact)).toBe(title);
});

it("asks once at a time, with the references that would break", async () => {
  // 100 ms is less than the 150 ms of patience, so the final question comes without a "Checking…"
  // dialog before it.
  preview.mockReturnValue(later(100, { count: 1, sourceCount: 1 }));
  const answer = confirmFileDeletion(vault, plan);
  // The first call has set its flag before it returned its promise, so this one ends before it
  // gets to a preview of its own.
  expect(await confirmFileDeletion(vault, plan)).toBe(false);
  await vi.advanceTimersByTimeAsync(100);
  expect(preview).toHaveBeenCalledExactlyOnceWith([{ kind: "note", id: "plan" }]);
  expect(document.body.textContent).toContain("1 reference in 1 other file will break");
  button("Delete").click();
  expect(await answer).toBe(true);
});

it.each([
  ["Delete without checking", true],
  ["Cancel", false],
])("lets a slow check be left by “%s”", async (choice, expected) => {
  // The check ends at 1000 ms, long after the waiting dialog has opened at 150 ms.
  preview.mockReturnValue(later(1000, { count: 0, sourceCount: 0 }));
  const answer = confirmFileDeletion(vault, [plan]);
  await vi.advanceTimersByTimeAsync(150);
  expect(button("Checking…").disabled).toBe(true);
  button(choice).click();
  expect(await answer).toBe(expected);
  // By now the check has ended, too. Its late result must not open a second question after the
  // answer.
  await vi.advanceTimersByTimeAsync(2000);
  expect(document.querySelector('[role="dialog"]')).toBeNull();
});

it("has the focus on what keeps the file, also while it is checked", async () => {
  preview.mockReturnValue(later(500, { count: 0, sourceCount: 0 }));
  const answer = confirmFileDeletion(vault, plan);
  // At 300 ms the waiting dialog is open, at 600 ms the final question that replaced it at 500 ms.
  for (const ms of [300, 300]) {
    await vi.advanceTimersByTimeAsync(ms);
    expect(document.activeElement?.textContent).toBe("Cancel");
  }
  button("Delete").click();
  expect(await answer).toBe(true);
});

it("goes on to the question when a slow or failed check ends", async () => {
  // The rejection is made only when the timer fires, so it can't count as unhandled before the
  // check listens to it.
  preview.mockReturnValue(later(500, null).then(() => Promise.reject(new Error("gone"))));
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const answer = confirmFileDeletion(vault, plan);
  await vi.advanceTimersByTimeAsync(500);
  // One dialog means that the waiting one was closed when the check failed, not left under the
  // question.
  expect(document.querySelectorAll('[role="dialog"]')).toHaveLength(1);
  expect(document.body.textContent).toContain("Couldn’t check references");
  button("Cancel").click();
  expect(await answer).toBe(false);
});

it.each([
  [{ path: "Team/secret.png" }, "This file can be restored from Trash."],
  [{ path: "Team/a.png" }, "This file can be restored from Trash. Everybody with whom “Team” is shared loses it, too."],
  [
    [{ id: "plan" }, { path: "own.png" }],
    "These files can be restored from Trash. Everybody with whom “Team” is shared loses what lies there, too.",
  ],
  [{ id: "private" }, "This file can be restored from Trash."],
])("says who else loses the files: %o", async (items, message) => {
  // What the installation returns undoes it, also when an assertion fails before the end.
  onTestFinished(installEditorServices({ listSharedFolders: async () => ["Team"] }));
  preview.mockResolvedValue({ count: 0, sourceCount: 0 });
  const getFile = (id: string) => ({ subdir: "Team/2026", private: id === "private", custom: {} });
  const isSecretFile = async (path: string) => path.includes("secret");
  // Without a workspacePolicy no loss is described at all, which is why the other tests, with the
  // bare vault, get by without shared folders.
  const data = { ...vault, getFile, isSecretFile, workspacePolicy: { roots: [] } };
  const answer = confirmFileDeletion(data as never, items);
  await vi.advanceTimersByTimeAsync(10);
  // Whole paragraphs are compared, so a needless sentence about others fails the cases of the
  // secret file and the private note.
  expect([...document.querySelectorAll("p")].map(({ textContent }) => textContent)).toContain(message);
  button("Cancel").click();
  expect(await answer).toBe(false);
});

it("shows the progress of slow deletions only, until they end", async () => {
  const quick = withDeletionProgress(() => later(200, "done"));
  await vi.advanceTimersByTimeAsync(249);
  expect(await quick).toBe("done");
  expect(document.body.textContent).not.toContain("Deleting…");
  const slow = withDeletionProgress(() => later(2000, null).then(() => Promise.reject(new Error("full"))));
  // The handler is attached before the clock moves. Otherwise the task would reject at 2000 ms
  // with nobody listening, and the run would report an unhandled rejection.
  const failure = expect(slow).rejects.toThrow("full");
  await vi.advanceTimersByTimeAsync(1999);
  expect(document.body.textContent).toContain("Deleting…");
  await vi.advanceTimersByTimeAsync(1000);
  await failure;
  expect(document.body.textContent).not.toContain("Deleting…");
});

it("offers to cancel a slow deletion of many files", async () => {
  // Only the signal ends this loop. It looks every 100 ms, so a click at 500 ms is noticed at 600
  // ms, and the deletion then resolves with what the task returns.
  const work = async (signal: AbortSignal) => {
    while (!signal.aborted) await later(100, null);
    return "stopped";
  };
  const deletion = withDeletionProgress(work, { canCancel: true });
  await vi.advanceTimersByTimeAsync(500);
  button("Cancel").click();
  await vi.advanceTimersByTimeAsync(100);
  expect(await deletion).toBe("stopped");
});

it("keeps the direction when files are sorted by something else", async () => {
  const answer = showFileSortDialog({ sort: { field: "name", direction: "desc" } });
  const [field, order] = document.querySelectorAll("select") as unknown as [HTMLSelectElement, HTMLSelectElement];
  expect(order.selectedOptions[0]?.textContent).toBe("Z to A");
  field.value = "created";
  // Setting a value by code fires no event, so the relabelling needs this one.
  field.dispatchEvent(new Event("change"));
  expect(order.selectedOptions[0]?.textContent).toBe("Newest first");
  // It has to bubble, as the key is handled by the frame around the select and not by the select
  // itself.
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
  expect(await answer).toEqual({ field: "created", direction: "desc" });
});
