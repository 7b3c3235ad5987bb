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

export const CONFIRMED_PAGE = page("Thank you", "Your account is confirmed. You can close this page.");

export const DISOWNED_PAGE = page(
  "The account isn’t confirmed",
  "Whoever made it can’t share anything in your name. There is nothing more to do.",
  "If you want an account here yourself, choose “Forgot password?” in Quimbel, and this address is yours: whoever made the account is signed out.",
);

export const LINK_OVER_PAGE = page(
  "This link is no longer valid",
  "If your address is confirmed already, there is nothing to do.",
  "Otherwise, Quimbel sends you a new one: choose “Resend verification email” in Settings, under Sync.",
);

export interface UnconfirmedAccount {
  readonly email: string;
  readonly createdAt: number;
}

/**
 * Anybody can make an account with somebody else's address, and would have it confirmed by whoever only knows that the
 * address is theirs. Programs that look at links for people don't press buttons.
 */
export function confirmPage(token: string, { email, createdAt }: UnconfirmedAccount): string {
  const made = `${new Date(createdAt).toISOString().slice(0, 16).replace("T", " at ")} UTC`;
  return page(
    "Did you make this account?",
    `Somebody made a Quimbel account for <strong>${escapeMarkup(email)}</strong> on ${made}, and chose its password.`,
    "Confirm it only if that was you. Otherwise somebody else could share folders in your name.",
    `<form method="post"><input type="hidden" name="token" value="${escapeMarkup(token)}">
    <button name="made" value="no">No, it wasn’t me</button>
    <button name="made" value="yes">Yes, I made it</button></form>`,
  );
}
