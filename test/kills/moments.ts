import type { Hands } from "./hands";
import { judge } from "./judge";
import type { KillableApplication } from "./killable-application";
import { readVault } from "./read-vault";

/** A suspicion is followed up so often; after that the day may go on past it. */
const KILLS_PER_SUSPICION = 2;

/**
 * Looks at the disk before each step that the host takes on it, as a start would find it. Where something seems to be
 * missing, the host ends: only the next start shows whether it is.
 */
export class Moments {
  /** How many were looked at. */
  count = 0;
  private readonly suspicions = new Map<string, number>();

  watch(application: KillableApplication, hands: Hands): void {
    application.watchSteps((step) => {
      this.count += 1;
      const [problem] = judge(readVault(application.vault), hands.memory, Date.now());
      if (!problem) return true;
      const doing = hands.log.at(-1) ?? "";
      const suspicion = `${kindOf(problem)} / ${kindOf(doing)} / ${step}`;
      const times = (this.suspicions.get(suspicion) ?? 0) + 1;
      this.suspicions.set(suspicion, times);
      if (times > KILLS_PER_SUSPICION) return true;
      hands.log.push(`killed before ${step}: ${problem}`);
      return false;
    });
  }
}

/** Without names, numbers and places. */
function kindOf(line: string): string {
  const [first = "", second = ""] = line.split(/[: ]+/);
  return `${first} ${/\d/.test(second) ? "word" : second}`;
}
