import type { VaultWriterAuthority } from "../../../../shared/fs/writer-authority-types";
import { INK_WRITTEN_ELSEWHERE } from "../../../records/ink/errors";
import type { SourceLocalWriter } from "../../startup/source-write-runtime";
import type { DataLayerInternals } from "../internals";

/**
 * The vault's one writer of handwriting, or null while another window has the right to write it. Whoever asks also tries
 * to get it: the other window may have closed by now.
 */
export async function acquireInkWriter({ deps }: DataLayerInternals): Promise<SourceLocalWriter | null> {
  const writer = deps.inkWriteOwner;
  if (!writer) return null;
  const isOwned = await writer.authority.acquire().catch((error) => {
    console.warn("The right to write handwriting could not be had", error);
    return false;
  });
  return isOwned ? writer : null;
}

export function isInkWriter(authority: VaultWriterAuthority | undefined): boolean {
  return authority?.state() === "owned";
}

/** A storage that can't grant exclusive writing has no other window that writes handwriting, either. */
export async function withInkWriter<T>(data: DataLayerInternals, work: () => Promise<T>): Promise<T> {
  if (!data.deps.inkWriteOwner) return work();
  const writer = await acquireInkWriter(data);
  if (!writer) throw new Error(INK_WRITTEN_ELSEWHERE);
  return writer.authority.run(work);
}
