import { expect, it, vi } from "vitest";
import { StoredManifest } from "../safety/manifest-store";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { DeletionQuestion } from "./deletion-question";
import { OlderCopy } from "./older-copy";

const full = () => Promise.reject(new Error("The disk is full."));

it.each([
  [
    "what becomes of deleted files",
    (ask: () => Promise<"bring-back">) => {
      const gone = new Set(Array.from({ length: 60 }, (_, index) => `${index}`));
      const question = new DeletionQuestion({
        ...{ vaultId: "v", state: new MemorySyncStateStore() },
        askForDeletions: ask,
        gone,
        placeOf: (file) => `${file}.md`,
        bringBack: full,
        wake() {},
        now: () => 0,
        onError() {},
      });
      return { question, look: () => question.allows({ missing: new Set(), total: 60 }) };
    },
    "bring-back",
  ],
  [
    "what becomes of an older copy's files",
    (ask: () => Promise<"keep">) => {
      const state = new MemorySyncStateStore();
      const manifest = new StoredManifest(state, "v");
      const ports = { vaultId: "v", state, manifest, addressing: "by-path" as const, onError() {} };
      const question = new OlderCopy({ ...ports, askForLeftovers: ask, do: full });
      return { question, look: () => question.ask(new Set(["a"])) };
    },
    "keep",
  ],
] as const)("asks again %s when the answer could not be followed", async (_, open, answer) => {
  const ask = vi.fn(async () => answer as never);
  const { question, look } = open(ask);
  look();
  await expect.poll(() => question.isPutOff).toBe(true);
  look();
  expect(ask).toHaveBeenCalledTimes(1);
  question.askAgain();
  look();
  expect(ask).toHaveBeenCalledTimes(2);
});
