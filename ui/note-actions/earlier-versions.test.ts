// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openBoardVersions, type VersionedBoard } from "./earlier-versions";

const dataOf = (data: Pick<VersionedBoard["data"], "getVersions" | "restoreVersion">) =>
  ({ ...data, wasPrivate: async () => false }) as unknown as VersionedBoard["data"];

it("brings back an earlier board where the damaged file of the open one takes no changes", async () => {
  const restoreVersion = vi.fn(async () => {});
  const version = { filename: "old", source: "canvas-manual", timestamp: "2026-01-01T00:00:00.000Z", preview: "" };
  const data = dataOf({ getVersions: async () => [version], restoreVersion });
  const flush = () => Promise.reject(new Error("The canvas file can't be read"));
  await openBoardVersions({ noteId: "board", kind: "canvas", data, flush }, document.body);
  document.querySelector<HTMLElement>('[role="menuitem"]')!.click();
  await vi.waitFor(() => expect(restoreVersion).toHaveBeenCalledWith("board", "old"));
});

it("offers the board of last week also to somebody who has worked on it all day", async () => {
  const today = Date.parse("2026-01-08T12:00:00.000Z");
  const minutesAgo = [...Array.from({ length: 48 }, (_, index) => index * 10), 7 * 24 * 60, 7 * 24 * 60 + 10];
  const versions = minutesAgo.map((minutes) => {
    const timestamp = new Date(today - minutes * 60_000).toISOString();
    return { filename: `${minutes}`, source: "canvas-canvas", timestamp, preview: "" };
  });
  const restoreVersion = vi.fn(async () => {});
  const data = dataOf({ getVersions: async () => versions, restoreVersion });
  await openBoardVersions({ noteId: "board", kind: "canvas", data, flush: async () => {} }, document.body);
  const items = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')];
  // The last 20 go back for more than three hours. Then come four hours and a day.
  expect(items).toHaveLength(25);
  items.at(-1)!.click();
  await vi.waitFor(() => expect(restoreVersion).toHaveBeenCalledWith("board", `${7 * 24 * 60}`));
});
