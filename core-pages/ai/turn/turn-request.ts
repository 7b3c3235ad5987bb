/*
 * Turns a conversation, a chosen model and the page's data into what the agent loop runs on. A
 * remote turn takes one of three forms, web-only, confined to a shared folder, or the whole vault,
 * and the form decides the tools and the data behind them. An on-device turn has no tools at all.
 * The data in the tool context is also what the approval is built on, so both see the same notes.
 */
import type {
  AssistantContext,
  AssistantData,
  AssistantTool,
  AssistantToolContext,
} from "../../../ui/ai/assistant/contracts";
import type { PluginDevelopment } from "../../../ui/ai/assistant/plugin-development";
import { buildNoteContextPrompt } from "../../../ui/ai/selected-model";
import { LOCAL_PROVIDER_ID } from "../../../ui/records/ai/providers";
import { createSharedFolderDataProxy } from "../context/shared-folder";
import { ownTypeLabels } from "../context/type-names";
import { webOnlyData } from "../context/vault-data";
import type { Conversation } from "../conversation/conversation";
import { ASSISTANT_TOOLS, SHARED_FOLDER_ASSISTANT_TOOLS, WEB_ONLY_ASSISTANT_TOOLS } from "../tools/tool-sets";
import type { AgentLoopRequest } from "./agent-loop";
import { buildAssistantSystemPrompt } from "./system-prompt";
import type { TurnWebResearchPlan } from "./web-research";

/** What one turn runs on. */
export interface AssistantTurnRequest
  extends Pick<AgentLoopRequest, "provider" | "model" | "apiKey" | "system" | "tools" | "webResearch" | "toolContext"> {
  /**
   * TurnRunner shows a "local" answer with the plain rendering and offers the on-device model only
   * after a "cloud" failure.
   */
  readonly kind: "cloud" | "local";
  readonly webOnly: boolean;
}

const SESSION_ID = "tab";

/**
 * `confirmWith` is a factory because the data is narrowed only in here, and the approval has to
 * judge by the narrowed data.
 */
export function buildRemoteTurnRequest(
  { webOnly, scope, context, lastRead }: Conversation,
  { provider, model, webResearch }: TurnWebResearchPlan,
  apiKey: string,
  data: AssistantData,
  confirmWith: (data: AssistantData) => NonNullable<AssistantToolContext["confirm"]>,
  pluginDevelopment: PluginDevelopment | null = null,
): AssistantTurnRequest {
  // Getting the same object back means that nothing is confined. The comparisons with `data` below
  // rest on that identity and decide the tools, the type names and plug-in development.
  const confined = createSharedFolderDataProxy(data, scope);
  // Who sees one shared folder alone learns nothing else of the vault.
  const ownTypes = confined === data ? ownTypeLabels() : [];
  const system = buildAssistantSystemPrompt(context, { webResearch, webOnly, ownTypes });
  const request = { kind: "cloud", provider, model, apiKey, system, webResearch, webOnly } as const;
  const { workspaceContext } = data;
  // Web-only comes first and wins over a shared folder. Its tool context carries neither
  // `lastRead` nor `pluginDevelopment`.
  if (webOnly) {
    const only = webOnlyData(data);
    const toolContext = { data: only, workspaceContext, confirm: confirmWith(only), sessionId: SESSION_ID };
    return { ...request, tools: WEB_ONLY_ASSISTANT_TOOLS, toolContext };
  }
  const tools: readonly AssistantTool[] = confined === data ? ASSISTANT_TOOLS : SHARED_FOLDER_ASSISTANT_TOOLS;
  const confirm = confirmWith(confined);
  return {
    ...request,
    tools,
    toolContext: {
      ...{ data: confined, workspaceContext, confirm, lastRead, sessionId: SESSION_ID },
      ...(confined === data && pluginDevelopment && { pluginDevelopment }),
    },
  };
}

/** The on-device model only talks. */
export function buildOnDeviceTurnRequest(
  model: string,
  context: AssistantContext,
  data: AssistantData,
): AssistantTurnRequest {
  // No `confirm` is needed: with an empty tool list, the loop answers a tool call with an error
  // before it would ask.
  return {
    kind: "local",
    provider: LOCAL_PROVIDER_ID,
    model,
    apiKey: null,
    system: buildNoteContextPrompt(context),
    tools: [],
    webResearch: { enabled: false },
    toolContext: { data, workspaceContext: data.workspaceContext, sessionId: SESSION_ID },
    webOnly: false,
  };
}
