/*
 * Starts a real server in a temporary folder and speaks to it over HTTP and a WebSocket, as
 * clients do. A test starts the server, signs somebody up to get a session, and puts its token
 * into the subscribe frame that it sends on an open socket. The vault key is the same throughout,
 * so that frame fits a vault that the sign-up made.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { connect, type Socket } from "node:net";
import os from "node:os";
import path from "node:path";
import { WebSocket } from "ws";
import { ACCOUNT_CALLS, type AccountCallName, accountPath, type NewSession } from "../shared/account/calls";
import { VAULT_CAPABILITIES } from "../shared/account/capabilities";
import { vaultCredential, vaultKeyHash } from "../shared/account/credentials";
import type { FileSyncSubscribe, VaultServerFrame } from "../shared/account/vault-frames";
import { type RunningServer, startAccountServer } from "./account-server";
import { readSettings } from "./settings";
import { TEST_PASSWORD, TEST_VAULT_KEY } from "./test-core";

export interface TestServer extends RunningServer {
  readonly folder: string;
  /** What must not have happened. */
  readonly errors: unknown[];
}

/** A real server on a free port, with a folder of its own. */
export async function startTestServer(env: NodeJS.ProcessEnv = {}): Promise<TestServer> {
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-server-"));
  const errors: unknown[] = [];
  // Port 0 has the system choose a free one, so servers can run side by side. What the test gives
  // comes last and wins.
  const settings = readSettings({ QUIMBEL_SERVER_PORT: "0", QUIMBEL_SERVER_FOLDER: folder, ...env });
  const server = await startAccountServer(settings, (error) => errors.push(error));
  return {
    ...server,
    folder,
    errors,
    // Stands after the spread server, so it takes the place of that close. The server ends first,
    // as it works in the folder until then.
    close: async () => {
      await server.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}

export interface CallAnswer {
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests look at what they expect.
  readonly body: any;
  readonly headers: Headers;
}

/** A call as a client makes it. */
export async function callServer(
  address: string,
  name: AccountCallName,
  { body, token, ids = {} }: { body?: unknown; token?: string; ids?: Readonly<Record<string, string>> } = {},
): Promise<CallAnswer> {
  const { method, path: pattern } = ACCOUNT_CALLS[name];
  const answer = await fetch(address + accountPath<string>(pattern, ids), {
    method,
    headers: { "content-type": "application/json", ...(token && { authorization: `Bearer ${token}` }) },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  // Read as text first, since parsing an empty body as JSON would throw. An error status doesn't
  // throw; the test finds it in the answer.
  const text = await answer.text();
  return { status: answer.status, body: text === "" ? null : JSON.parse(text), headers: answer.headers };
}

const VAULT_KEY = vaultCredential(TEST_VAULT_KEY);

/** A new account with a vault of the same name. */
export async function signUp(address: string, name: string): Promise<NewSession> {
  const { body } = await callServer(address, "register", {
    body: { email: `${name}@example.org`, password: TEST_PASSWORD },
  });
  const wrapping = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA" };
  const vault = { ...wrapping, vaultId: name, name, vaultKeyHash: vaultKeyHash(VAULT_KEY) };
  await callServer(address, "createVault", { token: body.sessionToken, body: vault });
  return body;
}

export function subscribeFrame(vaultId: string, sessionToken: string, deviceId = "device"): FileSyncSubscribe {
  return {
    type: "file-sync-subscribe",
    vaultId,
    vaultKey: VAULT_KEY,
    deviceId,
    capabilities: Object.values(VAULT_CAPABILITIES),
    known: {},
    suppressed: {},
    accountSessionToken: sessionToken,
  };
}

/** The socket of a device, whose frames are waited for one by one. */
export class TestSocket {
  /**
   * At most one of these two lists holds anything: a frame waits here if nobody has asked for one,
   * and a reader waits below if no frame was there.
   */
  private readonly frames: VaultServerFrame[] = [];
  private readonly readers: ((frame: VaultServerFrame) => void)[] = [];
  /** Why it was closed. */
  readonly closed: Promise<string>;

  private constructor(
    readonly webSocket: WebSocket,
    private readonly stream: Socket,
  ) {
    webSocket.on("message", (data) => {
      const frame = JSON.parse(String(data)) as VaultServerFrame;
      const reader = this.readers.shift();
      if (reader) reader(frame);
      else this.frames.push(frame);
    });
    this.closed = new Promise((resolve) => {
      webSocket.on("close", (_, reason) => resolve(String(reason)));
    });
  }

  static async open(address: string): Promise<TestSocket> {
    // The address has to name its port, as a URL gives an empty one for the default port. The
    // connection is made here so that send can cork it.
    const { hostname, port } = new URL(address);
    const stream = connect(Number(port), hostname);
    const createConnection = () => stream;
    const socket = new TestSocket(
      new WebSocket(`${address.replace(/^http/, "ws")}/sync`, { createConnection }),
      stream,
    );
    const { webSocket } = socket;
    await new Promise((resolve, reject) => webSocket.once("open", resolve).once("error", reject));
    // An emitter throws an error that has no listener. Until the socket opens, an error rejects
    // the promise above instead.
    webSocket.on("error", () => {});
    return socket;
  }

  send(frame: unknown): void {
    // Like a browser, which sends many small frames together.
    this.stream.cork();
    // Corks are counted: three sends in a row cork three times, and the last of the three uncorks
    // lets the frames out together.
    process.nextTick(() => this.stream.uncork());
    this.webSocket.send(typeof frame === "string" || frame instanceof Uint8Array ? frame : JSON.stringify(frame));
  }

  /** The next frame that the server sends. */
  next(): Promise<VaultServerFrame> {
    const frame = this.frames.shift();
    return frame ? Promise.resolve(frame) : new Promise((resolve) => this.readers.push(resolve));
  }

  /**
   * Gives the oldest frame not yet read, which is the answer if the earlier ones have been taken
   * with next.
   */
  async ask(frame: unknown): Promise<VaultServerFrame> {
    this.send(frame);
    return this.next();
  }

  close(): void {
    this.webSocket.terminate();
  }
}
