import { escapeMarkup } from "../../shared/escape-markup";

/** A page for people who follow a link out of an e-mail. It needs nothing but itself. */
export function page(title: string, ...paragraphs: readonly string[]): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeMarkup(title)}</title>
<style>
  :root { color-scheme: light dark; font: 1rem/1.5 system-ui, sans-serif; }
  body { max-width: 34rem; margin: 15vh auto; padding: 0 1.5rem; }
  h1 { font-size: 1.4rem; }
  button { font: inherit; padding: 0.5rem 1rem; }
</style>
<h1>${escapeMarkup(title)}</h1>
${paragraphs.map((paragraph) => `<p>${paragraph}</p>`).join("\n")}
</html>
`;
}

export const HOME_PAGE = page("A Quimbel server", "It runs. Give Quimbel the address of this page to sync with it.");

/** The token stands behind the "#" of the address, and never comes here. */
export const RESET_PAGE = page(
  "Choose a new password",
  "Copy the whole address of this page, and paste it in Quimbel under “Forgot password?”.",
);

export const CONFIRMED_PAGE = page("Thank you", "Your address is confirmed. You can close this page.");

export const LINK_OVER_PAGE = page(
  "This link is no longer valid",
  "If your address is confirmed already, there is nothing to do.",
  "Otherwise, Quimbel sends you a new one: choose “Resend verification email” in Settings, under Sync.",
);

/** Programs that look at links for people don't press buttons. */
export function confirmPage(token: string): string {
  return page(
    "Confirm your address",
    `<form method="post"><input type="hidden" name="token" value="${escapeMarkup(token)}">
    <button>This address is mine</button></form>`,
  );
}
