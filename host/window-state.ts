import { readFileSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Rectangle, WindowOptions } from "./platform/ports";

const MINIMUM_WINDOW_SIZE = { width: 720, height: 520 };
const MAXIMUM_SIDE = 16_384;
/** How much of the window must lie on a screen for the user to be able to reach it. */
const VISIBLE_SIDE = 80;

/** Where the application's own folder keeps the place of its window. */
export function windowStateFile(userData: string): string {
  return path.join(userData, "window-state.json");
}

export function windowOptions(userData: string): WindowOptions {
  return {
    bounds: loadWindowBounds(windowStateFile(userData)),
    defaultSize: { width: 1280, height: 800 },
    minimumSize: MINIMUM_WINDOW_SIZE,
    isVisible: isBoundsVisible,
  };
}

export function parseWindowBounds(value: unknown): Rectangle | null {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return null;
  const { x, y, width, height } = value as Record<string, unknown>;
  if (!isWhole(x) || !isWhole(y) || !isWhole(width) || !isWhole(height)) return null;
  const fits =
    width >= MINIMUM_WINDOW_SIZE.width &&
    width <= MAXIMUM_SIDE &&
    height >= MINIMUM_WINDOW_SIZE.height &&
    height <= MAXIMUM_SIDE;
  return fits ? { x, y, width, height } : null;
}

/** The saved bounds, or `null` when there are none that can be used. */
export function loadWindowBounds(file: string): Rectangle | null {
  try {
    return parseWindowBounds(JSON.parse(readFileSync(file, "utf8")));
  } catch {
    return null;
  }
}

/** A failure is ignored: a window must be able to close on a full disk. */
export function saveWindowBounds(file: string, bounds: Rectangle): void {
  const valid = parseWindowBounds(bounds);
  if (!valid) return;
  try {
    writeFileSync(`${file}.tmp`, `${JSON.stringify(valid)}\n`, { mode: 0o600 });
    renameSync(`${file}.tmp`, file);
  } catch {}
}

/** Whether enough of the window lies on one of the work areas. */
export function isBoundsVisible(bounds: Rectangle, displays: readonly Rectangle[]): boolean {
  return displays.some((display) => {
    const right = Math.min(bounds.x + bounds.width, display.x + display.width);
    const bottom = Math.min(bounds.y + bounds.height, display.y + display.height);
    return (
      right - Math.max(bounds.x, display.x) >= VISIBLE_SIDE && bottom - Math.max(bounds.y, display.y) >= VISIBLE_SIDE
    );
  });
}

function isWhole(value: unknown): value is number {
  return Number.isSafeInteger(value);
}
