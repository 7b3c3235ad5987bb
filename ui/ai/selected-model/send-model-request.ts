/*
 * Looks up the client for a request's provider and calls it only after checking that the request
 * can work there. The provider is split off on entry: it picks the client and the registry
 * entries, while the client receives just the remaining fields. Because the function is async, a
 * failed check reaches the caller as a rejected promise, before any client has been called.
 */
import type { AssistantMessage, ModelRequest, ProviderClient } from "../../records/ai/chat";
import { LOCAL_PROVIDER_ID } from "../../records/ai/providers";
import { AiProviderError } from "./ai-provider-error";
import { sendAnthropic } from "./clients/anthropic";
import { sendGemini } from "./clients/gemini";
import { sendOpenAi } from "./clients/openai";
import { hasImageBlocks } from "./messages";
import { runOnDeviceModel } from "./on-device/client";
import { getAiModel, getAiProvider, pickVisionModel, pickWebResearchModel } from "./provider-registry";

const CLIENTS: ReadonlyMap<string, ProviderClient> = new Map([
  ["anthropic", sendAnthropic],
  ["openai", sendOpenAi],
  ["gemini", sendGemini],
  [LOCAL_PROVIDER_ID, runOnDeviceModel],
]);

/**
 * Asks a model, whichever provider serves it. What the model can't do fails at once, with a sentence that says how
 * to go on; everything that fails later is an `AiProviderError`, too, but for the abort error of a cancelled request.
 */
export async function sendModelRequest({ provider, ...request }: ModelRequest): Promise<AssistantMessage> {
  const client = CLIENTS.get(provider);
  if (!client) throw new AiProviderError(`Unknown provider: ${provider}`, { provider });
  checkRequest(provider, request);
  return client(request);
}

/**
 * The key is checked before the abilities, so a request that lacks a key and also carries
 * unsupported images fails with kind "auth", not "capability".
 */
function checkRequest(provider: string, request: Omit<ModelRequest, "provider">): void {
  const known = getAiProvider(provider);
  const label = known?.label ?? provider;
  if (!known?.isLocal && !request.apiKey) {
    const message = `No API key configured for ${label}. Open Settings → AI to add one.`;
    throw new AiProviderError(message, { provider, kind: "auth" });
  }
  const named = `${label} ${request.model}`;
  const model = getAiModel(provider, request.model);
  const refuse = (message: string): never => {
    throw new AiProviderError(message, { provider, kind: "capability" });
  };
  // A model that the registry doesn't know counts as unable here and in the checks below, but it
  // passes if the request needs none of these abilities.
  if (request.constraint && !model?.supportsConstrainedOutput) refuse(`${named} cannot constrain its output.`);
  if (hasImageBlocks(request.messages) && !model?.supportsVision) {
    // The hint names another model of the same provider, or says that there is none.
    const other = pickVisionModel(provider)?.label;
    const hint = other ? `Use ${other} to send images.` : "This provider cannot read images in Quimbel yet.";
    refuse(`Images are not supported by ${named}. ${hint}`);
  }
  if (request.webResearch?.enabled && !model?.supportsWebResearchWithTools) {
    const other = pickWebResearchModel(provider)?.label;
    const hint = other
      ? `Use ${other} for web research.`
      : "This provider does not support web research in Quimbel yet.";
    refuse(`Web research is not available for ${named}. ${hint}`);
  }
}
