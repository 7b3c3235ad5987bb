/*
 * Measures how long the window is blocked while a share endpoint takes in a large table and then a
 * second revision that replaces it. Both revisions are encoded beforehand with the endpoint's own
 * codec, so that work isn't in the result. The frames a server would send are handed straight to
 * the endpoint, and the vault's change notice tells when each revision has arrived.
 */
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import type { ShareFileRevision, ShareServerFrame } from "../../../shared/account/share-frames";
import { ObjectStoreSyncStateStore } from "../../../ui/sync/safety/state-store";
import { createShareFileCodec, type ShareFileCodec } from "../../../ui/sync/share/file-codec";
import { ShareEndpoint } from "../../../ui/sync/share/share-endpoint";
import { OpfsFs } from "../../../ui/vault/adapters/opfs-fs";

const SHARE = { shareSpaceId: "share-1", keyGeneration: 1 } as const;
const ROOT = "root-1";

/** Tells when a revision has come. */
class ToldVault extends PlainVault {
  private tell = () => {};

  /**
   * Must be called before the change it waits for: a change that comes earlier is not remembered.
   * A second call takes the place of the first, whose promise then stays open.
   */
  next(): Promise<void> {
    return new Promise((resolve) => {
      this.tell = resolve;
    });
  }

  override async changed(): Promise<void> {
    this.tell();
  }
}

/** A table of so many bytes comes from a guest, who then replaces it. Tells for how long the window didn't answer. */
async function waitForTable(bytes: number): Promise<{ readonly coming: number; readonly replaced: number }> {
  const codec = await createShareFileCodec(new Uint8Array(32).fill(5));
  const first = await seal(codec, "0,0,0,0,0,0,0\n", bytes, null);
  // Takes the first revision as its parent, and has eight columns instead of seven, so every row
  // differs.
  const second = await seal(codec, "0,1,0,1,0,1,0,1\n", bytes, first);
  const vault = new ToldVault(await OpfsFs.create());
  // A new name for each run keeps files left in the page's storage by an earlier one out of the
  // way.
  const folder = crypto.randomUUID();
  await vault.fs.mkdir(folder);
  const endpoint = new ShareEndpoint({
    ...SHARE,
    ...{ codec, vault, stateScope: folder, state: new ObjectStoreSyncStateStore(), baseKey: new Uint8Array(32) },
    deviceId: "device",
    role: "owner",
    roots: [{ rootScopeId: ROOT, folder: () => folder }],
    handwriting: { check: () => null, merge: ({ theirs }) => ({ kind: "clean", bytes: theirs }) },
    transfer: { upload: async () => {}, download: async () => new Uint8Array() },
    admit: async () => {},
    takesIn: async () => true,
    filesShownIn: async () => new Map(),
    isSecretFile: async () => false,
    refusalOfContent: () => null,
    send: async () => {},
    reconnect: () => {},
    onError: (error) => console.error(error),
    now: Date.now,
  });
  await endpoint.buildSubscribe("token");
  endpoint.setConnected(true);
  const receive = (frame: unknown) => endpoint.receive(frame as ShareServerFrame);
  receive({ type: "share-file-sync-accepted", ...SHARE, capability: "share-files-v1", serverClock: 0 });
  // An empty page that is also the last one: there is nothing to catch up on before the measured
  // revisions.
  const page = { revisions: [], nextCursor: null, done: true, serverClock: 0 };
  receive({ type: "share-file-sync-catch-up", ...SHARE, ...page });
  receive({ type: "share-file-sync-status", ...SHARE, keyStatus: "active", role: "owner" });
  const waitFor = (revision: ShareFileRevision) =>
    longestWait(async () => {
      // Taken before the frame is handed over, or a change told at once would be missed and the
      // wait would not end.
      const come = vault.next();
      receive({ type: "share-file-revision", ...SHARE, revision });
      await come;
    });
  // The properties are evaluated in order, so the replacement is sent after the first table has
  // come.
  const waits = { coming: await waitFor(first), replaced: await waitFor(second) };
  await endpoint.stop();
  return waits;
}

async function seal(
  codec: ShareFileCodec,
  row: string,
  length: number,
  before: ShareFileRevision | null,
): Promise<ShareFileRevision> {
  const { serverClock = 0, revId: parentRevId = null } = before ?? {};
  const place = { ...SHARE, rootScopeId: ROOT, parentRevId, mergeParentRevId: null };
  // The count of rows is rounded down: 1,000,000 bytes with the 14 characters of the first row
  // give 71,428 rows, or 999,992 bytes.
  const bytes = new TextEncoder().encode(row.repeat(length / row.length));
  const table = { ...place, relativePath: "Numbers.csv", fileId: "table", bytes };
  const { encoded } = await codec.encodeShareRevisionWithMeta(table);
  // The clock counts on from the parent: the first revision gets 1 and the second 2.
  const revId = `${serverClock + 1}-abcdefghijklmnop`;
  const told = { serverClock: serverClock + 1, createdAt: 0, authorRole: "editor" } as const;
  return { ...place, ...encoded, ...told, revId, blobRef: null };
}

async function longestWait(work: () => Promise<void>): Promise<number> {
  let [blocked, last] = [0, performance.now()];
  const asking = setInterval(answered, 4);
  function answered(): void {
    const now = performance.now();
    blocked = Math.max(blocked, now - last);
    last = now;
  }
  await work();
  // Counts the last stretch too, since the timer can't fire between a blocking end of the work and
  // this line.
  answered();
  clearInterval(asking);
  return blocked;
}

Object.assign(globalThis, { waitForTable });
