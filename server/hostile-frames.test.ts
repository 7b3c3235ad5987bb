/*
 * Sends broken input to the server and checks that others keep their data and that it goes on
 * serving. One test uses real sockets beside a neighbour who keeps writing, one feeds
 * shared-folder frames straight into a core, and one sends raw requests over TCP. The first two
 * take sound frames, break them by seeded random draws and afterwards compare the head of an
 * untouched file with its last known revision.
 */
import { once } from "node:events";
import { connect } from "node:net";
import { expect, it } from "vitest";
import { createRandom } from "../dev/sample-vault/sample-vault";
import type { VaultClientFrame } from "../shared/account/vault-frames";
import { decodeFrame } from "./sync/frame-text";
import { createTestCore } from "./test-core";
import { signUp, startTestServer, subscribeFrame, TestSocket } from "./test-server";
import { ROOT, TestPerson } from "./test-shares";

/** How many broken frames are sent. For a night there may be a million. */
const FRAMES = Number(process.env["QUIMBEL_HOSTILE_FRAMES"] ?? 3000);
/**
 * The same seed gives the same draws. In the socket test, how many of them a connection uses up
 * also depends on when the server closes it.
 */
const SEED = Number(process.env["QUIMBEL_TEST_SEED"] ?? 1);

/** One of each frame that a client sends, to be broken. */
function soundFrames(vaultId: string, token: string): readonly VaultClientFrame[] {
  const hash = "a".repeat(64);
  const [revId, fileId] = ["1-aaaaaaaaaaaaaaaa", "a"];
  const sealed = { encryptedContent: "AAAA", encryptedMeta: "meta", deleted: false };
  const move = { fromPath: "a", toPath: "b", fromBaseRevId: revId, toBaseRevId: null, encryptedMetaDelete: "meta" };
  // The subscription must stay first, because the socket test sends frames[0] whole to sign on.
  return [
    subscribeFrame(vaultId, token),
    { type: "file-revision-put", vaultId, path: "a", baseRevId: null, clientSeq: 1, ...sealed },
    { type: "file-revision-rename", vaultId, clientSeq: 2, encryptedMeta: "meta", ...move },
    { type: "file-heads-get", vaultId, paths: ["a", "b"] },
    { type: "file-revision-lineage-get", vaultId, requestId: "r", path: "a", headRevId: revId, stopAtRevId: null },
    { type: "file-sync-catch-up-ack", vaultId, catchUpId: revId },
    { type: "blob-upload-request", vaultId, fileId, hash, size: 9 },
    { type: "blob-download-request", vaultId, fileId, revId, blobRef: `vaults/${vaultId}/${hash}` },
    { type: "ping" },
  ];
}

/** Breaks a frame in one of many ways, or leaves it whole. */
function breakFrame(
  random: () => number,
  frames: readonly { readonly type: string }[],
  foreign: string,
): string | Uint8Array {
  // The list must not be empty. A draw is below 1, so the index stays below the length.
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!;
  // Functions, so that just the chosen value is built and the long string uses up a draw only when
  // picked. JSON.parse makes "__proto__" a property of its own, which is sent along; in the
  // literal above it sets the prototype and vanishes from the text.
  const odd = () =>
    pick<() => unknown>([
      () => null,
      () => -1,
      () => 1e308,
      () => 0.5,
      () => true,
      () => [],
      () => ({ __proto__: null, toString: 1 }),
      () => "",
      () => "../../etc/passwd",
      () => "a\u0000b",
      () => "\ud800",
      () => foreign,
      () => "x".repeat(Math.floor(random() * 6000)),
      () => "'; DROP TABLE revisions; --",
      () => Array(20).fill("a"),
      () => JSON.parse('{"__proto__": {"deleted": true}}'),
    ])();
  // A copy, since the same sound frames are broken again and again. Changes reach top-level fields
  // alone, so a shallow one will do.
  const frame: Record<string, unknown> = { ...pick(frames) };
  const name = pick(Object.keys(frame));
  // One draw decides the damage: below 0.5 an odd value, to 0.6 a missing field, to 0.7 a type
  // from the list, to 0.9 none, to 0.95 a cut, and above that one byte. So 0.65 swaps the type,
  // and about a fifth go out whole.
  const how = random();
  if (how < 0.5) frame[name] = odd();
  else if (how < 0.6) delete frame[name];
  else if (how < 0.7) frame["type"] = pick(frames).type;
  const text = JSON.stringify(frame);
  if (how < 0.9) return text;
  // At least one character is lost, and nothing may be left: of 100 characters, 0 to 99 remain.
  if (how < 0.95) return text.slice(0, Math.floor(random() * text.length));
  // Bytes rather than text, as the changed one may leave invalid UTF-8, which a string couldn't
  // carry.
  const bytes = Buffer.from(text);
  bytes[Math.floor(random() * bytes.length)] = Math.floor(random() * 256);
  return bytes;
}

// The timeout grows by a millisecond per frame: 183 seconds for 3000, nearly 20 minutes for a
// million.
it(`lets ${FRAMES} broken frames cost nobody but their sender anything`, { timeout: 180_000 + FRAMES }, async () => {
  const server = await startTestServer();
  const neighbour = await signUp(server.address, "neighbour");
  const { sessionToken } = await signUp(server.address, "hostile");
  const device = await TestSocket.open(server.address);
  await device.ask(subscribeFrame("neighbour", neighbour.sessionToken));
  // Gives the new revision as the base of the next write. A refusal ends the test, for instance if
  // somebody else had moved the head.
  const write = async (clientSeq: number, baseRevId: string | null) => {
    const sealed = { encryptedContent: "AAAA", encryptedMeta: `meta ${clientSeq}`, deleted: false };
    const put = { type: "file-revision-put", vaultId: "neighbour", path: "mine", baseRevId, clientSeq, ...sealed };
    const answer = await device.ask(put);
    if (answer.type !== "file-revision-ack") throw new Error(`The neighbour got ${JSON.stringify(answer)}`);
    return answer.revId;
  };

  const random = createRandom(SEED);
  const frames = soundFrames("hostile", sessionToken);
  let base = await write(0, null);
  let connections = 0;
  // The count rises inside, five frames at a time, and is compared between sockets, so the last
  // socket may go beyond FRAMES.
  for (let sent = 0; sent < FRAMES; ) {
    const socket = await TestSocket.open(server.address);
    connections += 1;
    // Some sockets never say who they are.
    if (random() < 0.9) await socket.ask(frames[0]);
    let isOpen = true;
    void socket.closed.then(() => {
      isOpen = false;
    });
    for (let rest = Math.ceil(random() * 40); isOpen && rest > 0; rest--) {
      for (let together = 0; together < 5; together++) socket.send(breakFrame(random, frames, "neighbour"));
      sent += 5;
      // Gives the event loop a turn. Without it no close could arrive during the loop and isOpen
      // would stay true.
      await new Promise(setImmediate);
    }
    socket.close();
    // The number of connections serves as clientSeq, so it rises with each write: 0, 20, 40.
    if (connections % 20 === 0) base = await write(connections, base);
  }

  const head = await device.ask({ type: "file-heads-get", vaultId: "neighbour", paths: ["mine"] });
  expect(head).toMatchObject({ revision: { revId: base, encryptedContent: "AAAA" } });
  device.close();
  // Closed before the errors are read, so that those from shutting down count, too.
  await server.close();
  expect(server.errors).toEqual([]);
  // A socket takes at most 40 rounds of 5 frames, so 3000 frames need at least 15 sockets. A much
  // smaller FRAMES could fail here.
  expect(connections).toBeGreaterThan(10);
});

it("lets broken frames of a shared folder cost nobody but their sender anything", () => {
  const core = createTestCore();
  const [anna, guest] = [new TestPerson(core, "anna"), new TestPerson(core, "guest")];
  for (const share of ["share-1", "share-2"]) anna.share(share);
  // The guest is let into one share. Anna's file lies in share-2, whose name the broken frames
  // carry as the foreign one.
  anna.letIn(guest, "editor");
  const device = anna.connect({ shareSpaceId: "share-2" });
  const revId = device.store("mine", null, "mine");

  const file = { shareSpaceId: "share-1", keyGeneration: 1, rootScopeId: ROOT, pathToken: "a", clientSeq: 1 };
  // Each rest drops what some frames don't carry: root has no clientSeq and pathToken, scope has
  // no rootScopeId either.
  const { clientSeq, pathToken, ...root } = file;
  const { rootScopeId, ...scope } = root;
  const write = { ...file, baseRevId: null, mergeParentRevId: null, encryptedMeta: "AAAA" };
  const blobRef = `shares/share-1/${"a".repeat(64)}`;
  const frames = [
    { type: "share-file-revision-put", ...write, encryptedContent: "AAAA" },
    { type: "share-file-blob-put", ...write, blobRef },
    { type: "share-file-revision-delete", ...write },
    {
      type: "share-file-heads-get",
      ...scope,
      clientSeq,
      addresses: [{ shareSpaceId: "share-1", rootScopeId, pathToken }],
    },
    { type: "share-file-blob-download-request", ...file, revId, blobRef },
    { type: "share-file-presence", ...root, encryptedPresence: "AAAA" },
    guest.connect().subscribe,
  ];
  const random = createRandom(SEED);
  let line = guest.connect();
  for (let sent = 0; sent < FRAMES; sent++) {
    const frame = breakFrame(random, frames, "share-2");
    line.send(decodeFrame(Buffer.from(frame)));
    // A bad frame may end the line. A new one keeps the remaining frames from going to a closed
    // one.
    if (line.closed !== null) line = guest.connect();
  }
  expect(device.askForHead("mine")).toMatchObject({ revision: { revId } });
  // Anna's device listens in share-2, so a revision written there by the guest would have shown up
  // among its frames.
  expect(device.frames.filter(({ type }) => type === "share-file-revision")).toEqual([]);
  // One good frame among many bad ones is still taken.
  expect(anna.connect().files).toHaveProperty("a");
});

it.each([
  "GET // HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n",
  "GET /sync HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Key: a\r\n\r\n",
  "GET http://[ HTTP/1.1\r\nHost: a\r\n\r\n",
  "GET /vaults/%ff/key HTTP/1.1\r\nHost: a\r\n\r\n",
  "POST /auth/login HTTP/1.1\r\nHost: a\r\nContent-Length: 9000000\r\n\r\n{",
  "PUT /blobs/a HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n",
  "\u0000\u0001\u0002",
])("outlives the request %j", async (request) => {
  const server = await startTestServer();
  const socket = connect(server.port, "127.0.0.1");
  socket.on("error", () => {});
  socket.end(request);
  // The answer has to be read, even if nobody looks at it, or the socket wouldn't come to its
  // close.
  await once(socket.resume(), "close");
  expect((await fetch(server.address)).status).toBe(200);
  await server.close();
  expect(server.errors).toEqual([]);
});
