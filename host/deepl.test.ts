import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from "vitest";
import { type StandIn, startStandIn } from "../dev/ai-provider/server";
import { DEEPL_IPC } from "../shared/bridge/channels";
import { registerDeepLIpc } from "./deepl";
import { ChannelRegistry } from "./platform/channels";
import type { ChannelEvent } from "./platform/ports";

let web: StandIn;
beforeAll(async () => {
  web = await startStandIn();
});
afterAll(() => web.close());

it("takes the window's translations to DeepL, and nothing else anywhere", async () => {
  const channels = new ChannelRegistry();
  const trusted = {} as ChannelEvent;
  registerDeepLIpc({ channels, isTrustedSender: (event) => event === trusted, standIn: web.origin });
  const body = "text=dom&source_lang=PL&target_lang=EN-US";
  const request = { operation: "translate", apiKey: "free:fx", body };
  expect(await channels.call(trusted, DEEPL_IPC, [request])).toMatchObject({
    ok: true,
    data: '{"translations":[{"text":"house"}]}',
  });
  expect(web.requests[0]?.url).toBe("https://api-free.deepl.com/v2/translate");

  await expect(channels.call({} as ChannelEvent, DEEPL_IPC, [request])).rejects.toThrow("Untrusted");
  for (const odd of [{ ...request, operation: "usage" }, { ...request, apiKey: 1 }, "translate"]) {
    await expect(channels.call(trusted, DEEPL_IPC, [odd])).rejects.toThrow("Unexpected translation request.");
  }
  expect(web.requests).toHaveLength(1);
});

it("takes the way over the system's proxy", async () => {
  const asked: unknown[] = [];
  const proxy = createServer().on("connect", ({ url }, client) => {
    asked.push(url);
    client.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  });
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    proxy.close();
  });
  vi.stubEnv("https_proxy", `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  for (const name of ["no_proxy", "NO_PROXY"]) vi.stubEnv(name, "");
  const channels = new ChannelRegistry();
  registerDeepLIpc({ channels, isTrustedSender: () => true, standIn: null });
  const translating = channels.call({} as ChannelEvent, DEEPL_IPC, [{ operation: "translate", apiKey: "a" }]);
  await expect(translating).rejects.toThrow("The proxy 127.0.0.1 answered with HTTP 403.");
  expect(asked).toEqual(["api.deepl.com:443"]);
});
