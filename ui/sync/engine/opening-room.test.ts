/*
 * Checks in which order an OpeningRoom with a limit of 100 bytes lets items in.
 */
import { expect, it } from "vitest";
import { OpeningRoom } from "./opening-room";

it("has little of what comes open at the same time, but never waits for what waits itself", async () => {
  const items = ["a", "b", "c", "d"];
  const room = new OpeningRoom(() => items, 100);
  const open: string[] = [];
  const enter = (item: string, bytes: number) => void room.enter(item, bytes).then(() => open.push(item));
  const isOpen = async (...expected: readonly string[]) => {
    // The callbacks that fill open run as microtasks, so they need this turn first.
    await Promise.resolve();
    expect(open).toEqual(expected);
  };
  enter("b", 90);
  enter("c", 90);
  enter("d", 10);
  await isOpen("b", "d");
  // Whatever is open may be about the same file, and come after it.
  enter("a", 500);
  // 500 never fits, but a precedes b and d in items.
  await isOpen("b", "d", "a");
  room.leave("a");
  await isOpen("b", "d", "a");
  room.leave("b");
  // Only d's 10 remain, and 10 + 90 just reaches the limit.
  await isOpen("b", "d", "a", "c");
});
