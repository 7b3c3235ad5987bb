/**
 * Compares the running build with the one that the server names in `build-version.json`. The
 * request races a timer of three seconds, and a timeout, a network error, an error status,
 * malformed JSON or an empty build all end as `unknown`. An empty `running` gives the same answer
 * without any request.
 */
export type BuildVersion =
  { readonly kind: "unknown" } | { readonly kind: "current" | "stale"; readonly serverBuild: string };

const TIMEOUT_MS = 3000;
const UNKNOWN: BuildVersion = { kind: "unknown" };

/** Whether the server has another build than the one that runs. Never fails, and never holds up a start for long. */
export async function checkBuildVersion(running: string, request: typeof fetch = fetch): Promise<BuildVersion> {
  if (!running) return UNKNOWN;
  const timeout = new AbortController();
  const timer = setTimeout(() => timeout.abort(), TIMEOUT_MS);
  // Aborting alone relies on `request` heeding the signal. This promise rejects in either case and
  // so ends the race.
  const late = new Promise<never>((_, reject) => timeout.signal.addEventListener("abort", reject));
  try {
    const address = new URL("/build-version.json", document.baseURI);
    return await Promise.race([read(request(address, { cache: "no-store", signal: timeout.signal }), running), late]);
  } catch {
    return UNKNOWN;
  } finally {
    clearTimeout(timer);
  }
}

async function read(answer: Promise<Response>, running: string): Promise<BuildVersion> {
  const response = await answer;
  const { build } = response.ok ? ((await response.json()) as { build?: unknown }) : {};
  if (typeof build !== "string" || build === "") return UNKNOWN;
  return { kind: build === running ? "current" : "stale", serverBuild: build };
}
