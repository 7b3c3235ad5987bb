import { expect, it, vi } from "vitest";
import { OPEN_LINK_IPC } from "../shared/bridge/channels";
import { registerOpenLinkIpc } from "./open-link";
import { ChannelRegistry } from "./platform/channels";
import type { ChannelEvent } from "./platform/ports";

it("opens links to other programs for the window's own page, and never those that could run code", async () => {
  const channels = new ChannelRegistry();
  const trusted = { frame: { url: "app://quimbel/", isTopLevel: true } } as ChannelEvent;
  const openExternal = vi.fn(async () => {});
  registerOpenLinkIpc({ channels, isTrustedSender: (event) => event === trusted, shell: { openExternal } });
  // The space arrives as "%20" because the handler passes on the parsed address, not the text.
  await channels.call(trusted, OPEN_LINK_IPC, ["zotero://select/items/1 2"]);
  expect(openExternal).toHaveBeenCalledExactlyOnceWith("zotero://select/items/1%202");
  for (const link of ["file:///etc/passwd", "JavaScript:alert(1)", "ms-msdt:x", "--help", "C:\\Windows", ""]) {
    await expect(channels.call(trusted, OPEN_LINK_IPC, [link]), link).rejects.toThrow("never opened");
  }
  // The copy has the same content but is another object, so the sender check by identity refuses
  // it.
  await expect(channels.call({ ...trusted }, OPEN_LINK_IPC, ["zotero://x"])).rejects.toThrow("Untrusted");
  // Still once: each refusal came before the shell was reached.
  expect(openExternal).toHaveBeenCalledOnce();
});
