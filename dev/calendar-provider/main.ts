/*
 * Runs a local server in place of two calendar providers, then plays the demo's steps at a fixed
 * interval and prints what each returns. SIGINT ends whichever wait is running through one shared
 * signal; the server is then closed and the result is 0.
 */
import { setTimeout as pause } from "node:timers/promises";
import { parseArgs } from "node:util";
import { prepareDemo } from "./demo";
import { startCalendarStandIn } from "./server";

/** `npm run calendar-provider -- --port 4800 --every 60` */
export async function main(args: readonly string[]): Promise<number> {
  const options = { port: { type: "string", default: "4800" }, every: { type: "string", default: "60" } } as const;
  const { values } = parseArgs({ args: [...args], options });
  const standIn = await startCalendarStandIn(Number(values.port));
  const steps = prepareDemo(standIn);
  console.log(`Two providers of calendars answer at ${standIn.origin}. Start the account server with`);
  console.log(`QUIMBEL_STAND_IN=${standIn.origin}, and any text as client ids and secrets.`);
  const stopping = new AbortController();
  process.once("SIGINT", () => stopping.abort());
  // An abort rejects the pause; swallowing that lets the loop reach its own check of the signal.
  const wait = (seconds: number) => pause(seconds * 1000, undefined, { signal: stopping.signal }).catch(() => {});
  for (const step of steps) {
    await wait(Number(values.every));
    if (stopping.signal.aborted) break;
    console.log(step());
  }
  // A signal that has aborted already fires no further event, so waiting without this check would
  // never end.
  if (!stopping.signal.aborted) await new Promise((resolve) => stopping.signal.addEventListener("abort", resolve));
  await standIn.close();
  return 0;
}
