import type { InkChange } from "../contracts/change";
import type { InkEditorPort } from "../contracts/editor-port";
import type { InkRunRecord } from "../contracts/run";
import type { SheetContent } from "./sheet-content";

/** What a checkpoint holds of a stroke whose pen is still down. */
export interface OpenStroke {
  readonly change: InkChange;
  readonly run: InkRunRecord | null;
}

export interface CheckpointPorts {
  readonly port: InkEditorPort;
  readonly content: SheetContent;
  recordRun(): InkRunRecord | null;
  needsReview(): boolean;
}

interface WrittenCheckpoint {
  readonly checkpointId: string;
  readonly generation: number;
}

/** Keeps on this device what isn't in the note's file yet: one write at a time, always of the newest edits. */
export class Checkpoints {
  /** The last one, until it is taken back. */
  private written: WrittenCheckpoint | null = null;
  private writtenVersion = 0;
  private work: Promise<void> = Promise.resolve();

  constructor(
    private readonly ports: CheckpointPorts,
    /** One that an earlier session has left. */
    found: WrittenCheckpoint | null = null,
  ) {
    this.written = found;
    this.writtenVersion = ports.content.version;
  }

  get isDue(): boolean {
    const { content } = this.ports;
    return content.changes.length > 0 && content.version !== this.writtenVersion;
  }

  /** Resolves once everything up to now is safe, and rejects when it can't be. */
  write(openStroke: OpenStroke | null = null): Promise<void> {
    return this.inTurn(async () => {
      if (this.isDue || openStroke) await this.put(openStroke);
    });
  }

  /** After everything was saved, or with `force` given up: nobody shall be asked about it. */
  clear(force = false): Promise<void> {
    return this.inTurn(async () => {
      const { port, content } = this.ports;
      if (!this.written || (!force && content.changes.length > 0)) return;
      const { checkpointId, generation } = this.written;
      // A stroke that is finished meanwhile isn't in the one that goes.
      const { version } = content;
      const isRemoved = await port.recovery.acknowledge(content.disk.sheet.id, checkpointId, generation);
      if (!isRemoved) throw new Error("Ink recovery checkpoint changed");
      this.written = null;
      this.writtenVersion = version;
    });
  }

  private async put(openStroke: OpenStroke | null): Promise<void> {
    const { port, content } = this.ports;
    const { disk, version } = content;
    const written = { checkpointId: port.allocateCheckpointId(), generation: Math.max(1, content.edits) };
    port.assertRecoveryActive();
    await port.recovery.put(
      {
        ...written,
        sheetId: disk.sheet.id,
        baseBytes: disk.bytes,
        base: disk.sheet,
        baseRevision: disk.revision,
        lifecycleRevision: disk.lifecycleRevision,
        changes: openStroke ? [...content.changes, openStroke.change] : content.changes,
        run: openStroke ? openStroke.run : this.ports.recordRun(),
        ...(this.ports.needsReview() && { reviewRequired: true }),
      },
      this.written?.checkpointId ?? null,
    );
    this.written = written;
    // With an open stroke it holds more than the content, whose next checkpoint is still to come.
    this.writtenVersion = openStroke ? -1 : version;
  }

  private inTurn(work: () => Promise<void>): Promise<void> {
    const result = this.work.then(work);
    this.work = result.catch(() => {});
    return result;
  }
}
