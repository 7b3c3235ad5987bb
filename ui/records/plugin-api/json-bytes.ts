const strict = new TextDecoder("utf-8", { fatal: true });

/** The value that bytes say in JSON, or undefined when they are damaged. */
export function parseJsonBytes(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(strict.decode(bytes));
  } catch {
    return undefined;
  }
}
