import { MAX_COMPONENT_BYTES, utf8Length } from "./paths";

const RANDOM_DIGITS = 12;
/** Enough for any file: 36^8 bytes are more than two terabytes. */
const LENGTH_DIGITS = 8;

/**
 * A fresh name beside `path` for content on its way there. With `byteLength`, the name also tells how long the
 * content will be, so that what a crash leaves behind can be told from a whole file.
 */
export function tempName(path: string, byteLength?: number): string {
  const nameStart = path.lastIndexOf("/") + 1;
  const folder = path.slice(0, nameStart);
  const name = path.slice(nameStart);
  const id = randomDigits() + (byteLength === undefined ? "" : byteLength.toString(36).padStart(LENGTH_DIGITS, "0"));
  const temp = name.startsWith(".") ? `${name}.tmp-${id}-d` : `.${name}.tmp-${id}`;
  if (utf8Length(temp) <= MAX_COMPONENT_BYTES) return folder + temp;
  // Too long to name its target: the ending says so.
  const shortened = (cut: string) => `.${cut}.tmp-${id}-t`;
  return folder + shortened(cutToBytes(name.replace(/^\.+/, ""), MAX_COMPONENT_BYTES - utf8Length(shortened(""))));
}

/** Where the content of a temporary file was on its way to; null when its name doesn't tell. */
export function tempDestPath(path: string): string | null {
  const match = /^(.*\/)?\.([^/]+)\.tmp-[a-z0-9]+(-d)?$/s.exec(path);
  return match ? `${match[1] ?? ""}${match[3] ? "." : ""}${match[2]}` : null;
}

/** How long the content of a temporary file is once it is whole; null when its name doesn't tell. */
export function tempByteLength(path: string): number | null {
  const id = /\.tmp-([a-z0-9]+)(-[dt])?$/.exec(path)?.[1];
  return id?.length === RANDOM_DIGITS + LENGTH_DIGITS ? Number.parseInt(id.slice(RANDOM_DIGITS), 36) : null;
}

/**
 * Whether a file is content on its way to another name: that of an atomic write, or of an exclusive create,
 * which the host names `<name>.tmp-<UUID>`. Other programs have temporary files too, and theirs are theirs.
 */
export function isTempFile(name: string): boolean {
  return (
    /(^|\/)\.[^/]+\.tmp-[a-z0-9]{12}([a-z0-9]{8})?(-[dt])?$/.test(name) ||
    /[^/]\.tmp-[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(name)
  );
}

/** Whether a file is what a browser's own file access writes into before it replaces the file. */
export function isCrSwapFile(name: string): boolean {
  return /[^/]\.crswap$/i.test(name);
}

function randomDigits(): string {
  let digits = "";
  for (const byte of crypto.getRandomValues(new Uint8Array(RANDOM_DIGITS))) digits += (byte % 36).toString(36);
  return digits;
}

/** The longest beginning of a text that fits, without splitting a character. */
function cutToBytes(text: string, maxBytes: number): string {
  let cut = "";
  let length = 0;
  for (const character of text) {
    length += utf8Length(character);
    if (length > maxBytes) break;
    cut += character;
  }
  return cut;
}
