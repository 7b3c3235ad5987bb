/** The largest HTML file that runs as an embed, and the largest page of a trusted folder with its files in it. */
export const MAX_EMBED_HTML_BYTES = 5 * 1024 * 1024;
export const MAX_TRUSTED_EMBED_HTML_BYTES = 64 * 1024 * 1024;

/** What a frame may do. Without the page's own origin it can reach nothing of ours. */
export const EMBED_SANDBOX = "allow-scripts";

/** Only what the file itself holds. */
const PLAIN_RULES = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  "img-src data: blob:",
  "media-src data: blob:",
  "font-src data:",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

/** Also code made while the page runs, the fonts of one service, and pictures of the web. */
const TRUSTED_RULES = [
  "default-src 'none'",
  "script-src 'unsafe-inline' 'unsafe-eval' data: blob:",
  "worker-src blob:",
  "style-src 'unsafe-inline' data: https://fonts.googleapis.com",
  "img-src data: blob: https:",
  "media-src data: blob:",
  "font-src data: https://fonts.gstatic.com",
  "connect-src data: blob:",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

/** The policy that stands in every embedded document. */
export function embedDocumentPolicy(trusted: boolean): string {
  return trusted ? TRUSTED_RULES : PLAIN_RULES;
}

/** The policies with which the frame pages are served. They give the pages an origin of their own. */
export const EMBED_FRAME_CSP = `sandbox ${EMBED_SANDBOX}; ${PLAIN_RULES}; frame-ancestors 'self'`;
export const TRUSTED_EMBED_FRAME_CSP = `sandbox ${EMBED_SANDBOX}; ${TRUSTED_RULES}; frame-ancestors 'self'`;

export const EMBED_FRAME_PAGE = "embed-frame.html";
export const TRUSTED_EMBED_FRAME_PAGE = "embed-frame-trusted.html";

/** Draws pictures. It is served with the policy of untrusted embeds. */
export const PICTURE_FRAME_PAGE = "picture-frame.html";

export const FRAME_READY = "quimbel-embed-frame:ready";
export const FRAME_DOCUMENT = "quimbel-embed-frame:document";
