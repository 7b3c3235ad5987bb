/*
 * Runs a property port against a fake note to pin down which events it publishes, how it orders
 * writes and what it passes on as the expected value. A helper plays the note: `change` raises the
 * revision and reports it to the port at once, while each write stays open until its `finish` is
 * called. The tests read the collected requests to see what the port sent and when.
 */
import { expect, it } from "vitest";
import type { NoteFrontmatter } from "../../note/text/records";
import type { PropertyPortEvent } from "./contracts/property-port";
import { createNotePropertyPort, type PropertyWriteRequest } from "./property-port";
import { vaultWith } from "./test-editor";

/** An open note whose writes end when the test says so. */
function openNote(values: NoteFrontmatter) {
  let snapshot = { revision: 1, values };
  // Replaced by the port's own listener when it subscribes in its constructor, so `change` works
  // as soon as the port exists.
  let tell: (next: typeof snapshot) => void = () => {};
  const requests: { key: string; request: PropertyWriteRequest; finish: () => void }[] = [];
  const port = createNotePropertyPort(
    {
      identity: { noteId: "a" },
      getPropertySnapshot: () => snapshot,
      subscribeProperties(listener) {
        tell = listener;
        return () => {};
      },
      getAuthority: () => ({ status: "writable", readOnly: false, reason: null }),
      subscribeAuthority: () => () => {},
    },
    {
      vault: vaultWith({}),
      definitions: { getRevision: () => 1, subscribe: () => () => {} },
      // Recording happens in the promise's executor, which runs synchronously, so a request can be
      // read right after `port.write` when no earlier write of that key is open.
      writeProperty: (_id, key, _value, request) =>
        new Promise((resolve) => requests.push({ key, request, finish: () => resolve({ status: "written" }) })),
    },
  );
  const change = (next: NoteFrontmatter) => {
    snapshot = { revision: snapshot.revision + 1, values: next };
    tell(snapshot);
  };
  return { port, change, requests };
}

it("tells what changed, and when other rows are needed", () => {
  const { port, change } = openNote({ status: "todo", due: "x" });
  const heard: Omit<PropertyPortEvent, "snapshot">[] = [];
  port.subscribe(({ snapshot: _, ...event }) => heard.push(event), { emitCurrent: false });
  change({ status: "done", due: "x" });
  change({ status: "done", due: "x", priority: "high" });
  change({ status: "todo", due: "y", priority: "high" });
  // Two keys change in the last step, so its event names none; no key came or went there, so no
  // schema event follows.
  expect(heard).toEqual([
    { kind: "value", key: "status" },
    { kind: "value", key: "priority" },
    { kind: "schema", key: "priority" },
    { kind: "value" },
  ]);
});

it("writes the values of a key one after the other, also the last one when the port is released meanwhile", async () => {
  const { port, requests } = openNote({ status: "todo", due: "x" });
  const writes = [port.write("status", "doing"), port.write("status", "done"), port.write("due", "y")];
  // The second "status" waits for the first, while "due" has a queue of its own and goes out at
  // once.
  expect(requests.map(({ key }) => key)).toEqual(["status", "due"]);
  port.release();
  for (const { finish } of requests) finish();
  await writes[0];
  // The fake note never reported "doing", so this value comes from the port's memory of its own
  // finished write, not from the snapshot.
  expect(requests[2]).toMatchObject({ key: "status", request: { currentValue: "doing" } });
  requests[2]!.finish();
  for (const result of await Promise.all(writes)) expect(result.status).toBe("written");
  expect(await port.write("due", "z")).toMatchObject({ status: "rejected", error: { code: "released" } });
});

it("takes only somebody else's value for a conflict, not what was written here meanwhile", async () => {
  const { port, change, requests } = openNote({ status: "todo", due: "x" });
  const due = { revision: 1, value: "x" };
  const expectedOf = async (typed = "mine"): Promise<unknown> => {
    const done = port.write("due", typed, { expected: due });
    // The expectation is fixed when the write is sent, so finishing the request first doesn't
    // alter it.
    const { request, finish } = requests.at(-1)!;
    finish();
    await done;
    return request.expected;
  };
  change({ status: "done", due: "x" });
  expect(await expectedOf(), "Another property was written").toEqual({ revision: 2, value: "x" });
  change({ status: "done", due: "mine" });
  expect(await expectedOf(), "The value is the one from here").toEqual({ revision: 3, value: "mine" });
  // Leaves the string "2026" as the last value written here, for the next step to compare with the
  // number 2026.
  await expectedOf("2026");
  change({ status: "done", due: 2026 });
  expect(await expectedOf(), "The digits from here are a number there").toEqual({ revision: 4, value: 2026 });
  change({ status: "done", due: "theirs" });
  expect(await expectedOf(), "Somebody else wrote it").toEqual(due);
});

it("knows the fields of a type however the note writes its name", () => {
  const [written, named] = ["Task", "task"].map((type) => openNote({ type }).port.resolve("status"));
  expect(named).toMatchObject({ type: "select" });
  expect(written).toEqual(named);
});
