import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { inWindow } from "./window-start";

/** Opens a note of the vault in the real application, and closes that. */
export async function leaveNoteOpen(vault: string, userData: string): Promise<void> {
  await inWindow(vault, userData, leaveOpen, await someNote(vault));
}

async function someNote(root: string): Promise<string> {
  for (const name of (await readdir(root)).sort()) {
    const text = name.endsWith(".md") ? await readFile(path.join(root, name), "utf8") : "";
    const id = /^id: *"?([^"\r\n]+)"?$/m.exec(text)?.[1];
    if (id && text.length > 500) return id;
  }
  throw new Error("No note has an id.");
}

/** Runs in the page. */
async function leaveOpen(noteId: string) {
  const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  while (globalThis.__quimbelStartupDiagnostics?.().status !== "ready") await sleep(100);
  window.dispatchEvent(new CustomEvent("quimbel:navigate", { detail: { pageId: "notes", params: { noteId } } }));
  while (!document.querySelector("#workspace .cm-line")) await sleep(100);
  // What the first start still has to do would otherwise be part of the next one.
  await sleep(15_000);
  return true;
}
