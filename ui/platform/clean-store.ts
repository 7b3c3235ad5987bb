import { deviceTexts } from "./device-texts";

/** Set where the browser's own store has no words of people on the disk any more. */
const CLEAN_KEY = "quimbel-clean-store";
/** What the store held, until the next start has seen that it does again. */
const COPY = "quimbel:store-copy";

/**
 * Earlier versions kept people's words in the browser's own store, whose files have them long after they were moved. So it
 * is cleared, once, and gets its settings back. Nobody may use it meanwhile: this is for the end of the window.
 */
export async function cleanStore(): Promise<void> {
  const clear = globalThis.quimbelNative?.clearStore;
  if (!clear || localStorage.getItem(CLEAN_KEY) !== null) return;
  // What nobody has asked for yet moves now.
  for (const name of await deviceTexts.names()) if (localStorage.getItem(name) !== null) await deviceTexts.read(name);
  localStorage.removeItem("quimbel:first-words");
  localStorage.setItem(CLEAN_KEY, "1");
  const kept = Object.entries({ ...localStorage });
  await deviceTexts.write(COPY, JSON.stringify(kept));
  await clear();
  for (const [name, text] of kept) localStorage.setItem(name, text);
}

/** The last window may have ended in the middle of that. */
export async function restoreStore(): Promise<void> {
  const copy = await deviceTexts.read(COPY);
  if (copy === null) return;
  for (const [name, text] of JSON.parse(copy)) {
    if (localStorage.getItem(name) === null) localStorage.setItem(name, text);
  }
  await deviceTexts.write(COPY, null);
}
