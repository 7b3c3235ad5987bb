/** Function calls take only so many arguments at once. */
const CHUNK = 0x8000;

/** Newer browsers have these themselves, and take a tenth of the time. */
interface NativeBase64 {
  toBase64?(): string;
}

/** Bytes as base64 of the standard alphabet, in one line. */
export function toBase64(bytes: Uint8Array): string {
  const native = (bytes as NativeBase64).toBase64?.();
  if (native !== undefined) return native;
  const binary: string[] = [];
  for (let at = 0; at < bytes.length; at += CHUNK) {
    binary.push(String.fromCharCode(...bytes.subarray(at, at + CHUNK)));
  }
  return btoa(binary.join(""));
}

/** The bytes of a base64 text without blanks. Throws a `TypeError` for anything else. */
export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(text)) throw new TypeError("This is no base64.");
  const { fromBase64: native } = Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> };
  let binary: string;
  try {
    if (native) return native.call(Uint8Array, text);
    binary = atob(text);
  } catch {
    throw new TypeError("This is no base64.");
  }
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
  return bytes;
}
