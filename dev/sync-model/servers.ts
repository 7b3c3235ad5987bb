import { Readable } from "node:stream";
import { createTestCore, createTestVault, TEST_VAULT_KEY } from "../../server/test-core";
import { TestPerson } from "../../server/test-shares";
import { vaultCredential } from "../../shared/account/credentials";
import type { ShareServerFrame, ShareSyncSubscribe } from "../../shared/account/share-frames";
import type { FileSyncSubscribe, VaultServerFrame } from "../../shared/account/vault-frames";
import type { ClientFrame, LineEnd, ModelServer, ServerFrame, SubscribeFrame } from "./engine";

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

/** Of every shared folder here. */
export const SHARE = "share-1";

/** One person's vault. */
export class VaultServer extends CoreServer implements ModelServer {
  private readonly vault = createTestVault(this.core);

  get vaultId(): string {
    return this.vault.vaultId;
  }

  ownerOf(): string {
    return "anna";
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

/** A folder that somebody shares with others. */
export class ShareServer extends CoreServer implements ModelServer {
  private readonly people: readonly TestPerson[];

  /** Whose each device is; the first is the owner's. */
  constructor(private readonly names: readonly string[]) {
    super();
    this.people = [...new Set(names)].map((name) => new TestPerson(this.core, name));
    const [owner, ...guests] = this.people;
    owner!.share(SHARE);
    for (const guest of guests) owner!.letIn(guest, "editor");
  }

  get vaultId(): string {
    return `vault-${this.names[0]}`;
  }

  /** A device may have a line of the vault, too. Then its first frame comes later. */
  open(first: SubscribeFrame, take: (frame: ServerFrame) => void, close: (reason: string) => void): LineEnd {
    const lines = new Map<boolean, LineEnd>();
    const receive = (frame: ClientFrame) => {
      const isOfShare = frame.type.startsWith("share-");
      const line = lines.get(isOfShare);
      if (line) line.receive(frame);
      else if (frame.type === "file-sync-subscribe") lines.set(isOfShare, this.openVault(frame, take, close));
      else if (frame.type === "share-file-sync-subscribe") lines.set(isOfShare, this.openShare(frame, take, close));
    };
    receive(first);
    return {
      receive,
      leave() {
        for (const line of lines.values()) line.leave();
      },
    };
  }

  private openVault(
    frame: FileSyncSubscribe,
    take: (frame: VaultServerFrame) => void,
    close: (reason: string) => void,
  ) {
    const send = (answer: VaultServerFrame) => {
      if (answer.type === "file-revision-ack" || answer.type === "file-revision-rename-ack") this.taken += 1;
      take(answer);
    };
    const accountSessionToken = this.tokenOf(frame.deviceId);
    return this.core.lines.open({ send, close }, { ...frame, accountSessionToken });
  }

  private openShare(
    frame: ShareSyncSubscribe,
    take: (frame: ShareServerFrame) => void,
    close: (reason: string) => void,
  ) {
    const send = (answer: ShareServerFrame, onSent?: () => void) => {
      if (answer.type === "share-file-revision-ack") this.taken += 1;
      take(answer);
      onSent?.();
    };
    const accountSessionToken = this.tokenOf(frame.deviceId);
    return this.core.shareLines.open({ send, close }, { ...frame, accountSessionToken })!;
  }

  ownerOf(device: string): string {
    return this.names[Number(device.slice(-1))]!;
  }

  setReader(device: string, isReader: boolean): void {
    const [owner] = this.people;
    const person = this.people.find(({ name }) => name === this.ownerOf(device))!;
    if (person !== owner) {
      this.core.shares.setRole(owner!.userId, SHARE, person.userId, isReader ? "viewer" : "editor");
    }
  }

  private tokenOf(deviceId: string): string {
    const owner = this.ownerOf(deviceId);
    return this.people.find(({ name }) => name === owner)!.sessionToken;
  }
}
