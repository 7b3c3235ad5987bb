// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type WorkspaceIssueCode, WorkspaceIssues } from "../vault/index/workspace-issues";
import { tellOfUnshared } from "./unshared-notices";

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  sessionStorage.clear();
});
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

/** What is said once nothing more happens, after several reports of one moment. */
function told(...reports: readonly (readonly [code: WorkspaceIssueCode, ...paths: string[]])[]): string[] {
  // Each call starts with fresh issues, so only what the notices put into storage carries over
  // from one call to the next.
  const issues = new WorkspaceIssues();
  for (const [code, ...paths] of reports) {
    issues.replace(
      code,
      paths.map((path) => ({ path, entryKind: "unknown", change: "present" })),
    );
    tellOfUnshared(issues.status(code), "folder");
  }
  // Takes away the toasts of an earlier call, which would otherwise be counted again.
  document.body.replaceChildren();
  vi.advanceTimersByTime(1000);
  return [...document.querySelectorAll(".quimbel-toast-message")].map(({ textContent }) => textContent);
}

it("says once what isn't shared, but nothing of hidden files", () => {
  expect(told(["unmanaged-content", ".DS_Store"])).toEqual([]);
  // The second report replaces the first under the same code. Of its three paths the hidden one
  // drops out, which leaves two.
  const both = told(["unmanaged-content", "Mine"], ["unmanaged-content", "Mine", "List.txt", ".DS_Store"]);
  expect(both).toEqual([expect.stringContaining("Not shared: 2 files and folders.")]);
  expect(told(["unmanaged-content", "List.txt", "Mine"])).toEqual([]);
  expect(told(["unmanaged-content", "Mine", "New"])).toEqual([expect.stringContaining("“New”")]);
});

it("says of a shared folder that is gone nothing more than that, and says it again when it was back", () => {
  const gone = ["managed-root-suspended", "Team"] as const;
  // `Team/Sea.md` lies in the folder that is gone, so its own message is left out and one remains.
  expect(told(["viewer-local-divergence", "Team/Sea.md"], gone)).toEqual([expect.stringContaining("“Team”")]);
  // An empty report says nothing, but overwrites the stored paths with none. That is why `Team` is
  // news again in the next call.
  expect(told(["managed-root-suspended"])).toEqual([]);
  expect(told(gone)).toHaveLength(1);
});
