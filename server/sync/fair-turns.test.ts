/*
 * Checks that turns go round by owner rather than by socket, and that decoding refuses frames with
 * too many values.
 */
import { expect, it } from "vitest";
import { FairTurns } from "./fair-turns";
import { decodeFrame } from "./frame-text";

it("lets one who sends little be done before another with many busy sockets", async () => {
  const turns = new FairTurns();
  const done: string[] = [];
  let finish = () => {};
  const finished = new Promise<void>((resolve) => (finish = resolve));
  const add = (owner: string, steps: number) => {
    let left = steps;
    const work = () => {
      // Work is called once per turn, and returning true asks for another.
      left -= 1;
      if (left === 0) done.push(owner);
      if (done.length === 21) finish();
      return left > 0;
    };
    turns.ask({ owner, work });
  };
  for (let socket = 0; socket < 20; socket++) add("busy", 5);
  add("quiet", 5);
  await finished;
  expect(done.indexOf("quiet")).toBe(0);
});

it("doesn't read what would take seconds", () => {
  const parts = (count: number) => Buffer.from(`{"known": [${"1,".repeat(count)}1]}`);
  expect(decodeFrame(parts(100_000))).toBeDefined();
  expect(decodeFrame(parts(1_000_000))).toBeUndefined();
  // This text is slightly longer than the refused one, so length alone doesn't decide.
  expect(decodeFrame(Buffer.from(`{"encryptedContent": "${"A".repeat(2_000_000)}"}`))).toBeDefined();
});
