import { MAX_IN_FLIGHT } from "../records/constants";
import { giveName } from "./give-name";
import type { EngineInternals } from "./internals";
import { type OutgoingStep, planOutgoing } from "./outgoing";
import { sealDeletion, sealMove, sealPut } from "./seal";
import { stepAside } from "./step-aside";
import type { Work } from "./work";

/** What brings the next change of this device on its way. */
export function nextOutgoing(engine: EngineInternals): Work | null {
  const { manifest, worklist, incoming, resting } = engine;
  if (manifest.outboxSize >= 2 * MAX_IN_FLIGHT) return null;
  const second = nextSecondPlace(engine);
  if (second) return second;
  for (const file of worklist.dirty) {
    if (resting.has(file)) continue;
    const step = planOutgoing(engine, manifest.get(file)!);
    if (step.kind !== "wait") return () => engine.guard(step.entry.file, () => send(engine, step));
  }
  for (const file of worklist.renamable) {
    const isFree = !incoming.concerns(null, file) && !manifest.outgoing(file) && !resting.has(file);
    if (isFree) return () => engine.guard(file, () => giveName(engine, file));
  }
  return null;
}

/** Of two places of one file on the server, the older one goes. */
function nextSecondPlace(engine: EngineInternals): Work | null {
  const { manifest, worklist, incoming } = engine;
  const second = worklist.secondPlace();
  const entry = manifest.get(second?.file ?? "");
  if (!second || !entry || manifest.outgoing(second.file) || incoming.concerns(second.path, second.file)) return null;
  const { path } = second;
  const baseRevId = manifest.head(path)!.revId;
  return async () => {
    await sealDeletion(engine, { entry, path, baseRevId, movedTo: entry.serverPath! });
    engine.sendNow();
  };
}

async function send(engine: EngineInternals, step: Exclude<OutgoingStep, { kind: "wait" }>): Promise<void> {
  switch (step.kind) {
    case "put":
      // It has changed since it was seen.
      if (!(await sealPut(engine, step))) return engine.lookNow([step.entry.path!]);
      break;
    case "delete":
      await sealDeletion(engine, step);
      break;
    case "move":
      await sealMove(engine, step);
      break;
    case "step-aside":
      return stepAside(engine, step);
  }
  engine.sendNow();
}
