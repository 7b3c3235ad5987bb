import { fromBase64 } from "../../../shared/base64";
import type { VaultBytes } from "../../../shared/fs/types";

/** The content of a file as a phone's shell gives it, which may be none. */
export function fromFileText(text: string): VaultBytes {
  return text === "" ? new Uint8Array() : fromBase64(text);
}
