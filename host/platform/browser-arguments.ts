import { BROWSER_HOST, BROWSER_ORIGIN } from "./origin";
import { ENTRY_PATH } from "./page-server";
import type { WindowOptions } from "./ports";

/** Makes a browser the window of one application: its page, its profile, none of the browser's own business. */
export function browserArguments(
  port: number,
  profile: string,
  options: WindowOptions,
  env: NodeJS.ProcessEnv,
): string[] {
  const { bounds, defaultSize } = options;
  const { width, height } = bounds ?? defaultSize;
  return [
    `--app=${BROWSER_ORIGIN}${ENTRY_PATH}`,
    `--user-data-dir=${profile}`,
    `--host-resolver-rules=MAP ${BROWSER_HOST}:80 127.0.0.1:${port}`,
    // Without it a bar in the window warns of the resolver rule.
    "--test-type",
    "--no-first-run",
    "--no-default-browser-check",
    "--disable-quic",
    "--disable-background-networking",
    "--disable-component-update",
    "--disable-sync",
    "--hide-crash-restore-bubble",
    // With the second one a kitchen timer in a hidden window would be up to a minute late. With the third a calendar
    // provider's page could cut the window that opened it off from the end of the sign-in.
    "--disable-features=HttpsUpgrades,IntensiveWakeUpThrottling,CrossOriginOpenerPolicy",
    // Otherwise frames that are cut off share one process, and one of them that hangs holds up all others. With the
    // second one none of them takes the focus by itself, and with it the words that somebody types into a note.
    "--enable-features=IsolateSandboxedIframes:grouping/per-document,BlockingFocusWithoutUserActivation",
    // The memory is cleared before it has doubled: during the first sync of a large vault that would hold up the window.
    "--js-flags=--heap-growing-percent=50",
    // A timer's alarm must sound in a window that nobody has touched yet.
    "--autoplay-policy=no-user-gesture-required",
    `--window-size=${width},${height}`,
    ...(bounds ? [`--window-position=${bounds.x},${bounds.y}`] : []),
    // The browser's sandbox refuses to work for the system's administrator.
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ...(env["QUIMBEL_HEADLESS"] ? ["--headless=new"] : []),
    ...(env["QUIMBEL_TEST_PORT"] ? ["--remote-debugging-port=0"] : []),
  ];
}
