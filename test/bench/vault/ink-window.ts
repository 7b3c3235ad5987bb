import { writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { encodeInkDocument } from "../../../ui/records/ink/ink-document";
import type { Bench } from "../bench";
import { writtenPage } from "../pages/written-page";
import { TracedWindow } from "./traced-window";

/** What a person feels of a long page of handwriting, in milliseconds. */
export interface InkFeel {
  /** From the click on its name to its first ink. */
  readonly firstInk: number;
  /** What the longest task of the main thread computed meanwhile. */
  readonly opening: number;
  /** The same for the first stroke, whose pen the page doesn't know yet. */
  readonly newPen: number;
  readonly drawing: number;
  readonly saving: number;
  readonly scrolling: number;
}

const STROKES_DRAWN = 30;
const SAMPLES = 24;
/** Four make a word. */
const STROKE_PIXELS = 27;
/** A pen tells its place so often. */
const SAMPLE_MS = 5;
const SCROLLED = 60;
const FRAME_MS = 16;

/** Opens a long handwritten page in the real window, writes on it, scrolls through it, and waits until it is saved. */
export async function feelInkPage(bench: Bench, strokeCount: number): Promise<InkFeel> {
  const vault = await bench.folder();
  const title = "Journal";
  await writeFile(path.join(vault, `${title}.md`), `---\nid: journal\ntitle: ${title}\ntype: ink\n---\n`);
  await writeFile(path.join(vault, `${title}.ink.json`), encodeInkDocument(writtenPage(strokeCount, "journal")));
  const window = await TracedWindow.open(vault, await bench.folder());
  try {
    await window.run(waitFor, '[role="treeitem"]');
    await sleep(2000);
    let firstInk = 0;
    const opening = await window.tasksDuring(async () => {
      firstInk = await window.run(openNote, title);
      await window.run(waitFor, '.ink-surface[data-ink-state="editing"]');
      await sleep(1000);
    });
    const { x, y, width, height } = await window.run(placeOf, ".ink-input");
    await scroll(window, { x: x + width / 2, y: y + height / 2 }, 1e6);
    await sleep(1000);
    // Below the last words, from where the writing goes on.
    const newPen = await window.tasksDuring(() => drawStroke(window, { x: x + 60, y: y + height / 2 }));
    const drawing = await window.tasksDuring(async () => {
      for (let stroke = 1; stroke <= STROKES_DRAWN; stroke++) {
        await drawStroke(window, { x: x + 60 + stroke * STROKE_PIXELS, y: y + height / 2 });
      }
    });
    const saving = await window.tasksDuring(() => window.run(waitFor, '.ink-surface-status[data-state="saved"]'));
    const scrolling = await window.tasksDuring(async () => {
      for (let step = 0; step < SCROLLED; step++) {
        await scroll(window, { x: x + width / 2, y: y + height / 2 }, -100);
        await sleep(FRAME_MS);
      }
    });
    return {
      firstInk,
      opening: opening[0]!,
      newPen: newPen[0]!,
      drawing: drawing[0]!,
      saving: saving[0]!,
      scrolling: scrolling[0]!,
    };
  } finally {
    await window.close();
  }
}

async function scroll(
  window: TracedWindow,
  at: { readonly x: number; readonly y: number },
  deltaY: number,
): Promise<void> {
  await window.send("Input.dispatchMouseEvent", { type: "mouseWheel", ...at, deltaX: 0, deltaY });
}

async function drawStroke(window: TracedWindow, from: { readonly x: number; readonly y: number }): Promise<void> {
  const send = (type: string, at: number) =>
    window.send("Input.dispatchMouseEvent", {
      type,
      x: from.x + at,
      y: from.y + 8 * Math.sin(at / 3),
      force: type === "mouseReleased" ? 0 : 0.5,
      button: "left",
      buttons: type === "mouseReleased" ? 0 : 1,
      pointerType: "pen",
    });
  await send("mousePressed", 0);
  for (let sample = 1; sample < SAMPLES; sample++) {
    void send("mouseMoved", sample);
    await sleep(SAMPLE_MS);
  }
  await send("mouseReleased", SAMPLES);
  await sleep(100);
}

// These run in the page.

async function waitFor(selector: string): Promise<void> {
  while (!document.querySelector(selector)) await new Promise((resolve) => setTimeout(resolve, 20));
}

async function openNote(title: string): Promise<number> {
  const row = [...document.querySelectorAll<HTMLElement>('[role="treeitem"]')].find((item) =>
    item.textContent?.includes(title),
  )!;
  const start = performance.now();
  row.click();
  const isPainted = () =>
    [...document.querySelectorAll<HTMLElement>(".ink-renderer canvas")].some(({ style }) => style.visibility === "");
  while (!isPainted()) await new Promise((resolve) => requestAnimationFrame(resolve));
  return performance.now() - start;
}

function placeOf(selector: string): { x: number; y: number; width: number; height: number } {
  const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect();
  return { x, y, width, height };
}
