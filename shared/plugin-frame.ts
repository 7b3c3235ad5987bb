/** What plug-ins' pages may. Their forms lead nowhere, and only tell the page that they were sent. */
export const PLUGIN_FRAME_SANDBOX = "allow-scripts allow-forms";

/** The page that holds the page of a plug-in. It is served with this policy, which the plug-in's page inherits. */
export const PLUGIN_FRAME_PAGE = "plugin-frame.html";
export const PLUGIN_FRAME_CSP = [
  `sandbox ${PLUGIN_FRAME_SANDBOX}`,
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src blob:",
  "img-src blob:",
  "font-src blob:",
  "media-src blob:",
  "frame-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'self'",
].join("; ");

/** What the holding page says to the window. */
export const PLUGIN_FRAME_READY = "quimbel-plugin-frame:ready";
export const PLUGIN_FRAME_LEFT = "quimbel-plugin-frame:left";
