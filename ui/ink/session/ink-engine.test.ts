/*
 * Runs handwriting sessions with the real engine over a test vault and an in-memory IndexedDB. The
 * tests write strokes through a session as an editor would, then compare where the layout puts the
 * words, or count the strokes. What has to survive in between is a save, a restart of the vault's
 * file system, an undo, a second editor in a narrower pane, or a page that is full.
 */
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
  // The samples alternate between 0.4 and 0.7 of a line height below the top of the row, so a word
  // stays inside it: row 2 gives 2.4 and 2.7 line heights. Across, it covers 60 units from x.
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
  // Places depend on the width, so both sides of a comparison need the same one. They come in the
  // order of the sheet's items, which the slices below rely on.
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
  // A session is safe once no gesture is open and no checkpoint is due. The checkpoint comes after
  // 250 ms and the commit not before 1500 ms, so the restart normally finds these words in the
  // checkpoint and not yet in the note's file.
  await new Promise<void>((resolve) => {
    session.subscribe(({ isSafe }) => isSafe && resolve());
  });
  const later = await openInkVault(vault.fs.restart());
  const recovered = await openPage(later);
  expect(placesOf(recovered.state())).toEqual(written);
  await recovered.flush();
  expect(placesOf(await readReadyInk(later))).toEqual(written);
  // Recovered strokes go back into the history one by one, so a single undo removes only the third
  // word.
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

it("keeps a word where it was written when somebody goes on at once in a narrower pane", async () => {
  const vault = await openInkVault();
  await vault.data.createInk(inkRequest());
  installActiveDataLayer(vault.data);
  const acquisition = createInkAcquisition({ engine: INK_ENGINE, followDocument: () => () => {} });
  const open = () => acquisition.acquire(acquisition.capture(ID));
  const [wide, narrow] = [await open(), await open()];
  writeWord(wide, 100, 0);
  // This word covers x 700 to 760, beyond the 500 of the narrow pane. No flush comes before the
  // other editor writes, so its run may still be open then.
  writeWord(wide, 700, 0);
  const written = placesOf(wide.state());
  writeWord(narrow, 100, 5, 500);
  await narrow.flush();
  expect(placesOf(wide.state()).slice(0, 2)).toEqual(written);
  wide.release();
  narrow.release();
});

it("refuses the pen on a full page, and loses nothing of what was written until then", async () => {
  const vault = await openInkVault();
  await vault.data.createInk(inkRequest());
  const session = await openPage(vault);
  // Jagged ink: the first places are (0, 0), (940, 674) and (883, 357).
  const samples = Array.from({ length: 1000 }, (_, step) => ({ x: (step * 7919) % 997, y: (step * 104729) % 991 }));
  let written = 0;
  const fill = () => {
    // The count lives outside the function and rises only after a stroke has ended, so it is still
    // right when the refusal throws out of the loop.
    for (; written < 1000; written++) {
      const token = session.takeInput();
      session.beginStroke(token, { styleId: "pen", intent: "draw", channels: "xypt" });
      // The pen goes on for as long as it writes.
      const write = () => {
        // Only the capacity error ends this loop.
        for (let timeMs = 0; ; timeMs++) {
          session.appendStroke(
            token,
            samples.map((place) => ({ ...place, pressure: 0.5, timeMs })),
          );
        }
      };
      expect(write).toThrow("Ink capture capacity reached");
      // Reaching the capacity doesn't discard the stroke: it is ended normally and counts as
      // written.
      session.endGesture(token);
    }
  };
  expect(fill).toThrow("This note is full. Start a new note to keep writing.");
  expect(Object.keys(session.state().sheet.strokes)).toHaveLength(written);
  expect(await session.flush()).toMatchObject({ status: "saved" });
  expect(Object.keys((await readReadyInk(vault)).sheet.strokes)).toHaveLength(written);
  session.release();
});
