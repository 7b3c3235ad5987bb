import { Readable } from "node:stream";
import { findSystemProxy } from "../proxy/system-proxy";
import { defaultRequest, UNKNOWN_ADDRESS } from "./pinned-request";

export interface ProxiedRequest {
  readonly method: string;
  readonly headers: Readonly<Record<string, string>>;
  readonly body?: string;
  readonly redirect: "error" | "manual";
  readonly signal: AbortSignal;
}

/** The platform's `fetch`, which knows nothing of the system's proxy, for requests that bring something along. */
export async function proxiedFetch(address: string, request: ProxiedRequest): Promise<Response> {
  const url = new URL(address);
  // Only what stands in for the web isn't encrypted, and that runs on this computer.
  const proxy = url.protocol === "https:" ? await findSystemProxy(url.hostname) : null;
  if (!proxy) return fetch(address, request);
  const { method, headers, body, redirect, signal } = request;
  const answer = await defaultRequest(url, {
    address: { address: UNKNOWN_ADDRESS, family: 4, proxy },
    accept: "*/*",
    headers: { ...headers, "Accept-Encoding": "identity" },
    ...{ method, body, signal },
  });
  const { statusCode: status } = answer;
  if (redirect === "error" && status >= 300 && status < 400) {
    answer.discard();
    throw new TypeError(`${url.hostname} redirects, which it shouldn't.`);
  }
  const fields = Object.entries(answer.headers).map(([name, value]) => [name, String(value)] as [string, string]);
  return new Response(Readable.toWeb(Readable.from(answer.body)) as ReadableStream, { status, headers: fields });
}
