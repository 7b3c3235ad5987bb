import { randomInt } from "node:crypto";
import { UPDATE_IPC } from "../shared/bridge/channels";
import type { AppWindow, ChannelEvent, HostChannels } from "./platform/ports";

/** How long the interface may take to save everything. */
const PATIENCE_MS = 15_000;

export interface PrepareOptions {
  readonly channels: HostChannels;
  readonly window: AppWindow;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly patienceMs?: number;
}

/** Lets the interface save everything before its page goes away; `false` when it could not. */
export function prepareToQuit(options: PrepareOptions): Promise<boolean> {
  const { channels, window, isTrustedSender, patienceMs = PATIENCE_MS } = options;
  // A page that hasn't started yet, or failed to, has nothing to save.
  if (!window.hears(UPDATE_IPC.prepareToQuit)) return Promise.resolve(true);
  const request = randomInt(2 ** 47);
  return new Promise((resolve) => {
    const settle = (saved: boolean) => {
      clearTimeout(late);
      off();
      offClosed();
      resolve(saved);
    };
    const late = setTimeout(() => settle(false), patienceMs);
    const off = channels.on(UPDATE_IPC.preparedToQuit, (event, id, answer) => {
      if (isTrustedSender(event) && id === request) settle((answer as { ok?: unknown } | null)?.ok === true);
    });
    const offClosed = window.on("closed", () => settle(false));
    window.contents.send(UPDATE_IPC.prepareToQuit, request, Date.now() + patienceMs);
  });
}
