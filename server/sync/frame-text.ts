import { ACCOUNT_LIMITS } from "../../shared/account/limits";

/** Several devices get the same news one after the other, which are written down once. */
export class FrameEncoder {
  private frame: unknown = null;
  private text = "";

  encode(frame: object): string {
    if (this.frame !== frame) this.text = JSON.stringify(frame);
    this.frame = frame;
    return this.text;
  }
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
