import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Bench } from "./bench";
import { TracedWindow } from "./vault/traced-window";

const NOTES = 3_000;
const LINES = 4_000;
const LINKS_PER_LINE = 25;
/** References and the indexes' saves follow once the workspace is there. */
const WATCH_MS = 8_000;

/** The window's longest task with a note of 100,000 links: at a start, as it opens, while it is edited, and as a start shows it again. */
export default async function measure(bench: Bench): Promise<void> {
  const vault = await bench.folder();
  await writeLinkedVault(vault);
  const userData = await bench.folder();
  const first = await TracedWindow.open(vault, userData);
  // The first look at a vault is measured elsewhere: here it only leaves its indexes.
  await first.run(waitFor, '[role="treeitem"]').finally(() => sleep(WATCH_MS).then(() => first.close()));

  const longest = async (window: TracedWindow, name: string, work: () => Promise<unknown>) => {
    const [task = 0] = await window.tasksDuring(async () => {
      await work();
      await sleep(WATCH_MS);
    });
    bench.row(`longest task: ${name}, of 50 ms`, task, 50);
  };
  const window = await TracedWindow.open(vault, userData);
  try {
    await longest(window, "a start with 100,000 links", () => window.run(waitFor, '[role="treeitem"]'));
    await longest(window, "opening their note", () => window.run(openNote, "Links"));
    await longest(window, "typing there", async () => {
      await window.run(focusText, ".cm-content");
      await window.send("Input.insertText", { text: "Some words." });
    });
  } finally {
    await window.close();
  }

  const next = await TracedWindow.open(vault, userData);
  try {
    await longest(next, "a start that shows it again", () => next.run(waitFor, ".cm-content"));
  } finally {
    await next.close();
  }
}

/** Some links name a part of a note, so that most of them differ. */
async function writeLinkedVault(vault: string): Promise<void> {
  await mkdir(path.join(vault, "Notes"));
  for (let note = 0; note < NOTES; note++) {
    const text = `---\nid: note-${note}\ntitle: Note ${note}\n---\n\nSee [[Note ${(note * 7 + 1) % NOTES}]].\n`;
    await writeFile(path.join(vault, `Notes/Note ${note}.md`), text);
  }
  const lines = Array.from({ length: LINES }, (_, line) => {
    const links = Array.from({ length: LINKS_PER_LINE }, (_, at) => {
      const link = line * LINKS_PER_LINE + at;
      return `[[Note ${link % NOTES}${link % 2 === 0 ? "" : `#Part ${link}`}]]`;
    });
    return `${line % 100 === 0 ? `## Chapter ${line / 100}\n\n` : ""}${links.join(" ")}\n`;
  });
  await writeFile(path.join(vault, "Links.md"), `---\nid: links\ntitle: Links\n---\n\n${lines.join("\n")}`);
}

// These run in the page.

async function waitFor(selector: string): Promise<void> {
  while (!document.querySelector(selector)) await new Promise((resolve) => setTimeout(resolve, 20));
}

async function openNote(title: string): Promise<void> {
  const rows = [...document.querySelectorAll<HTMLElement>('[role="treeitem"]')];
  rows.find((item) => item.textContent?.includes(title))!.click();
  while (!document.querySelector(".cm-content")) await new Promise((resolve) => setTimeout(resolve, 20));
}

function focusText(selector: string): void {
  document.querySelector<HTMLElement>(selector)!.focus();
}
