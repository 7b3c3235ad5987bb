/*
 * Runs models through node-llama-cpp. `load` starts the shared engine if need be and gives a model
 * with one context; `tokenizePrompt` turns a conversation into tokens, and a sequence takes these
 * in through `evaluate` and `generate`. A context has room for one sequence, so a new one waits
 * until the one before was disposed of. Whoever creates a sequence therefore has to dispose of it,
 * also after a failure, or the next request waits forever.
 */
import type {
  ChatHistoryItem,
  ChatWrapper,
  Llama,
  LlamaContext,
  LlamaContextSequence,
  LlamaGrammar,
  LlamaModel,
  Token,
} from "node-llama-cpp";
import { optionalDependencies } from "../../package.json";
import { type Constraint, messageText, type NeutralMessage } from "../../shared/ai/local/ports";
import {
  type GenerateOptions,
  type GenerateResult,
  type LlmBackend,
  LlmBackendError,
  type LlmSequence,
  type LoadedModel,
  type LoadOptions,
} from "./llm-backend";

export const ENGINE_NAME = "llama.cpp";
/**
 * The version as `package.json` states it; the installed package isn't asked.
 */
export const ENGINE_VERSION = `node-llama-cpp ${optionalDependencies["node-llama-cpp"]}`;

/** The engine's package is optional: there are systems that it can't be installed on. */
export function isEngineInstalled(): boolean {
  try {
    // Resolving finds the package without running it, and throws when it isn't there.
    return import.meta.resolve("node-llama-cpp") !== "";
  } catch {
    return false;
  }
}

interface Engine {
  readonly llama: Llama;
  readonly library: typeof import("node-llama-cpp");
}

let engine: Promise<Engine> | null = null;

/** One engine serves the whole process. It is loaded when the first model is needed. */
function sharedEngine(): Promise<Engine> {
  // The promise is kept rather than its result, so calls during the start share one engine. A
  // failed start is forgotten, and the next call tries again.
  engine ??= startEngine().catch((error: unknown) => {
    engine = null;
    throw error;
  });
  return engine;
}

async function startEngine(): Promise<Engine> {
  // Imported at this point because the package may be missing. The `import type` above leaves
  // nothing to load at run time.
  const library = await import("node-llama-cpp");
  const llama = await library.getLlama({
    logLevel: library.LlamaLogLevel.error,
    // What isn't installed is neither compiled nor fetched.
    build: "never",
    skipDownload: true,
  });
  return { llama, library };
}

export interface LlamaBackendOptions {
  /** How many of a model's layers the graphics processor takes; without it, as many as fit. */
  readonly gpuLayers?: number;
  /** How many of the processor's cores compute; without it, all that are good at it. */
  readonly threads?: number;
}

/** Runs models with llama.cpp. Opens the model file it is given, and nothing else. */
export class LlamaBackend implements LlmBackend {
  /**
   * A `load` overwrites this without freeing what it held, so `unload` has to come first.
   */
  private loaded: LoadedLlama | null = null;
  /** Without weights: enough to count tokens. */
  private vocabulary: { readonly path: string; readonly model: LlamaModel } | null = null;

  constructor(private readonly options: LlamaBackendOptions = {}) {}

  async load({ path, contextTokens, signal, onProgress }: LoadOptions): Promise<LoadedModel> {
    const { gpuLayers, threads } = this.options;
    try {
      const engine = await sharedEngine();
      const model = await engine.llama.loadModel({
        modelPath: path,
        useMmap: true,
        loadSignal: signal,
        onLoadProgress: onProgress,
        ...(gpuLayers !== undefined && { gpuLayers }),
      });
      // `LoadedLlama` gets this function too, as it may need another context with the same
      // settings.
      const createContext = (contextSize: number) =>
        model.createContext({ contextSize, sequences: 1, ...(threads !== undefined && { threads }) });
      // The model is already in memory and nobody else holds it yet, so it has to be freed here if
      // its context fails.
      const context = await createContext(contextTokens).catch(async (error: unknown) => {
        await disposeQuietly(model);
        throw error;
      });
      this.loaded = new LoadedLlama(path, engine, model, context, createContext);
      return this.loaded;
    } catch (error) {
      // After an abort the error passes unchanged, since a code for it would mislead.
      throw signal.aborted ? error : classifyLoadError(error);
    }
  }

  async countTokens(path: string, texts: readonly string[]): Promise<readonly number[]> {
    // A loaded model can count as well, which spares opening its file a second time.
    const model = this.loaded?.path === path ? this.loaded.model : await this.vocabularyOf(path);
    return texts.map((text) => model.tokenize(text).length);
  }

  async unload(): Promise<void> {
    // Both fields are cleared before the first wait, so a count that comes in meanwhile doesn't
    // pick up a model that is being freed.
    const { loaded, vocabulary } = this;
    this.loaded = null;
    this.vocabulary = null;
    await loaded?.dispose();
    await disposeQuietly(vocabulary?.model);
  }

  private async vocabularyOf(path: string): Promise<LlamaModel> {
    if (this.vocabulary?.path === path) return this.vocabulary.model;
    // At most one vocabulary is held. The field stays null until the new one is loaded, so after a
    // failure the next count starts afresh.
    const previous = this.vocabulary;
    this.vocabulary = null;
    await disposeQuietly(previous?.model);
    const { llama } = await sharedEngine();
    const model = await llama.loadModel({ modelPath: path, vocabOnly: true });
    this.vocabulary = { path, model };
    return model;
  }
}

/**
 * A loaded model and its current context. The context may be replaced between two sequences, while
 * the model stays the same.
 */
class LoadedLlama implements LoadedModel {
  readonly contextTokens: number;
  private template: ChatWrapper | null = null;
  private lastSequence: LlamaSequence | null = null;

  constructor(
    readonly path: string,
    private readonly engine: Engine,
    readonly model: LlamaModel,
    private context: LlamaContext,
    private readonly createContext: (contextSize: number) => Promise<LlamaContext>,
  ) {
    this.contextTokens = context.contextSize;
  }

  tokenizePrompt(system: string | undefined, messages: readonly NeutralMessage[]): readonly number[] {
    this.template ??= this.resolveTemplate();
    const { contextText } = this.template.generateContextState({ chatHistory: toChatHistory(system, messages) });
    return contextText.tokenize(this.model.tokenizer, "trimLeadingSpace");
  }

  createSequence(): LlmSequence {
    // Returns without waiting: the sequence gets a promise, which it awaits when it is used. The
    // first one has no predecessor to wait for.
    const obtained = this.obtainSequence(this.lastSequence?.left);
    this.lastSequence = new LlamaSequence(this.engine, this.model, obtained);
    return this.lastSequence;
  }

  async dispose(): Promise<void> {
    // The context goes before the model that it was made from.
    await disposeQuietly(this.context);
    await disposeQuietly(this.model);
  }

  private resolveTemplate(): ChatWrapper {
    // A model that may think aloud would spend its answer on it. One that never does would only wonder.
    const mayThink = this.model.fileInfo.metadata.tokenizer?.chat_template?.includes("enable_thinking");
    return this.engine.library.resolveChatWrapper(this.model, {
      warningLogs: false,
      fallbackToOtherWrappersOnJinjaError: true,
      customWrapperSettings: {
        jinjaTemplate: { reasoning: false },
        ...(mayThink && { qwen: { thoughts: "discourage" } }),
      },
    });
  }

  private async obtainSequence(previousLeft: Promise<void> | undefined): Promise<LlamaContextSequence> {
    await previousLeft;
    try {
      return this.context.getSequence();
    } catch {
      // Some models can't use a sequence twice. A new context brings a new one.
      await disposeQuietly(this.context);
      // The field has to change as well, so that `dispose` frees the new context.
      this.context = await this.createContext(this.contextTokens);
      return this.context.getSequence();
    }
  }
}

/**
 * One request's hold on the context. `dispose` frees nothing itself: it settles a promise, and
 * `left` then frees the sequence as soon as it has been obtained.
 */
class LlamaSequence implements LlmSequence {
  /** Settles once the model is free for the next sequence. */
  readonly left: Promise<void>;
  /**
   * The constructor puts the promise's `resolve` here, which runs at once, so `dispose` never
   * meets the empty function. Calling it twice does no harm.
   */
  private leave = () => {};

  constructor(
    private readonly engine: Engine,
    private readonly model: LlamaModel,
    private readonly obtained: Promise<LlamaContextSequence>,
  ) {
    const disposed = new Promise<void>((resolve) => {
      this.leave = resolve;
    });
    // The failure still reaches `evaluate` and `generate`. This handler keeps it from counting as
    // unhandled before they ask.
    obtained.catch(() => {});
    // If no sequence was obtained, null is disposed of, and `left` settles all the same. Otherwise
    // one failure would block the sequences after it.
    this.left = disposed.then(async () => disposeQuietly(await obtained.catch(() => null)));
  }

  async evaluate(tokens: readonly number[]): Promise<void> {
    const sequence = await this.obtained;
    await sequence.evaluateWithoutGeneratingNewTokens(tokens as Token[]);
  }

  async generate(options: GenerateOptions): Promise<GenerateResult> {
    const { tokens, maxTokens, temperature, constraint, shouldStop, onText } = options;
    const { model, engine } = this;
    const sequence = await this.obtained;
    const grammar = constraint && (await grammarFor(engine.llama, constraint));
    const grammarEvaluationState = grammar && new engine.library.LlamaGrammarEvaluationState({ model, grammar });
    // All kept tokens are turned into text anew each time, and just the new end is passed on: with
    // 5 characters passed on, "Hello you" yields " you".
    const kept: Token[] = [];
    let text = "";
    let passedOn = 0;
    const passOn = () => {
      if (text.length > passedOn) onText(text.slice(passedOn));
      passedOn = Math.max(passedOn, text.length);
    };
    // A grammar that is complete ends the tokens without a last one.
    let stop: GenerateResult["stop"] = "eos";
    const generated = sequence.evaluate(tokens as Token[], {
      temperature,
      ...(grammarEvaluationState && { grammarEvaluationState }),
    });
    // Leaving the loop early also closes the generator.
    for await (const token of generated) {
      // Asked before the token is kept, so the one that arrives after a stop is neither counted
      // nor shown.
      if (shouldStop()) {
        stop = "stopped";
        break;
      }
      if (model.isEogToken(token)) break;
      kept.push(token);
      text = model.detokenize(kept);
      // A character may take several tokens.
      if (!text.endsWith("\uFFFD")) passOn();
      // The grammar would go on with white space.
      if (constraint?.type === "json_schema" && isCompleteJson(text)) break;
      // With a limit of 3 the third token is kept and the loop ends. An end token in fourth place
      // isn't seen, so the result is "max-tokens".
      if (kept.length >= maxTokens) {
        stop = "max-tokens";
        break;
      }
    }
    // Passes on a character that was held back as incomplete, since no further token will finish
    // it.
    if (stop !== "stopped") passOn();
    return { stop, outputTokens: kept.length };
  }

  dispose(): void {
    this.leave();
  }
}

/** The conversation as the engine's templates want it: turns alternate, and the last one is the model's to write. */
export function toChatHistory(system: string | undefined, messages: readonly NeutralMessage[]): ChatHistoryItem[] {
  const turns: { role: NeutralMessage["role"]; text: string }[] = [];
  for (const message of messages) {
    const previous = turns.at(-1);
    const text = messageText(message);
    // Messages of one role are joined. Answers before the first user message fall through both
    // branches and are dropped.
    if (previous?.role === message.role) previous.text += `\n\n${text}`;
    else if (previous || message.role === "user") turns.push({ role: message.role, text });
  }
  const history = turns.map(
    ({ role, text }): ChatHistoryItem =>
      role === "user" ? { type: "user", text } : { type: "model", response: [text] },
  );
  // An assistant's message at the end stays the last turn, for the model to continue.
  if (history.at(-1)?.type !== "model") history.push({ type: "model", response: [] });
  return system ? [{ type: "system", text: system }, ...history] : history;
}

export async function grammarFor(
  llama: Pick<Llama, "createGrammar" | "createGrammarForJsonSchema">,
  constraint: Constraint,
): Promise<LlamaGrammar> {
  if (constraint.type === "json_schema")
    return llama.createGrammarForJsonSchema(constraint.schema as { type: "object" });
  const values = constraint.values.filter((value) => typeof value === "string" && value !== "");
  if (values.length === 0) {
    throw new LlmBackendError("unsupported-model", "An enum constraint needs at least one value.");
  }
  // JSON's quotes serve as the grammar's: yes and no become `root ::= "yes" | "no"`.
  return llama.createGrammar({ grammar: `root ::= ${values.map((value) => JSON.stringify(value)).join(" | ")}` });
}

const MEMORY_FAILURE = /not enough|insufficient|out of memory|vram|failed to allocate|memory/;
const UNSUPPORTED = /unknown model architecture|unsupported|invalid gguf|not a gguf/;

/**
 * Goes by the engine's wording, in lower case like the patterns. Memory is tested first because
 * its messages may match the other pattern too. The engine's own text isn't passed on.
 */
export function classifyLoadError(error: unknown): LlmBackendError {
  const message = (error instanceof Error ? error.message : String(error)).toLowerCase();
  if (MEMORY_FAILURE.test(message)) return new LlmBackendError("insufficient-memory", "Not enough memory.");
  if (UNSUPPORTED.test(message)) return new LlmBackendError("unsupported-model", "Unsupported model.");
  return new LlmBackendError("load-failed", "The model could not be loaded.");
}

function isCompleteJson(text: string): boolean {
  // Parsing is tried only after a closing bracket. `{"a":{}` has one but doesn't parse, so the
  // answer goes on.
  if (!/[}\]]\s*$/.test(text)) return false;
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/** Whatever can't be let go is of no use to anybody, and nobody can do anything about it. */
async function disposeQuietly(held: { dispose(): Promise<void> } | null | undefined): Promise<void> {
  // For null the whole chain is skipped, `catch` included.
  await held?.dispose().catch(() => {});
}
