/*
 * Times a first upload from memory at two sizes. At an even cost for each note, 10,000 notes take
 * ten times as long as 1,000, so a larger factor shows growth beyond that.
 */
import { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import type { Bench } from "./bench";
import { BenchServer, exchanged, noteText } from "./vault/synced-device";

/** The first upload of a vault, beside that of a tenth of its notes. */
export default async function measure(bench: Bench): Promise<void> {
  const upload = async (count: number) => {
    const fs = new MemoryVaultFs();
    for (let index = 0; index < count; index += 1) fs.put(`Folder ${index % 50}/Note ${index}.md`, noteText(index));
    // Filling the file system and stopping the engine stay outside the time.
    const start = performance.now();
    const engine = await new BenchServer().connect("device", fs);
    await exchanged(engine);
    const ms = performance.now() - start;
    await engine.stop();
    return ms;
  };
  // A warm-up, whose time is dropped.
  await upload(100);
  const tenth = await upload(1000);
  bench.row("first upload of 10,000 notes, below 12", await upload(10_000), tenth);
}
