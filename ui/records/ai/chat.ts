import type { Constraint, GenerateEvent } from "../../../shared/ai/local/ports";

/** Text that stands in a conversation. */
export interface TextBlock {
  readonly type: "text";
  readonly text: string;
}

/** A picture that the user sends. */
export interface ImageBlock {
  readonly type: "image";
  readonly source: {
    readonly type: "base64";
    /** Such as "image/jpeg". */
    readonly media_type: string;
    readonly data: string;
  };
}

/** The model calls a tool. */
export interface ToolUseBlock {
  readonly type: "tool_use";
  readonly id: string;
  readonly name: string;
  /** `{ __raw: text }` when what the model sent is no JSON. */
  readonly input: Readonly<Record<string, unknown>>;
}

/** What a tool answered. It goes back in a message of the user. */
export interface ToolResultBlock {
  readonly type: "tool_result";
  readonly tool_use_id: string;
  readonly content?: unknown;
  readonly is_error?: boolean;
  /** The tool's. */
  readonly name?: string;
  /** The call changed something. */
  readonly isWrite?: boolean;
  /** Which parts of the content tell something of notes, in their order. */
  readonly notes?: readonly ToldOfNotes[];
}

/** A part of a text, and the notes of which it tells. */
export interface ToldOfNotes {
  readonly ids: readonly string[];
  readonly from: number;
  readonly to: number;
}

export type ContentBlock = TextBlock | ImageBlock | ToolUseBlock | ToolResultBlock;

/** One turn of a conversation, whichever provider serves it. */
export interface ChatMessage {
  readonly role: "user" | "assistant";
  readonly content: string | readonly ContentBlock[];
  /** Of a question: the notes whose text went along. Earlier versions didn't say. */
  readonly attached?: readonly string[];
  /** Those of them whose words stand in the question itself. */
  readonly quoted?: readonly string[];
  /** A provider's own record of its answer, which the next request hands back unchanged. */
  readonly providerMetadata?: ProviderMetadata;
}

export interface ProviderMetadata {
  readonly anthropic?: { readonly content: readonly unknown[] };
  readonly openai?: { readonly output: readonly unknown[] };
  readonly gemini?: {
    readonly content: { readonly role?: string; readonly parts?: readonly unknown[] };
    readonly groundingMetadata?: unknown;
  };
}

export interface ToolDefinition {
  readonly name: string;
  readonly description: string;
  /** A JSON Schema object. */
  readonly input_schema: Readonly<Record<string, unknown>>;
}

export interface WebResearchOptions {
  readonly enabled: boolean;
  /** "inline" writes the sources into the answer as numbered links. */
  readonly citationMode?: string;
}

export interface ModelRequest {
  readonly provider: string;
  readonly model: string;
  /** Required by every provider but the on-device one. */
  readonly apiKey?: string | null;
  readonly system?: string;
  /** Oldest first. */
  readonly messages: readonly ChatMessage[];
  readonly tools?: readonly ToolDefinition[];
  readonly webResearch?: WebResearchOptions;
  readonly constraint?: Constraint;
  /** Only the on-device model minds it. */
  readonly maxOutputTokens?: number;
  /** Hears each new piece of the answer's text, in order. */
  readonly onDelta?: (text: string) => void;
  /** Hears how the on-device engine gets ready. */
  readonly onStatus?: (event: EngineStatus) => void;
  readonly signal?: AbortSignal;
}

export type EngineStatus = Extract<GenerateEvent, { type: "queued" | "loading" }>;

export type AssistantMessage = ChatMessage & {
  readonly role: "assistant";
  readonly content: readonly (TextBlock | ToolUseBlock)[];
  /** The provider ended it before the model was done. */
  readonly isCut?: true;
};

/** Takes requests to one provider. */
export type ProviderClient = (request: Omit<ModelRequest, "provider">) => Promise<AssistantMessage>;

export type SendModelRequest = (request: ModelRequest) => Promise<AssistantMessage>;
