import type { IncomingMessage } from "node:http";

export interface RequestTarget {
  readonly path: string;
  readonly query: URLSearchParams;
}

/**
 * What a request is about. The server may lie below a path, as in `https://example.org/quimbel`, which a proxy takes
 * off or leaves. Whatever somebody sends as an address, this reads it.
 */
export function targetOf(request: IncomingMessage, basePath: string): RequestTarget {
  const [path = "", query] = (request.url ?? "").split("?", 2);
  return {
    path: path.startsWith(`${basePath}/`) ? path.slice(basePath.length) : path,
    query: new URLSearchParams(query),
  };
}
