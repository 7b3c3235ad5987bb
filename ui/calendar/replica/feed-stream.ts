/*
 * Holds a stream to the server open for as long as the run lasts and passes its versions to a
 * listener. Each connection has its own abort controller, so losing the network closes the line
 * without ending the run. Whenever a line ends, the loop waits, longer after repeated failures,
 * and opens another.
 */
import { toCalendarReplicaError } from "../../../shared/calendar/operations";
import { untilAborted } from "../../../shared/until-aborted";
import { LONGEST_STREAM_RETRY_MS, OFFLINE_LOOK_MS } from "./constants";
import type { CalendarReplicaPorts } from "./contracts";
import { pause, retryDelay } from "./pause";

export interface FeedStreamListener {
  /** Whether that was news. */
  onHighWater(version: number): boolean;
  onPolicy(version: number): void;
  /** The server can't be heard, though there is a network. */
  onBroken(): void;
}

/** Listens to the feed until the run ends, however often the line breaks. */
export async function followFeedStream(
  { client, session, serverVaultId, network, random }: CalendarReplicaPorts,
  signal: AbortSignal,
  listener: FeedStreamListener,
): Promise<void> {
  let failures = 0;
  while (!signal.aborted) {
    if (!network.current()) {
      await pause(OFFLINE_LOOK_MS, signal, network);
      continue;
    }
    const line = new AbortController();
    const leave = network.subscribe((isOnline) => !isOnline && line.abort());
    const open = AbortSignal.any([signal, line.signal]);
    try {
      const stream = await untilAborted(
        session.withSession((token) => client.openCalendarFeedStream(token, serverVaultId, open)),
        open,
      );
      for await (const event of stream) {
        if (open.aborted) break;
        if ("policyVersion" in event) listener.onPolicy(event.policyVersion);
        else if (listener.onHighWater(event.highWaterVersion)) failures = 0;
      }
    } catch (error) {
      // A line closed by the run's end or a lost network isn't reported as broken.
      if (!open.aborted) {
        console.warn("calendar invalidation stream closed", toCalendarReplicaError(error).code);
        listener.onBroken();
      }
    } finally {
      leave();
      line.abort();
    }
    failures += 1;
    await pause(retryDelay(failures, LONGEST_STREAM_RETRY_MS, random), signal, network);
  }
}
