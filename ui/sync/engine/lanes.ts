import { WriteQueues } from "../../../shared/write-queues";

/** Lets so much happen at the same time, and everything else wait. */
export class Lanes {
  private readonly queues = new WriteQueues();
  private count = 0;

  constructor(private readonly width: number) {}

  run<T>(work: () => Promise<T>): Promise<T> {
    this.count += 1;
    return this.queues.run(String(this.count % this.width), work);
  }
}
