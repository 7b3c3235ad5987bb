import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { registerAppProtocol } from "../../host/application-scheme";
import { APP_URL } from "../../host/navigation-rules";
import type { SchemeHandler } from "../../host/platform/ports";

/** Serves the built interface with the headers that the desktop's window gets. Notes and frames rely on them. */
export async function serveInterface(bundleFolder: string, port = 0) {
  let answer: SchemeHandler | undefined;
  registerAppProtocol({ handle: (handler) => (answer = handler) }, bundleFolder, null);
  const server = createServer(async ({ url = "/", method = "GET" }, reply) => {
    const response = await answer!({ url: APP_URL + url.slice(1), method });
    reply.writeHead(response.status, Object.fromEntries(response.headers));
    reply.end(Buffer.from(await response.arrayBuffer()));
  });
  // Browsers give the folders of a disk to pages of this computer without a certificate, and to no other.
  server.listen(port, "127.0.0.1");
  await once(server, "listening");
  return {
    address: `http://localhost:${(server.address() as AddressInfo).port}/`,
    close: () => server.close().closeAllConnections(),
  };
}
