/*
 * Builds the HTML answer that ends a calendar sign-in. The script is written first, because both
 * the page and its Content-Security-Policy are made from the same text.
 */
import { createHash } from "node:crypto";
import type { ServerResponse } from "node:http";
import type { SignInOutcome } from "../calendar/provider-sign-in";
import { page } from "./pages";

/**
 * Tells the window that began a sign-in how it went, and closes itself. Opened from anywhere else, it tells nobody, and
 * nothing is connected.
 */
export function sendSignInPage(response: ServerResponse, { provider, status, target, proof }: SignInOutcome): void {
  const isConnected = status === "success";
  const message = JSON.stringify({ provider, status, proof });
  const script =
    target === null
      ? ""
      : `window.opener?.postMessage(${message}, ${JSON.stringify(target)}); setTimeout(() => window.close(), 300);`;
  const html = page(
    isConnected ? "Thank you" : "That didn’t work",
    isConnected
      ? "Quimbel goes on in the window where you began. You can close this one."
      : "Close this window and try again in Quimbel, under Settings → Calendar.",
    ...(script === "" ? [] : [`<script>${script}</script>`]),
  );
  // The browser runs an inline script only if its hash is in the policy. So this has to cover
  // exactly what stands between the script tags: one space more in there, and the window would
  // neither report nor close.
  const hash = createHash("sha256").update(script).digest("base64");
  response.writeHead(isConnected ? 200 : 400, {
    "Content-Type": "text/html; charset=utf-8",
    "Content-Security-Policy": `default-src 'none'; style-src 'unsafe-inline'; script-src 'sha256-${hash}'; frame-ancestors 'none'`,
    "Referrer-Policy": "no-referrer",
    "Cache-Control": "no-store",
  });
  response.end(html);
}
