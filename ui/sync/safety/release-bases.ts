import type { RemoteApplyContext } from "../../records/sync/apply";

/** Lets go of the versions of a file that neither its entry, its conflict nor what it sends needs any more. */
export async function releaseBases(
  { manifest, revisions }: Pick<RemoteApplyContext, "manifest" | "revisions">,
  file: string,
): Promise<void> {
  const [entry, outgoing] = [manifest.get(file), manifest.outgoing(file)];
  const refs = [
    entry?.baseBytesRef,
    entry?.applying?.baseBytesRef,
    outgoing?.kind === "put" ? outgoing.baseBytesRef : null,
    ...Object.values(entry?.conflict?.evidenceRefs ?? {}),
    ...(entry?.clashes?.values ?? []).flatMap((clash) => [clash.localBytesRef, clash.presentBytesRef]),
  ];
  await revisions.retainBaseBytes(file, refs.filter((ref) => ref != null) as string[]);
}
