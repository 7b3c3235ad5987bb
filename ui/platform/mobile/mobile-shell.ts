import type { MobileFilesPlugin } from "./mobile-files";

/** What the native shell of a phone gives the interface. */
export interface QuimbelMobile {
  readonly platform: "ios" | "android";
  readonly files?: MobileFilesPlugin;
}

declare global {
  var quimbelMobile: QuimbelMobile | undefined;
}

export function getMobileShell(): QuimbelMobile | null {
  return globalThis.quimbelMobile ?? null;
}
