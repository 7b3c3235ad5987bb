import { CALENDAR_PROVIDERS, calendarOAuthCallbackPath } from "../shared/calendar/constants";
import { ACCOUNT_API_PATH, PRODUCT_WEB_HOST, SIGN_IN_HOSTS } from "./build-settings";

export const APP_SCHEME = "app";
const APP_HOST = "quimbel";
export const APP_URL = `${APP_SCHEME}://${APP_HOST}/`;

/** The frame name under which the interface opens a calendar provider's sign-in page. */
export const CALENDAR_OAUTH_FRAME_NAME = "quimbel-calendar-oauth";
const CALENDAR_CALLBACK_PATHS: ReadonlySet<string> = new Set(
  CALENDAR_PROVIDERS.map((provider) => ACCOUNT_API_PATH + calendarOAuthCallbackPath(provider)),
);

export type NavigationClass =
  /** One of the application's own pages. */
  | "internal"
  /** A sign-in page that may open in a restricted window of its own. */
  | "calendar-oauth-popup"
  /** For the system's browser or mail program. */
  | "external"
  | "blocked";

export function decideNavigation(targetUrl: string, frameName = ""): NavigationClass {
  if (isTrustedAppUrl(targetUrl)) return "internal";
  const url = parse(targetUrl);
  if (!url || url.username || url.password) return "blocked";
  if (frameName === CALENDAR_OAUTH_FRAME_NAME && url.protocol === "https:" && SIGN_IN_HOSTS.has(url.host)) {
    return "calendar-oauth-popup";
  }
  return ["https:", "http:", "mailto:"].includes(url.protocol) ? "external" : "blocked";
}

/** Whether an open sign-in window may go to an address: the providers' pages and the way back from them. */
export function isAllowedCalendarOAuthNavigation(targetUrl: string): boolean {
  const url = parse(targetUrl);
  if (url?.protocol !== "https:" || url.username || url.password) return false;
  return SIGN_IN_HOSTS.has(url.host) || (url.host === PRODUCT_WEB_HOST && CALENDAR_CALLBACK_PATHS.has(url.pathname));
}

export function isTrustedAppUrl(targetUrl: string): boolean {
  const url = parse(targetUrl);
  return url?.protocol === `${APP_SCHEME}:` && url.host === APP_HOST && !url.username && !url.password;
}

function parse(text: string): URL | null {
  return URL.canParse(text) ? new URL(text) : null;
}
