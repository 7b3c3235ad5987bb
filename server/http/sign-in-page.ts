import { createHash } from "node:crypto";
import type { ServerResponse } from "node:http";
import type { SignInOutcome } from "../calendar/provider-sign-in";
import { page } from "./pages";

/** Tells the window that began a sign-in how it went, and closes itself. */
export function sendSignInPage(response: ServerResponse, { provider, status, target }: SignInOutcome): void {
  const isConnected = status === "success";
  const message = JSON.stringify({ provider, status });
  const script =
    target === null
      ? ""
      : `window.opener?.postMessage(${message}, ${JSON.stringify(target)}); setTimeout(() => window.close(), 300);`;
  const html = page(
    isConnected ? "Your calendars are connected" : "That didn’t work",
    isConnected
      ? "You can close this window and choose calendars in Quimbel."
      : "Close this window and try again in Quimbel, under Settings → Calendar.",
    ...(script === "" ? [] : [`<script>${script}</script>`]),
  );
  const hash = createHash("sha256").update(script).digest("base64");
  response.writeHead(isConnected ? 200 : 400, {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": `default-src 'none'; style-src 'unsafe-inline'; script-src 'sha256-${hash}'; frame-ancestors 'none'`,
    "Referrer-Policy": "no-referrer",
    "Cache-Control": "no-store",
  });
  response.end(html);
}
