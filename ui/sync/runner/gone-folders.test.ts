/*
 * Runs one shared folder through its disappearance, once for each answer that the owner can give.
 * The clock moves only by hand, and the records are a small stub with one uploaded file and one
 * that the server never had. The test waits for the decision before it asks again whether the
 * folder is here, as the answer takes effect only then.
 */
import { expect, it } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { newManifestEntry } from "../safety/manifest-entry";
import type { OwnerShareEntry } from "../share/owner-shares";
import { GoneFolders, RENAMING_MS } from "./gone-folders";

it.each([
  ["delete", { isHere: true, isForgotten: false, hasConsent: true, deleted: ["root"] }],
  ["bring-back", { isHere: true, isForgotten: true, hasConsent: false, deleted: [] }],
  ["later", { isHere: false, isForgotten: false, hasConsent: false, deleted: [] }],
] as const)("asks what it means that a shared folder is gone with its files: %s", async (answer, expected) => {
  const fs = new MemoryVaultFs({ "Diary.md": "dear" });
  const asked: unknown[] = [];
  const deleted: string[] = [];
  let [now, isForgotten] = [0, false];
  const decided = new Promise<void>((onDecision) => {
    const askForDeletions = async (...question: unknown[]) => {
      asked.push(question);
      return answer;
    };
    const noteDeleted = async (root: string) => void deleted.push(root);
    gone = new GoneFolders({ vault: { fs }, askForDeletions, now: () => now, noteDeleted, onDecision });
  });
  const records = {
    async *listFiles() {
      yield { ...newManifestEntry("1"), path: "a.md", serverRevId: "1-a" };
      // Without a server revision this file doesn't count, so finding private.md on disk later
      // can't pass for the folder's return.
      yield { ...newManifestEntry("2"), path: "private.md" };
    },
    pathsIn: async () => ["a.md", "x/b.md"],
    leaveUndecided: async () => {},
    forget: async () => {
      isForgotten = true;
    },
  };
  const areHere = () => gone.areHere(SHARE, records);
  // Another program may only be renaming it.
  expect([await areHere(), asked]).toEqual([false, []]);
  // The first look noted time 0. Now 15000 - 0 reaches the limit exactly, which is enough to ask.
  now += RENAMING_MS;
  // The vault may bring a private note there.
  fs.put("Work/Projects/private.md", "hush");
  expect(await areHere()).toBe(false);
  await fs.delete("Work/Projects/private.md");
  await fs.deleteDir("Work/Projects");
  await decided;
  const about = { folder: "Work/Projects", isGone: true };
  expect(asked).toEqual([[["Work/Projects/a.md", "Work/Projects/x/b.md"], about, expect.any(AbortSignal)]]);
  // "delete" and "bring-back" make the folder again, while "later" leaves it missing. This call
  // must come before isForgotten is read, because it is what calls forget.
  const isHere = await areHere();
  expect({ isHere, isForgotten, hasConsent: gone.takeConsent(["root"]), deleted }).toEqual(expected);
  expect((await fs.stat("Work/Projects")) !== null).toBe(expected.isHere);
});

/**
 * Set inside the promise's executor, which runs at once, so it is there before the first look.
 */
let gone: GoneFolders;
const SHARE = { roots: { root: { sourcePath: "Work/Projects", route: "shared" } } } as unknown as OwnerShareEntry;
