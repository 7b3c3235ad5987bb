import { encodeText } from "../../../shared/encode-text";
import { Slices } from "../../../shared/slices";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import type { SealedBytes } from "./payload";

/** Copying more than that at once would hold up the window. */
const PART_BYTES = 2 * 1024 * 1024;

/**
 * Seals what a file held for this device's database, whose log keeps long after what was deleted there. A note that gets
 * locked must not stay readable in it. Several parts go there as references: the database, too, copies all in one go.
 */
export async function sealBase(key: Uint8Array, ref: string, bytes: Uint8Array): Promise<readonly SealedBytes[]> {
  const parts: SealedBytes[] = [];
  const slices = new Slices();
  for (let at = 0; at < bytes.length; at += PART_BYTES) {
    if (at > 0 && slices.due()) await slices.rest();
    const part = await sealEnvelope(key, bytes.subarray(at, at + PART_BYTES), bindingOf(ref, at));
    parts.push(bytes.length > PART_BYTES ? new Blob([part]) : part);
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
      const sealed = part instanceof Blob ? new Uint8Array(await part.arrayBuffer()) : (part as Uint8Array);
      const opened = await openEnvelope(key, sealed, bindingOf(ref, at));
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
