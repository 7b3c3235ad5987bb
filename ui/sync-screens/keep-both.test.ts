/*
 * Checks what becomes of a note that is locked in only one of its two versions. The first test
 * gives `partByLocks` a made-up `inspectConflict` and looks at how it sorts the files. The others
 * save the second version into a test vault and read the copy back.
 */
import { expect, it } from "vitest";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { openTestVault } from "../vault/data-layer/test-vault";
import { partByLocks } from "./held-conflicts";
import { canKeepBoth, saveOtherVersion } from "./keep-both";

const version = (text: string): ReviewedVersion => ({
  content: { availability: "available", bytes: new TextEncoder().encode(text) },
  time: null,
});
/**
 * Only the front matter makes this one locked; its body is plain filler.
 */
const LOCKED = version("---\nid: a\ntitle: Diary\nlocked: 1\nlockedKey: key\n---\nsealed\n");
const READABLE = version("---\nid: a\ntitle: Diary\n---\nOn the train\n");

it("leaves out notes that are locked in one version as all conflicts end at once", async () => {
  const versions = new Map([
    ["Diary.md", [READABLE, LOCKED]],
    ["Plan.md", [READABLE, READABLE]],
  ] as const);
  const inspectConflict = async (path: string) => {
    const [local, incoming] = versions.get(path as "Plan.md")!;
    return { state: "active", local, incoming, accepted: null, reviewToken: "seen" } as const;
  };
  const conflicts = [...versions.keys()].map((path) => ({ path, conflictId: path }));
  const request = { path: "Plan.md", conflictId: "Plan.md", resolution: "keep-incoming", reviewToken: "seen" };
  expect(await partByLocks({ inspectConflict }, conflicts)).toEqual({ locked: ["Diary.md"], requests: [request] });
});

// The readable version is the one copied, whichever side it comes from, and the locked one stays
// in place: locked here gives "keep-local".
it.each([
  ["here", LOCKED, READABLE, "keep-local"],
  ["on another device", READABLE, LOCKED, "keep-incoming"],
])("keeps words beside a note that was locked %s meanwhile", async (_, local, incoming, resolution) => {
  const { data, text } = await openTestVault();
  const review = { state: "active", local, incoming } as Parameters<typeof canKeepBoth>[1];
  expect(canKeepBoth("Diary.md", review)).toBe(true);
  expect(await saveOtherVersion(data, "Diary.md", review)).toEqual({ name: "Diary (other version).md", resolution });
  // The copy has lost its id, since two notes can't share one.
  expect(await text("Diary (other version).md")).toBe("---\ntitle: Diary (other version)\n---\nOn the train\n");
});
