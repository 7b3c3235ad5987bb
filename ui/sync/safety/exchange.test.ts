/*
 * Runs FileOutbox over a manifest kept in memory, first against the test server and then against a
 * send that only collects messages. In the first test an entry is sealed, stored in the manifest,
 * drained to the server and settled with its answer, while a second device opens what it was told.
 * Each step there builds on the revision that the step before it made, so their order matters. The
 * second test is about withdraw: whether an entry can still be taken back depends on whether it
 * was handed to send.
 */
import { expect, it, vi } from "vitest";
import { createTestCore, createTestVault, TEST_VAULT_KEY as KEY, type TestDevice } from "../../../server/test-core";
import type { FileRevision, VaultClientFrame, VaultServerFrame } from "../../../shared/account/vault-frames";
import type { FileOutboxEntry } from "../../records/sync/outbox";
import { FileOutbox, type OutboxAnswer } from "./file-outbox";
import { StoredManifest } from "./manifest-store";
import { MemorySyncStateStore } from "./memory-state-store";
import { decodeFilePayload, encodeFilePayload, encodeMovePayload, openFileMeta, openLineage } from "./payload";
import { VaultWire } from "./vault-wire";

const bytes = (text: string) => new TextEncoder().encode(text);
const vaultId = "vault-1";

/** A device that sends what lies in its outbox, and gives the revisions that the server made of it. */
function openSender(device: TestDevice) {
  const manifest = new StoredManifest(new MemorySyncStateStore(), vaultId);
  const answers: VaultServerFrame[] = [];
  const outbox = new FileOutbox({
    manifest,
    wire: new VaultWire({ vaultId, uploadBlob: async () => {} }),
    // The test device returns its answers at once, so they are collected before this promise
    // resolves. The outbox doesn't hear of them until the helper below calls answered.
    send: async (message) =>
      void answers.push(...device.send(JSON.parse(new TextDecoder().decode(message)) as VaultClientFrame)),
    now: () => 0,
  });
  outbox.setConnected(true);
  // A function, since each entry needs a clientSeq of its own: answers are matched to entries by
  // that number. With attempts at 0 the outbox notes the entry as a version that hasn't left yet.
  const common = () => ({
    file: "f",
    clientSeq: manifest.nextClientSeq(),
    attempts: 0,
    nextAttemptAt: 0,
    createdAt: 0,
  });
  const send = async (entry: FileOutboxEntry, sealed: Uint8Array | null) => {
    // Entry and sealed bytes go in with one write, so that the outbox finds the content as soon as
    // it finds the entry. A put without its content would be dropped instead of sent.
    await manifest.write({
      outbox: new Map([["f", entry]]),
      ...(sealed !== null && { sealed: new Map([["f", sealed]]) }),
    });
    await outbox.drain();
    // Exactly one answer is awaited, and shift takes it out again, so that the next call starts
    // from an empty list.
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    const answer = answers.shift() as OutboxAnswer;
    // For an acknowledgement the outbox asks this callback what becomes of the entry. Remove ends
    // it, hence the size of 0 below.
    await outbox.answered(answer, async () => "remove");
    expect(manifest.outboxSize).toBe(0);
    return answer;
  };
  return {
    async put(path: string, parentRevId: string | null, text: string) {
      const place = { vaultId, path, parentRevId, deleted: false };
      const sealed = await encodeFilePayload(KEY, { place, file: "f", bytes: bytes(text), now: 1 });
      const { encryptedMeta, contentHash, size, compression } = sealed;
      const entry = {
        kind: "put",
        path,
        baseRevId: parentRevId,
        encryptedMeta,
        contentHash,
        size,
        compression,
      } as const;
      return send({ ...common(), ...entry, deleted: false, baseBytesRef: null }, sealed.encryptedContent);
    },
    async move(fromPath: string, toPath: string, fromBaseRevId: string, head: FileRevision) {
      // A move carries no content, so what the head's metadata says of it is opened here and
      // sealed into the metadata of the move.
      const content = await openFileMeta(KEY, head, head.encryptedMeta);
      const metas = await encodeMovePayload(KEY, {
        vaultId,
        file: "f",
        fromPath,
        toPath,
        fromBaseRevId,
        toBaseRevId: null,
        content,
        now: 2,
      });
      const entry = { kind: "move", fromPath, toPath, fromBaseRevId, toBaseRevId: null, ...metas } as const;
      return send({ ...common(), ...entry }, null);
    },
  };
}

it("seals, sends and moves a file through the server, and opens it on another device with its whole way", async () => {
  const { connect } = createTestVault(createTestCore(), vaultId);
  const [one, two] = [connect("one"), connect("two")];
  const sender = openSender(one);
  const first = await sender.put("a.md", null, "rare words");
  if (first.type !== "file-revision-ack") throw new Error(first.type);
  // A function, so that each call reads the frame that reached the second device last.
  const news = () => two.frames.at(-1)!;
  const revisionOf = (frame: VaultServerFrame) => (frame as { revision: FileRevision }).revision;
  const arrived = revisionOf(news());
  expect((await decodeFilePayload(KEY, arrived, arrived.encryptedContent, arrived.encryptedMeta)).bytes).toEqual(
    bytes("rare words"),
  );

  const moved = await sender.move("a.md", "b/c.md", first.revId, arrived);
  if (moved.type !== "file-revision-rename-ack") throw new Error(moved.type);
  const { toRevision, fromRevision } = news() as Extract<VaultServerFrame, { type: "file-revision-renamed" }>;
  const opened = await decodeFilePayload(KEY, toRevision, toRevision.encryptedContent, toRevision.encryptedMeta);
  expect(opened).toMatchObject({ bytes: bytes("rare words"), meta: { file: "f" } });
  // The old path gets a revision of its own. It is opened with null for content, and its metadata
  // tells that the file moved.
  expect((await decodeFilePayload(KEY, fromRevision, null, fromRevision.encryptedMeta)).meta.movedTo).toBeDefined();
  // What a lying server would tell.
  const elsewhere = { ...toRevision, path: "other.md" };
  // Only the path differs from the revision that opened above, so the rejection shows that sealed
  // metadata is bound to its path.
  await expect(openFileMeta(KEY, elsewhere, toRevision.encryptedMeta)).rejects.toThrow("does not belong here");

  const edited = await sender.put("b/c.md", moved.toRevId, "rarer words");
  if (edited.type !== "file-revision-ack") throw new Error(edited.type);
  const head = revisionOf(news());
  const way = { headRevId: edited.revId, stopAtRevId: null, path: "b/c.md", requestId: "1", vaultId } as const;
  const [lineage] = two.send({ type: "file-revision-lineage-get", ...way });
  const { ancestors } = lineage as Extract<VaultServerFrame, { type: "file-revision-lineage" }>;
  // From the edit the way leads back through the move to the first put at a.md, newest first and
  // without the head itself.
  expect((await openLineage(KEY, head, ancestors)).map(({ revId }) => revId)).toEqual([moved.toRevId, first.revId]);
});

it("sends nothing that is being taken back, and takes nothing back that has left", async () => {
  const state = new MemorySyncStateStore();
  const manifest = new StoredManifest(state, vaultId);
  const sent: Uint8Array[] = [];
  const outbox = new FileOutbox({
    manifest,
    wire: new VaultWire({ vaultId, uploadBlob: async () => {} }),
    send: async (message) => void sent.push(message),
    now: () => 0,
  });
  outbox.setConnected(true);
  // A deletion that isn't trashed has no content to send, so the outbox encodes it without asking
  // the manifest for sealed bytes.
  const what = { kind: "put", path: "a.md", baseRevId: "1", deleted: true, contentHash: null, size: 0 } as const;
  const sealed = { encryptedMeta: "sealed", compression: "identity", baseBytesRef: null } as const;
  const store = (clientSeq: number) => {
    const entry = { file: "f", clientSeq, attempts: 0, nextAttemptAt: 0, createdAt: 0, ...what, ...sealed };
    return manifest.write({ outbox: new Map([["f", entry]]) });
  };
  await store(1);
  // Bound before the spy takes its place, so that the mock can still do the real write.
  const write = state.write.bind(state);
  // Drains in the middle of withdraw, while the entry still lies in the manifest. Its withdrawn
  // mark alone keeps it from leaving at that moment.
  vi.spyOn(state, "write").mockImplementationOnce(async (...change) => {
    await outbox.drain();
    await write(...change);
  });
  expect(await outbox.withdraw(["f"])).toBe(true);
  expect([sent.length, manifest.outboxSize]).toEqual([0, 0]);

  await store(2);
  // Handing the message to send drops the unsent mark, so the server may know version 2 from here
  // on. No answer comes, and the entry stays: one message sent, one entry held.
  await outbox.drain();
  expect(await outbox.withdraw(["f"])).toBe(false);
  expect([sent.length, manifest.outboxSize]).toEqual([1, 1]);
});
