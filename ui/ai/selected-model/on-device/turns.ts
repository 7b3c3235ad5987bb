/*
 * Turns chat messages with mixed blocks into the plain text turns that an on-device model reads.
 * Each message is flattened to one string, and neighbours of the same role are then merged so that
 * roles alternate.
 */
import type { ChatMessage, ContentBlock } from "../../../records/ai/chat";
import { textOrJson } from "../clients/tool-calls";
import { contentBlocks } from "../messages";
import type { Turn } from "./context-fit";

const TOOL_RESULT_LENGTH = 1500;

/** A conversation as a model reads it that knows nothing but text: the user begins, and both take turns. */
export function toOnDeviceTurns(messages: readonly ChatMessage[]): readonly Turn[] {
  const turns: { role: Turn["role"]; content: string }[] = [];
  for (const message of messages) {
    const content = flattenForOnDevice(message);
    const before = turns.at(-1);
    // An empty message is skipped before roles are compared: a user message, an assistant message
    // with nothing but a tool call and a user message with its result become a single user turn.
    if (content === "" || (!before && message.role === "assistant")) continue;
    if (before?.role === message.role) before.content += `\n\n${content}`;
    else turns.push({ role: message.role, content });
  }
  return turns;
}

/** A message as text. Pictures and what tools once found become remarks. */
export function flattenForOnDevice(message: ChatMessage): string {
  return contentBlocks(message).flatMap(lineOf).join("\n").trim();
}

function lineOf(block: ContentBlock): readonly string[] {
  switch (block.type) {
    case "text":
      return [block.text];
    case "image":
      return ["[image omitted]"];
    // The call itself leaves no trace; its result, if there is one, names the tool.
    case "tool_use":
      return [];
    case "tool_result": {
      const label = block.name ? `Earlier result from ${block.name}` : "Earlier tool result";
      const result = shorten(textOrJson(block.content));
      return result === "" ? [] : [`[${label}${block.is_error ? " (error)" : ""}: ${result}]`];
    }
  }
}

function shorten(text: string): string {
  const trimmed = text.trim();
  // A result of 1501 characters keeps 1500 and gains the ellipsis.
  return trimmed.length <= TOOL_RESULT_LENGTH ? trimmed : `${trimmed.slice(0, TOOL_RESULT_LENGTH)}…`;
}
