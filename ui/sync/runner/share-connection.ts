import { isShareServerMessage } from "../../../shared/account/share-frames";
import type { ShareKeyState } from "../../../shared/account/share-records";
import { isErrorNamed } from "../../../shared/fs/errors";
import type { ShareHealth } from "../../records/sync/sync-status";
import { refusalOfSharedContent } from "../../vault/fs/share-admission";
import { AccountError } from "../account/account-error";
import { BlobTransfer } from "../account/blob-transfer";
import { Waits } from "../engine/waits";
import { createShareFileCodec } from "../share/file-codec";
import { ShareEndpoint, type ShareEndpointOptions } from "../share/share-endpoint";
import type { ShareKeys } from "../share/workspace-metadata";
import { type LineState, ServerLine, type ServerLineOptions } from "./server-line";
import type { SyncRunnerOptions } from "./sync-runner";

export interface ShareConnectionOptions
  extends Pick<SyncRunnerOptions, "network" | "serverUrl" | "session" | "client">,
    Pick<ServerLineOptions<unknown>, "refusals">,
    Omit<
      ShareEndpointOptions,
      "codec" | "transfer" | "send" | "reconnect" | "onNewGeneration" | "onError" | "now" | "refusalOfContent"
    > {
  readonly keys: ShareKeys;
  onLine?(state: LineState): void;
  /** A folder isn't in the vault any more. Told again and again. */
  onFolderGone?(): void;
  /** The share has another key by now, or this account is no longer in it. */
  onOutdated(): void;
}

/** The folders of one share at work with one key, and their line to the server. */
export class ShareConnection {
  private readonly waits = new Waits();
  private status: ShareKeyState["status"] | null = null;
  private isStopped = false;

  private constructor(
    readonly keyGeneration: number,
    readonly endpoint: ShareEndpoint,
    readonly line: ServerLine,
    /** To be called once the endpoint has stopped. */
    readonly forgetKey: () => void,
  ) {}

  static async open({
    keys,
    onLine,
    onOutdated,
    onFolderGone,
    refusals,
    ...options
  }: ShareConnectionOptions): Promise<ShareConnection> {
    const codec = await keys.withKey(options.keyGeneration, (key) => createShareFileCodec(key));
    const endpoint = new ShareEndpoint({
      ...options,
      codec,
      transfer: new BlobTransfer(options.serverUrl),
      refusalOfContent: refusalOfSharedContent,
      send: (message) => line.send(message as object),
      reconnect() {
        if (line.state.kind !== "open") return;
        line.suspend();
        line.resume();
      },
      onProgress: () => {
        connection.waits.changed();
        options.onProgress?.();
      },
      onStatus: (status) => {
        connection.status = status.keyStatus;
        connection.waits.changed();
        options.onStatus?.(status);
      },
      onNewGeneration: onOutdated,
      onError: (error) => {
        console.warn("[sync]", error);
        if (isErrorNamed(error, "FolderGoneError")) onFolderGone?.();
      },
      now: Date.now,
    });
    const line = new ServerLine({
      ...options,
      refusals,
      isFrame: isShareServerMessage,
      buildSubscribe: async (accountSessionToken) => [await endpoint.buildSubscribe(accountSessionToken)],
      onFrame: (frame) => {
        // What comes after a refusal is the end of the line.
        if (frame.type !== "share-file-sync-rejected") endpoint.receive(frame);
      },
      onState: (state) => {
        endpoint.setConnected(state.kind === "open");
        connection.status = null;
        connection.waits.changed();
        onLine?.(state);
        // Any other refusal would come again at once. The line itself tries again later.
        if (state.kind === "refused" && Object.hasOwn(refusals, state.errorCode)) onOutdated();
      },
      now: Date.now,
    });
    const connection = new ShareConnection(options.keyGeneration, endpoint, line, () => codec.close());
    return connection;
  }

  /**
   * How things stand with the key, as the server has said it over this line: whatever was stored before came before.
   * Null on a line that hasn't caught up.
   */
  get keyStatus(): ShareKeyState["status"] | null {
    return this.status;
  }

  get health(): ShareHealth {
    const { kind } = this.line.state;
    if (kind === "refused") return "error";
    if (kind !== "open") return "offline";
    if (this.endpoint.isHeld || (this.status !== null && this.status !== "active")) return "replacing-key";
    return this.endpoint.isSettled ? "online" : "syncing";
  }

  /**
   * Resolves once all is as `isReady` asks. Fails after so long, when the server refuses the line, and when the connection
   * ends.
   */
  async until(isReady: (connection: ShareConnection) => boolean, milliseconds: number): Promise<void> {
    const isInTime = await this.waits.until(() => this.line.state.kind === "refused" || isReady(this), milliseconds);
    this.failIfOver();
    if (!isInTime) throw new TooLongError();
  }

  /** Resolves once nothing more leaves from here. Fails like `until`, and once nothing has left for so long. */
  async untilSent(milliseconds: number): Promise<void> {
    let isSent = false;
    void this.endpoint.settled().then(() => {
      isSent = true;
      this.waits.changed();
    });
    const isOver = () => isSent || this.line.state.kind === "refused";
    for (let before = Number.POSITIVE_INFINITY; !isSent; ) {
      const { pendingLocal } = this.endpoint.progress();
      if (pendingLocal >= before) throw new TooLongError();
      before = pendingLocal;
      await this.waits.until(isOver, milliseconds);
      this.failIfOver();
    }
  }

  /** Tells why nothing more comes over its line. */
  failIfOver(): void {
    const { state } = this.line;
    if (this.isStopped) throw new ShareClosedError();
    if (state.kind === "refused") throw new AccountError("AccountConflictError", state.errorCode, state.error);
  }

  async stop(): Promise<void> {
    this.isStopped = true;
    this.waits.end();
    this.line.close();
    await this.endpoint.stop();
    this.forgetKey();
  }
}

/** A share is closed whenever it has another key or place, and opened anew. */
export class ShareClosedError extends Error {
  constructor() {
    super("The shared folder was closed.");
  }
}

class TooLongError extends Error {
  constructor() {
    super("The shared folder takes too long.");
  }
}
