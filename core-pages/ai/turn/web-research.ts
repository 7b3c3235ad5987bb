import { getAiModel, getAiProvider, pickWebResearchModel } from "../../../ui/ai/selected-model";
import type { WebResearchOptions } from "../../../ui/records/ai/chat";
import type { ModelSelection } from "../../../ui/records/ai/providers";

export interface WebResearchIntent {
  readonly enabled: boolean;
  readonly reason: "empty" | "explicit-opt-out" | "explicit-web" | "freshness-or-sources" | "none" | "web-only";
}

export interface TurnWebResearchPlan extends ModelSelection {
  readonly intent: WebResearchIntent;
  readonly webResearch: WebResearchOptions;
  /** Shown before the answer. */
  readonly statusMessage?: string;
}

const OFF: WebResearchOptions = Object.freeze({ enabled: false });
const ON: WebResearchOptions = Object.freeze({ enabled: true, citationMode: "inline" });

const DECLINES_WEB = [
  /\b(?:without|no|skip|avoid)\s+(?:any\s+)?(?:using\s+|searching\s+|the\s+)*(?:web|internet|online)\b/i,
  /\b(?:don['’]?t|do not|never)\s+(?:\w+\s+){0,3}(?:web|internet|online|google)\b/i,
  /\b(?:only|just)\s+(?:use\s+|from\s+|in\s+|search\s+)?my\s+(?:notes|vault)\b/i,
  /\boffline\b/i,
];
const ASKS_FOR_WEB = [
  /\b(?:search|browse|check|look\s+(?:it\s+)?up\s+(?:on|in)|research)\s+(?:\w+\s+){0,3}(?:the\s+)?(?:web|internet|online)\b/i,
  /\b(?:on|from|using)\s+the\s+(?:web|internet)\b/i,
  /\b(?:google|web\s+search|search\s+online|look\s+online|find\s+online)\b/i,
];
const ASKS_FOR_NEWS = [
  /\b(?:what|how)(?:['’]?s|\s+(?:is|are|was|will))\s+(?:\w+\s+){0,4}(?:news|headlines|weather|forecast|stock\s+price|exchange\s+rate)\b/i,
  /\b(?:latest|newest|breaking|current|today['’]?s)\s+(?:\w+\s+)?(?:news|headlines|weather|forecast|versions?|releases?|prices?)\b/i,
  /\b(?:cite|citations?|with\s+(?:web\s+)?sources|source\s+links)\b/i,
];
/** Whoever speaks of what is theirs means the vault, whatever it is about. */
const SPEAKS_OF_VAULT = /\b(?:my|our|notes?|vault|journal)\b|\[\[/i;

/** Whether a message wants the web. Declining it wins over everything else. */
export function detectWebResearchIntent(text: unknown): WebResearchIntent {
  const message = String(text ?? "").trim();
  const matches = (patterns: readonly RegExp[]) => patterns.some((pattern) => pattern.test(message));
  if (message === "") return { enabled: false, reason: "empty" };
  if (matches(DECLINES_WEB)) return { enabled: false, reason: "explicit-opt-out" };
  if (matches(ASKS_FOR_WEB)) return { enabled: true, reason: "explicit-web" };
  if (matches(ASKS_FOR_NEWS) && !SPEAKS_OF_VAULT.test(message))
    return { enabled: true, reason: "freshness-or-sources" };
  return { enabled: false, reason: "none" };
}

/** Decides whether a turn uses the web, and with which model of the selected provider. */
export function planTurnWebResearch(
  { provider, model }: ModelSelection,
  text: string,
  { webOnly = false }: { readonly webOnly?: boolean } = {},
): TurnWebResearchPlan {
  const intent: WebResearchIntent = webOnly ? { enabled: true, reason: "web-only" } : detectWebResearchIntent(text);
  if (!intent.enabled) return { intent, webResearch: OFF, provider, model };
  const selected = getAiModel(provider, model);
  const able = selected?.supportsWebResearchWithTools ? selected : pickWebResearchModel(provider);
  if (!able) {
    const label = getAiProvider(provider)?.label ?? provider;
    const statusMessage = `Web research is not available for ${label}; this turn will answer without web access.`;
    return { intent, webResearch: OFF, provider, model, statusMessage };
  }
  const statusMessage = `Web research enabled for this turn via ${able.label}.`;
  return { intent, webResearch: ON, provider, model: able.id, statusMessage };
}
