/*
 * Joins two people directly: what anna sends is recorded and taken in by bert, who has the same
 * codec. Time moves only when a test advances the fake clock, so notices and changes can be
 * counted exactly.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { SharePresence as PresenceFrame } from "../../../shared/account/share-frames";
import { createShareFileCodec } from "./file-codec";
import { SharePresence } from "./share-presence";

const file = { rootScopeId: "root-1", fileId: "f:1" };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Two people with the same share. What one sends reaches the other. */
async function twoPeople() {
  const codec = await createShareFileCodec(new Uint8Array(32).fill(1));
  const sent: PresenceFrame[] = [];
  const changes = vi.fn();
  // Date.now is read here, after beforeEach has put the fake clock in its place.
  const common = { shareSpaceId: "share-1", keyGeneration: 1, codec, now: Date.now };
  const bert = new SharePresence({ ...common, memberLabel: () => "bert", send: async () => {}, onChange: changes });
  const send = async (frame: PresenceFrame) => {
    sent.push(frame);
    await bert.take(frame);
  };
  const anna = new SharePresence({ ...common, memberLabel: () => "anna", send, onChange() {} });
  return { anna, bert, sent, changes };
}

it("shows who writes in a file for as long as they go on, and some seconds more", async () => {
  const { anna, bert, sent, changes } = await twoPeople();
  for (let second = 0; second < 60; second++) {
    await anna.tell(file);
    expect(bert.editorsOf(file)).toEqual(["anna"]);
    vi.advanceTimersByTime(1000);
  }
  // Anna tells at 0, 8, 16 and so on up to 56 seconds, which makes 8 notices, while bert sees a
  // single beginning.
  expect([sent.length, changes.mock.calls.length]).toEqual([8, 1]);
  expect(bert.editorsOf({ ...file, fileId: "f:2" })).toEqual([]);
  // The last notice came at 56 seconds, so the name goes at 76, within this step to 80.
  vi.advanceTimersByTime(20_000);
  expect([bert.editorsOf(file), changes.mock.calls.length]).toEqual([[], 2]);
});

it("makes no noise about a folder that moves with all its files", async () => {
  const { anna, sent } = await twoPeople();
  for (let count = 0; count < 1000; count++) await anna.tell({ ...file, fileId: `f:${count}` });
  // The clock stands still, so none of the first five grows old enough to make room for another.
  expect(sent).toHaveLength(5);
});

it("says nothing of whom nobody else knows, and believes no notice that doesn't open", async () => {
  const { anna, bert, sent } = await twoPeople();
  await anna.tell(file);
  bert.clear();
  const [notice] = sent;
  await bert.take({ ...notice!, rootScopeId: "root-2" });
  await bert.take({ ...notice!, encryptedPresence: "AAAA" });
  expect(bert.editorsOf({ ...file, rootScopeId: "root-2" })).toEqual([]);
  // A repeated notice replaces the entry for its file and name, so a thousand give one name.
  for (let count = 0; count < 1000; count++) await bert.take(notice!);
  expect(bert.editorsOf(file)).toEqual(["anna"]);
});
