/*
 * Measures how soon the last open note can be read after a start, and how soon the window reports
 * that it is ready. A vault is written once per size and a note is left open in it; three starts
 * with the same user data then bring that note back. `readLastNote` polls inside the page and
 * returns both times.
 */
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import type { StartupSnapshot } from "../../ui/kit/startup/startup-tracker";
import type { Bench } from "./bench";
import { leaveNoteOpen } from "./vault/leave-note-open";
import { inWindow } from "./vault/window-start";

/** From the start of the page until the text of the note that was open last can be read, in small and large vaults. */
export default async function measure(bench: Bench): Promise<void> {
  for (const notes of [1_000, 50_000]) {
    const [root, userData] = [await bench.folder(), await bench.folder()];
    await writeSampleVault(root, { notes });
    await leaveNoteOpen(root, userData);
    const times = [];
    for (let start = 0; start < 3; start++) times.push(await inWindow(root, userData, readLastNote, null));
    // The middle of three, taken for each figure on its own, so the two rows may come from
    // different starts.
    const middle = (values: number[]) => values.sort((a, b) => a - b)[1]!;
    const name = `with ${notes.toLocaleString("en")} notes`;
    bench.row(`last note readable ${name}`, middle(times.map(({ readable }) => readable)), 0);
    bench.row("  until the window is up", middle(times.map(({ total }) => total)), 0);
  }
}

/** Runs in the page. Readable is what nothing lies over. */
async function readLastNote() {
  const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  const isReadable = () =>
    [...document.querySelectorAll(".cm-line")].slice(0, 20).some((line) => {
      // Tests the point in the middle of a line: it must show the line or something within it. A
      // cover gives another element, and a point outside the viewport gives null.
      const { x, y, width, height } = line.getBoundingClientRect();
      const seen = document.elementFromPoint(x + width / 2, y + height / 2);
      return line.textContent !== "" && seen !== null && line.contains(seen);
    });
  while (!isReadable()) await sleep(5);
  // Counts from the page's time origin and may be some milliseconds late, because the loop sleeps
  // between looks.
  const readable = performance.now();
  // Undefined until the page has set up the function, which keeps the loop below waiting.
  const look = (): StartupSnapshot | undefined => globalThis.__quimbelStartupDiagnostics?.();
  while (look()?.status !== "ready") await sleep(20);
  return { readable, total: look()!.totalMs, stages: look()!.stages };
}
