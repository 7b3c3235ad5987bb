import { encodeText } from "../../../shared/encode-text";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";

/** Copying more than that at once would hold up the window. */
const PART_BYTES = 4 * 1024 * 1024;

/**
 * Seals what a file held for this device's database, whose log keeps long after what was deleted there. A note that gets
 * locked must not stay readable in it.
 */
export async function sealBase(key: Uint8Array, ref: string, bytes: Uint8Array): Promise<readonly Uint8Array[]> {
  const parts: Uint8Array[] = [];
  for (let at = 0; at < bytes.length; at += PART_BYTES) {
    parts.push(await sealEnvelope(key, bytes.subarray(at, at + PART_BYTES), bindingOf(ref, at)));
  }
  return parts;
}

/** Null for what this key doesn't open, or that was altered. */
export async function openBase(
  key: Uint8Array,
  ref: string,
  parts: readonly unknown[],
  byteLength: number,
): Promise<Uint8Array | null> {
  try {
    const bytes = new Uint8Array(byteLength);
    let at = 0;
    for (const part of parts) {
      const opened = await openEnvelope(key, part as Uint8Array, bindingOf(ref, at));
      bytes.set(opened, at);
      at += opened.length;
    }
    return at === byteLength ? bytes : null;
  } catch {
    return null;
  }
}

/** Lies on people's disks: it never changes. */
function bindingOf(ref: string, at: number): Uint8Array {
  return encodeText(JSON.stringify(["quimbel sync base 1", ref, at]));
}
