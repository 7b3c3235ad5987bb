/**
 * The worker in which the interpreter of live plug-ins runs. Its policy lets it load itself and nothing else, and
 * evaluate no text: the interpreter does that, with a memory of its own.
 */
export const LIVE_WORKER_FILE = /^live-worker-[^/]*\.js$/;
export const LIVE_WORKER_CSP =
  "default-src 'none'; script-src 'self' 'wasm-unsafe-eval'; connect-src 'self'; frame-ancestors 'none'";
