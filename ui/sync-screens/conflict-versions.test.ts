// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { compareVersions } from "./conflict-versions";

const version = (text: string): ReviewedVersion => ({
  content: { availability: "available", bytes: new TextEncoder().encode(text) },
  time: null,
});

it("shows what somebody else wrote in a note that is locked here, and says so", async () => {
  const locked = version("---\nid: a\nlocked: 1\nlockedKey: key\n---\nsealed\n");
  const file = { path: "Plan.md", isShared: true, titleOf: () => null };
  const shown = await compareVersions(file, locked, version("---\nid: a\n---\ntheir words\n"));
  const text = shown.map(({ textContent }) => textContent).join();
  expect(text).toContain("This version is locked.");
  expect(text).toContain("their words");
  expect(text).not.toContain("sealed");
});
