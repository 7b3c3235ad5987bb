import { CALENDAR_PROVIDERS, calendarOAuthCallbackPath } from "../shared/calendar/constants";
import { SIGN_IN_HOSTS } from "./build-settings";

export const APP_SCHEME = "app";
const APP_HOST = "quimbel";
export const APP_URL = `${APP_SCHEME}://${APP_HOST}/`;

/** The frame name under which the interface opens a calendar provider's sign-in page. */
export const CALENDAR_OAUTH_FRAME_NAME = "quimbel-calendar-oauth";
const CALENDAR_CALLBACK_PATHS = CALENDAR_PROVIDERS.map(calendarOAuthCallbackPath);

/** What somebody who starts the application has on this very computer. */
export interface LocalServers {
  /** Stands in for the web. */
  readonly standIn?: string | null;
  readonly accountServer?: string | null;
}

export type NavigationClass =
  /** One of the application's own pages. */
  | "internal"
  /** A sign-in page that may open in a restricted window of its own. */
  | "calendar-oauth-popup"
  /** For the system's browser or mail program. */
  | "external"
  | "blocked";

export function decideNavigation(targetUrl: string, frameName = "", local: LocalServers = {}): NavigationClass {
  if (isTrustedAppUrl(targetUrl)) return "internal";
  const url = parse(targetUrl);
  if (!url || url.username || url.password) return "blocked";
  if (frameName === CALENDAR_OAUTH_FRAME_NAME && isSignInPage(url, local)) return "calendar-oauth-popup";
  return ["https:", "http:", "mailto:"].includes(url.protocol) ? "external" : "blocked";
}

/**
 * Whether an open sign-in window may go to an address: the providers' pages and the way back from them. They send people
 * back to no other servers than those that are registered with them, and which one that is, people choose themselves.
 */
export function isAllowedCalendarOAuthNavigation(targetUrl: string, local: LocalServers = {}): boolean {
  const url = parse(targetUrl);
  if (!url || url.username || url.password) return false;
  if (isSignInPage(url, local)) return true;
  const isServer =
    url.protocol === "https:" || (local.accountServer != null && url.origin === parse(local.accountServer)?.origin);
  return isServer && CALENDAR_CALLBACK_PATHS.some((path) => url.pathname.endsWith(path));
}

function isSignInPage({ protocol, host, origin, pathname }: URL, { standIn }: LocalServers): boolean {
  if (standIn != null && origin === standIn) return SIGN_IN_HOSTS.has(pathname.split("/")[1] ?? "");
  return protocol === "https:" && SIGN_IN_HOSTS.has(host);
}

export function isTrustedAppUrl(targetUrl: string): boolean {
  const url = parse(targetUrl);
  return url?.protocol === `${APP_SCHEME}:` && url.host === APP_HOST && !url.username && !url.password;
}

function parse(text: string): URL | null {
  return URL.canParse(text) ? new URL(text) : null;
}
