/*
 * Sends frames through a gate whose pages wait until the test calls the latest release function.
 */
import { expect, it } from "vitest";
import type { VaultServerFrame } from "../../../shared/account/vault-frames";
import { FrameGate } from "./frame-gate";

const frame = (type: string) => ({ type }) as VaultServerFrame;

it("keeps frames in their order while a page is held up, and forgets those of a line that is gone", async () => {
  const passed: string[] = [];
  let release = () => {};
  const gate = new FrameGate(
    () => new Promise((resolve) => (release = resolve)),
    ({ type }) => void passed.push(type),
  );
  gate.take(frame("file-head"));
  gate.take(frame("file-sync-catch-up"));
  gate.take(frame("file-sync-ok"));
  // The gate calls beforePage only after an await. Without this pause, release would still be the
  // empty function.
  await new Promise((resolve) => setTimeout(resolve));
  expect(passed).toEqual(["file-head"]);
  release();
  await expect.poll(() => passed).toEqual(["file-head", "file-sync-catch-up", "file-sync-ok"]);
  gate.take(frame("file-sync-catch-up"));
  await new Promise((resolve) => setTimeout(resolve));
  gate.begin();
  release();
  gate.take(frame("file-revision"));
  await new Promise((resolve) => setTimeout(resolve));
  expect(passed.slice(3)).toEqual(["file-revision"]);
});
