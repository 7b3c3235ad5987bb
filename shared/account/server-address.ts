/** Names of this computer. Nobody else hears what goes there. */
const THIS_COMPUTER = new Set(["127.0.0.1", "localhost"]);

/**
 * The one form of an account server's address, without a slash at its end; null for a text that is none. Beyond this
 * computer its line must be encrypted.
 */
export function readServerAddress(text: string): string | null {
  const trimmed = text.trim();
  if (!URL.canParse(trimmed)) return null;
  const { protocol, hostname, host, pathname, username, password } = new URL(trimmed);
  const isSafe = protocol === "https:" || (protocol === "http:" && THIS_COMPUTER.has(hostname));
  return isSafe && username === "" && password === "" ? `${protocol}//${host}${pathname.replace(/\/+$/, "")}` : null;
}
