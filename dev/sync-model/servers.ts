import { Readable } from "node:stream";
import { createTestCore, createTestVault, TEST_VAULT_KEY } from "../../server/test-core";
import { TestPerson } from "../../server/test-shares";
import { vaultCredential } from "../../shared/account/credentials";
import type { ShareServerFrame } from "../../shared/account/share-frames";
import type { VaultServerFrame } from "../../shared/account/vault-frames";
import type { LineEnd, ModelServer, SubscribeFrame } from "./engine";

/** The server's own rules over records in memory. */
class CoreServer {
  taken = 0;
  readonly credential = vaultCredential(TEST_VAULT_KEY);
  protected readonly core = createTestCore();

  setFull(isFull: boolean): void {
    // It remembers for a while how much there was.
    this.core.fate.now += 2000;
    this.core.fate.freeBytes = isFull ? LAST_ROOM : Number.MAX_SAFE_INTEGER;
  }

  async takeBlob(address: string, bytes: Uint8Array): Promise<void> {
    const { grants, blobs, streams, world } = this.core;
    const { stream, hash, size } = grants.find(nameIn(address), "upload")!;
    await blobs.write(stream, hash, size, Readable.from([bytes]));
    streams.addBlob(stream, hash, size, world.now());
  }

  async giveBlob(address: string): Promise<Uint8Array> {
    const { grants, blobs } = this.core;
    const { stream, hash } = grants.find(nameIn(address), "download")!;
    const parts: Buffer[] = [];
    for await (const part of (await blobs.read(stream, hash))!.bytes) parts.push(part as Buffer);
    return Buffer.concat(parts);
  }
}

/** What the server leaves free for moves and deletions, and no more. */
const LAST_ROOM = 1024 ** 3;

function nameIn(address: string): string {
  return address.slice(address.lastIndexOf("/") + 1);
}

/** One person's vault. */
export class VaultServer extends CoreServer implements ModelServer {
  private readonly vault = createTestVault(this.core);

  get vaultId(): string {
    return this.vault.vaultId;
  }

  open(frame: SubscribeFrame, take: (frame: VaultServerFrame) => void, close: (reason: string) => void): LineEnd {
    if (frame.type !== "file-sync-subscribe") throw new Error(`This is no line of a vault: ${frame.type}`);
    const send = (answer: VaultServerFrame) => {
      if (answer.type === "file-revision-ack" || answer.type === "file-revision-rename-ack") this.taken += 1;
      take(answer);
    };
    return this.core.lines.open({ send, close }, { ...frame, accountSessionToken: this.vault.sessionToken });
  }
}

/** A folder that somebody shares with two others. Each has one device. */
export class ShareServer extends CoreServer implements ModelServer {
  readonly vaultId = "share-1";
  private readonly people = ["anna", "bert", "cleo"].map((name) => new TestPerson(this.core, name));

  constructor() {
    super();
    const [owner, ...guests] = this.people;
    owner!.share(this.vaultId);
    for (const guest of guests) owner!.letIn(guest, "editor");
  }

  open(frame: SubscribeFrame, take: (frame: ShareServerFrame) => void, close: (reason: string) => void): LineEnd {
    if (frame.type !== "share-file-sync-subscribe") throw new Error(`This is no line of a share: ${frame.type}`);
    const send = (answer: ShareServerFrame, onSent?: () => void) => {
      if (answer.type === "share-file-revision-ack") this.taken += 1;
      take(answer);
      onSent?.();
    };
    const { sessionToken } = this.people[Number(frame.deviceId.slice(-1))]!;
    return this.core.shareLines.open({ send, close }, { ...frame, accountSessionToken: sessionToken })!;
  }
}
