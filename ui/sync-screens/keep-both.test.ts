import { expect, it } from "vitest";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { openTestVault } from "../vault/data-layer/test-vault";
import { canKeepBoth, saveOtherVersion } from "./keep-both";

const version = (text: string): ReviewedVersion => ({
  content: { availability: "available", bytes: new TextEncoder().encode(text) },
  time: null,
});
const LOCKED = version("---\nid: a\ntitle: Diary\nlocked: 1\nlockedKey: key\n---\nsealed\n");
const READABLE = version("---\nid: a\ntitle: Diary\n---\nOn the train\n");

it.each([
  ["here", LOCKED, READABLE, "keep-local"],
  ["on another device", READABLE, LOCKED, "keep-incoming"],
])("keeps words beside a note that was locked %s meanwhile", async (_, local, incoming, resolution) => {
  const { data, text } = await openTestVault();
  const review = { state: "active", local, incoming } as Parameters<typeof canKeepBoth>[1];
  expect(canKeepBoth("Diary.md", review)).toBe(true);
  expect(await saveOtherVersion(data, "Diary.md", review)).toEqual({ name: "Diary (other version).md", resolution });
  expect(await text("Diary (other version).md")).toBe("---\ntitle: Diary (other version)\n---\nOn the train\n");
});
