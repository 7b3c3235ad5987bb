import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import type { VaultIndexChangeEvent } from "./changes";
import type { VaultIndex } from "./ports";
import { createVaultIndex } from "./vault-index";

export interface TestIndex {
  readonly fs: MemoryVaultFs;
  readonly index: VaultIndex;
  /** What was published since the last look. */
  events(): VaultIndexChangeEvent[];
  /** The paths that were read since the last look, sorted. */
  reads(): string[];
  write(path: string, text: string): Promise<void>;
}

/** An index that has scanned these files. Their clock never gives the same time twice, nor a whole second. */
export async function openTestIndex(files: Readonly<Record<string, string>>): Promise<TestIndex> {
  let time = Date.parse("2026-05-01T10:00:00.001Z");
  const now = () => {
    time += 10_000;
    return time;
  };
  const test = watchTestIndex(new MemoryVaultFs(files, { now }));
  await test.index.scanVault(test.fs);
  await test.index.readLinks();
  test.reads();
  return test;
}

/** An empty index beside files. */
export function watchTestIndex(fs: MemoryVaultFs): TestIndex {
  const index = createVaultIndex();
  const events: VaultIndexChangeEvent[] = [];
  const reads: string[] = [];
  index.onVaultIndexChange((event) => events.push(event));
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "read") reads.push(path);
  };
  return {
    fs,
    index,
    events: () => events.splice(0),
    reads: () => reads.splice(0).sort(),
    write: (path, text) => fs.write(path, new TextEncoder().encode(text)),
  };
}

/** The text of a note file. */
export function noteText(id: string, title: string, body = "", extra = ""): string {
  return `---\nid: ${id}\ntitle: ${title}\n${extra}---\n${body}`;
}
