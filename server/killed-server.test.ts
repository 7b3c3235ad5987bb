/*
 * Tests against a real server process that is ended with SIGKILL, so it gets no chance to write
 * anything on its way out. The first test keeps a list of acknowledged files while it sends, and
 * after each restart asks for them again. The second does the same for one large blob, which goes
 * over HTTP before a revision names it. Both use connect, which returns a socket once catching up
 * is over.
 */
import { createHash, randomBytes } from "node:crypto";
import { afterEach, beforeEach, expect, it } from "vitest";
import { ServerProcess } from "./test-process";
import { signUp, subscribeFrame, TestSocket } from "./test-server";

const KILLS = 3;

let server: ServerProcess;
beforeEach(async () => {
  server = await ServerProcess.start();
});
afterEach(() => server.remove());

/** A socket whose device has everything. */
async function connect(vaultId: string, sessionToken: string): Promise<TestSocket> {
  const socket = await TestSocket.open(server.address);
  let answer = await socket.ask(subscribeFrame(vaultId, sessionToken));
  // Each acknowledgement is answered by another piece of the catch-up or by something else, which
  // ends the loop. Without it, later questions would get catch-up frames as their answers.
  while (answer.type === "file-sync-catch-up") {
    answer = await socket.ask({ type: "file-sync-catch-up-ack", vaultId, catchUpId: answer.catchUpId });
  }
  return socket;
}

it("has on its disk what it has acknowledged, whenever it is killed", async () => {
  const { sessionToken } = await signUp(server.address, "anna");
  /** The content of each path, as it was last acknowledged. */
  const safe = new Map<string, string>();
  let sent = 0;

  /** Sends files until the server is gone. */
  async function sendFiles(socket: TestSocket): Promise<void> {
    // Between 50 and 249 files after those already sent. With `sent` at 0 and a random 0.5 it is
    // 150, so the fifteenth batch of ten sets off the kill.
    const killAt = sent + 50 + Math.floor(Math.random() * 200);
    const gone = socket.closed.then(() => null);
    let death: Promise<void> | undefined;
    for (;;) {
      const files = new Map<string, string>();
      for (let more = 0; more < 10; more++) {
        // `sent` is raised first, so the size follows the new number: file 1 has 930 random bytes,
        // file 6 has 5430, and file 7 is back at 30.
        const [path, content] = [`${++sent}.md`, randomBytes(30 + (sent % 7) * 900).toString("base64")];
        files.set(path, content);
        const sealed = { encryptedContent: content, encryptedMeta: `meta ${sent}`, deleted: false };
        socket.send({ type: "file-revision-put", vaultId: "anna", path, baseRevId: null, clientSeq: sent, ...sealed });
      }
      // Not awaited, so that the kill falls among the acknowledgements still to come. `??=` keeps
      // it to one kill, even if further batches go out before the socket closes.
      if (sent >= killAt) death ??= server.end("SIGKILL");
      for (const _ of files) {
        // If both have settled already, the race goes to the one named first, so an
        // acknowledgement that has arrived still counts.
        const answer = await Promise.race([socket.next(), gone]);
        if (answer === null) return death;
        if (answer.type !== "file-revision-ack") throw new Error(`The server answered ${JSON.stringify(answer)}`);
        // Files without an acknowledgement stay out: the server may have them or not.
        safe.set(answer.path, files.get(answer.path)!);
      }
    }
  }

  for (let kill = 0; kill < KILLS; kill++) {
    await sendFiles(await connect("anna", sessionToken));
    await server.restart();
    const socket = await connect("anna", sessionToken);
    // Goes through the files of earlier rounds too, so they have to outlast several kills.
    for (const [path, content] of safe) {
      const head = await socket.ask({ type: "file-heads-get", vaultId: "anna", paths: [path] });
      expect(head).toMatchObject({ path, revision: { encryptedContent: content } });
    }
    socket.close();
  }
  // Guards against a test that passes because nothing was acknowledged. Each round has at least
  // four full batches before its kill, which makes 120 files in three rounds.
  expect(safe.size).toBeGreaterThan(50);
});

it("has the whole of a blob that it has taken", async () => {
  const bytes = randomBytes(2_000_000);
  const hash = createHash("sha256").update(bytes).digest("hex");
  const [vaultId, fileId] = ["bert", "Film.mp4"];
  const { sessionToken } = await signUp(server.address, vaultId);
  const before = await connect(vaultId, sessionToken);
  const offer = await before.ask({ type: "blob-upload-request", vaultId, fileId, hash, size: bytes.length });
  if (offer.type !== "blob-upload-response") throw new Error("refused");
  const { blobRef, uploadUrl } = offer;
  // The 204 is the promise under test, so the kill may come only after it.
  expect((await fetch(uploadUrl, { method: "PUT", body: bytes })).status).toBe(204);
  await server.end("SIGKILL");
  await server.restart();

  const socket = await connect(vaultId, sessionToken);
  const sealed = { encryptedContent: null, blobRef, blobSize: bytes.length, encryptedMeta: "meta", deleted: false };
  const put = { type: "file-revision-put", vaultId, path: fileId, baseRevId: null, clientSeq: 1, ...sealed };
  // The revision is made after the restart, so the new process has to know the blob from its disk.
  const ack = await socket.ask(put);
  if (ack.type !== "file-revision-ack") throw new Error("refused");
  const found = await socket.ask({ type: "blob-download-request", vaultId, fileId, revId: ack.revId, blobRef });
  if (found.type !== "blob-download-response") throw new Error("refused");
  expect(bytes.equals(Buffer.from(await (await fetch(found.downloadUrl)).arrayBuffer()))).toBe(true);
  socket.close();
});
