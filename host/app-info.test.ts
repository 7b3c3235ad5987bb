/*
 * Calls the app-info channel as a trusted and as an untrusted sender, and checks the answer and
 * both errors.
 */
import { expect, it } from "vitest";
import { APP_INFO_IPC } from "../shared/bridge/channels";
import { registerAppInfoIpc } from "./app-info";
import { ChannelRegistry } from "./platform/channels";
import type { ChannelEvent } from "./platform/ports";

it("tells the version and the system to the window's own page, and nobody else", async () => {
  const channels = new ChannelRegistry();
  const info = { version: "1.2.3", platform: "linux" };
  const trusted = { frame: { url: "app://quimbel/", isTopLevel: true } } as ChannelEvent;
  const options = { channels, isTrustedSender: (event: ChannelEvent) => event === trusted, getInfo: () => info };
  registerAppInfoIpc(options);
  // Registering again must work, as the old handler is removed first.
  registerAppInfoIpc(options);
  expect(await channels.call(trusted, APP_INFO_IPC, [])).toEqual(info);
  await expect(channels.call(trusted, APP_INFO_IPC, [1])).rejects.toThrow("Unexpected app-info arguments.");
  // The copy has the same content but is another object, so it isn't trusted. Its wrong argument
  // shows that the sender is checked before the arguments.
  await expect(channels.call({ ...trusted }, APP_INFO_IPC, [1])).rejects.toThrow("Untrusted app-info request.");
});
