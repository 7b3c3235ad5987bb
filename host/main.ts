import path from "node:path";
import { startDesktop } from "./platform/desktop";
import { userDataFolder } from "./user-data-folder";
import { windowOptions } from "./window-state";

// The browser takes longest, and starts while the rest of the host is still being read.
const userData = userDataFolder();
const desktop = startDesktop({
  userData,
  bridgeScript: path.join(import.meta.dirname, "window-bridge.js"),
  env: process.env,
  firstWindow: windowOptions(userData),
});
// The application tells what went wrong.
desktop.catch(() => {});
void import("./application").then(({ startApplication }) => startApplication(desktop));
