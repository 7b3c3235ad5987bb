import { readServerAddress } from "../../../shared/account/server-address";
import { getDesktopAppInfo } from "../../platform/desktop/desktop-platform";
import { ACCOUNT_SERVER_KEY, type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";

/** The address of the account server; empty while none is set. */
export function getDefaultServerUrl(store: DeviceStore = localStorage): string {
  return getGivenServer() ?? readServerAddress(readDeviceKey(store, ACCOUNT_SERVER_KEY) ?? "") ?? "";
}

/** The address that whoever started the application has given. Nobody can change it in the window. */
export function getGivenServer(): string | null {
  return getDesktopAppInfo()?.accountServer ?? null;
}

export type ServerChoice = "chosen" | "no-address" | "not-encrypted";

/** Sets the server by what somebody typed. The host's name alone is enough. */
export function chooseServer(text: string, store: DeviceStore = localStorage): ServerChoice {
  const typed = text.trim();
  const isWhole = /^[a-z]+:\/\//i.test(typed);
  // The window reaches this computer only if it knew of that when it was opened.
  const isHere = !isWhole && readServerAddress(`http://${typed}`) !== null;
  if (isHere || /^http:/i.test(typed)) return "not-encrypted";
  const address = readServerAddress(isWhole ? typed : `https://${typed}`);
  if (address === null) return "no-address";
  writeDeviceKey(store, ACCOUNT_SERVER_KEY, address);
  return "chosen";
}
