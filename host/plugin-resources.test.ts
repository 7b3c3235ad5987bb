import { expect, it } from "vitest";
import { PLUGIN_RESOURCES_IPC } from "../shared/bridge/channels";
import { registerAppProtocol } from "./application-scheme";
import { ChannelRegistry } from "./platform/channels";
import type { ChannelEvent, SchemeHandler } from "./platform/ports";
import { PluginResources, registerPluginResourcesIpc } from "./plugin-resources";

it("serves what the window's own page hands in, until it is withdrawn", async () => {
  const resources = new PluginResources();
  const channels = new ChannelRegistry();
  const trusted = { frame: { url: "app://quimbel/", isTopLevel: true } } as ChannelEvent;
  registerPluginResourcesIpc({ channels, isTrustedSender: (event) => event === trusted, resources });
  let handler!: SchemeHandler;
  const served = { path: "/plugin-resources/", answer: (address: string) => resources.answer(address) };
  registerAppProtocol({ handle: (given) => (handler = given) }, "/nowhere", null, { served });
  const get = (address: unknown) => handler({ method: "GET", url: `app://quimbel${address}` });
  const serve = (resource: unknown, event = trusted) => channels.call(event, PLUGIN_RESOURCES_IPC.serve, [resource]);

  const bytes = new TextEncoder().encode("<svg/>");
  const logo = { name: "logo.svg", mediaType: "image/svg+xml", bytes };
  const address = await serve(logo);
  expect(address).toMatch(/^\/plugin-resources\/[0-9a-f-]{36}\/logo\.svg$/);
  expect(await serve(logo)).not.toBe(address);
  const response = await get(address);
  expect([response.status, await response.text()]).toEqual([200, "<svg/>"]);
  expect(response.headers.get("Content-Security-Policy")).toBe("sandbox");
  await channels.call(trusted, PLUGIN_RESOURCES_IPC.withdraw, [address]);
  expect([(await get(address)).status, (await get("/plugin-resources/../index.html")).status]).toEqual([404, 404]);

  await expect(serve(logo, { ...trusted })).rejects.toThrow("Untrusted");
  for (const wrong of [
    { ...logo, name: "../a" },
    { ...logo, mediaType: "text/html\r\nX: 1" },
    { ...logo, bytes: "a" },
    null,
  ]) {
    await expect(serve(wrong)).rejects.toThrow("Unexpected file");
  }
  await expect(serve({ ...logo, bytes: new Uint8Array(33 * 1024 * 1024) })).rejects.toThrow("too much memory");
});
