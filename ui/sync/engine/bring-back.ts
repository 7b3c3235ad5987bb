import { MAX_IN_FLIGHT } from "../../records/sync/constants";
import type { EngineInternals } from "./internals";
import { Lanes } from "./lanes";
import { LineLostError } from "./questions";

/** Forgets that files were here, and fetches them anew. Those for which the line is too short come with the next one. */
export async function bringBack(
  engine: EngineInternals,
  wanted: Iterable<string> = engine.worklist.gone,
): Promise<void> {
  const { manifest, missing, remote, options } = engine;
  const files = [...wanted].filter((file) => !manifest.outgoing(file));
  const places = files.flatMap((file) => {
    const { serverPath = null } = manifest.get(file) ?? {};
    return serverPath === null ? [] : [[serverPath, file] as const];
  });
  await manifest.write({ files: new Map(files.map((file) => [file, null])) });
  for (const file of files) missing.delete(file);
  if (places.length === 0) return;
  // A share's next line begins after them, unless it is told that something is missing.
  if (remote.fetchUnknown) return fetchUnknown(engine);
  const lanes = new Lanes(MAX_IN_FLIGHT);
  for (const [path, file] of places) {
    const fetched = lanes.run(async () => {
      const revision = engine.line === "none" ? null : await remote.askForHead(path, file);
      if (revision) engine.receive(revision);
    });
    fetched.catch((error: unknown) => {
      if (!(error instanceof LineLostError)) options.onError(error);
    });
  }
}

const RETRY_MS = 5000;

/** Has all come that this device doesn't know. It forgets that it has to, so that nobody else would try again. */
export async function fetchUnknown(engine: EngineInternals): Promise<void> {
  try {
    await engine.remote.fetchUnknown?.();
  } catch (error) {
    engine.options.onError(error);
    engine.setTimer(() => void fetchUnknown(engine), RETRY_MS);
  }
}
