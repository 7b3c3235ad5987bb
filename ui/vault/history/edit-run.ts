const RUN_MS = 10 * 60_000;

/**
 * The run that a small edit belongs to, such as that of a property. History keeps what the first one of each run
 * replaced: whoever fills in a note leaves no copy of all of it for every field.
 */
export function editRun(now = Date.now()): string {
  return `run-${Math.floor(now / RUN_MS).toString(36)}`;
}
