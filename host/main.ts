import { readFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { APP_INFO_IPC } from "../shared/bridge/channels";
import { startDesktop } from "./platform/desktop";

const here = path.dirname(fileURLToPath(import.meta.url));
const userData = process.env["QUIMBEL_USER_DATA"] ?? path.join(os.homedir(), ".config", "quimbel");

const desktop = await startDesktop({
  userData,
  bridgeScript: path.join(here, "window-bridge.js"),
  env: process.env,
});
desktop.scheme.handle(async () => {
  const page = await readFile(path.join(here, "../app/index.html")).catch(
    () => "<!doctype html><title>Quimbel</title>",
  );
  return new Response(page, { headers: { "Content-Type": "text/html; charset=utf-8" } });
});
desktop.channels.handle(APP_INFO_IPC, () => ({ version: "0.1.0", platform: process.platform }));

const window = await desktop.createWindow({
  title: "Quimbel",
  backgroundColor: "#f7f0e3",
  bounds: null,
  defaultSize: { width: 1280, height: 800 },
  minimumSize: { width: 720, height: 520 },
  isVisible: () => true,
});
window.on("readyToShow", () => console.log("ready"));
window.on("closed", () => process.exit(0));
for (const signal of ["SIGTERM", "SIGINT"] as const) process.on(signal, () => window.requestClose());
await window.load("app://quimbel/");
