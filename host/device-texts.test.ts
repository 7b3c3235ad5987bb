import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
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
  await texts.settled();
  expect((await readdir(path.join(folder, "texts"))).filter((file) => !file.startsWith("spare-"))).toHaveLength(2);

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

it("keeps what was typed last on a disk without any room, again and again, and nothing else", async () => {
  const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-texts-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  let isFull = false;
  const texts = new DeviceTexts(folder, async (...args) => {
    if (isFull) throw Object.assign(new Error("No room"), { code: "ENOSPC" });
    await writeFile(...args);
  });
  await texts.write("quimbel:workspace", "old");
  await texts.settled();
  isFull = true;
  const name = "quimbel:last-words:vault";
  for (const typed of ["one", "two", "three", "four"]) {
    await texts.write(name, JSON.stringify([typed]));
    expect(JSON.parse((await texts.read(name))!)).toEqual([typed]);
  }
  await expect(texts.write("quimbel:workspace", "new")).rejects.toThrow("No room");
  expect([await texts.read("quimbel:workspace"), (await texts.names()).length]).toEqual(["old", 2]);
  await texts.settled();
});
