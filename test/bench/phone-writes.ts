import { open, readFile, rename, rm } from "node:fs/promises";
import path from "node:path";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import type { IVaultFs } from "../../shared/fs/types";
import { AndroidDirectVaultFs } from "../../ui/vault/android/direct-vault-fs";
import { AndroidSafVaultFs } from "../../ui/vault/android/saf-vault-fs";
import { createTestDirect, ROOT_ID } from "../../ui/vault/android/test-direct";
import { createTestSaf, TREE_URI } from "../../ui/vault/android/test-saf";
import { addVerifiedWrites } from "../../ui/vault/android/test-saf-writes";
import type { Bench } from "./bench";

const TEXT = new Uint8Array(4096).fill(97);
const NAMES = Array.from({ length: 1000 }, (_, index) => `${index}.md`);
const RUNS = 3;

/** What a phone's native side does with its own files, which lie on this computer. */
class PhoneDisk extends HostVaultFs {
  rawWrite(file: string, bytes: Uint8Array): Promise<void> {
    return writeFlushed(path.join(this.root, file), bytes);
  }

  override async read(file: string) {
    return new Uint8Array(await readFile(path.join(this.root, file)));
  }

  override rename(from: string, to: string): Promise<void> {
    return rename(path.join(this.root, from), path.join(this.root, to));
  }

  override delete(file: string): Promise<void> {
    return rm(path.join(this.root, file));
  }
}

/** Saving notes through a phone's bridge, against what any storage needs to keep a file whole. */
export default async function measure(bench: Bench): Promise<void> {
  const plain = await bench.folder();
  const save = (write: (name: string) => Promise<void>) =>
    bench.median(async () => {
      for (const name of NAMES) await write(name);
    }, RUNS);
  const temp = path.join(plain, "temp");
  const replaced = await save(async (name) => {
    await writeFlushed(temp, TEXT);
    await rename(temp, path.join(plain, name));
  });
  // A granted folder replaces no file by another: the content is written twice.
  const copied = await save(async (name) => {
    await writeFlushed(temp, TEXT);
    await writeFlushed(path.join(plain, name), TEXT);
  });
  const measureFiles = async (title: string, openFiles: (disk: PhoneDisk) => IVaultFs, reference: number) => {
    const files = openFiles(new PhoneDisk(await bench.folder()));
    bench.row(`1,000 notes of 4 kB ${title}`, await save((name) => files.write(name, TEXT)), reference);
  };
  await measureFiles("directly", (disk) => new AndroidDirectVaultFs(createTestDirect(disk), ROOT_ID), replaced);
  const granted = (disk: PhoneDisk) => addVerifiedWrites(createTestSaf(disk), disk);
  await measureFiles("in a granted folder", (disk) => new AndroidSafVaultFs(granted(disk), TREE_URI), copied);
  await measureFiles("there, in an old shell", (disk) => new AndroidSafVaultFs(createTestSaf(disk), TREE_URI), copied);
}

async function writeFlushed(file: string, bytes: Uint8Array): Promise<void> {
  const handle = await open(file, "w");
  try {
    await handle.writeFile(bytes);
    await handle.sync();
  } finally {
    await handle.close();
  }
}
