import { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import { writeKeptWords } from "../../ui/shell/last-note/kept-words";
import { openTestVault } from "../../ui/vault/data-layer/test-vault";
import { TYPED_AHEAD_FOLDER } from "../../ui/vault/data-layer/vault-files";
import { listStateRecords } from "../../ui/vault/data-layer/writing/state-records";
import type { Hands } from "./hands";
import { judge, type Memory, writingIn } from "./judge";
import type { KillableApplication } from "./killable-application";
import { modifiedAt, readVaultAtOnce } from "./read-vault";

/** Of the moments at which nothing seems to be missing, so many are tried too: a start may make things worse. */
const TRIED = 0.2;
/** What a start leaves to do afterwards is done by then. */
const PATIENCE_MS = 10_000;

/**
 * What a kill would have cost at each step that the host takes on the disk. The files as they are then are started anew in
 * memory, beside the application, which takes a hundredth of the time that a real start takes. It knows nothing of what
 * is kept outside the vault.
 */
export class Moments {
  /** How many were started. */
  count = 0;
  private trying: Promise<void> | null = null;

  constructor(private readonly random: () => number) {}

  /** `report` hears of whatever such a start has lost. */
  watch(application: KillableApplication, hands: Hands, report: (problems: readonly string[]) => void): void {
    application.watchSteps((step) => {
      if (this.trying) return;
      const files = readVaultAtOnce(application.vault);
      const memory = copyOf(hands.memory, files);
      const { now } = application;
      if (judge(files, memory, now).length === 0 && this.random() > TRIED) return;
      const doing = hands.log.length;
      this.trying = restart(inMemory(application.vault, files), memory, now).then((problems) => {
        this.trying = null;
        this.count += 1;
        if (problems.length > 0) report([`before ${step}, after ${hands.log[doing - 1] ?? "the start"}:`, ...problems]);
      });
    });
  }

  async settled(): Promise<void> {
    await this.trying;
  }
}

/** With the time of each file, by which a start knows what is still as it was. */
function inMemory(vault: string, files: ReadonlyMap<string, string>): MemoryVaultFs {
  let time = 0;
  const fs = new MemoryVaultFs({}, { now: () => time });
  for (const [path, text] of files) {
    time = modifiedAt(vault, path);
    if (!path.includes(".sqlite")) fs.put(path, text);
  }
  return fs.restart({ now: Date.now });
}

async function restart(fs: MemoryVaultFs, memory: Memory, killedAt: number): Promise<string[]> {
  const { data } = await openTestVault(fs, { now: Date.now });
  await writeKeptWords(fs, data, await listStateRecords({ fs }, TYPED_AHEAD_FOLDER));
  const latest = Date.now() + PATIENCE_MS;
  for (;;) {
    const problems = judge(new Map(Object.entries(fs.texts())), memory, killedAt);
    if (problems.length === 0 || Date.now() > latest) {
      await data.shutdown();
      return problems;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

/** Handwriting that only the device has yet isn't in the vault. */
function copyOf({ noteIds, words, settings, count }: Memory, files: ReadonlyMap<string, string>): Memory {
  const written = writingIn(files);
  const known = [...words].filter(
    ([word, { mayBeLostMs }]) => mayBeLostMs === undefined || written.some(([, text]) => text.includes(word)),
  );
  return { noteIds, words: new Map(known), settings: new Map(settings), count };
}
