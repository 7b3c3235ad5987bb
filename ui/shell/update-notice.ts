import { showToast } from "../kit/toast";
import { checkBuildVersion } from "./build-version";
import { reloadWindow } from "./reload-window";

/** Which build runs; the bundler writes it here and into `build-version.json`. */
declare const __QUIMBEL_BUILD__: string;

let isShown = false;

/**
 * Parts of the interface are loaded when somebody first needs them. After an update they are no longer on the disk,
 * and only a new start of the window finds the new ones: this says so, where a missing part has that reason.
 */
export async function tellOfUpdate(): Promise<void> {
  const running = typeof __QUIMBEL_BUILD__ === "string" ? __QUIMBEL_BUILD__ : "";
  const { kind } = await checkBuildVersion(running);
  if (kind !== "stale" || isShown) return;
  isShown = true;
  showToast({
    message: "Quimbel was updated. Reload the window to go on with the new version.",
    action: { label: "Reload", onClick: () => void reloadWindow() },
    duration: 0,
    onDismiss: () => {
      isShown = false;
    },
  });
}
