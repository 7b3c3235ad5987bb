import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import { isMarkdownPath } from "../../../shared/fs/paths";
import type { ManifestEntry } from "../../records/sync/manifest";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../../vault/data-layer/vault-files";
import { movedAside } from "../apply/arrival";
import { freePathHere } from "../apply/free-path";
import { LocalFiles } from "../apply/local-files";
import { keepsItsName } from "../apply/secrecy";
import { isDirty } from "../safety/manifest-entry";
import type { EngineInternals } from "./internals";
import { isKnownInVault } from "./moved-out";
import type { OutgoingStep } from "./outgoing";
import { WithheldError } from "./remote";

/** Whoever adds a picture to a note writes both, one soon after the other. */
const TOGETHER_MS = 10_000;

/** Gives a file a free name here, because the server has another one at its path. What is written here goes on to show it. */
export async function stepAside(
  engine: EngineInternals,
  { entry, to: wanted }: Pick<Extract<OutgoingStep, { kind: "step-aside" }>, "entry" | "to">,
): Promise<void> {
  // It needs no other name, since it doesn't go there.
  if (await keepsItsName(engine, entry)) {
    if (await isKnownInVault(engine, entry)) return;
    const reason = entry.mark === "secret" ? "private-asset" : "private-note";
    throw new WithheldError(engine.isPersonal?.(entry.path!) ? "personal-inbox" : reason);
  }
  const from = entry.path!;
  const to = (await engine.vault.fs.stat(wanted)) === null ? wanted : await freePathHere(engine, from);
  const follow = await engine.vault.planMove?.({ from, to }, writtenBeside(engine, entry));
  if (!(await moveHere(engine, from, to))) return engine.lookNow([from, to]);
  await engine.manifest.write({ files: new Map([[entry.file, movedAside(entry, to)]]) });
  await bringBeside(engine, from, to);
  await follow?.();
}

/**
 * What stands beside a note and was never sent goes along when the note gets another name from sync: no revision will bring
 * it there.
 */
export async function bringBeside(engine: EngineInternals, from: string, to: string): Promise<void> {
  if (from === to || !isMarkdownPath(from)) return;
  const { manifest } = engine;
  for (const ending of NOTE_COMPANION_SUFFIXES) {
    const [left, place] = [pathBesideNote(from, ending), pathBesideNote(to, ending)];
    const entry = manifest.at(left);
    if (!entry || entry.serverRevId !== null || entry.conflict || entry.applying) continue;
    if (!(await moveHere(engine, left, place))) engine.lookNow([left, place]);
    else await manifest.write({ files: new Map([[entry.file, movedAside(entry, place)]]) });
  }
}

/**
 * The files that may say something of this one which nobody else has joined with their words: those with something to
 * send, and those that this device has sent since the file is here.
 */
function writtenBeside({ manifest }: EngineInternals, { file, changedAt, mtime }: ManifestEntry): string[] {
  const since = (changedAt ?? mtime) - TOGETHER_MS;
  return [...manifest.entries()].flatMap((entry) => {
    const { path, lastUploadedAt, lastAppliedRemoteAt } = entry;
    const isFromHere = (lastUploadedAt ?? 0) >= Math.max(since, lastAppliedRemoteAt ?? 0);
    return path !== null && entry.file !== file && (isDirty(entry) || isFromHere) ? [path] : [];
  });
}

/** False when the files aren't as this device thought, or the name is another's here. */
export function moveHere(engine: EngineInternals, from: string, to: string): Promise<boolean> {
  const { vault } = engine;
  return vault
    .inTurn([from, to], async () => {
      const files = new LocalFiles(engine);
      if (!(await files.move(from, to))) return false;
      await vault.changed(files.changes);
      return true;
    })
    .catch((error: unknown) => {
      if (isMissingEntryError(error) || isErrorNamed(error, "AlreadyExistsError")) return false;
      throw error;
    });
}
