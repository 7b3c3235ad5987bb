import type { RequestListener } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { connect } from "node:tls";
import { onTestFinished } from "vitest";
import type { ConnectionPorts } from "./verified-connection";

/** Made for the tests alone: it names api.example.com, and nobody trusts it. */
export const TEST_CERTIFICATE = `-----BEGIN CERTIFICATE-----
MIIBXjCCAQOgAwIBAgIBATAKBggqhkjOPQQDAjAPMQ0wCwYDVQQDDARUZXN0MCAX
DTIwMDEwMTAwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAPMQ0wCwYDVQQDDARUZXN0
MFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEGb0uqvdv0X3sgv0diWswwvieMZUt
Jvje29yWNPSsEI4XZH8WPF1sM6m3FguIIDCiqHF+I7Lbag8nq89aRWA71qNOMEww
DwYDVR0TAQH/BAUwAwEB/zAaBgNVHREEEzARgg9hcGkuZXhhbXBsZS5jb20wHQYD
VR0OBBYEFK664N7D0U5YeTgyDgLGlM/89KDQMAoGCCqGSM49BAMCA0kAMEYCIQC4
M6UCO3cZhLMUdybJeWhK3FjQXc6HQTTL/zqm8pa2kAIhAP+j2UiRxmz5K1ubWX1N
p7MWmUISIGl96QD3YrqjNwYm
-----END CERTIFICATE-----`;
const KEY = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgVyldPvI9CsNaIuFh
GNnr1UqMPKNOXnnNWcV5SbAjHMChRANCAAQZvS6q92/RfeyC/R2JazDC+J4xlS0m
+N7b3JY09KwQjhdkfxY8XWwzqbcWC4ggMKKocX4jsttqDyerz1pFYDvW
-----END PRIVATE KEY-----`;

/** A server on this machine, and the ports by which a transport takes it for one of the internet. */
export async function startTestServer(answer: RequestListener, addresses: readonly string[] = ["93.184.0.1"]) {
  const server = createServer({ key: KEY, cert: TEST_CERTIFICATE }, answer);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const dialled: string[] = [];
  const ports: ConnectionPorts = {
    trustedCa: TEST_CERTIFICATE,
    resolveHost: async () => addresses.map((address) => ({ address, family: 4 })),
    dial(options) {
      const { host = "" } = options;
      dialled.push(`${host}:${options.port}`);
      // Nobody listens at the first port, as if the address were out of reach.
      const socket = connect({ ...options, host: "127.0.0.1", port: host.endsWith(".0") ? 1 : port });
      return Object.defineProperty(socket, "remoteAddress", { value: host.replace("8.8.8.8", "9.9.9.9") });
    },
  };
  return { port, ports, dialled };
}
