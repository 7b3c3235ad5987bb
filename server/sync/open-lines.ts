import { CallError } from "../call-error";
import type { Line } from "./peer";

/** The lines that are open, by the stream of revisions that they are at work on. */
export class OpenLines<Kind extends Line & { readonly stream: number }> {
  private readonly streams = new Map<number, Set<Kind>>();

  /** Nobody may have more than `most`. */
  constructor(private readonly most: number) {}

  /** Refuses somebody who has too many. */
  add(line: Kind): void {
    const { caller, stream } = line;
    if (this.all().filter((other) => other.caller.userId === caller.userId).length >= this.most) {
      throw new CallError("rate_limited", "Too many devices are connected.");
    }
    this.streams.set(stream, (this.streams.get(stream) ?? new Set()).add(line));
  }

  remove(line: Kind): void {
    const lines = this.streams.get(line.stream);
    lines?.delete(line);
    if (lines?.size === 0) this.streams.delete(line.stream);
  }

  on(stream: number): readonly Kind[] {
    return [...(this.streams.get(stream) ?? [])];
  }

  all(): readonly Kind[] {
    return [...this.streams.values()].flatMap((lines) => [...lines]);
  }
}
