// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openBoardVersions } from "./earlier-versions";

it("brings back an earlier board where the damaged file of the open one takes no changes", async () => {
  const restoreVersion = vi.fn(async () => {});
  const version = { filename: "old", source: "canvas-manual", timestamp: "2026-01-01T00:00:00.000Z", preview: "" };
  const data = { getVersions: async () => [version], restoreVersion };
  const flush = () => Promise.reject(new Error("The canvas file can't be read"));
  await openBoardVersions({ noteId: "board", kind: "canvas", data, flush }, document.body);
  document.querySelector<HTMLElement>('[role="menuitem"]')!.click();
  await vi.waitFor(() => expect(restoreVersion).toHaveBeenCalledWith("board", "old"));
});
