import { Readable } from "node:stream";
import { createTestCore, createTestVault, TEST_VAULT_KEY } from "../../server/test-core";
import { vaultCredential } from "../../shared/account/credentials";
import {
  type FileSyncSubscribe,
  isVaultClientFrame,
  type VaultClientFrame,
  type VaultServerFrame,
} from "../../shared/account/vault-frames";
import { Life, type Scheduler } from "./scheduler";
import { wordsIn } from "./words";

/** The server's own rules over records in memory. */
export class ModelServer {
  /** Revisions and moves that it took. */
  taken = 0;
  private readonly core = createTestCore();
  private readonly vault = createTestVault(this.core);

  readonly credential = vaultCredential(TEST_VAULT_KEY);
  get vaultId(): string {
    return this.vault.vaultId;
  }

  /** Whether there is room for more than moves and deletions. */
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

  open(frame: FileSyncSubscribe, take: (frame: VaultServerFrame) => void, close: (reason: string) => void) {
    const send = (answer: VaultServerFrame) => {
      if (answer.type === "file-revision-ack" || answer.type === "file-revision-rename-ack") this.taken += 1;
      take(answer);
    };
    return this.core.lines.open({ send, close }, { ...frame, accountSessionToken: this.vault.sessionToken });
  }
}

/** What the server leaves free for moves and deletions, and no more. */
const LAST_ROOM = 1024 ** 3;

function nameIn(address: string): string {
  return address.slice(address.lastIndexOf("/") + 1);
}

/** How often a frame comes twice, as when a device asks again although the first try had arrived. */
const REPEAT_CHANCE = 0.05;

/** A line between a device and the server. Frames of one direction keep their order. */
export class ModelLine {
  private readonly up: VaultClientFrame[] = [];
  private readonly down: VaultServerFrame[] = [];
  /** Of the way to the server: what has left may arrive although the device is gone. */
  private readonly wire = new Life();
  private end: ReturnType<ModelServer["open"]> | null = null;

  constructor(
    private readonly scheduler: Scheduler,
    private readonly server: ModelServer,
    private readonly life: Life,
    private readonly take: (frame: VaultServerFrame) => void,
    /** Hears of every frame, with the direction that it goes. */
    private readonly trace: (direction: "->" | "<-", frame: VaultClientFrame | VaultServerFrame) => void,
  ) {}

  send(message: object | Uint8Array): void {
    const text = message instanceof Uint8Array ? new TextDecoder().decode(message) : JSON.stringify(message);
    const frame: unknown = JSON.parse(text);
    if (!isVaultClientFrame(frame)) throw new Error(`The server would end the line over ${text.slice(0, 500)}`);
    requireSecrecy(frame);
    this.trace("->", frame);
    const isRepeated = frame.type.startsWith("file-revision-") && this.scheduler.random() < REPEAT_CHANCE;
    for (let times = isRepeated ? 2 : 1; times > 0; times -= 1) {
      this.up.push(frame);
      this.scheduler.add(this.wire, () => this.arrive(this.up.shift()!));
    }
  }

  /** What has left the device may still arrive, or not. */
  cut(): void {
    this.life.isOver = true;
    if (this.scheduler.random() < 0.5) this.wire.isOver = true;
    if (this.up.length === 0 || this.wire.isOver) this.hangUp();
  }

  private arrive(frame: VaultClientFrame): void {
    if (this.end) this.end.receive(frame);
    else if (frame.type === "file-sync-subscribe") {
      this.end = this.server.open(
        frame,
        (answer) => this.answer(answer),
        (reason) => {
          throw new Error(`The server ended the line: ${reason} after ${JSON.stringify(frame).slice(0, 500)}`);
        },
      );
    } else throw new Error(`The first frame of a line was ${frame.type}`);
    if (this.life.isOver && this.up.length === 0) this.hangUp();
  }

  private answer(frame: VaultServerFrame): void {
    if (this.life.isOver) return;
    this.down.push(frame);
    this.scheduler.add(this.life, () => {
      const next = this.down.shift()!;
      this.trace("<-", next);
      this.take(next);
    });
  }

  private hangUp(): void {
    this.end?.leave();
    this.end = null;
  }
}

/** Whoever reads the line or the server's disk finds no word of what people write. */
function requireSecrecy(frame: VaultClientFrame): void {
  const { encryptedContent = null } = frame as { encryptedContent?: string | null };
  const content = encryptedContent === null ? "" : Buffer.from(encryptedContent, "base64").toString("latin1");
  const words = wordsIn(JSON.stringify(frame) + content);
  if (words.length > 0) throw new Error(`The server could read ${words.join(", ")}`);
}
