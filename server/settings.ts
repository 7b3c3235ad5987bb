import os from "node:os";
import path from "node:path";
import { outsideAddress } from "../shared/stand-in";
import { type CalendarProviderSettings, readProviderSettings } from "./calendar/provider-settings";

export interface Settings {
  /** Holds everything that the server keeps. */
  readonly folder: string;
  readonly host: string;
  readonly port: number;
  /** Where people reach the server, without a slash at its end. Null for this computer alone. */
  readonly address: string | null;
  /** The program that takes e-mails; without one they lie in the folder. */
  readonly sendmail: string | null;
  readonly mailFrom: string;
  readonly hasWaitlist: boolean;
  readonly proxies: readonly string[];
  readonly calendarProviders: CalendarProviderSettings;
}

export class SettingsError extends Error {
  override readonly name = "SettingsError";
}

export function readSettings(env: NodeJS.ProcessEnv, home: string = os.homedir()): Settings {
  const get = (name: string) => env[`QUIMBEL_SERVER_${name}`]?.trim() || null;
  const port = Number(get("PORT") ?? 4700);
  if (!Number.isInteger(port) || port < 0 || port > 65_535) {
    throw new SettingsError("QUIMBEL_SERVER_PORT is no port.");
  }
  const address = get("ADDRESS")?.replace(/\/+$/, "") ?? null;
  if (address !== null && (!/^https?:/.test(address) || !URL.canParse(address))) {
    throw new SettingsError("QUIMBEL_SERVER_ADDRESS must begin with https:// or http://.");
  }
  // One local server may stand in for the web.
  const standIn = env["QUIMBEL_STAND_IN"]?.trim() || null;
  return {
    folder: path.resolve(get("FOLDER") ?? path.join(home, "quimbel-server")),
    host: get("HOST") ?? "127.0.0.1",
    port,
    address,
    sendmail: get("SENDMAIL"),
    mailFrom: get("MAIL_FROM") ?? `quimbel@${address === null ? "localhost" : new URL(address).hostname}`,
    hasWaitlist: get("WAITLIST") === "1",
    proxies: (get("PROXIES") ?? "").split(/[\s,]+/).filter((proxy) => proxy !== ""),
    calendarProviders: readProviderSettings(get, (address) => outsideAddress(address, standIn)),
  };
}
