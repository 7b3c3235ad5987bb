import { appendFileSync, existsSync, mkdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";

export const MAX_LOG_BYTES = 2 * 1024 * 1024;
export const ROTATED_LOG_COUNT = 3;

const EVENT_NAME = /^[a-z][a-z0-9_-]{0,63}$/;

/**
 * The host's diagnostic log. It takes fixed event names only, so that no path, text or other trace of the
 * user's data gets into it, and it never gets in the way: what it can't write is lost.
 */
export interface FileLogger {
  readonly directory: string;
  readonly file: string;
  info(event: string): void;
  warn(event: string): void;
  error(event: string): void;
}

export function createFileLogger(userDataDirectory: string): FileLogger {
  const directory = path.join(userDataDirectory, "logs");
  const file = path.join(directory, "main.log");
  attempt(() => {
    mkdirSync(directory, { recursive: true });
    rotateWhenFull(file);
    if (!existsSync(file)) writeFileSync(file, "", { mode: 0o600 });
  });
  const writer = (level: string) => (event: string) =>
    attempt(() => {
      rotateWhenFull(file);
      appendFileSync(file, `${new Date().toISOString()} ${level} ${safeEventName(event)}\n`, { mode: 0o600 });
    });
  return Object.freeze({ directory, file, info: writer("info"), warn: writer("warn"), error: writer("error") });
}

export function safeEventName(event: string): string {
  return EVENT_NAME.test(event) ? event : "invalid_log_event";
}

function rotateWhenFull(file: string): void {
  if (!existsSync(file) || statSync(file).size < MAX_LOG_BYTES) return;
  for (let number = ROTATED_LOG_COUNT; number >= 1; number--) {
    const newer = number === 1 ? file : `${file}.${number - 1}`;
    if (existsSync(newer)) renameSync(newer, `${file}.${number}`);
  }
}

function attempt(work: () => void): void {
  try {
    work();
  } catch {
    // An error's text could carry the user's data, so it isn't reported anywhere else either.
  }
}
