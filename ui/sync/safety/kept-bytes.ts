import type { RevisionStore } from "../../records/sync/revision-store";

/** A version of a file that this device keeps. Null if there was no file then, or nothing is kept. */
export async function keptBytes(
  { revisions }: { readonly revisions: Pick<RevisionStore, "getBaseBytes"> },
  ref: string | null | undefined,
): Promise<Uint8Array | null> {
  const version = ref == null ? null : await revisions.getBaseBytes(ref);
  return version?.kind === "known" ? version.bytes : null;
}
