import { expect, it } from "vitest";
import { STATE_KEYS } from "../../records/sync/constants";
import type { ManifestEntry } from "../../records/sync/manifest";
import { CARRIED_REVISION } from "../apply/apply-by-file";
import { newManifestEntry } from "../safety/manifest-entry";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { carryRoot } from "./carry-state";

it("takes no revision of the former key for newer than those of the next one, also after a crash", async () => {
  const state = new MemorySyncStateStore();
  const accepted = { ...newManifestEntry("a"), path: "a.md", serverPath: "a.md", serverRevId: "57-former" };
  const { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression, contentHash } = accepted;
  const applying = { serverPath, serverRevId, baseBytesRef, baseHash, baseSize, baseCompression, contentHash };
  const written: ManifestEntry = { ...newManifestEntry("b"), path: "b.md", applying };
  for (const entry of [accepted, written]) await state.write("1", new Map([[STATE_KEYS.file + entry.file, entry]]));
  await carryRoot(state, "1", "2");
  const revisionOf = async (file: string) => {
    const entry = (await state.get("2", STATE_KEYS.file + file)) as ManifestEntry;
    return (entry.applying ?? entry).serverRevId;
  };
  expect([await revisionOf("a"), await revisionOf("b")]).toEqual([CARRIED_REVISION, CARRIED_REVISION]);
});
