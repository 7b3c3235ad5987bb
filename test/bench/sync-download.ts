/*
 * One device uploads 10,000 notes from memory to a bench server and stops. A second device with an
 * empty folder on disk then connects, and its time runs until the exchange is done. The reference
 * opens one sealed note and writes it to disk as often as there are names, without any server.
 */
import { TEST_VAULT_KEY } from "../../server/test-core";
import { MemoryVaultFs } from "../../shared/fs/memory-vault-fs";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { decodeFilePayload, encodeFilePayload } from "../../ui/sync/safety/payload";
import type { Bench } from "./bench";
import { BenchServer, exchanged, noteText } from "./vault/synced-device";

const NOTES = 10_000;
const FOLDERS = 50;

/** The first download of a vault, beside opening and writing the same notes one after the other. */
export default async function measure(bench: Bench): Promise<void> {
  // Spreads the notes evenly, 200 to a folder: number 123 goes to `Folder 23`.
  const names = Array.from({ length: NOTES }, (_, index) => `Folder ${index % FOLDERS}/Note ${index}.md`);
  const server = new BenchServer();
  const source = new MemoryVaultFs(Object.fromEntries(names.map((name, index) => [name, noteText(index)])));
  const uploader = await server.connect("uploader", source);
  await exchanged(uploader);
  // Stopped before the clock starts, so the uploader takes no time from the download.
  await uploader.stop();

  const target = new HostVaultFs(await bench.folder());
  const start = performance.now();
  const downloader = await server.connect("downloader", target);
  await exchanged(downloader);
  const ours = performance.now() - start;
  await downloader.stop();
  // Checked outside the measured time; one missing note fails the measurement.
  for (const name of names) if (!(await target.stat(name))) throw new Error(`${name} did not arrive.`);

  bench.row(`first download of ${NOTES} notes, below 3`, ours, await writeInOrder(bench, names));
}

async function writeInOrder(bench: Bench, names: readonly string[]): Promise<number> {
  const place = { vaultId: "v", path: "a.md", parentRevId: null, deleted: false };
  const payload = { place, file: "f", bytes: noteText(0), now: 0 };
  // Sealed once, before the clock starts. The loop opens this same content for every name, so it
  // counts opening and writing but no sealing.
  const { encryptedContent, encryptedMeta } = await encodeFilePayload(TEST_VAULT_KEY, payload);
  const plain = new HostVaultFs(await bench.folder());
  const start = performance.now();
  for (const name of names) {
    const { bytes } = await decodeFilePayload(TEST_VAULT_KEY, place, encryptedContent, encryptedMeta);
    await plain.write(name, bytes!);
  }
  return performance.now() - start;
}
