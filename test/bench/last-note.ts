import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import type { StartupSnapshot } from "../../ui/kit/startup/startup-tracker";
import type { Bench } from "./bench";
import { inWindow } from "./vault/window-start";

/** From the start of the page until the text of the note that was open last can be read, in small and large vaults. */
export default async function measure(bench: Bench): Promise<void> {
  for (const notes of [1_000, 50_000]) {
    const [root, userData] = [await bench.folder(), await bench.folder()];
    await writeSampleVault(root, { notes });
    await inWindow(root, userData, leaveOpen, await someNote(root));
    const times = [];
    for (let start = 0; start < 3; start++) times.push(await inWindow(root, userData, readLastNote, null));
    const middle = (values: number[]) => values.sort((a, b) => a - b)[1]!;
    const name = `with ${notes.toLocaleString("en")} notes`;
    bench.row(`last note readable ${name}`, middle(times.map(({ readable }) => readable)), 0);
    bench.row("  until the window is up", middle(times.map(({ total }) => total)), 0);
  }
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

/** Runs in the page. Readable is what nothing lies over. */
async function readLastNote() {
  const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const isReadable = () =>
    [...document.querySelectorAll(".cm-line")].slice(0, 20).some((line) => {
      const { x, y, width, height } = line.getBoundingClientRect();
      const seen = document.elementFromPoint(x + width / 2, y + height / 2);
      return line.textContent !== "" && seen !== null && line.contains(seen);
    });
  while (!isReadable()) await sleep(5);
  const readable = performance.now();
  const look = (): StartupSnapshot | undefined => globalThis.__quimbelStartupDiagnostics?.();
  while (look()?.status !== "ready") await sleep(20);
  return { readable, total: look()!.totalMs, stages: look()!.stages };
}
