/** What a measurement gets: ways to time, and the place where its rows go. */
export interface Bench {
  /** One line of the table: ours beside the reference that ran in the same process, both in milliseconds. */
  row(name: string, ours: number, reference: number): void;
  /** Runs `work` several times after one warm-up and gives the median in milliseconds. */
  median(work: () => unknown, runs?: number): Promise<number>;
  /** A new empty folder, removed when the measurement ends. */
  folder(): Promise<string>;
}

export type Measurement = (bench: Bench) => Promise<void>;
