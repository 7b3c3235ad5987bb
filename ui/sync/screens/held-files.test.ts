// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { SyncStatus } from "../records/sync-status";
import { heldFiles } from "./held-files";
import type { SyncViewContext } from "./view-context";

it("names the files of shared folders that the others don't get, but no note that is about to go", () => {
  const status: SyncStatus = {
    kind: "online",
    withheldFiles: [
      { path: "Plans/Secret.md", reason: "private-note" },
      { path: "Plans/New.md", reason: "missing-note-identity" },
    ],
  };
  const context = { controller: { status: () => status }, follow: (show: () => void) => show() };
  const held = heldFiles(context as unknown as SyncViewContext);
  expect(held.hidden).toBe(false);
  expect(held.textContent).toContain("1 file in shared folders stays with you. The others don't see it.");
  expect([...held.querySelectorAll("li")].map((row) => row.textContent)).toEqual(["Plans/Secret.md — private"]);
});
