import { randomBytes } from "node:crypto";
import { open, readFile } from "node:fs/promises";
import { SERVER_KEY_BYTES } from "./calendar/sealed-tokens";
import { SettingsError } from "./settings";

/** The server's own key, which is made once. */
export async function readServerKey(file: string): Promise<Uint8Array> {
  const known = await readFile(file).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return null;
    throw error;
  });
  if (known?.length === SERVER_KEY_BYTES) return known;
  // After a crash in the middle it may be empty: nothing was sealed with it.
  if (known && known.length > 0) throw new SettingsError(`${file} is no key of this server.`);
  const key = randomBytes(SERVER_KEY_BYTES);
  const handle = await open(file, "w", 0o600);
  try {
    await handle.writeFile(key);
    await handle.sync();
  } finally {
    await handle.close();
  }
  return key;
}
