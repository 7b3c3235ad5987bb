import type { ServerResponse } from "node:http";
import type { Caller } from "../accounts/accounts";
import type { ServerCore } from "../server-core";

/** Proxies end lines on which nothing is said for a minute. */
const SIGN_OF_LIFE_MS = 25_000;
/** Who reads nothing learns all that is new on the next line. */
const MAX_WAITING_BYTES = 256 * 1024;

/** Tells a device of its vault's calendars for as long as it listens, is signed in and has the vault. */
export function streamCalendarFeed(core: ServerCore, caller: Caller, vaultId: string, response: ServerResponse): void {
  core.vaults.own(caller.userId, vaultId);
  response.writeHead(200, {
    "Content-Type": "text/event-stream",
    "Cache-Control": "no-store",
    // Proxies that collect answers would keep the news to themselves.
    "X-Accel-Buffering": "no",
  });
  const send = (text: string) => {
    if (response.writableLength > MAX_WAITING_BYTES) response.destroy();
    else response.write(text);
  };
  const leave = core.calendars.listen(vaultId, (name, event) => {
    send(`event: ${name}\ndata: ${JSON.stringify(event)}\n\n`);
  });
  const timer = setInterval(() => {
    if (core.accounts.isSignedIn(caller) && core.vaults.has(caller.userId, vaultId)) send(": still here\n\n");
    else response.end();
  }, SIGN_OF_LIFE_MS);
  response.on("close", () => {
    leave();
    clearInterval(timer);
  });
}
