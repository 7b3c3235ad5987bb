import { ACCOUNT_LIMITS } from "../../shared/account/limits";
import { isPlainObject } from "../../shared/json/values";

/** Several devices get the same news one after the other, which are written down once. */
export class FrameEncoder {
  private frame: unknown = null;
  private bytes: Buffer = Buffer.alloc(0);

  encode(frame: object): Buffer {
    if (this.frame !== frame) this.bytes = encodeFrame(frame);
    this.frame = frame;
    return this.bytes;
  }
}

/**
 * Writes one revision after the other into the message. As one text, a page of them would be copied several times on
 * its way out, each time into new memory, which takes longer than all the rest.
 */
function encodeFrame(frame: object): Buffer {
  const parts: string[] = [];
  for (const [name, value] of Object.entries(frame)) {
    if (value === undefined) continue;
    parts.push(`${parts.length === 0 ? "{" : ","}${JSON.stringify(name)}:`);
    if (Array.isArray(value) && isPlainObject(value[0])) {
      for (const [at, one] of value.entries()) parts.push(at === 0 ? "[" : ",", JSON.stringify(one));
      parts.push("]");
    } else parts.push(JSON.stringify(value));
  }
  parts.push("}");
  const bytes = Buffer.allocUnsafe(parts.reduce((length, part) => length + Buffer.byteLength(part), 0));
  let at = 0;
  for (const part of parts) at += bytes.write(part, at);
  return bytes;
}

const utf8 = new TextDecoder("utf-8", { fatal: true });

/** What a message holds; undefined when that is nothing a client of ours sends. */
export function decodeFrame(bytes: Buffer): unknown {
  if (bytes.length > ACCOUNT_LIMITS.maxSubscribeFrameBytes && hasManyParts(bytes)) return undefined;
  try {
    return JSON.parse(utf8.decode(bytes));
  } catch {
    return undefined;
  }
}

const MANY_PARTS = 10_000;

/**
 * Only the content of a file makes a frame long, and that is one text. Millions of small parts would take seconds to
 * read, in which nobody else is answered.
 */
function hasManyParts(bytes: Buffer): boolean {
  let parts = 0;
  for (const sign of ["[", "{", ","]) {
    for (let at = bytes.indexOf(sign); at !== -1; at = bytes.indexOf(sign, at + 1)) {
      if (++parts > MANY_PARTS) return true;
    }
  }
  return false;
}
