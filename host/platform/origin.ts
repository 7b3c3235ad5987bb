/**
 * The application lives at `app://quimbel`. A browser knows no schemes of ours, so it shows the same pages
 * under a name of its own that leads to the host's loopback server. Only this folder sees that name.
 */
export const APP_ORIGIN = "app://quimbel";
export const BROWSER_HOST = "quimbel.localhost";
export const BROWSER_ORIGIN = `http://${BROWSER_HOST}`;

/** The application's address for what the browser shows; other addresses come back unchanged. */
export function toAppUrl(browserUrl: string): string {
  return swapOrigin(browserUrl, BROWSER_ORIGIN, APP_ORIGIN);
}

/** The address under which the browser reaches an application address; others come back unchanged. */
export function toBrowserUrl(appUrl: string): string {
  return swapOrigin(appUrl, APP_ORIGIN, BROWSER_ORIGIN);
}

/** Whether the browser shows one of the application's pages at an address. */
export function isAppPage(browserUrl: string): boolean {
  return toAppUrl(browserUrl) !== browserUrl;
}

function swapOrigin(url: string, from: string, to: string): string {
  if (!url.startsWith(from)) return url;
  const rest = url.slice(from.length);
  return rest === "" || /^[/?#]/.test(rest) ? to + rest : url;
}
