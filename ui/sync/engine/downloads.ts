import { MAX_DOWNLOADS } from "../../records/sync/constants";
import type { SealedBytes } from "../safety/payload";
import { Lanes } from "./lanes";

type Content = Promise<SealedBytes | undefined>;

/**
 * Content that doesn't come with its revision. What has begun to come goes on when the line breaks: the next line names
 * the revision again, and a video that takes longer than any line lasts would otherwise never arrive.
 */
export class Downloads {
  private readonly lanes = new Lanes(MAX_DOWNLOADS);
  /** By revision. */
  private readonly begun = new Map<string, Content>();

  /** Whether it is still wanted is asked once it has its turn. */
  fetch(revId: string, isWanted: () => boolean, download: () => Content): Content {
    return this.begun.get(revId) ?? this.lanes.run(async () => (isWanted() ? this.begin(revId, download) : undefined));
  }

  /** The revision has its content. */
  forget(revId: string): void {
    this.begun.delete(revId);
  }

  /** Lets go of what no revision waits for any more. */
  retain(isWaiting: (revId: string) => boolean): void {
    for (const revId of this.begun.keys()) if (!isWaiting(revId)) this.begun.delete(revId);
  }

  private begin(revId: string, download: () => Content): Content {
    const content = this.begun.get(revId) ?? download();
    this.begun.set(revId, content);
    content.catch(() => this.begun.delete(revId));
    return content;
  }
}
