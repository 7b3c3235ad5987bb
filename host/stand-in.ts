import { request } from "node:http";
import { outsideAddress } from "../shared/stand-in";
import type { NativeFetchPorts } from "./native-fetch/native-fetch";

/**
 * The local server that stands in for the web, by the setting QUIMBEL_STAND_IN (`http://127.0.0.1:<port>`). It can
 * only be on this machine, so that the setting never sends anything elsewhere.
 */
export function readStandIn(env: NodeJS.ProcessEnv): string | null {
  const chosen = env["QUIMBEL_STAND_IN"];
  if (!chosen) return null;
  if (/^http:\/\/127\.0\.0\.1:\d{1,5}$/.test(chosen)) return chosen;
  console.error("QUIMBEL_STAND_IN is ignored: it must be http://127.0.0.1:<port>.");
  return null;
}

/** Lets the guarded fetch find every host on the stand-in. */
export function standInPorts(origin: string): NativeFetchPorts {
  return {
    // Any public address will do: nothing connects to it.
    resolveHost: async () => [{ address: "1.1.1.1", family: 4 }],
    request: (url, { accept, headers: further, signal }) =>
      new Promise((resolve, reject) => {
        const outgoing = request(outsideAddress(url, origin), {
          headers: { Accept: accept, ...further },
          ...(signal && { signal }),
        });
        outgoing.on("error", reject);
        outgoing.on("response", (response) => {
          const { statusCode = 0, headers } = response;
          resolve({ statusCode, headers, body: response, discard: () => response.destroy() });
        });
        outgoing.end();
      }),
  };
}
