import { pluginError } from "./errors";

/** Nobody answers more in that time. */
const MAX_QUESTIONS = 10;
const QUESTIONS_PERIOD_MS = 20_000;

/** Keeps a plug-in that never stops asking, or leading elsewhere, from holding up whoever wants to turn it off. */
export class QuestionPace {
  private readonly asked = new Map<string, readonly number[]>();

  constructor(private readonly max = MAX_QUESTIONS) {}

  /** Fails for one too many. That one counts as well, so that whoever goes on asking isn't heard again. */
  take(pluginId: string): void {
    const now = performance.now();
    const recent = (this.asked.get(pluginId) ?? []).filter((time) => now - time < QUESTIONS_PERIOD_MS);
    this.asked.set(pluginId, [...recent, now].slice(-this.max));
    if (recent.length >= this.max) throw pluginError("quota-exceeded");
  }
}
