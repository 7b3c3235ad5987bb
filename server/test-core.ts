/*
 * Builds a server core in memory for tests, with an account, a vault and devices that talk to it
 * without a network. The clock, the free space and the random bytes come from plain values that a
 * test can set or foresee. A test makes a core, then a vault on it, then connects devices; a
 * device hands its frames straight to the server's line and collects what the line sends back.
 */
import { Readable } from "node:stream";
import { VAULT_CAPABILITIES } from "../shared/account/capabilities";
import { passwordProof, vaultCredential, vaultKeyHash } from "../shared/account/credentials";
import type { FileRevisionPut, FileSyncSubscribe, VaultServerFrame } from "../shared/account/vault-frames";
import { atOnce } from "../shared/slices";
import type { BlobStore } from "./blobs/blob-store";
import type { CalendarProviderSettings } from "./calendar/provider-settings";
import type { Mail } from "./mail/mail";
import { openRecords, type RecordsDatabase } from "./records/database";
import { createServerCore, type ServerCore } from "./server-core";
import type { Line, Peer, Turns } from "./sync/peer";

/** Blobs that last as long as the test. */
export class MemoryBlobs implements BlobStore {
  /**
   * Keyed by stream and hash, as in 7/ab12. Sweep takes the key apart at the slash, so a hash must
   * not hold one.
   */
  readonly blobs: Map<string, Buffer>;

  constructor(blobs: ReadonlyMap<string, Buffer> = new Map()) {
    this.blobs = new Map(blobs);
  }

  async write(stream: number, hash: string, _size: number, source: AsyncIterable<Uint8Array>) {
    const parts: Uint8Array[] = [];
    for await (const part of source) parts.push(part);
    this.blobs.set(`${stream}/${hash}`, Buffer.concat(parts));
    return "stored" as const;
  }

  async read(stream: number, hash: string) {
    const bytes = this.blobs.get(`${stream}/${hash}`);
    return bytes ? { size: bytes.length, bytes: Readable.from([bytes]) } : null;
  }

  async sweep(_before: number, isNeeded: (stream: number, hash: string) => boolean): Promise<void> {
    // A Map may lose the entry at hand while its keys are walked. Age plays no part here: what
    // isn't needed goes, however new it is.
    for (const name of this.blobs.keys()) {
      const [stream, hash] = name.split("/") as [string, string];
      if (!isNeeded(Number(stream), hash)) this.blobs.delete(name);
    }
  }
}

export interface TestCore extends ServerCore {
  readonly database: RecordsDatabase;
  readonly mails: Mail[];
  /** Time and chance. */
  readonly fate: { now: number; freeBytes: number };
}

export interface TestCoreOptions {
  readonly database?: RecordsDatabase;
  readonly blobs?: MemoryBlobs;
  /** Another one draws other ids. */
  readonly seed?: number;
  /** When what has come in is stored; at once unless given. */
  readonly soon?: Turns["soon"];
  readonly calendarProviders?: CalendarProviderSettings;
  readonly hasMail?: boolean;
  /** Told of what must not happen, which is thrown unless given. */
  readonly onError?: (error: unknown) => void;
}

/** A server in this process, with nothing left to chance. */
export function createTestCore(options: TestCoreOptions = {}): TestCore {
  const { onError = fail, hasMail = false } = options;
  // With this soon, a WriteQueue stores a lone write before add returns: one waits and none was
  // seen, so it looks again, still finds one, and flushes.
  const { database = openRecords(":memory:"), seed = 0, soon = (work) => work(), calendarProviders = {} } = options;
  const { blobs = new MemoryBlobs() } = options;
  const fate = { now: 1_000_000, freeBytes: Number.MAX_SAFE_INTEGER };
  const mails: Mail[] = [];
  let drawn = 0;
  const core = createServerCore({
    database,
    blobs,
    world: {
      now: () => fate.now,
      randomBytes: (count) => {
        const bytes = Buffer.alloc(count);
        // The counter comes first and the seed second, so the third draw with seed 5 begins with
        // the bytes 0 0 0 3 0 0 0 5, and the rest are zero. The counter is what makes two draws
        // differ. A count below 8 throws, as the seed has no room.
        bytes.writeUInt32BE(++drawn, 0);
        bytes.writeUInt32BE(seed, 4);
        return bytes;
      },
    },
    turns: { soon, through: atOnce },
    sendMail: (mail) => mails.push(mail),
    address: "https://sync.example.org",
    key: new Uint8Array(32),
    calendarProviders,
    hasMail,
    freeBytes: () => fate.freeBytes,
    onError,
  });
  return { ...core, database, mails, fate };
}

function fail(error: unknown): never {
  throw error;
}

export const TEST_PASSWORD = passwordProof(new Uint8Array(32).fill(1));
export const TEST_VAULT_KEY = new Uint8Array(32).fill(2);
const WRAPPING = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA" };

/** An account with one vault, and devices that are signed in. */
export function createTestVault(core: ServerCore, vaultId = "vault-1", email = "anna@example.org") {
  const { sessionToken, refreshToken, userId } = core.accounts.register({ email, password: TEST_PASSWORD }, "test");
  const key = vaultCredential(TEST_VAULT_KEY);
  core.vaults.create(userId, { ...WRAPPING, vaultId, name: "Notes", vaultKeyHash: vaultKeyHash(key) });
  const connect = (deviceId: string, subscribe: Partial<FileSyncSubscribe> = {}) =>
    new TestDevice(core, {
      type: "file-sync-subscribe",
      vaultId,
      vaultKey: key,
      deviceId,
      capabilities: Object.values(VAULT_CAPABILITIES),
      known: {},
      suppressed: {},
      accountSessionToken: sessionToken,
      ...subscribe,
    });
  return { vaultId, userId, sessionToken, refreshToken, connect };
}

/** The other end of a line, whose frames arrive at once. */
export class TestEnd<Frame extends { readonly type: string }> {
  readonly frames: Frame[] = [];
  closed: string | null = null;

  private readonly line: Line | null;

  /**
   * The server may send while open still runs. The fields above are set by then, so such frames
   * are kept, although the line isn't there yet.
   */
  constructor(open: (peer: Peer<Frame>) => Line | null) {
    this.line = open({
      send: (frame, onSent) => {
        this.frames.push(frame);
        onSent?.();
      },
      close: (reason) => {
        this.closed = reason;
      },
    });
  }

  /** What the server answers to a frame. */
  send(frame: unknown): readonly Frame[] {
    // Gives what came during this call alone: with 3 frames before and 5 after, the last two. What
    // a delayed soon brings later is found in frames.
    const before = this.frames.length;
    this.line?.receive(frame);
    return this.frames.slice(before);
  }

  leave(): void {
    this.line?.leave();
  }
}

/** A device at work on a vault. */
export class TestDevice extends TestEnd<VaultServerFrame> {
  private seq = 0;

  constructor(
    core: ServerCore,
    readonly subscribe: FileSyncSubscribe,
  ) {
    // Uses the parameter, since this can't be touched until super has returned, and the line is
    // opened within super.
    super((peer) => core.lines.open(peer, subscribe));
  }

  /**
   * Null for the text means a deletion. A first put of the text "hi" carries clientSeq 1, the
   * content aGk= and the meta "meta 1"; what is in more replaces such values without moving the
   * counter. The answer is the first frame that comes back, so it has to come at once.
   */
  put(path: string, baseRevId: string | null, text: string | null, more: Partial<FileRevisionPut> = {}) {
    const clientSeq = ++this.seq;
    const [answer] = this.send({
      type: "file-revision-put",
      vaultId: this.subscribe.vaultId,
      path,
      baseRevId,
      clientSeq,
      encryptedContent: text === null ? null : Buffer.from(text).toString("base64"),
      encryptedMeta: `meta ${clientSeq}`,
      deleted: text === null,
      ...more,
    });
    return answer!;
  }

  /** The id of a revision that the server takes. */
  store(path: string, baseRevId: string | null, text: string | null): string {
    const answer = this.put(path, baseRevId, text);
    if (answer.type !== "file-revision-ack") throw new Error(`The server answered ${JSON.stringify(answer)}`);
    return answer.revId;
  }
}
