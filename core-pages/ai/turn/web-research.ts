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
/** What belongs to the vault, also where it is about the web. */
const OWN = "(?:my|our|notes?|vault|journal)";
/** The web itself, and not a web designer, an internet bill or an online course: there another noun follows. */
const ITSELF =
  "(?=\\s*(?:$|[^\\w\\s]|(?:for|about|to|and|or|but|if|whether|what|which|who|when|where|why|how|that|in|on|at|by|of|as|with|from|first|too|instead|again|now|today|please|then|is|are|was|were|says?|said|it|this|them|me|any|some|the|an?)\\b))";
/** Behind a plain order to search it there may be the words to look for: fewer nouns are part of its name. */
const NOT_A_THING =
  "(?!['’]s\\b|\\s+(?:apps?|bank\\w*|conferences?|courses?|design\\w*|develop\\w*|host\\w*|pages?|projects?|providers?|shop\\w*|sites?|stores?|teams?)\\b)";
const ASKS_FOR_WEB = [
  new RegExp(`\\b(?:search|browse|research)\\s+(?:the\\s+)?(?:web|internet|online)\\b${NOT_A_THING}`, "i"),
  new RegExp(
    `\\b(?:search|browse|check|look\\s+(?:\\w+\\s+)?up|research)\\s+(?:(?!${OWN}\\b)\\w+\\s+){0,3}(?:web|internet|online)\\b${ITSELF}`,
    "i",
  ),
  new RegExp(`(?<!\\b${OWN}\\s+(?:\\w+\\s+)?)\\b(?:on|from|using)\\s+the\\s+(?:web|internet)\\b${ITSELF}`, "i"),
  /\b(?:do|run|make|try|use|with|by|via)\s+(?:an?\s+)?(?:quick\s+)?web\s+search\b/i,
  new RegExp(`\\b(?:look|find\\s+\\w+)\\s+online\\b${ITSELF}`, "i"),
  new RegExp(
    `\\b(?:search|ask|check|use|using|via)\\s+google\\b${ITSELF}|\\bgoogle\\s+(?:it|that|this|them|for)\\b`,
    "i",
  ),
];
/** Only where nothing of the vault is spoken of: "Google interview notes" and "Web search project" are titles, too. */
const MAY_ASK_FOR_WEB = [/(?:^|[.!?,]\s*|\b(?:please|and|then|just|to|you)\s+)google\s+\w/i, /\bweb\s+search\b/i];
const ASKS_FOR_NEWS = [
  /\b(?:what|how)(?:['’]?s|\s+(?:is|are|was|will))\s+(?:\w+\s+){0,4}(?:news|headlines|weather|forecast|stock\s+price|exchange\s+rate)\b/i,
  /\b(?:latest|newest|breaking|current|today['’]?s)\s+(?:\w+\s+)?(?:news|headlines|weather|forecast|versions?|releases?|prices?)\b/i,
  /\b(?:cite|citations?|with\s+(?:web\s+)?sources|source\s+links)\b/i,
];
/** Whoever speaks of what is theirs, or of what they did, means the vault, whatever it is about. */
const SPEAKS_OF_VAULT = new RegExp(
  "\\b(?:my|our|notes?|vault|journal)\\b|\\[\\[|" +
    "\\b(?:did|have|had)\\s+(?:I|we)\\b|\\b(?:I|we)(?:['’]ve|['’]d)?\\s+(?:\\w+\\s+)?" +
    "(?:wrote|written|write|noted?|saved?|kept|collected|planned|decided|said|read|found|bought|paid)\\b",
  "i",
);

/** Whether a message wants the web. Declining it wins over everything else. */
export function detectWebResearchIntent(text: unknown): WebResearchIntent {
  const message = String(text ?? "").trim();
  const matches = (patterns: readonly RegExp[]) => patterns.some((pattern) => pattern.test(message));
  if (message === "") return { enabled: false, reason: "empty" };
  if (matches(DECLINES_WEB)) return { enabled: false, reason: "explicit-opt-out" };
  const speaksOfVault = SPEAKS_OF_VAULT.test(message);
  if (matches(ASKS_FOR_WEB) || (!speaksOfVault && matches(MAY_ASK_FOR_WEB))) {
    return { enabled: true, reason: "explicit-web" };
  }
  if (matches(ASKS_FOR_NEWS) && !speaksOfVault) return { enabled: true, reason: "freshness-or-sources" };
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
