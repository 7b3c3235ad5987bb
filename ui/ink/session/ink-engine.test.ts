import "fake-indexeddb/auto";
import { expect, it } from "vitest";
import { inkId, inkRequest, openInkVault, readReadyInk } from "../../vault/data-layer/ink/test-ink";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { InkEditingSession } from "../contracts/session";
import { layoutInkSheet } from "../layout/layout-cache";
import { createInkAcquisition } from "./acquisition";
import { INK_ENGINE } from "./ink-engine";

const ID = inkId(1);

async function openPage(vault: Awaited<ReturnType<typeof openInkVault>>): Promise<InkEditingSession> {
  installActiveDataLayer(vault.data);
  const acquisition = createInkAcquisition({
    engine: INK_ENGINE,
    followDocument: () => () => {},
  });
  return acquisition.acquire(acquisition.capture(ID));
}

/** A word of one stroke on a ruled row. */
function writeWord(session: InkEditingSession, x: number, row: number, wrapWidth = 1000): void {
  const { lineHeight } = session.state().sheet.page;
  const token = session.takeInput();
  session.beginStroke(token, { styleId: "pen", intent: "write", channels: "xypt", wrapWidth });
  const y = (row + 0.4) * lineHeight;
  const samples = [0, 20, 40, 60].map((way, index) => ({
    x: x + way,
    y: y + (index % 2) * 0.3 * lineHeight,
    pressure: 0.5,
    timeMs: index * 10,
  }));
  session.appendStroke(token, samples);
  session.endGesture(token);
}

/** Where the words of a page stand. */
function placesOf({ sheet }: Pick<ReturnType<InkEditingSession["state"]>, "sheet">, wrapWidth = 1000): number[][] {
  const { origins } = layoutInkSheet(sheet, wrapWidth);
  const words = Object.values(sheet.items).filter(({ kind }) => kind === "word");
  return words.map(({ id }) => [Math.round(origins.get(id)!.x), Math.round(origins.get(id)!.y)]);
}

it("keeps written words where the pen put them, when they are saved, after a kill, and after undo", async () => {
  const vault = await openInkVault();
  await vault.data.createInk(inkRequest());
  const session = await openPage(vault);
  writeWord(session, 100, 0);
  writeWord(session, 300, 0);
  writeWord(session, 100, 2);
  const written = placesOf(session.state());
  expect(written).toHaveLength(3);
  await new Promise<void>((resolve) => {
    session.subscribe(({ isSafe }) => isSafe && resolve());
  });
  const later = await openInkVault(vault.fs.restart());
  const recovered = await openPage(later);
  expect(placesOf(recovered.state())).toEqual(written);
  await recovered.flush();
  expect(placesOf(await readReadyInk(later))).toEqual(written);
  recovered.undo(recovered.takeInput());
  expect(placesOf(recovered.state())).toEqual(written.slice(0, 2));
  recovered.release();
});

it("keeps a word after a kill that was written beyond the page's own width", async () => {
  const vault = await openInkVault();
  await vault.data.createInk(inkRequest());
  const session = await openPage(vault);
  for (const x of [100, 300, 940]) writeWord(session, x, 0, 3000);
  const written = placesOf(session.state(), 3000);
  await new Promise<void>((resolve) => {
    session.subscribe(({ isSafe }) => isSafe && resolve());
  });
  const recovered = await openPage(await openInkVault(vault.fs.restart()));
  expect(placesOf(recovered.state(), 3000)).toEqual(written);
  recovered.release();
});
