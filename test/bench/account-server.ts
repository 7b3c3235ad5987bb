/*
 * Times 10,000 revisions put to a real server process and fetched back over sockets, and the same
 * contents written to and read from a database file directly. Every run signs up a new user with a
 * vault of its own and takes a new folder, so neither side meets rows of an earlier run. Within a
 * run the order matters: the fetch reads what the put stored, and the plain read opens the file
 * that the plain write left. The fetches, the plain reads and the acks are counted, so a side that
 * loses rows ends in an error or a wait and not in a good time.
 */
import { randomBytes } from "node:crypto";
import path from "node:path";
import { openRecords } from "../../server/records/database";
import { ServerProcess } from "../../server/test-process";
import { signUp, subscribeFrame, TestSocket } from "../../server/test-server";
import type { Bench } from "./bench";

const REVISIONS = 10_000;
/** Puts that a client has under way at a time. */
const WINDOW = 100;

/**
 * Sizes climb from 500 bytes in steps of 60 to 3,440 and start over after 50 entries. They are
 * made once on loading, so no measured time holds the making, and both sides store the same bytes.
 */
const contents = Array.from({ length: REVISIONS }, (_, at) => randomBytes(500 + (at % 50) * 60));

/** A first upload and a first download of 10,000 notes, beside the same rows and bytes in plain SQLite. */
export default async function measure(bench: Bench): Promise<void> {
  const server = await ServerProcess.start();
  const times: { put: number; get: number; plainPut: number; plainGet: number }[] = [];
  // The first of the six runs only warms up. Five remain, so index 2 of the sorted times is their
  // median.
  for (let run = 0; run < 6; run++) {
    const { sessionToken } = await signUp(server.address, `vault${run}`);
    const put = await time(() => putAll(server.address, `vault${run}`, sessionToken));
    const get = await time(() => getAll(server.address, `vault${run}`, sessionToken));
    const folder = await bench.folder();
    const plainPut = await time(() => writePlain(folder));
    const plainGet = await time(() => readPlain(folder));
    if (run > 0) times.push({ put, get, plainPut, plainGet });
  }
  await server.remove();
  const median = (name: keyof (typeof times)[number]) => times.map((one) => one[name]).sort((a, b) => a - b)[2]!;
  bench.row(`${REVISIONS} revisions put over one socket`, median("put"), median("plainPut"));
  bench.row("the same fetched", median("get"), median("plainGet"));
  // Adds two medians, which may come from different runs.
  bench.row("both, at most 3 times", median("put") + median("get"), median("plainPut") + median("plainGet"));
}

/**
 * Takes work that returns a promise as well as work that is over when it returns, as the plain
 * SQLite functions are: awaiting undefined costs next to nothing.
 */
async function time(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function putAll(address: string, vaultId: string, token: string): Promise<void> {
  const socket = await TestSocket.open(address);
  // The answer to the subscription is taken off the socket here, because the loop below accepts
  // nothing but acks.
  await socket.ask(subscribeFrame(vaultId, token));
  const send = (at: number) => {
    // Every path is new in this vault, so there is no earlier revision to name as the base.
    const sealed = { encryptedContent: contents[at]!.toString("base64"), encryptedMeta: metaOf(at), deleted: false };
    socket.send({ type: "file-revision-put", vaultId, path: pathOf(at), baseRevId: null, clientSeq: at, ...sealed });
  };
  // Fills the window, after which each ack lets one more put go. The ack counted as 0 sends
  // revision 100, the one counted as 9,899 sends the last, 9,999, and the remaining 100 acks send
  // nothing. Acks are only counted, not matched to their put.
  for (let sent = 0; sent < WINDOW; sent++) send(sent);
  for (let answered = 0; answered < REVISIONS; answered++) {
    const answer = await socket.next();
    if (answer.type !== "file-revision-ack") throw new Error(`The server answered ${JSON.stringify(answer)}`);
    if (answered + WINDOW < REVISIONS) send(answered + WINDOW);
  }
  socket.close();
}

async function getAll(address: string, vaultId: string, token: string): Promise<void> {
  const socket = await TestSocket.open(address);
  let count = 0;
  // The subscription itself is answered with the first page, and acknowledging a page brings the
  // next. The first message of another type ends the loop.
  let page = await socket.ask(subscribeFrame(vaultId, token));
  while (page.type === "file-sync-catch-up") {
    count += page.revisions.length;
    page = await socket.ask({ type: "file-sync-catch-up-ack", vaultId, catchUpId: page.catchUpId });
  }
  if (count !== REVISIONS) throw new Error(`${count} revisions came.`);
  socket.close();
}

/** The rows that the server writes, by nothing but their statements. */
function writePlain(folder: string): void {
  const database = openRecords(path.join(folder, "plain.db"));
  // The statements below write stream 1 as a constant, so this must be the first row of a new
  // database.
  database.exec("INSERT INTO streams (user_id) VALUES ('anna')");
  const content = database.prepare("INSERT INTO contents (stream_id, heads, bytes) VALUES (1, 1, ?)");
  const revision = database.prepare(
    `INSERT INTO revisions (stream_id, clock, rev_id, address, content_id, meta, author, created_at, repeat_hash)
      VALUES (1, ?, ?, ?, ?, ?, 'device', 0, ?)`,
  );
  const clock = database.prepare("UPDATE streams SET clock = ?, used_bytes = used_bytes + ?");
  const head = database.prepare("INSERT INTO heads (stream_id, address, clock) VALUES (1, ?, ?)");
  // Commits once for 100 revisions, not once for each row, with the same number that the client
  // keeps under way.
  const write = database.transaction((from: number) => {
    for (let at = from; at < from + WINDOW; at++) {
      // The content goes in first, because the revision needs its row id.
      const { lastInsertRowid } = content.run(contents[at]);
      // The first 16 bytes fill the column, so no time goes into computing a hash.
      const repeat = contents[at]!.subarray(0, 16);
      revision.run(at, `${at}-aaaaaaaaaaaaaaaa`, pathOf(at), lastInsertRowid, metaOf(at), repeat);
      head.run(pathOf(at), at);
      clock.run(at, contents[at]!.length);
    }
  });
  for (let from = 0; from < REVISIONS; from += WINDOW) write(from);
  database.close();
}

function readPlain(folder: string): void {
  const database = openRecords(path.join(folder, "plain.db"));
  const page = database.prepare(
    `SELECT * FROM heads JOIN revisions USING (stream_id, clock) JOIN contents USING (content_id)
      WHERE heads.stream_id = 1 AND heads.clock >= ? ORDER BY heads.clock LIMIT ${WINDOW}`,
  );
  let count = 0;
  // The clocks run from 0 to 9,999 without a gap, so stepping by the page size meets each row
  // once; the last page starts at 9,900.
  for (let from = 0; from < REVISIONS; from += WINDOW) count += page.all(from).length;
  if (count !== REVISIONS) throw new Error(`${count} revisions were read.`);
  database.close();
}

function pathOf(at: number): string {
  // Spreads the notes over 100 folders with 100 in each. The full number at the end keeps the
  // paths distinct.
  return `Folder ${at % 100}/A note of some length ${at}.md`;
}

function metaOf(at: number): string {
  // 150 bytes make 200 characters of base64, with the number behind them. The shortest content has
  // 500 bytes, so the slice is always full.
  return `${contents[at]!.subarray(0, 150).toString("base64")}${at}`;
}
