import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import { movedAside } from "../apply/arrival";
import { LocalFiles } from "../apply/local-files";
import { keepsItsName } from "../apply/private-note";
import type { EngineInternals } from "./internals";
import type { OutgoingStep } from "./outgoing";
import { WithheldError } from "./remote";

/** Gives a file a free name here, because the server has another one at its path. */
export async function stepAside(
  engine: EngineInternals,
  { entry, to }: Extract<OutgoingStep, { kind: "step-aside" }>,
): Promise<void> {
  // It needs no other name, since it doesn't go there.
  if (await keepsItsName(engine, entry)) {
    throw new WithheldError(engine.isPersonal?.(entry.path!) ? "personal-inbox" : "private-note");
  }
  const isMoved = await moveHere(engine, entry.path!, to);
  if (isMoved) await engine.manifest.write({ files: new Map([[entry.file, movedAside(entry, to)]]) });
  else engine.lookNow([entry.path!, to]);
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
