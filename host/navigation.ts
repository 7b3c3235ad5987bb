import { PRODUCT_WEB_ORIGIN, VIDEO_EMBED_ORIGINS } from "./build-settings";
import { decideNavigation, isAllowedCalendarOAuthNavigation, type LocalServers } from "./navigation-rules";
import type { AppWindow, RequestHeaders, Shell } from "./platform/ports";

/** Keeps the window on the application's pages and hands everything else to the system, or to nobody. */
export function configureNavigation(window: AppWindow, shell: Shell, local: LocalServers): void {
  window.setNavigationPolicy({
    mayNavigate(url) {
      if (decideNavigation(url) === "internal") return true;
      openExternal(url, shell);
      return false;
    },
    mayOpenPopup(url, frameName) {
      const decision = decideNavigation(url, frameName, local);
      if (decision === "calendar-oauth-popup") return true;
      // The application is one page. To go to an address of its own would only start it anew.
      if (decision !== "internal") openExternal(url, shell);
      return false;
    },
    mayPopupNavigate: (url) => isAllowedCalendarOAuthNavigation(url, local),
    popupAskedForWindow: (url) => openExternal(url, shell),
  });
}

/** Hands an address to the system's browser or mail program, and ignores what isn't meant for them. */
export function openExternal(url: string, shell: Shell): void {
  // Without such a program there is nothing to do and nobody to tell.
  if (decideNavigation(url) === "external") shell.openExternal(url).catch(() => {});
}

/**
 * The video platform plays an embedded video only for a page on the web, so its players are told that the
 * product's website shows them.
 */
export function registerYouTubeEmbedReferer(headers: RequestHeaders): void {
  const patterns = VIDEO_EMBED_ORIGINS.map((origin) => `${origin}/embed/*`);
  headers.set(patterns, "Referer", `${PRODUCT_WEB_ORIGIN}/`);
}
