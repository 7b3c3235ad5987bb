/*
 * Plays random sequences of up to 25 steps on a test vault: typing, saving, foreign writes,
 * renames, disk faults and power cuts. `words` lists what must not get lost; typing and foreign
 * writes add to it, and a power cut strikes out what hadn't reached the disk. At the end the
 * session is saved, and each listed word has to be in some file of the vault.
 */
import fc from "fast-check";
import { expect, it, vi } from "vitest";
import { noteText, openTestVault, type TestVault } from "../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../vault/data-layer/workspace-scope";
import { createIndexChangeBatch } from "../vault/index/change-batch";
import type { NoteSessionLease } from "./lease";
import { createNoteSessionRegistry } from "./registry";
import { createVaultPorts } from "./vault-ports";
import { createSessionIdentity, workspaceIdentityKey } from "./workspace-authority";

/**
 * "type" stands twice among nine, so it comes up about twice as often as another kind. `at` picks
 * the place, the value, the title or the moment of the fault, depending on the kind.
 */
const operation = fc.record({
  kind: fc.constantFrom("type", "type", "save", "outside", "property", "rename", "fault", "close", "kill"),
  at: fc.nat(40),
});

it("keeps every saved word on the disk through faults, renames, other programs and power cuts", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  await fc.assert(
    fc.asyncProperty(fc.array(operation, { maxLength: 25 }), async (operations) => {
      let vault: TestVault = await openTestVault({ "Plan.md": noteText("n", "Plan", "first\n\nlast\n") });
      let registry = start(vault);
      let lease = null as NoteSessionLease | null;
      let words: string[] = [];
      let count = 0;
      const isOnDisk = (word: string) => Object.values(vault.fs.texts()).some((text) => text.includes(word));
      const open = async () => {
        lease ??= await registry.acquire(createSessionIdentity("n"));
        return lease;
      };

      for (const { kind, at } of operations) {
        // Looked up anew at each step, as a rename changes it. The pattern takes "Plan 7.md" at
        // the top level, but no name with a folder or a further dot.
        const path = Object.keys(vault.fs.texts()).find((name) => /^[^./]+\.md$/.test(name))!;
        if (kind === "type") {
          const { getCurrent, replaceRange } = await retry(open);
          // The start, the end and each white space, so that typing never splits an earlier word.
          // "first\n\nlast\n" has the places 0, 5, 6, 11 and 12; `at` 7 gives 7 % 5 = 2, the place
          // 6.
          const places = [...getCurrent().body.matchAll(/^|\s|$/g)].map(({ index }) => index);
          const place = places[at % places.length]!;
          // The full stop keeps "typed1." from being found inside "typed10.".
          const word = `typed${count++}.`;
          replaceRange(place, place, ` ${word} `);
          words.push(word);
        } else if (kind === "save") await lease?.flushPersistence().catch(() => {});
        else if (kind === "property") await vault.data.update("n", { status: `s${at}` }).catch(() => {});
        else if (kind === "rename") await vault.data.update("n", { title: `Plan ${at}` }).catch(() => watch(vault));
        else if (kind === "fault") vault.fs.failAt(at + 1);
        else if (kind === "close") {
          await lease?.release();
          lease = null;
        } else if (kind === "outside") {
          const word = `outside${count++}.`;
          const text = `${vault.fs.texts()[path]}${word}\n`;
          words.push(word);
          await retry(() => vault.fs.write(path, new TextEncoder().encode(text)));
          await watch(vault);
        } else {
          // The cut may come in the middle of this save. Without a lease there is nothing to wait
          // for, and the race ends at once.
          const saving = lease?.flushPersistence().catch(() => {});
          await Promise.race([saving, vault.fs.stopAt(at + 1)]);
          const files = vault.fs.restart();
          registry.reset();
          lease = null;
          vault = await openTestVault(files);
          registry = start(vault);
          // Words that were never saved may be lost in a cut. Those on the disk by now must
          // survive whatever follows.
          words = words.filter(isOnDisk);
        }
      }

      const { flushPersistence, getCurrent } = await retry(open);
      // A fault planned earlier may still be waiting, and would otherwise fail the last save.
      await retry(flushPersistence);
      const inSession = getCurrent().body;
      await registry.flush();
      expect(words.filter((word) => !isOnDisk(word))).toEqual([]);
      const path = Object.keys(vault.fs.texts()).find((name) => /^[^./]+\.md$/.test(name))!;
      expect(vault.fs.texts()[path]).toContain(inSession.trim());
      registry.reset();
      await vault.data.shutdown().catch(() => {});
    }),
    { numRuns: Number(process.env["QUIMBEL_SESSION_RUNS"] ?? 100) },
  );
  installActiveDataLayer(null);
});

function start(vault: TestVault) {
  installActiveDataLayer(vault.data);
  const ports = { ...createVaultPorts(), reportUnsavedNote: () => () => {}, reportKeptInHistory() {} };
  return createNoteSessionRegistry(ports, workspaceIdentityKey);
}

/** Brings the index in line with the disk, as the watcher does. */
async function watch({ data, fs }: TestVault): Promise<void> {
  const batch = createIndexChangeBatch();
  await retry(() => data.index.catchUpScan(fs, batch));
  data.index.commitIndexChanges(batch);
}

/** A planned fault hits whoever comes first, and only once. */
async function retry<T>(work: () => Promise<T>): Promise<T> {
  // Tries once more and no further: a second failure reaches the caller.
  return work().catch(() => work());
}
