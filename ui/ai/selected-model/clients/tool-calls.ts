import { isPlainObject } from "../../../../shared/json/values";
import type { TextBlock, ToolUseBlock } from "../../../records/ai/chat";

export interface ToolCall {
  readonly id: string;
  readonly name: string;
  /** JSON, if the model got it right. */
  readonly arguments: string;
}

/** An answer's blocks: its text, if there is any, then its tool calls. */
export function toolCallsToBlocks(text: string, calls: readonly ToolCall[]): readonly (TextBlock | ToolUseBlock)[] {
  return [
    ...(text === "" ? [] : [{ type: "text", text } as const]),
    ...calls.map(
      (call) => ({ type: "tool_use", id: call.id, name: call.name, input: toolInput(call.arguments) }) as const,
    ),
  ];
}

/** The arguments of a tool call. What is no JSON object stays as it came, for the tool to refuse. */
export function toolInput(text: string): Readonly<Record<string, unknown>> {
  if (text === "") return {};
  try {
    const input: unknown = JSON.parse(text);
    if (isPlainObject(input)) return input;
  } catch {}
  return { __raw: text };
}

/** A tool's result, or its input, as text. */
export function textOrJson(value: unknown): string {
  return typeof value === "string" ? value : JSON.stringify(value ?? "");
}
