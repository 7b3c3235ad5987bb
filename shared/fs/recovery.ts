import { sha256Hex } from "../json/digest";
import { activeAtomicWriteTemps, isByteLength, isRecoveryAuthority, isSha256 } from "./atomic-write";
import type { AtomicWriteJournalEntry, AtomicWritePublishProof, AtomicWriteRecovery } from "./atomic-write-types";
import type { IVaultFs, VaultFsStat } from "./types";

type RecoveryFs = Pick<IVaultFs, "rename" | "delete" | "stat" | "read" | "hashFile">;

/** A copy in place that a crash cut short was last written about when its record was. */
const COPY_DURATION_MS = 60_000;

/**
 * Settles the writes that a crash interrupted. Settled entries leave the map; "published" ones stay until their
 * owner clears them, and one that can't be settled stays for the next time.
 */
export async function recoverAtomicWriteJournal(
  fs: RecoveryFs,
  entries: Map<string, AtomicWriteJournalEntry>,
): Promise<AtomicWriteRecovery> {
  let recovered = 0;
  let failed = 0;
  const publishProofs: AtomicWritePublishProof[] = [];
  for (const [tempPath, entry] of [...entries]) {
    // Not left behind by a crash, but on its way right now.
    if (activeAtomicWriteTemps.has(tempPath)) continue;
    try {
      const outcome = await settle(fs, entry);
      if (typeof outcome === "object") {
        publishProofs.push(outcome);
        if (entry.phase === "published") continue;
        const { byteLength: expectedByteLength } = outcome;
        entries.set(tempPath, { ...entry, phase: "published", updatedAt: Date.now(), expectedByteLength });
      } else {
        entries.delete(tempPath);
      }
      if (outcome !== "nothing-left") recovered++;
    } catch {
      failed++;
    }
  }
  return { recovered, failed, publishProofs: Object.freeze(publishProofs) };
}

/** Gives the proof of a write that is now published, or how else it ended. */
async function settle(
  fs: RecoveryFs,
  entry: AtomicWriteJournalEntry,
): Promise<AtomicWritePublishProof | "settled" | "nothing-left"> {
  const { path, tempPath, phase, recoveryIntent, expectedSha256 } = entry;
  if (phase === "published") return proofOf(entry, entry.expectedByteLength) ?? malformedProof();

  const temp = await statFile(fs, tempPath);
  if (!temp) {
    if (recoveryIntent !== "publish" || expectedSha256 === undefined || !entry.recoveryAuthority) return "nothing-left";
    // The content must have reached its target before the crash.
    if (!(await statFile(fs, path))) throw new Error("Journaled atomic-write destination is unavailable");
    return proofOf(entry, await verifiedSize(fs, path, entry, "destination")) ?? malformedProof();
  }

  if (recoveryIntent === "publish") {
    const size = expectedSha256 === undefined ? temp.size : await verifiedSize(fs, tempPath, entry, "temp");
    await fs.rename(tempPath, path);
    return proofOf(entry, size) ?? "settled";
  }
  if (recoveryIntent === undefined && (await isOnlyWholeCopy(fs, entry))) await fs.rename(tempPath, path);
  else await fs.delete(tempPath);
  return "settled";
}

/** Whether what a plain write left behind has to reach its target, because nothing whole is there. */
async function isOnlyWholeCopy(fs: RecoveryFs, entry: AtomicWriteJournalEntry): Promise<boolean> {
  // Before "temp-written" the file may be cut short itself.
  if (entry.phase !== "temp-written" && entry.phase !== "renaming") return false;
  const target = await statFile(fs, entry.path);
  if (!target) return true;
  // Where a storage renames by copying, the crash may have cut the copy short. Anything else at the target is the
  // old content, or somebody's newer one.
  if (entry.phase !== "renaming" || target.modifiedAt > entry.updatedAt + COPY_DURATION_MS) return false;
  // Not by the sizes that the storage tells: some have none for a file, or that of a moment ago.
  const [copied, whole] = [await fs.read(entry.path), await fs.read(entry.tempPath)];
  return copied.length < whole.length && copied.every((byte, index) => byte === whole[index]);
}

async function statFile(fs: RecoveryFs, path: string): Promise<VaultFsStat | null> {
  const stat = await fs.stat(path);
  return stat?.kind === "file" ? stat : null;
}

async function verifiedSize(
  fs: RecoveryFs,
  path: string,
  entry: AtomicWriteJournalEntry,
  which: "destination" | "temp",
): Promise<number> {
  const { sha256, size } = fs.hashFile ? await fs.hashFile(path) : hashOf(await fs.read(path));
  if (sha256 !== entry.expectedSha256 || size !== (entry.expectedByteLength ?? size)) {
    throw new Error(`Journaled atomic-write ${which} hash mismatch`);
  }
  return size;
}

function hashOf(bytes: Uint8Array) {
  return { sha256: sha256Hex(bytes), size: bytes.byteLength };
}

function proofOf(entry: AtomicWriteJournalEntry, byteLength: number | undefined): AtomicWritePublishProof | null {
  const { tempPath, path, expectedSha256, recoveryAuthority } = entry;
  if (!isSha256(expectedSha256) || !isByteLength(byteLength) || !isRecoveryAuthority(recoveryAuthority)) return null;
  const { version, itemReceiptId, sourceEntryId } = recoveryAuthority;
  const authority = Object.freeze({ version, itemReceiptId, sourceEntryId });
  return Object.freeze({ tempPath, path, expectedSha256, byteLength, recoveryAuthority: authority });
}

function malformedProof(): never {
  throw new Error("Journaled atomic-write publish proof is malformed");
}
