import { OPEN_LINK_IPC } from "../shared/bridge/channels";
import { isPermanentlyBlockedScheme, readOpeningScheme } from "../shared/links/link-schemes";
import type { ChannelEvent, HostChannels, Shell } from "./platform/ports";

export interface OpenLinkOptions {
  readonly channels: HostChannels;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly shell: Pick<Shell, "openExternal">;
}

/**
 * Hands a link to the program that its scheme belongs to. The interface has asked the person by then; what is
 * never allowed is refused here too.
 */
export function registerOpenLinkIpc({ channels, isTrustedSender, shell }: OpenLinkOptions): void {
  channels.removeHandler(OPEN_LINK_IPC);
  channels.handle(OPEN_LINK_IPC, async (event, link, ...others) => {
    if (!isTrustedSender(event)) throw new Error("Untrusted request to open a link.");
    if (typeof link !== "string" || others.length > 0) throw new TypeError("Unexpected arguments for opening a link.");
    const scheme = readOpeningScheme(link);
    if (!scheme || isPermanentlyBlockedScheme(scheme)) throw new Error("Links of this kind are never opened.");
    await shell.openExternal(new URL(link).href);
  });
}
