/*
 * Plays an outbox against a fake server line and a fake clock, and checks what leaves, when, and
 * how often. Entries are sealed into a manifest kept in memory, the delivery hands them to the
 * line, and the tests give the answers themselves. Time moves when a test moves it, so each wait
 * stands for a timeout or a retry delay that has to pass, or just short of it. Two tests go below
 * the outbox, to the delivery and its window, and the last one checks how changed paths are
 * reported.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import type { FileRevisionAck, FileRevisionPut } from "../../../shared/account/vault-frames";
import { ANSWER_TIMEOUT_MS, FULL_ACCOUNT_RETRY_MS, MAX_IN_FLIGHT, SEND_TIMEOUT_MS } from "../../records/sync/constants";
import type { FileOutboxEntry, OutgoingPut } from "../../records/sync/outbox";
import { type DeliveryEntry, EndpointDelivery } from "./delivery";
import { EndpointDeliveryWindow } from "./delivery-window";
import { FileOutbox } from "./file-outbox";
import { StoredManifest } from "./manifest-store";
import { MemorySyncStateStore } from "./memory-state-store";
import { QuietPaths } from "./quiet-paths";
import { VaultWire } from "./vault-wire";

// Just the timers and the date are faked. Promises settle by themselves, and advancing by 0 ms
// lets the pending ones run.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] }));
afterEach(() => void vi.useRealTimers());

const wait = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** An outbox whose line is played. */
function openOutbox(state = new MemorySyncStateStore()) {
  const manifest = new StoredManifest(state, "v");
  const sent: FileRevisionPut[] = [];
  // Tests replace these members in the middle of a run, which is why the callbacks below read them
  // from the object at each call.
  const line = { send: async () => {}, uploads: [] as string[], upload: async () => {}, isLive: true };
  const outbox = new FileOutbox({
    manifest,
    send: (message) => {
      // Noted before the line answers, so a message counts as sent even when the line never takes
      // it.
      sent.push(JSON.parse(new TextDecoder().decode(message)));
      return line.send();
    },
    wire: new VaultWire({
      vaultId: "v",
      uploadBlob: (path) => {
        line.uploads.push(path);
        return line.upload();
      },
    }),
    canPublish: () => line.isLive,
    now: () => Date.now(),
  });
  // Stores a new version of an entry and starts a pass. Version numbers come from one counter for
  // all files, so the second seal of a test gets 2 whatever its path.
  const seal = async (
    path: string,
    content: Uint8Array | null = new Uint8Array(3),
    changes: Partial<OutgoingPut> = {},
  ) => {
    const entry: FileOutboxEntry = {
      kind: "put",
      file: path,
      path,
      clientSeq: manifest.nextClientSeq(),
      encryptedMeta: "m",
      attempts: 0,
      nextAttemptAt: Date.now(),
      createdAt: Date.now(),
      baseRevId: null,
      deleted: content === null,
      contentHash: null,
      size: 1,
      compression: "identity",
      baseBytesRef: null,
      ...changes,
    };
    await manifest.write({
      outbox: new Map([[path, entry]]),
      ...(content !== null && { sealed: new Map([[path, content]]) }),
    });
    void outbox.drain();
    await wait();
  };
  const ack = (path: string, clientSeq: number): FileRevisionAck => ({
    type: "file-revision-ack",
    vaultId: "v",
    path,
    clientSeq,
    revId: "1",
  });
  // Empties the list, so each call tells what was sent since the last one. The version follows the
  // path directly: "f22" is version 2 of f2.
  const paths = () => sent.splice(0).map(({ path, clientSeq }) => `${path}${clientSeq}`);
  return { manifest, outbox, seal, ack, sent, paths, line };
}

it("sends what is ready, once, until the server has answered, and again on a new line", async () => {
  const { manifest, outbox, seal, ack, paths, line } = openOutbox();
  await seal("a");
  expect([paths(), outbox.mayHaveArrived("a")]).toEqual([[], false]);
  line.send = () => new Promise(() => {});
  outbox.setConnected(true);
  await wait();
  // The line hasn't taken the message yet, but part of it may be there already, so it counts as
  // possibly arrived.
  expect([paths(), outbox.mayHaveArrived("a")]).toEqual([["a1"], true]);
  line.send = async () => {};
  outbox.setConnected(false);
  outbox.setConnected(true);
  await wait();
  expect(paths()).toEqual(["a1"]);
  await wait(SEND_TIMEOUT_MS - ANSWER_TIMEOUT_MS - 1);
  // The first send was cut off by the lost line. That is no failed attempt, so the count stays at
  // 0.
  expect(manifest.outgoing("a")?.attempts).toBe(0);
  const decide = vi.fn(async () => "remove" as const);
  expect(await outbox.answered(ack("a", 7), decide)).toBe(false);
  // Both calls queue up. The first marks the entry as being settled before the second looks at it,
  // so the second gets false and the decision is made once.
  const [first, second] = await Promise.all([
    outbox.answered(ack("a", 1), decide),
    outbox.answered(ack("a", 1), decide),
  ]);
  expect([first, second, decide.mock.calls.length, manifest.outboxSize]).toEqual([true, false, 1, 0]);
});

it("sends what may leave from the very moment on in which nothing could", async () => {
  const { outbox, seal, paths, line } = openOutbox();
  await seal("a");
  line.isLive = false;
  outbox.setConnected(true);
  line.isLive = true;
  // Joins the pass that connecting began, which may have passed the entry over already. The look
  // at the end of a pass is what finds it again.
  void outbox.drain();
  await wait();
  expect(paths()).toEqual(["a1"]);
});

it("tries again later when the line is mute or the answer can't be stored, and forgets older versions", async () => {
  const { manifest, outbox, seal, ack, paths, line } = openOutbox();
  outbox.setConnected(true);
  await seal("a");
  expect(paths()).toEqual(["a1"]);
  await wait(ANSWER_TIMEOUT_MS - 1);
  expect(paths()).toEqual([]);
  // The answer timeout grows by the time that the bytes under way need, 62.5 ms for 1024 bytes,
  // and then the retry delay follows. Two seconds cover both.
  await wait(2_000);
  expect(paths()).toEqual(["a1"]);
  await expect(outbox.answered(ack("a", 1), () => Promise.reject(new Error("disk full")))).rejects.toThrow("disk full");
  await wait(10_000);
  expect(paths()).toEqual(["a1"]);
  await seal("a");
  expect(paths()).toEqual(["a2"]);
  // The stored entry is version 2 by now, so an answer to version 1 must not remove it.
  expect(await outbox.answered(ack("a", 1), async () => "remove")).toBe(false);
  line.send = () => new Promise(() => {});
  await seal("b");
  // The pass still hangs on b, yet the answer for a is taken in.
  expect(await outbox.answered(ack("a", 2), async () => "remove")).toBe(true);
  await wait(SEND_TIMEOUT_MS);
  // Here the line stayed connected and was merely too slow, which does count as a failed attempt.
  expect(manifest.outgoing("b")?.attempts).toBe(1);
});

it("doesn't send a long note once more while a slow line still takes it", async () => {
  const { outbox, seal, ack, paths } = openOutbox();
  outbox.setConnected(true);
  await seal("a", new Uint8Array(2 ** 20));
  await seal("b");
  expect(paths()).toEqual(["a1", "b2"]);
  // At 16384 bytes a second, 2 ** 20 bytes take 64 s before any encoding adds to them. 30 s past
  // the plain timeout is therefore too early for both, as b waits behind a.
  await wait(ANSWER_TIMEOUT_MS + 30_000);
  expect(paths()).toEqual([]);
  expect(await outbox.answered(ack("a", 1), async () => "remove")).toBe(true);
  await wait(ANSWER_TIMEOUT_MS);
  expect(paths()).toEqual(["b2"]);
});

it("never has two changes of one place under way, nor more than the line may hold", async () => {
  const { outbox, seal, ack, paths } = openOutbox();
  outbox.setConnected(true);
  await seal("a");
  // Another entry by its file, but for the same place on the server, so it has to wait for the
  // answer to the first.
  await seal("other", new Uint8Array(3), { path: "a" });
  expect(paths()).toEqual(["a1"]);
  await outbox.answered(ack("a", 1), async () => "remove");
  await wait(50);
  expect(paths()).toEqual(["a2"]);
  await outbox.answered(ack("a", 2), async () => "remove");
  for (let index = 0; index <= MAX_IN_FLIGHT; index += 1) await seal(`f${index}`);
  expect(paths()).toHaveLength(MAX_IN_FLIGHT);
  // Versions 1 and 2 went to the entries above, so f0 has 3. Its answer frees one place for the
  // one entry that was left over.
  await outbox.answered(ack("f0", 3), async () => "remove");
  // While others are under way, the next pass waits 50 ms.
  await wait(50);
  expect(paths()).toHaveLength(1);
});

it("packs no message again and again while there is no room for it", async () => {
  const entry = (clientSeq: number) => ({ clientSeq, attempts: 0, nextAttemptAt: 0 });
  const entries = new Map([1, 2, 3].map((clientSeq) => [String(clientSeq), entry(clientSeq)]));
  const prepare = vi.fn(async (next: DeliveryEntry) => ({ bytes: new Uint8Array(6), entry: next }));
  const send = vi.fn(async () => {});
  // Each message has 6 bytes and the window holds 10, so a second one never fits beside the first
  // (12).
  const delivery = new EndpointDelivery<DeliveryEntry>({
    ...{ maxInFlight: 9, maxInFlightBytes: 10, sendTimeoutMs: 1000, ackTimeoutMs: 60_000, now: () => Date.now() },
    ...{ retryDelay: () => 0, put: async () => {}, blocked: () => false, block: () => null, prepare, send },
    entries: () => entries.values(),
    get: (id) => entries.get(id),
    id: ({ clientSeq }) => String(clientSeq),
    remove: async ({ clientSeq }) => void entries.delete(String(clientSeq)),
    addresses: ({ clientSeq }) => [String(clientSeq)],
  });
  delivery.setConnected(true);
  await wait(10_000);
  // The second message was packed once to learn its size. Later passes compare the remembered 6
  // bytes with the room left and stop before packing.
  expect([send.mock.calls.length, prepare.mock.calls.length]).toEqual([1, 2]);
  await delivery.settle(
    "1",
    () => true,
    async () => "remove",
  );
  await wait(100);
  // The second is packed again and sent; the third is packed for the first time and finds no room.
  expect([send.mock.calls.length, prepare.mock.calls.length]).toEqual([2, 4]);
  delivery.setConnected(false);
});

it("lets a note overtake pictures", async () => {
  const { outbox, seal, paths } = openOutbox();
  // Both are sealed before there is a line, so the order of sending can differ from the order of
  // sealing.
  await seal("a.png", new Uint8Array(3), { size: 1_000_000 });
  await seal("b.md");
  outbox.setConnected(true);
  await wait();
  expect(paths()).toEqual(["b.md2", "a.png1"]);
});

it("says what the server will never take, and asks a full account again after a while", async () => {
  const { manifest, outbox, seal, paths } = openOutbox();
  outbox.setConnected(true);
  // Three bytes become four characters in base64, so this is one group more than a message may
  // carry.
  await seal("a", new Uint8Array((ACCOUNT_LIMITS.maxInlineContentLength / 4) * 3 + 3), { path: "a.md" });
  await seal("b");
  expect(paths()).toEqual(["b2"]);
  expect([manifest.outgoing("a")?.blockedReason, outbox.state().blocked]).toEqual(["file-too-large", 1]);
  const full = { type: "error", vaultId: "v", code: "storageFull", message: "", path: "b", clientSeq: 2 } as const;
  await outbox.answered(full, async () => "remove");
  expect(outbox.state()).toEqual({ total: 2, inFlight: 0, retrying: 0, blocked: 2 });
  await wait(FULL_ACCOUNT_RETRY_MS - 1);
  expect(paths()).toEqual([]);
  await wait(1);
  expect(paths()).toEqual(["b2"]);
  // For this reason the entry is dropped, not sent again.
  await outbox.unblock("file-too-large");
  expect(manifest.outgoing("a")).toBeUndefined();
});

it("sends all that a full server refused as soon as it has room again", async () => {
  const { outbox, seal, ack, paths } = openOutbox();
  outbox.setConnected(true);
  for (const size of [3, 2, 9]) await seal(`f${size}`, new Uint8Array(1), { size });
  for (const path of ["f3", "f2", "f9"]) {
    const clientSeq = ["f3", "f2", "f9"].indexOf(path) + 1;
    const full = { type: "error", vaultId: "v", code: "storageFull", message: "", path, clientSeq } as const;
    await outbox.answered(full, async () => "remove");
  }
  paths();
  await seal("new");
  // One accepted message shows that there is some room. The smallest refused entry then goes
  // alone, and the others follow once it was accepted too.
  await outbox.answered(ack("new", 4), async () => "remove");
  await wait(50);
  // Room for a few words may be no room for a picture.
  expect(paths()).toEqual(["new4", "f22"]);
  await outbox.answered(ack("f2", 2), async () => "remove");
  await wait(50);
  expect(paths()).toEqual(["f31", "f93"]);
});

it("uploads a video beside the notes, and once more when the server lost it", async () => {
  const { manifest, outbox, seal, sent, paths, line } = openOutbox();
  outbox.setConnected(true);
  let finish = () => {};
  line.upload = () => new Promise((resolve) => (finish = resolve));
  await seal("a.mp4", new Uint8Array((ACCOUNT_LIMITS.maxInlineContentLength / 4) * 3 + 3));
  // The upload has to be running before finish is called, since until then finish does nothing.
  await vi.waitFor(() => expect(line.uploads).toEqual(["a.mp4"]));
  await seal("b");
  expect(paths()).toEqual(["b2"]);
  finish();
  await vi.waitFor(() => expect(manifest.outgoing("a.mp4")).toHaveProperty("blobRef"));
  await wait(50);
  expect(sent.splice(0)).toMatchObject([
    { path: "a.mp4", encryptedContent: null, blobRef: expect.stringMatching(/^vaults\/v\//) },
  ]);
  line.upload = async () => {};
  const lost = { type: "error", vaultId: "v", code: "blobMissing", message: "", path: "a.mp4", clientSeq: 1 } as const;
  await outbox.answered(lost, async () => "remove");
  await wait(5_000);
  await vi.waitFor(() => expect(line.uploads).toHaveLength(2));
});

it("sends nothing again and again while this device has no room to note that it arrived", async () => {
  const state = new MemorySyncStateStore();
  const { manifest, outbox, seal, ack, paths, line } = openOutbox(state);
  await seal("a.mp4", new Uint8Array((ACCOUNT_LIMITS.maxInlineContentLength / 4) * 3 + 3));
  await seal("b");
  const full = vi.spyOn(state, "write").mockRejectedValue(new DOMException("no room", "QuotaExceededError"));
  outbox.setConnected(true);
  await vi.waitFor(() => expect(line.uploads).toEqual(["a.mp4"]));
  let sent = 0;
  // Ten minutes, second by second. Fewer than 12 sends means more than 50 s between them on
  // average.
  for (let second = 0; second < 600; second++) {
    for (const name of paths()) {
      sent += 1;
      // The video was uploaded, but its reference can't be stored, so no message for it may leave.
      expect(name).toBe("b2");
      await outbox.answered(ack("b", 2), () => Promise.reject(new Error("no room"))).catch(() => {});
    }
    await wait(1000);
  }
  expect(line.uploads).toEqual(["a.mp4"]);
  expect(sent).toBeLessThan(12);
  full.mockRestore();
  await wait(300_000);
  expect(manifest.outgoing("a.mp4")).toHaveProperty("blobRef");
  // b gets no answer here and may be sent several times, hence the set.
  expect([...new Set(paths())].sort()).toEqual(["a.mp41", "b2"]);
});

it("refuses a window without room, and frees what is finished", () => {
  expect(() => new EndpointDeliveryWindow(0, 1)).toThrow("invalid capacity");
  const window = new EndpointDeliveryWindow(2, 10);
  // The first fills all 10 bytes, so one more byte is refused although a second place is free. The
  // third has neither an address nor a valid size.
  expect([window.start("a", 1, ["x", "y"], 10), window.start("b", 1, ["z"], 1), window.start("a", 1, [], 0)]).toEqual([
    true,
    false,
    false,
  ]);
  window.finish("a");
  // Finishing a freed y as well. Then y is taken by b, while z fits, because 5 + 5 reaches the
  // limit without passing it.
  expect([window.start("b", 1, ["y"], 5), window.start("c", 1, ["y"], 5), window.start("c", 1, ["z"], 5)]).toEqual([
    true,
    false,
    true,
  ]);
});

it("tells of a file once it rests, and at the latest after a while", async () => {
  const told: string[][] = [];
  const start = Date.now();
  const quiet = new QuietPaths({
    now: () => Date.now(),
    onQuiet: (paths) => told.push([...paths, `${Date.now() - start}`]),
  });
  quiet.look(["a", "b"]);
  // a is looked at every 500 ms, so it never rests for the second after which b is told. It is
  // told at 3000 all the same.
  for (let time = 0; time < 3500; time += 500) {
    quiet.look(["a"]);
    await wait(500);
  }
  expect(told).toEqual([
    ["b", "1000"],
    ["a", "3000"],
  ]);
  // The look at 3000 came after a was told and made it pending again. Taking it here leaves
  // nothing to tell later.
  expect(quiet.takeAll()).toEqual(["a"]);
  await wait(5000);
  expect(told).toHaveLength(2);
});
