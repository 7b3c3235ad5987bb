import { hashOf } from "../../../shared/json/digest";
import type { EngineInternals } from "./internals";

/** The content of a file at a revision. Null unless that is the last one that was accepted here, and still kept. */
export async function acceptedContent(
  { manifest, revisions }: EngineInternals,
  file: string,
  revId: string | null,
): Promise<Uint8Array | null> {
  const { serverRevId = null, baseBytesRef = null, baseHash = null } = manifest.get(file) ?? {};
  if (revId === null || serverRevId !== revId || baseBytesRef === null) return null;
  const base = await revisions.getBaseBytes(baseBytesRef);
  return base.kind === "known" && base.bytes && (await hashOf(base.bytes)) === baseHash ? base.bytes : null;
}
