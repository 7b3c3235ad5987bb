/*
 * Checks the bridge between window and model manager with a real ChannelRegistry and fakes for the
 * manager and the window. Requests go in through call or channels.call, and their answers or
 * rejections come back from the fake manager. Events go the other way, from push through the
 * subscribed listener to window.send. Each test calls register anew, so mocks and listeners aren't
 * shared.
 */
import { expect, it, vi } from "vitest";
import type { LocalModelManagerPort, ModelManagerEvent } from "../../shared/ai/local/ports";
import { LOCAL_MODELS_IPC } from "../../shared/bridge/channels";
import { ChannelRegistry } from "../platform/channels";
import type { ChannelEvent } from "../platform/ports";
import { registerLocalModelsIpc } from "./local-model-ipc";
import { ModelManagerError } from "./model-manager-error";

function register() {
  const channels = new ChannelRegistry();
  // Trust is decided by identity, so another empty object counts as a stranger.
  const trusted = {} as ChannelEvent;
  const listeners = new Set<(event: ModelManagerEvent) => void>();
  const manager = {
    install: vi.fn(async () => {}),
    verify: vi.fn(async () => {
      throw new ModelManagerError("not-installed");
    }),
    remove: vi.fn(async () => {
      // The path stands for what must not get through: the caller is to see "internal" instead.
      throw new Error("EACCES /home/someone/models");
    }),
    subscribe: (listener: (event: ModelManagerEvent) => void) => {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const window = { id: 1, send: vi.fn(), isDestroyed: vi.fn(() => false) };
  const { dispose } = registerLocalModelsIpc({
    channels,
    manager: manager as Partial<LocalModelManagerPort> as LocalModelManagerPort,
    window,
    isTrustedSender: (event) => event === trusted,
  });
  const call = (name: keyof typeof LOCAL_MODELS_IPC, ...args: unknown[]) =>
    channels.call(trusted, LOCAL_MODELS_IPC[name], args);
  const push = (event: ModelManagerEvent) => {
    for (const listener of listeners) listener(event);
  };
  return { channels, manager, window, dispose, call, push };
}

it("tells the window codes, and nothing of the user's folders", async () => {
  const { call, channels, manager } = register();
  await expect(call("verify", "a")).rejects.toThrow(/^not-installed$/);
  await expect(call("remove", "a")).rejects.toThrow(/^internal$/);
  // The fake remove would have ended as "internal", so a TypeError shows that the id was refused
  // before the manager was asked.
  await expect(call("remove", "../a")).rejects.toThrow(TypeError);
  await expect(channels.call({} as ChannelEvent, LOCAL_MODELS_IPC.install, ["a"])).rejects.toThrow("Untrusted sender.");
  expect(manager.install).not.toHaveBeenCalled();
});

it("lets the interface decide nothing but the way of the download", async () => {
  const { call, manager } = register();
  // No options, options that are no object, and the string "true" all have to end as wifiOnly
  // false.
  for (const options of [undefined, "x", { wifiOnly: "true", allowNoFit: true, licenceConfirmed: true }]) {
    await call("install", "a", options);
    expect(manager.install).toHaveBeenLastCalledWith("a", { wifiOnly: false });
  }
});

it("pushes events as long as there is a window", () => {
  const { push, window, dispose } = register();
  push({ type: "installed-changed" });
  window.isDestroyed.mockReturnValue(true);
  push({ type: "installed-changed" });
  window.isDestroyed.mockReturnValue(false);
  dispose();
  dispose();
  push({ type: "installed-changed" });
  // Of three pushes only the first counts: the second meets a destroyed window, the third comes
  // after dispose.
  expect(window.send).toHaveBeenCalledTimes(1);
});
