/*
 * Drives a running account server over HTTP and WebSockets, and looks into its folder where the
 * answers don't show enough. Most tests share one server, so those that need an account sign up
 * under names of their own: accounts, e-mails and blobs stay there for the tests that follow.
 * Errors which the shared server records fail the run at its end. A test that provokes such an
 * error therefore starts a server of its own and closes it itself.
 */
import { createHash, randomBytes } from "node:crypto";
import { readdir, readFile } from "node:fs/promises";
import { request } from "node:http";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { passwordProof, readResetLink } from "../shared/account/credentials";
import { ACCOUNT_LIMITS } from "../shared/account/limits";
import { startAccountServer } from "./account-server";
import { openRecords } from "./records/database";
import { readSettings } from "./settings";
import { TEST_PASSWORD } from "./test-core";
import { callServer, signUp, startTestServer, subscribeFrame, type TestServer, TestSocket } from "./test-server";

let server: TestServer;
beforeAll(async () => {
  server = await startTestServer();
});
afterAll(async () => {
  await server.close();
  // Read after closing, so that whatever was recorded up to then counts. Refused requests and
  // broken frames must not add to this list, though these tests send many of them.
  expect(server.errors).toEqual([]);
});

/**
 * The conditional type takes the address off the parameters of `callServer`, so this follows when
 * they change. It reaches the shared server only.
 */
const call = (...[name, options]: Parameters<typeof callServer> extends [string, ...infer Rest] ? Rest : never) =>
  callServer(server.address, name, options);

/** The link to a page in the e-mails that somebody got. */
async function linkTo(page: string, name: string): Promise<string> {
  const folder = path.join(server.folder, "mail");
  // `vi.waitFor` calls this again for as long as it throws. A folder that isn't there yet makes it
  // throw just as a missing e-mail does.
  return vi.waitFor(async () => {
    const mails = await Promise.all((await readdir(folder)).map((file) => readFile(path.join(folder, file), "utf8")));
    const text = mails.filter((mail) => mail.includes(`To: ${name}@`)).join("\n");
    // The link has to begin its line. Of several that fit, the first in the order of the folder
    // wins, so a test should cause one e-mail for each person and page.
    const link = text.split("\n").find((line) => line.startsWith(`${server.address}/${page}`));
    if (link === undefined) throw new Error("There is no such e-mail yet.");
    return link;
  });
}

describe("an account", () => {
  it("is confirmed by its owner's word that they made it: anybody can make one with their address", async () => {
    const { sessionToken: token } = await signUp(server.address, "anna");
    expect((await call("me", { token })).body).toMatchObject({ email: "anna@example.org", emailVerifiedAt: null });
    const link = await linkTo("verify", "anna");
    // Fetching the link only shows the question. A program that opens links in e-mails before
    // their reader does thus confirms nothing.
    const question = await (await fetch(link)).text();
    expect(question).toMatch(/Did you make this account\?.*anna@example\.org/s);
    // Sends what the page's form would: the token is copied from the link's query into the body,
    // and `fetch` sets the content type of a form for URLSearchParams by itself.
    const answer = (url: string, made: Record<string, string>) =>
      fetch(url, {
        method: "POST",
        body: new URLSearchParams({ ...made, token: new URL(url).searchParams.get("token")! }),
      });
    const confirm = () => answer(link, { made: "yes" });
    // A page that was opened before the server asked.
    expect(await (await answer(link, {})).text()).toBe(question);
    // Neither opening the page nor a post without `made` has confirmed anything.
    expect((await call("me", { token })).body.emailVerifiedAt).toBeNull();
    expect((await confirm()).status).toBe(200);
    const again = await confirm();
    // Somebody may open the e-mail once more.
    expect([again.status, await again.text()]).toEqual([404, expect.stringContaining("there is nothing to do")]);
    expect((await call("me", { token })).body.emailVerifiedAt).toBeGreaterThan(0);

    const { sessionToken: stranger } = await signUp(server.address, "olga");
    const linkForOlga = await linkTo("verify", "olga");
    expect(await (await answer(linkForOlga, { made: "no" })).text()).toContain("isn’t confirmed");
    // A "no" uses up the link as well: the "yes" after it finds nothing, and the address stays
    // unconfirmed.
    expect((await answer(linkForOlga, { made: "yes" })).status).toBe(404);
    expect((await call("me", { token: stranger })).body.emailVerifiedAt).toBeNull();
  });

  it("gets a new password by a link, and whoever knew the old one gets nothing more", async () => {
    const { sessionToken, refreshToken } = await signUp(server.address, "bert");
    // Stays connected through the reset with the old session, to show below that the server ends
    // open sockets too and not just later requests.
    const lost = await TestSocket.open(server.address);
    expect((await lost.ask(subscribeFrame("bert", sessionToken))).type).toBe("file-sync-ok");
    expect((await call("requestReset", { body: { email: " Bert@Example.org" } })).status).toBe(204);
    expect((await call("requestReset", { body: { email: "nobody@example.org" } })).status).toBe(204);
    const { token: resetToken, email } = readResetLink(await linkTo("reset", "bert"))!;
    expect(email).toBe("bert@example.org");
    // The bytes are arbitrary. The two logins at the end only need a proof that differs from
    // TEST_PASSWORD.
    const newPassword = passwordProof(new Uint8Array(32).fill(9));
    // Minted before the reset, because a code that outlived it would let somebody with the old
    // session back in.
    const { code } = (await call("mintPairingCode", { token: sessionToken, ids: { vaultId: "bert" } })).body;

    expect((await call("resetPassword", { body: { resetToken, newPassword } })).status).toBe(204);
    // The token works once; a second use gets 404 even with the same password.
    expect((await call("resetPassword", { body: { resetToken, newPassword } })).status).toBe(404);
    expect(await lost.closed).toBe("session_invalid");
    expect((await call("listVaults", { token: sessionToken })).body.code).toBe("session_invalid");
    expect((await call("refresh", { body: { refreshToken } })).body.code).toBe("session_invalid");
    expect((await call("redeemPairingCode", { body: { token: code } })).status).toBe(404);
    const login = { email: "bert@example.org", password: TEST_PASSWORD };
    expect((await call("login", { body: login })).body.code).toBe("login_failed");
    expect((await call("login", { body: { ...login, password: newPassword } })).status).toBe(200);
  });

  it("brings its sealed key to another device by a code", async () => {
    const { sessionToken: token } = await signUp(server.address, "carl");
    const { code } = (await call("mintPairingCode", { token, ids: { vaultId: "carl" } })).body;
    // Small letters and spaces for hyphens must do, so a code like AB-CD could be typed as "ab
    // cd". The new device has no session yet, so the code is all that it sends.
    const typed = code.toLowerCase().replaceAll("-", " ");
    expect((await call("redeemPairingCode", { body: { token: typed } })).body).toMatchObject({ vaultId: "carl" });
  });

  it("leaves neither its password nor a token readable in the server's folder", async () => {
    const { sessionToken, refreshToken } = await signUp(server.address, "dora");
    // Taken by their prefix, so that files which SQLite may keep beside the database, such as a
    // journal, are searched too.
    const files = (await readdir(server.folder)).filter((name) => name.startsWith("records"));
    const records = Buffer.concat(await Promise.all(files.map((name) => readFile(path.join(server.folder, name)))));
    // Proves that the search works at all: if the records weren't in these files, the checks for
    // secrets below would pass without meaning anything.
    expect(records.includes("dora@example.org")).toBe(true);
    for (const secret of [TEST_PASSWORD, sessionToken, refreshToken]) {
      expect(records.includes(secret)).toBe(false);
      // A token could also be stored as the bytes that it encodes, where a search for its text
      // would miss it. The leading "1." is no part of the encoding and has to go first.
      expect(records.includes(Buffer.from(secret.replace(/^1\./, ""), "base64url"))).toBe(false);
    }
  });

  it("may be asked for by any page, since no page has its token", async () => {
    const asked = await fetch(`${server.address}/vaults`, { method: "OPTIONS" });
    expect(asked.headers.get("access-control-allow-origin")).toBe("*");
    // Browsers ask this before they send a request with a token. Authorization has to be named,
    // since a wildcard for headers doesn't cover it.
    expect(asked.headers.get("access-control-allow-headers")).toContain("Authorization");
  });
});

describe("a blob", () => {
  it("goes up and comes down whole, or not at all", async () => {
    const { sessionToken } = await signUp(server.address, "emil");
    const device = await TestSocket.open(server.address);
    await device.ask(subscribeFrame("emil", sessionToken));
    const bytes = randomBytes(3_000_000);
    const hash = createHash("sha256").update(bytes).digest("hex");
    const fileId = "Film.mp4";
    const offer = await device.ask({ type: "blob-upload-request", vaultId: "emil", fileId, hash, size: bytes.length });
    if (offer.type !== "blob-upload-response") throw new Error("refused");
    const { blobRef, uploadUrl } = offer;
    const put = {
      type: "file-revision-put",
      vaultId: "emil",
      path: fileId,
      baseRevId: null,
      clientSeq: 1,
      encryptedContent: null,
      blobRef,
      blobSize: bytes.length,
      encryptedMeta: "meta",
      deleted: false,
    };
    // One byte short of the size that was offered: 2,999,999 instead of 3,000,000.
    const wrong = await fetch(uploadUrl, { method: "PUT", body: bytes.subarray(1) });
    expect(wrong.status).toBe(400);
    // Announces all 3,000,000 bytes but sends one less and never calls `end`, so the server is
    // left waiting in the middle of an upload.
    const cut = request(uploadUrl, { method: "PUT", headers: { "Content-Length": bytes.length } });
    // Destroying the request makes it emit an error, which would be thrown if nobody listened.
    cut.on("error", () => {});
    cut.write(bytes.subarray(1));
    const folder = path.join(server.folder, "blobs");
    const left = async () => (await readdir(folder, { recursive: true })).filter((name) => name.includes("upload"));
    // Waits until the unfinished upload is on the disk. Cutting it earlier could leave nothing to
    // clean up, and the check after it would prove nothing.
    await vi.waitFor(async () => expect(await left()).toHaveLength(1));
    cut.destroy();
    await vi.waitFor(async () => expect(await left()).toEqual([]));
    // No upload has arrived whole, so a revision may not refer to the blob yet. The very same
    // frame, with its `clientSeq`, is taken once the blob is there.
    expect(await device.ask(put)).toMatchObject({ code: "blobMissing" });
    expect((await fetch(uploadUrl, { method: "PUT", body: bytes })).status).toBe(204);
    const ack = await device.ask(put);
    if (ack.type !== "file-revision-ack") throw new Error("refused");
    const wanted = { type: "blob-download-request", vaultId: "emil", fileId, revId: ack.revId, blobRef };
    const found = await device.ask(wanted);
    if (found.type !== "blob-download-response") throw new Error("refused");
    const answer = await fetch(found.downloadUrl);
    expect(bytes.equals(Buffer.from(await answer.arrayBuffer()))).toBe(true);
    expect((await fetch(found.downloadUrl.replace(/.$/, "!"))).status).toBe(404);
    // A link for downloading takes no upload.
    expect((await fetch(found.downloadUrl, { method: "PUT", body: bytes })).status).toBe(404);
    await call("logout", { token: sessionToken });
    // The link worked a moment ago; it ends with the session that asked for it, as does the
    // socket.
    expect((await fetch(found.downloadUrl)).status).toBe(404);
    expect(await device.closed).toBe("session_invalid");
  });
});

describe("a socket", () => {
  it("takes the longest content there is, and ends over a longer frame", async () => {
    const { sessionToken } = await signUp(server.address, "fred");
    const [one, two] = [await TestSocket.open(server.address), await TestSocket.open(server.address)];
    await one.ask(subscribeFrame("fred", sessionToken, "one"));
    await two.ask(subscribeFrame("fred", sessionToken, "two"));
    // Base64 makes 4 characters of 3 bytes, so three quarters of the limit in bytes fill it
    // exactly: 3,000 bytes would give 4,000 characters.
    const encryptedContent = randomBytes((ACCOUNT_LIMITS.maxInlineContentLength * 3) / 4).toString("base64");
    const put = { type: "file-revision-put", vaultId: "fred", path: "a", baseRevId: null, clientSeq: 1 };
    const frame = { ...put, encryptedContent, encryptedMeta: "meta", deleted: false };
    expect((await one.ask(Buffer.from(JSON.stringify(frame)))).type).toBe("file-revision-ack");
    const news = await two.next();
    // Compared as a boolean, so that a failure doesn't print the whole content.
    expect(news.type === "file-revision" && news.revision.encryptedContent === encryptedContent).toBe(true);
    // The filler alone is as long as a frame may be, so the JSON around it takes the frame over
    // the limit.
    one.send(`{"type": "ping", "more": "${"a".repeat(ACCOUNT_LIMITS.maxFrameBytes)}"}`);
    await one.closed;
    expect(await two.ask({ type: "ping" })).toEqual({ type: "pong" });
    two.close();
  });

  it("is dropped when it doesn't take its news, and the others go on", async () => {
    const { sessionToken } = await signUp(server.address, "ida");
    const [one, two] = [await TestSocket.open(server.address), await TestSocket.open(server.address)];
    await one.ask(subscribeFrame("ida", sessionToken, "one"));
    await two.ask(subscribeFrame("ida", sessionToken, "two"));
    // Stops reading without closing, so what the server sends to this device piles up.
    two.webSocket.pause();
    const encryptedContent = "A".repeat(ACCOUNT_LIMITS.maxInlineContentLength);
    // Each put has a path of its own, so `baseRevId` can stay null. All four must be acknowledged
    // although the other device takes nothing.
    for (let clientSeq = 0; clientSeq < 4; clientSeq++) {
      const put = { type: "file-revision-put", vaultId: "ida", path: `${clientSeq}`, baseRevId: null, clientSeq };
      const answer = await one.ask({ ...put, encryptedContent, encryptedMeta: "meta", deleted: false });
      expect(answer.type).toBe("file-revision-ack");
    }
    two.webSocket.resume();
    // Not said goodbye to: that would wait behind all the rest.
    expect(await two.closed).toBe("");
    one.close();
  });

  // The fourth frame comes before any subscription. Plain objects inherit `constructor`, so
  // looking up a frame's type in one could find something that handles no frame.
  it.each([
    ["no JSON", "{"],
    ["no frame", "[]"],
    ["bytes that are no text", Buffer.from([0x22, 0xff, 0x22])],
    ["a put before it says who it is", { type: "file-heads-get", vaultId: "a", paths: ["a"] }],
    ["a name of every object", { type: "constructor" }],
  ])("ends over %s", async (_, frame) => {
    const socket = await TestSocket.open(server.address);
    socket.send(frame);
    expect(await socket.closed).toBe("bad_request");
  });

  it("says why it isn't for somebody", async () => {
    const { sessionToken } = await signUp(server.address, "gina");
    await signUp(server.address, "hugo");
    const reasonFor = async (frame: unknown) => {
      const socket = await TestSocket.open(server.address);
      socket.send(frame);
      return socket.closed;
    };
    // Hugo's vault exists, yet the answer is the one for a missing vault and not `forbidden`,
    // which would give its existence away.
    expect(await reasonFor(subscribeFrame("hugo", sessionToken))).toBe("not_found");
    expect(await reasonFor(subscribeFrame("gina", "guessed"))).toBe("session_invalid");
    expect(await reasonFor({ ...subscribeFrame("gina", sessionToken), vaultKey: "guessed" })).toBe("forbidden");
  });
});

it("leaves a folder to the server that is at work in it", async () => {
  // Port 0 lets the system choose a free one, so only the folder can be the reason for the
  // refusal.
  const settings = readSettings({ QUIMBEL_SERVER_PORT: "0", QUIMBEL_SERVER_FOLDER: server.folder });
  await expect(startAccountServer(settings, () => {})).rejects.toThrow("Another server is at work");
});

it("ends a socket whose files it can't read, which would wait for ever", async () => {
  const broken = await startTestServer();
  const { sessionToken } = await signUp(broken.address, "anna");
  const device = await TestSocket.open(broken.address);
  await device.ask(subscribeFrame("anna", sessionToken));
  const sealed = { encryptedContent: "AAAA", encryptedMeta: "meta", deleted: false };
  await device.ask({ type: "file-revision-put", vaultId: "anna", path: "a", baseRevId: null, clientSeq: 1, ...sealed });
  // A second connection to the database of the running server. Without the table, the next
  // subscription fails when it reads the vault's files.
  const records = openRecords(path.join(broken.folder, "records.db"));
  records.exec("DROP TABLE contents");
  records.close();
  const another = await TestSocket.open(broken.address);
  another.send(subscribeFrame("anna", sessionToken));
  expect(await another.closed).toBe("server_error");
  expect(broken.errors).toHaveLength(1);
  await broken.close();
});

it("goes on when its disk takes nothing of what it does by itself", async () => {
  // Has to come before the server starts, or its interval would be a real one. Other timers stay
  // real, since the network and closing may need them.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  const full = await startTestServer();
  // The trigger aborts every update of `shares`, as a full disk would, while reading still works.
  const records = openRecords(path.join(full.folder, "records.db"));
  // A key that the owner's device began to replace long ago.
  records.exec(`INSERT INTO shares (share_id, user_id, vault_id, status, generation, stream_id, next_generation,
      next_stream_id, begun_at, control_version, created_at, updated_at)
      VALUES ('share', 'anna', 'vault', 'rotating', 1, 1, 2, 2, 0, 1, 0, 0);
    CREATE TRIGGER full BEFORE UPDATE ON shares BEGIN SELECT RAISE(ABORT, 'full'); END;`);
  records.close();
  vi.advanceTimersByTime(60_000);
  // Checked without waiting: the work has to fail within the timer's own call, and exactly once.
  expect(full.errors).toMatchObject([{ message: "full" }]);
  await full.close();
  vi.useRealTimers();
});
