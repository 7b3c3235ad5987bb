import { mkdtemp, readdir, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { DEVICE_TEXTS_IPC } from "../shared/bridge/channels";
import { DeviceTexts, registerDeviceTextsIpc } from "./device-texts";
import type { ChannelHandler } from "./platform/ports";

it("keeps texts by any name in its folder alone, and nothing of those that were handed over", async () => {
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-texts-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const texts = new DeviceTexts(path.join(folder, "texts"));
  expect([await texts.names(), await texts.read("a"), await texts.take("a")]).toEqual([[], null, null]);
  const names = ["quimbel:workspace:desktop:1", "../a/b*?", "ü"];
  for (const name of names) await texts.write(name, `text of ${name}`);
  expect((await texts.names()).toSorted()).toEqual(names.toSorted());
  expect(await readdir(folder)).toEqual(["texts"]);
  await Promise.all([texts.write("ü", "1"), texts.write("ü", "2")]);
  expect([await texts.take("ü"), await texts.read("ü")]).toEqual(["2", null]);
  expect(await readdir(path.join(folder, "texts"))).toHaveLength(2);

  const handlers = new Map<string, ChannelHandler>();
  const channels = {
    removeHandler() {},
    handle: (channel: string, handler: ChannelHandler) => handlers.set(channel, handler),
  };
  registerDeviceTextsIpc({ channels, isTrustedSender: () => true, texts } as never);
  const read = async (name: unknown) => handlers.get(DEVICE_TEXTS_IPC.read)!({} as never, name);
  expect(await read(names[0])).toBe(`text of ${names[0]}`);
  for (const name of ["..", "", 1]) await expect(read(name)).rejects.toThrow("Unexpected name");
});
