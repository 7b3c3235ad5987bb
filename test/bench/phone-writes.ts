/*
 * Times the saving of a thousand small notes through the Android file systems, which here work on
 * a folder of this computer. `compare` sets each of them against plain file calls that write the
 * same bytes, flush them and then rename or copy. The plain writes share one temporary file, so
 * each must end before the next begins. The totals of both sides make one row of the result.
 */
import { readFileSync, renameSync, rmSync, statSync } from "node:fs";
import { open } from "node:fs/promises";
import path from "node:path";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import type { IVaultFs, VaultFsStat } from "../../shared/fs/types";
import { AndroidDirectVaultFs } from "../../ui/vault/android/direct-vault-fs";
import { AndroidSafVaultFs } from "../../ui/vault/android/saf-vault-fs";
import { createTestDirect, ROOT_ID } from "../../ui/vault/android/test-direct";
import { createTestSaf, TREE_URI } from "../../ui/vault/android/test-saf";
import { addVerifiedWrites } from "../../ui/vault/android/test-saf-writes";
import type { Bench } from "./bench";

const TEXT = new Uint8Array(4096).fill(97);
const NAMES = Array.from({ length: 1000 }, (_, index) => `${index}.md`);

/** What a phone's native side does with its own files, which lie on this computer. It waits for nothing but the disk. */
class PhoneDisk extends HostVaultFs {
  /**
   * Uses the same flushed write as the plain side, so that both pay for reaching the disk.
   */
  rawWrite(file: string, bytes: Uint8Array): Promise<void> {
    return writeFlushed(this.at(file), bytes);
  }

  override async read(file: string) {
    return new Uint8Array(readFileSync(this.at(file)));
  }

  override async stat(file: string): Promise<VaultFsStat | null> {
    // A missing file gives undefined instead of an error, and so null below. Other errors are
    // still thrown. Whatever is not a regular file counts as a folder.
    const stats = statSync(this.at(file), { throwIfNoEntry: false });
    return stats ? { kind: stats.isFile() ? "file" : "dir", size: stats.size, modifiedAt: stats.mtimeMs } : null;
  }

  override async rename(from: string, to: string): Promise<void> {
    renameSync(this.at(from), this.at(to));
  }

  override async delete(file: string): Promise<void> {
    rmSync(this.at(file));
  }

  private at(file: string): string {
    return path.join(this.root, file);
  }
}

/** Saving notes through a phone's bridge, against what any storage needs to keep a file whole. */
export default async function measure(bench: Bench): Promise<void> {
  const plain = await bench.folder();
  const temp = path.join(plain, "temp");
  const replace = async (name: string) => {
    // The new content is flushed before the rename, so the note's name never points to bytes that
    // are still on their way to the disk.
    await writeFlushed(temp, TEXT);
    renameSync(temp, path.join(plain, name));
  };
  // A granted folder replaces no file by another: the content is written twice.
  const copy = async (name: string) => {
    await writeFlushed(temp, TEXT);
    // This write empties the note before it fills it. The flushed temporary file holds the whole
    // content meanwhile, and so is removed only after this.
    await writeFlushed(path.join(plain, name), TEXT);
    rmSync(temp);
  };
  const compare = async (title: string, reference: typeof replace, openFiles: (disk: PhoneDisk) => IVaultFs) => {
    const files = openFiles(new PhoneDisk(await bench.folder()));
    // Sums over all names, not medians: a row compares the time for the whole thousand. All three
    // runs write the same names into `plain`, so from the second run on the plain side replaces
    // files that are there already.
    const times = { ours: 0, reference: 0 };
    const time = async (which: keyof typeof times, write: Promise<void>, start = performance.now()) => {
      await write;
      times[which] += performance.now() - start;
    };
    // By turns: a disk is not as quick at every moment.
    for (const name of NAMES) {
      await time("reference", reference(name));
      await time("ours", files.write(name, TEXT));
    }
    bench.row(`1,000 notes of 4 kB ${title}`, times.ours, times.reference);
  };
  await compare("directly", replace, (disk) => new AndroidDirectVaultFs(createTestDirect(disk), ROOT_ID));
  // The bridge and the writes added to it get the same disk, so both see the same files. The last
  // run below goes without the added writes.
  const granted = (disk: PhoneDisk) => addVerifiedWrites(createTestSaf(disk), disk);
  await compare("in a granted folder", copy, (disk) => new AndroidSafVaultFs(granted(disk), TREE_URI));
  await compare("there, in an old shell", copy, (disk) => new AndroidSafVaultFs(createTestSaf(disk), TREE_URI));
}

/**
 * Creates the file or empties the one that is there, and returns only after the flush. The handle
 * is closed even when a write fails, and the error still reaches the caller.
 */
async function writeFlushed(file: string, bytes: Uint8Array): Promise<void> {
  const handle = await open(file, "w");
  try {
    await handle.writeFile(bytes);
    await handle.sync();
  } finally {
    await handle.close();
  }
}
