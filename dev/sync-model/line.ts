import { isShareClientFrame } from "../../shared/account/share-frames";
import { isVaultClientFrame } from "../../shared/account/vault-frames";
import type { ClientFrame, LineEnd, ModelServer, ServerFrame } from "./engine";
import { Life, type Scheduler } from "./scheduler";
import { wordsIn } from "./words";

/** How often a frame comes twice, as when a device asks again although the first try had arrived. */
const REPEAT_CHANCE = 0.05;

/** A line between a device and the server. Frames of one direction keep their order. */
export class ModelLine {
  private readonly up: ClientFrame[] = [];
  private readonly down: ServerFrame[] = [];
  /** Of the way to the server: what has left may arrive although the device is gone. */
  private readonly wire = new Life();
  private end: LineEnd | null = null;
  /** What was sent before the first frames; null once these have left. */
  private early: (object | Uint8Array)[] | null = [];

  constructor(
    private readonly scheduler: Scheduler,
    private readonly server: ModelServer,
    private readonly life: Life,
    private readonly take: (frame: ServerFrame) => void,
    /** Hears of every frame, with the direction that it goes. */
    private readonly trace: (direction: "->" | "<-", frame: ClientFrame | ServerFrame) => void,
  ) {}

  /** Whatever else a device has to say goes after these. */
  open(first: readonly object[]): void {
    const later = this.early ?? [];
    this.early = null;
    for (const message of [...first, ...later]) this.send(message);
  }

  send(message: object | Uint8Array): void {
    if (this.early) return void this.early.push(message);
    const text = message instanceof Uint8Array ? new TextDecoder().decode(message) : JSON.stringify(message);
    const frame: unknown = JSON.parse(text);
    if (!isVaultClientFrame(frame) && !isShareClientFrame(frame))
      throw new Error(`The server would end the line over ${text.slice(0, 500)}`);
    requireSecrecy(frame);
    this.trace("->", frame);
    const isRepeated =
      /^(?:share-)?file-(?:revision|blob)-/.test(frame.type) && this.scheduler.random() < REPEAT_CHANCE;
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

  private arrive(frame: ClientFrame): void {
    if (this.end) this.end.receive(frame);
    else if (frame.type === "file-sync-subscribe" || frame.type === "share-file-sync-subscribe") {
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

  private answer(frame: ServerFrame): void {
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
function requireSecrecy(frame: ClientFrame): void {
  const { encryptedContent = null } = frame as { encryptedContent?: string | null };
  const content = encryptedContent === null ? "" : Buffer.from(encryptedContent, "base64").toString("latin1");
  // Sealed bytes may come to a few letters by chance, but hardly to a whole line.
  const lines = content.match(/(?:^|\n)w\d+_\n/g) ?? [];
  const words = [JSON.stringify(frame), ...lines].flatMap(wordsIn);
  if (words.length > 0) throw new Error(`The server could read ${words.join(", ")}`);
}
