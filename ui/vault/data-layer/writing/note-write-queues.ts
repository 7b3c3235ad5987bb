import { WriteQueues } from "../../../../shared/write-queues";

interface NoteTurn {
  readonly followUps: (() => Promise<void>)[];
}

export interface NoteQueuePorts {
  /** Runs first in every turn. */
  prepare?(noteId: string): Promise<void>;
}

/**
 * One queue for each note: whoever reads a note to write it does both in one turn. Turns are not re-entrant. Code
 * that has a turn must never wait for another one, or two notes that link to each other would wait for ever.
 * What has to write other notes asks to be run after the turn.
 */
export class NoteWriteQueues {
  private readonly queues = new WriteQueues();
  private readonly turns = new Map<string, NoteTurn>();

  constructor(private readonly ports: NoteQueuePorts) {}

  async run<T>(noteId: string, work: () => Promise<T>): Promise<T> {
    const followUps: (() => Promise<void>)[] = [];
    try {
      return await this.queues.run(noteId, async () => {
        this.turns.set(noteId, { followUps });
        try {
          await this.ports.prepare?.(noteId);
          return await work();
        } finally {
          this.turns.delete(noteId);
        }
      });
    } finally {
      // Also after a failure: what asked for them, such as a rename, is on the disk already.
      for (const followUp of followUps) {
        await followUp().catch((error) => console.warn("Work after a note's change failed", error));
      }
    }
  }

  /** Runs `work` once the note's turn is over, before the caller of the turn gets its answer. */
  afterTurn(noteId: string, work: () => Promise<void>): void {
    this.turnOf(noteId).followUps.push(work);
  }

  assertInTurn(noteId: string): void {
    this.turnOf(noteId);
  }

  settled(): Promise<void> {
    return this.queues.settled();
  }

  busyNotes(): Iterable<string> {
    return this.queues.busyKeys();
  }

  private turnOf(noteId: string): NoteTurn {
    const turn = this.turns.get(noteId);
    if (!turn) throw new Error(`The note ${noteId} can only be written in its queue.`);
    return turn;
  }
}
