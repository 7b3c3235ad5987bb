/*
 * Runs a DrawingSession against a file, a screen and a device store that are plain objects in
 * memory, under fake timers. The helper loads and attaches the session, then offers draw for
 * strokes on the screen and others for changes to the file from outside. Tests move the time on to
 * let saves and retries happen, and compare what file, screen and store hold afterwards.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { fileChangedError } from "../../shared/fs/errors";
import type { LeftWork } from "../../ui/note-session/left-work";
import { type DrawingScene, normalizeExcalidrawDocument } from "../../ui/records/drawing/scene";
import { DrawingSession, type DrawingStatus, MAX_WAIT_MS, SAVE_DELAY_MS } from "./drawing-session";

const el = (id: string, version = 1) => ({ id, version });
const scene = (...elements: object[]) => normalizeExcalidrawDocument({ elements });

/** A scene file that others write, too, and a surface to draw on. */
async function openDrawing(stored: DrawingScene | null, left: LeftWork | null = null) {
  // The two hooks open the gaps in which others can be quicker: beforeWrite runs after the session
  // has looked at the stamp but before write checks it, afterWrite when the scene is already
  // stored.
  const disk = {
    scene: stored,
    writes: 0,
    stamp: 1,
    refuses: false,
    isGone: false,
    beforeWrite: async () => {},
    afterWrite: () => {},
  };
  const screen = { scene: stored ?? scene() };
  const said: DrawingStatus[] = [];
  const device = { work: left };
  let tell = () => {};
  const session = new DrawingSession({
    file: {
      read: async () => {
        if (disk.refuses) throw new Error("unreadable");
        return disk.scene ?? scene();
      },
      stamp: async () => (disk.scene ? String(disk.stamp) : null),
      async write(next, over) {
        if (disk.refuses) throw new Error("disk full");
        await disk.beforeWrite();
        // Without a stamp to compare, the write goes through whatever the file holds. A null stamp
        // fits only a file that isn't there.
        if (over !== undefined && over !== (disk.scene && String(disk.stamp))) throw fileChangedError();
        Object.assign(disk, { scene: next, writes: disk.writes + 1, stamp: disk.stamp + 1 });
        // Taken before afterWrite runs, so that a change made there leaves the file with a newer
        // stamp than the session is told.
        const written = String(disk.stamp);
        disk.afterWrite();
        // The watcher hears of the session's own writes as well, and the session has to tell them
        // from those of others.
        tell();
        return written;
      },
      watch(listener) {
        tell = listener;
        return () => {};
      },
      isGone: () => disk.isGone,
    },
    work: {
      read: async () => device.work,
      keep: (work) => void Object.assign(device, { work }),
      forget: () => void Object.assign(device, { work: null }),
    },
    onStatus: (status) => said.push(status),
  });
  // The loaded scene must be on the screen soon after load, because attach schedules a save when
  // there is left work, and that save takes what the screen shows.
  screen.scene = await session.load();
  session.attach({
    take: () => screen.scene,
    show: (next) => {
      screen.scene = next;
    },
  });
  return {
    session,
    device,
    disk,
    said,
    screen,
    draw(...elements: object[]) {
      screen.scene = scene(...elements);
      session.changed();
    },
    async others(next: DrawingScene | null) {
      Object.assign(disk, { scene: next, stamp: disk.stamp + 1 });
      tell();
      // No time passes, but the session gets to finish its reading of stamp and file.
      await vi.advanceTimersByTimeAsync(0);
    },
    ids: () => disk.scene?.elements.map((element) => (element as { id: string }).id),
  };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("writes once the pen rests, and nothing where all is as it was", async () => {
  const { session, disk, draw, said, ids } = await openDrawing(scene(el("a")));
  draw(el("a"), el("b"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS / 2);
  // The second stroke, at 325 ms, moves the save from 650 to 975 ms, still below the limit of 1000
  // ms after the first. So 649 ms later nothing is written, and 1 ms after that it is.
  draw(el("a"), el("b"), el("c"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS - 1);
  expect(disk.writes).toBe(0);
  await vi.advanceTimersByTimeAsync(1);
  expect([disk.writes, ids()]).toEqual([1, ["a", "b", "c"]]);
  // Drawing something away and back still starts a save, but the scene equals the saved one, so
  // the file is left alone.
  draw(el("a"));
  draw(el("a"), el("b"), el("c"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect([disk.writes, said.at(-1), session.isSaved]).toEqual([1, "Saved", true]);
});

// 200 strokes, 50 ms apart, last 10 s. With quick writes a save starts at each full second, and
// the one due at 10 s isn't written yet when the test looks. A write of 2 s runs from 1 s to 3 s,
// and the session then rests as long; the next runs from 5 s to 7 s, and the third, begun at 9 s,
// doesn't finish in time.
it.each([
  ["each second", 0, 9],
  ["more seldom where that takes long", 2 * MAX_WAIT_MS, 2],
])("writes while the pen doesn't rest: %s", async (_, takes, writes) => {
  const { disk, draw } = await openDrawing(scene());
  disk.beforeWrite = () => new Promise((resolve) => setTimeout(resolve, takes));
  for (let strokes = 1; strokes <= 200; strokes += 1) {
    draw(el("a", strokes));
    await vi.advanceTimersByTimeAsync(MAX_WAIT_MS / 20);
  }
  expect(disk.writes).toBe(writes);
});

it("joins what others drew with strokes that aren't saved yet, and shows both", async () => {
  const { draw, others, screen, ids, disk } = await openDrawing(scene(el("a"), el("b")));
  draw(el("a"), el("b"), el("mine"));
  // With a stroke unsaved, the session leaves this call alone, and the next save finds the new
  // stamp. Measured against the saved a and b, others removed b and changed a, while this side
  // added one element.
  await others(scene(el("a", 2), el("theirs")));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(ids()).toEqual(["a", "mine", "theirs"]);
  // The screen must get the joined scene, too. Otherwise the next save would take the elements of
  // others as deleted here.
  expect(screen.scene).toEqual(disk.scene);
  expect(screen.scene.elements[0]).toEqual(el("a", 2));
});

it("joins what others wrote while a save was on its way to the file, and ends also where they never rest", async () => {
  const { draw, ids, disk, screen } = await openDrawing(scene(el("a"), el("b")));
  // Changes the file once, just before the stamp is checked. The first write is refused, and the
  // second try reads the file and joins it.
  disk.beforeWrite = async () => {
    disk.beforeWrite = async () => {};
    Object.assign(disk, { scene: scene(el("a"), el("theirs")), stamp: disk.stamp + 1 });
  };
  draw(el("a"), el("b"), el("mine"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(ids()).toEqual(["a", "mine", "theirs"]);
  // Now others write right after the save. No stroke is waiting then, so the look at the file that
  // follows each save brings their element onto the screen.
  disk.afterWrite = () => {
    disk.afterWrite = () => {};
    Object.assign(disk, { scene: scene(el("a"), el("later")), stamp: disk.stamp + 1 });
  };
  draw(el("a"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(screen.scene.elements).toEqual([el("a"), el("later")]);
  // The stamp moves before each write, so four tries are refused. The fifth goes without a stamp
  // to compare and gets through.
  disk.beforeWrite = async () => {
    disk.stamp += 1;
  };
  draw(el("a"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(ids()).toEqual(["a"]);
});

it("follows others while nothing is unsaved, and keeps a drawing whose file is deleted", async () => {
  const { draw, others, screen, said, ids, disk } = await openDrawing(scene(el("a")));
  await others(scene(el("a"), el("b")));
  expect([screen.scene.elements.length, said.at(-1)]).toEqual([2, "Updated from disk"]);
  await others(null);
  expect([screen.scene.elements.length, said.at(-1), disk.writes]).toEqual([2, "File deleted", 0]);
  // A deleted file isn't written back by itself; it takes a new stroke, whose save expects no file
  // there.
  draw(el("a"), el("b"), el("c"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(ids()).toEqual(["a", "b", "c"]);
});

it("tries a failed save again by itself, also after the drawing was closed", async () => {
  const { session, disk, draw, said, ids, screen } = await openDrawing(scene(el("a")));
  disk.refuses = true;
  draw(el("a"), el("b"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(said.at(-1)).toBe("Save failed");
  await expect(session.flush()).rejects.toThrow("disk full");
  // The scene is taken before close first waits, so clearing the screen afterwards loses nothing.
  // This try is the third failure in a row, which means a pause of 10 s: still the old file after
  // 5 s, written within the next minute.
  const closed = session.close();
  // The component throws its elements away.
  screen.scene = scene();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(ids()).toEqual(["a"]);
  disk.refuses = false;
  await vi.advanceTimersByTimeAsync(60_000);
  await closed;
  expect(ids()).toEqual(["a", "b"]);
});

it("ends its tries when the drawing itself is deleted", async () => {
  const { session, disk, draw } = await openDrawing(scene(el("a")));
  Object.assign(disk, { refuses: true });
  draw(el("b"));
  const closed = session.close();
  // The first try has already begun and fails. After a pause of 1 s close sees that the drawing is
  // gone and resolves, with the stroke unsaved.
  disk.isGone = true;
  await vi.advanceTimersByTimeAsync(60_000);
  await closed;
  expect(disk.writes).toBe(0);
});

it("goes on with what an earlier window could not save, and with what others have drawn since", async () => {
  const earlier = await openDrawing(scene(el("a")));
  earlier.disk.refuses = true;
  earlier.draw(el("a"), el("b"));
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  // The kept work holds a and b over an earlier a, and the file has gained c, so all three remain.
  // Attaching alone starts the save, and its success empties the store.
  const { disk, device, ids } = await openDrawing(scene(el("a"), el("c")), earlier.device.work);
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(new Set(ids())).toEqual(new Set(["a", "b", "c"]));
  expect([disk.writes, device.work]).toEqual([1, null]);
  // Without its file, nothing says that somebody has deleted the rest.
  const alone = await openDrawing(null, { own: scene(el("a"), el("b")), before: scene(el("a")) });
  await vi.advanceTimersByTimeAsync(SAVE_DELAY_MS);
  expect(alone.ids()).toEqual(["a", "b"]);
});
