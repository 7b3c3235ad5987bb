/*
 * Pins down how messages are measured and which of them are read. The first table gives a message,
 * its allowances and either the full measurement or the code of the refusal; a second test fixes
 * the price of single characters. The last table sends variations of valid guest messages through
 * readGuestMessage for the session "s".
 */
import { describe, expect, it } from "vitest";
import { checkMessageAllocation, jsonStringByteLength } from "./message-guard";
import { readGuestMessage } from "./read-message";

describe("a message", () => {
  // Stands twice in one list below. That is no cycle, but the walk refuses any object that it
  // meets a second time.
  const twice = {};
  const cycle: unknown[] = [];
  // The list is its own member, so a walk that didn't remember objects would go on until it hit a
  // limit.
  cycle.push(cycle);
  class Own {}
  it.each([
    ["nothing in it", {}, {}, { ok: true, ordinaryBytes: 2, transferredBytes: 0, depth: 0, nodes: 1 }],
    ["a null", { a: null }, {}, { ok: true, ordinaryBytes: 11, transferredBytes: 0, depth: 1, nodes: 2 }],
    ["one record twice", [twice, twice], {}, "invalid"],
    ["itself", cycle, {}, "invalid"],
    ["a hole", new Array(1), {}, "invalid"],
    ["an own class", new Own(), {}, "invalid"],
    ["code behind a member", Object.defineProperty({}, "a", { enumerable: true, get: () => 1 }), {}, "invalid"],
    ["no number", Number.NaN, {}, "invalid"],
    ["bytes", new Uint8Array(1), {}, "invalid"],
    ["too many bytes", new Uint8Array(1), { allowBytesAt: () => true }, "byte-transfer-limit"],
    ["too much in it", [1], { maxNodes: 1 }, "node-limit"],
    ["too deep", [[1]], { maxDepth: 1 }, "depth-limit"],
    ["too long a text", "x".repeat(99), { maxOrdinaryBytes: 50 }, "size-limit"],
    ["a limit that is none", {}, { maxNodes: 0 }, "invalid"],
  ])("is measured: %s", (_, message, allowances, expected) => {
    // A bare text in the table is short for a refusal with that code.
    const result = typeof expected === "string" ? { ok: false, code: expected } : expected;
    expect(checkMessageAllocation(message, allowances)).toEqual(result);
  });

  it("counts a text as JSON writes it", () => {
    expect(["a", '"', "\n", "é", "計", "😀", "\ud800"].map((text) => jsonStringByteLength(text, 99))).toEqual([
      ...[1, 2, 6, 2, 3, 4, 6],
    ]);
  });
});

describe("what a cage sends", () => {
  const request = { type: "request", version: 1, sessionId: "s", requestId: "r", method: "notes.get", params: {} };
  // The same request without its id, to show that a missing member is refused like a further one.
  const { requestId: _, ...nameless } = request;
  it.each([
    ["a request", request, true],
    ["one of another session", { ...request, sessionId: "t" }, false],
    ["a further member", { ...request, note: 1 }, false],
    ["a missing member", nameless, false],
    ["an id with a space", { ...request, requestId: "a b" }, false],
    [
      "an acknowledgement",
      { type: "stream", version: 1, sessionId: "s", streamId: "x", action: "ack", sequence: 1 },
      true,
    ],
    [
      "one of nothing",
      { type: "stream", version: 1, sessionId: "s", streamId: "x", action: "ack", sequence: 0 },
      false,
    ],
    [
      "a message of the host",
      { type: "response", version: 1, sessionId: "s", requestId: "r", ok: true, result: 1 },
      false,
    ],
    ["a name that every object has", { type: "constructor", version: 1, sessionId: "s" }, false],
  ])("is read by its kind: %s", (_name, message, isRead) => {
    // Only null or not is compared, so a refusal doesn't tell here which rule was broken.
    expect(readGuestMessage(message, "s") !== null).toBe(isRead);
  });
});
