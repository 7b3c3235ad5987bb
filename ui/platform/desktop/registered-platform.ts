import type { QuimbelNative } from "../../../shared/bridge/objects";
import type { DesktopVaultPlatform } from "./desktop-vault-platform";

/** What the interface has of the desktop that it runs on. */
export interface DesktopPlatform {
  readonly appInfo: QuimbelNative["appInfo"];
  readonly updates: QuimbelNative["updates"];
  readonly vault: DesktopVaultPlatform;
  /** Appends the settings of updates to `container`. */
  renderUpdatesSection(container: HTMLElement): Promise<{ destroy(): void }>;
}

let registered: DesktopPlatform | null = null;

export function registerDesktopPlatform(platform: DesktopPlatform): void {
  registered = platform;
}

/** `null` in other builds, and before the desktop has started. */
export function getDesktopPlatform(): DesktopPlatform | null {
  return registered;
}
