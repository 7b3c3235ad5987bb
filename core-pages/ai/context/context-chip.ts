/*
 * Turns the state of a conversation's context into short texts: a chip with icon and look, a tab
 * title and a warning about size. The functions keep no state, and their order of checks decides
 * which text wins. Web only comes first in both the chip and the title. After that they differ:
 * the chip puts chat only before the plain file title, while the tab puts the file title before
 * chat only.
 */
import { Globe, type IconNode, MessageCircle } from "lucide";
import type { AssistantContext, ContextScope } from "../../../ui/ai/assistant/contracts";
import type { IconName } from "../../../ui/kit/icons";

export interface ContextView {
  readonly scope: ContextScope;
  readonly context: AssistantContext;
  readonly webOnly: boolean;
  /** The on-device model answers: it takes no tools. */
  readonly chatOnly: boolean;
}

export interface ContextLabel {
  readonly icon: IconName | IconNode;
  readonly label: string;
  readonly look: "normal" | "private" | "empty";
}

/** What the chip says about the conversation's context. */
export function describeContext({ scope, context, webOnly, chatOnly }: ContextView): ContextLabel {
  const isFile = scope.type === "file";
  // A file scope isn't enough: a missing file is described like no attached document.
  const isLoaded = isFile && !context.missing;
  const title = context.title || "Untitled";
  if (webOnly) return { icon: Globe, label: "Web only · Vault reads off", look: "normal" };
  // This stands before the chat-only and loaded checks, so a private note keeps its lock in those
  // cases too.
  if (context.private) {
    return { icon: "lock", label: `${context.title || "Private note"} — not shared with AI`, look: "private" };
  }
  if (chatOnly) {
    return isLoaded
      ? { icon: "note", label: `${title} · Chat only`, look: "normal" }
      : { icon: MessageCircle, label: "Chat only · No attached document", look: "empty" };
  }
  if (!isLoaded) return { icon: MessageCircle, label: "Vault assistant · No attached document", look: "empty" };
  return { icon: "note", label: title, look: "normal" };
}

export function tabTitle({ scope, context, webOnly, chatOnly }: ContextView): string {
  if (webOnly) return "AI — Web only";
  if (scope.type === "file" && context.title) return `AI — ${context.title}`;
  return chatOnly ? "AI — Chat only" : "Assistant";
}

/** Above so many tokens, models get slow and dear. */
const LARGE_CONTEXT_TOKENS = 30_000;
const CHARACTERS_PER_TOKEN = 4;

export function contextWarning({ items }: AssistantContext): string {
  // An estimate from string length, not a real token count. 120,000 characters make exactly 30,000
  // tokens and give no warning; 130,000 make 32,500 and show as ~33k.
  const tokens = items.reduce((sum, { content }) => sum + content.length, 0) / CHARACTERS_PER_TOKEN;
  return tokens > LARGE_CONTEXT_TOKENS ? `⚠ Context is large (~${Math.round(tokens / 1000)}k tokens)` : "";
}
