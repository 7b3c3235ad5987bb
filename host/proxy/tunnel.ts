import { request } from "node:http";
import type { Socket } from "node:net";
import type { ProxyServer } from "./proxy-settings";

/** Has a proxy connect to a host. What goes over the socket from then on is between this side and the host. */
export function openTunnel(
  { host, port, credentials }: ProxyServer,
  target: { readonly hostname: string; readonly port: number },
  signal?: AbortSignal,
): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const authority = `${target.hostname}:${target.port}`;
    const basic = credentials && `Basic ${Buffer.from(credentials).toString("base64")}`;
    const asking = request({
      ...{ host, port, method: "CONNECT", path: authority, agent: false },
      headers: { Host: authority, ...(basic && { "Proxy-Authorization": basic }) },
      ...(signal && { signal }),
    });
    asking.on("error", reject);
    asking.on("connect", ({ statusCode }, socket) => {
      if (statusCode === 200) {
        resolve(socket as Socket);
        return;
      }
      socket.destroy();
      reject(new Error(`The proxy ${host} answered with HTTP ${statusCode}.`));
    });
    asking.end();
  });
}
