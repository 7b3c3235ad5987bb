/** The pages that show the body of a message, each served with its own policy. The second also loads remote images. */
export const EMAIL_FRAME_PAGE = "email-frame.html";
export const EMAIL_IMAGES_FRAME_PAGE = "email-frame-images.html";

/**
 * The one script that runs there: it takes the message and puts it into a frame of its own, in which none can run.
 * A changed script needs a new digest.
 */
const FRAME_SCRIPT = "'sha256-R0BXFoUiqn3vwNR1IT/VRV/8gBCtXMfV3EZsby6QbX8='";

/** What these pages may do: a link of the message opens elsewhere. */
export const EMAIL_SANDBOX = "allow-scripts allow-popups allow-popups-to-escape-sandbox";

/** Nothing of a message is loaded but the pictures that it brings along, and those of the web where they are allowed. */
export function emailFrameCsp(allowsRemoteImages: boolean): string {
  const images = allowsRemoteImages ? "data: https: http:" : "data:";
  return `default-src 'none'; img-src ${images}; style-src 'unsafe-inline'; font-src data:`;
}

/** With these policies the pages get an origin of their own. */
export const EMAIL_FRAME_POLICIES: Readonly<Record<string, string>> = Object.fromEntries(
  [EMAIL_FRAME_PAGE, EMAIL_IMAGES_FRAME_PAGE].map((page) => [
    page,
    [
      `sandbox ${EMAIL_SANDBOX}`,
      emailFrameCsp(page === EMAIL_IMAGES_FRAME_PAGE),
      `script-src ${FRAME_SCRIPT}`,
      "base-uri 'none'",
      "form-action 'none'",
      "frame-ancestors 'self'",
    ].join("; "),
  ]),
);
