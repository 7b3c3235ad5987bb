/*
 * Takes a question from the input to a stored answer, one turn at a time. A sent text is planned,
 * added to the history and answered: the context is loaded first, then the agent loop runs and
 * reports back through callbacks that write to the transcript and store the conversation.
 * `running` is the lock between turns, and `said` holds streamed text that the history doesn't
 * have yet. "Try again" and the on-device offer join the same path further down, without adding
 * the question a second time.
 */
import { messageOf } from "../../../shared/error-message";
import type { AssistantData, AssistantNote } from "../../../ui/ai/assistant/contracts";
import type { PluginDevelopment } from "../../../ui/ai/assistant/plugin-development";
import {
  AiProviderError,
  blocksText,
  contentBlocks,
  getAiProvider,
  isAbortError,
  onDevicePreferences,
  type ResolvedModel,
  sendModelRequest,
  startApiKeys,
} from "../../../ui/ai/selected-model";
import type { RenderMarkdownOptions } from "../../../ui/editor/kit/preview/render-markdown";
import { createButton } from "../../../ui/kit/controls";
import type { TypingPause } from "../../../ui/kit/typing-pause";
import type { ChatMessage, EngineStatus } from "../../../ui/records/ai/chat";
import { LOCAL_PROVIDER_ID } from "../../../ui/records/ai/providers";
import { type ApprovalMode, createToolApprovalPolicy, type RememberedApprovals } from "../approval/policy";
import { sharedFolderOf } from "../context/shared-folder";
import { type Conversation, staysInFolder, userMessage, withAttached } from "../conversation/conversation";
import type { PageElements } from "../page-elements";
import type { AnswerRendering } from "../transcript/answer-rendering";
import type { Transcript } from "../transcript/transcript";
import { CutAnswerError, EmptyAnswerError, runAgentLoop, TurnLimitError } from "./agent-loop";
import { describeProviderFailure } from "./failures";
import { type AssistantTurnRequest, buildOnDeviceTurnRequest, buildRemoteTurnRequest } from "./turn-request";
import { planTurnWebResearch, type TurnWebResearchPlan } from "./web-research";

/** What a turn needs of its page. */
export interface TurnPage {
  readonly conversation: Conversation;
  readonly transcript: Transcript;
  readonly elements: PageElements;
  readonly rendering: AnswerRendering;
  readonly answerRendering: RenderMarkdownOptions;
  readonly data: AssistantData;
  readonly pluginDevelopment: PluginDevelopment;
  readonly approvals: RememberedApprovals;
  readonly typing: TypingPause;
  /**
   * Can become true while a turn waits for something, so it is asked again after waiting, before
   * the transcript is touched.
   */
  readonly isDestroyed: boolean;
  getApprovalMode(): ApprovalMode;
  resolveModel(): ResolvedModel;
  loadContext(): Promise<void>;
  showHistory(): void;
  showAiSettings(): void;
  store(): boolean;
  withholdHidden(): void;
  keep(): void;
  refresh(): void;
  focus(): void;
}

/** How often the beginning of a long answer is kept on this device. */
const KEEP_EVERY_MS = 2000;

/** Asks the model, one question at a time. */
export class TurnRunner {
  /**
   * Set from start() on. runPlanned clears it for a moment before run() takes it again, with no
   * await in between, so no other question can slip in.
   */
  private running: AbortController | null = null;
  /**
   * Emptied as soon as the history holds the same text; otherwise `unfinished` would give that
   * text a second time.
   */
  private said = "";
  private keptAt = 0;
  /** The question that was sent during an answer. It is asked after that, unless it is written on. */
  private next: string | null = null;
  /** Offers to ask the last question once more. */
  private retry: HTMLElement | null = null;
  /** Says that the question waits for a key. */
  private missingKey: HTMLElement | null = null;

  constructor(private readonly page: TurnPage) {}

  get isRunning(): boolean {
    return this.running !== null;
  }

  stop(): void {
    // Cleared first, or end() would send the waiting question right after the stop. `running` is
    // left to the turn itself, which clears it when the abort has reached it.
    this.next = null;
    this.running?.abort();
  }

  /** The answer that is being written, as far as it is there: a crash must not take all of it. */
  get unfinished(): readonly ChatMessage[] {
    const { said } = this;
    return said.trim() === "" ? [] : [{ role: "assistant", content: [{ type: "text", text: said }] }];
  }

  /** Sends what stands in the input. A refusal leaves it there. */
  async send(): Promise<void> {
    const { page } = this;
    const { transcript, elements } = page;
    const sent = elements.input.value;
    const text = sent.trim();
    if (text === "") return;
    // The text stays in the input and is only remembered. end() sends it if the input still holds
    // exactly this.
    if (this.running) {
      this.next = sent;
      return;
    }
    // Right after a start they are still being read.
    await startApiKeys().catch(() => {});
    const { conversation } = page;
    const now = elements.input.value;
    // While the keys were read, another turn may have begun, the page may have gone or the text
    // may have been edited. Text added at the end is fine; with any other edit nothing is sent and
    // the input stays as it is.
    if (this.running || page.isDestroyed || !now.startsWith(sent)) return;
    // Planned before anything changes, so a refusal leaves both the input and the history alone.
    const planned = this.planTurn(text);
    if (!planned) return page.refresh();
    // With "Hello" sent and "Hello world" in the input by now, " world" stays there.
    const { plan, apiKey } = planned;
    // The next question may have been begun meanwhile.
    elements.setInput(now.slice(sent.length));
    const message = userMessage(text);
    // The question is in the history and kept before the model is asked, so offerUnanswered can
    // still find it if the window closes during the answer.
    this.setHistory([...conversation.history, message]);
    page.keep();
    elements.setSaved(false);
    transcript.add(message, page.answerRendering);
    if (plan.statusMessage) transcript.addNote(plan.statusMessage);
    await this.runPlanned(plan, apiKey);
  }

  /** Who answers, and with which key: none on this device. Null when nobody can, which the person is told. */
  private planTurn(text: string): { readonly plan: TurnWebResearchPlan; readonly apiKey: string | null } | null {
    // Besides choosing, this writes refusals to the transcript and records the on-device model in
    // the conversation. The history stays untouched.
    const { transcript, conversation } = this.page;
    const { webOnly } = conversation;
    const { provider, model, apiKey } = this.page.resolveModel();
    const refuse = (message: string) => {
      transcript.addError(message);
      return null;
    };
    if (provider === LOCAL_PROVIDER_ID) {
      if (webOnly) return refuse("Web only mode needs a cloud model with web research. Choose one to continue.");
      if (model === "") {
        return refuse(
          "Nothing was sent: the on-device model of this conversation is no longer here. Choose the model that may read the conversation and go on with it.",
        );
      }
      // Without any key the device answers, and it goes on answering when a key is added.
      conversation.onDeviceModel = model;
      return {
        plan: { provider, model, intent: { enabled: false, reason: "none" }, webResearch: { enabled: false } },
        apiKey: null,
      };
    }
    // An empty key counts as none. Past this point the key is a real string, so a null key in the
    // plan means the on-device model and nothing else.
    if (!apiKey) {
      this.tellOfMissingKey(provider);
      return null;
    }
    const plan = planTurnWebResearch({ provider, model }, text, { webOnly });
    if (!webOnly || plan.webResearch.enabled) return { plan, apiKey };
    return refuse(
      "Web research is unavailable for this provider. Choose a web-capable model to continue in Web only mode.",
    );
  }

  tellOfMissingKey(provider: string): void {
    const label = getAiProvider(provider)?.label ?? provider;
    // Takes away an earlier notice, so that repeated tries don't pile them up.
    this.forgetMissingKey();
    this.missingKey = this.page.transcript.addError(
      `No API key configured for ${label}. Open Settings → AI to add one.`,
      createButton({ label: "Add a key", small: true, onClick: () => this.page.showAiSettings() }),
    );
  }

  /** Somebody can answer now. */
  forgetMissingKey(): void {
    this.missingKey?.remove();
    this.missingKey = null;
  }

  /** Answers the last question of the conversation. */
  private async runPlanned(plan: TurnWebResearchPlan, apiKey: string | null): Promise<void> {
    const { page } = this;
    // Takes the lock before the first await: a question sent while the context loads is remembered
    // for later and starts no second turn.
    const turn = this.start();
    const { webOnly, scope } = page.conversation;
    let about: AssistantNote | null = null;
    try {
      // The attached note as it is now, not as it was when it was attached.
      await page.loadContext();
      // A note that can't be read gives null, and the turn goes on without it.
      if (webOnly && scope.type === "file") about = await page.data.get(scope.fileId).catch(() => null);
    } finally {
      // run() returns at once while this is set, so it has to be free before the call below.
      this.running = null;
    }
    // Loading doesn't take the signal, so a stop during it throws nothing and has to be asked for
    // here.
    if (turn.signal.aborted) {
      if (!page.isDestroyed) page.transcript.addNote("Stopped.");
      this.end();
      return;
    }
    page.withholdHidden();
    const { conversation, data } = page;
    const knowsSharedAlone = !webOnly && staysInFolder(conversation, sharedFolderOf(data, conversation.scope));
    this.setHistory(withAttached(conversation, about));
    // Null comes from planTurn only for the local provider.
    const request =
      apiKey === null
        ? buildOnDeviceTurnRequest(plan.model, conversation.context, data)
        : buildRemoteTurnRequest(
            conversation,
            plan,
            apiKey,
            data,
            (confined) =>
              createToolApprovalPolicy({
                // Passed as a function, so the policy can ask for the mode of the moment and isn't
                // tied to the one at the start of the turn.
                getMode: () => page.getApprovalMode(),
                approvals: page.approvals,
                onlyAdds: webOnly,
                data: confined,
                knowsSharedAlone,
                whenQuiet: () => page.typing.wait(),
              }),
            page.pluginDevelopment,
          );
    await this.run(request);
  }

  private start(): AbortController {
    // Each turn needs a controller of its own, since an aborted signal can't be used again.
    const turn = new AbortController();
    this.running = turn;
    // The conversation goes on.
    this.retry?.remove();
    this.retry = null;
    this.page.refresh();
    return turn;
  }

  private async run(request: AssistantTurnRequest): Promise<void> {
    const { page } = this;
    // The on-device offer calls this directly, without runPlanned, so the check can't be left to
    // the callers.
    if (this.running || page.isDestroyed) return;
    const { transcript, conversation } = page;
    const turn = this.start();
    const rendering = request.kind === "local" || request.webOnly ? page.rendering.plain : page.rendering.vault;
    // The loop may go on after the page is gone; this turns its display callbacks into no-ops from
    // then on. onDelta and onHistory aren't wrapped, because they also keep text that must not
    // depend on the display.
    const whileShown =
      <Args extends unknown[]>(act: (...args: Args) => void) =>
      (...args: Args) => {
        if (!page.isDestroyed) act(...args);
      };
    transcript.setStatus("Thinking…");
    try {
      const history = await runAgentLoop({
        ...request,
        messages: conversation.history,
        signal: turn.signal,
        send: sendModelRequest,
        onDelta: (text) => {
          this.said += text;
          if (page.isDestroyed) return;
          transcript.write(text, rendering);
          // Stores at most once in KEEP_EVERY_MS. If it last stored at 10000, a piece at 11500 is
          // only shown, and one at 12100 stores and starts the next interval.
          if (performance.now() - this.keptAt < KEEP_EVERY_MS) return;
          page.store();
          this.keptAt = performance.now();
        },
        onStatus: whileShown((status: EngineStatus) => this.showStatus(status)),
        onToolEvent: whileShown((event) => transcript.tell(event)),
        // The loop calls onHistory right after this, or after the next synchronous steps, so the
        // text is in neither place only for a moment within one task.
        onAssistantMessage: () => {
          this.said = "";
          if (!page.isDestroyed) transcript.endAnswer();
        },
        // Runs before each tool call and after the results too, so a closed window leaves a
        // history that can be gone on with. A partial one already ends with the streamed text.
        onHistory: (said, isPartial) => {
          this.said = "";
          this.setHistory(said, isPartial);
          page.store();
        },
      });
      this.setHistory(history);
      if (!page.isDestroyed) page.showHistory();
    } catch (error) {
      // Without a page the error is shown nowhere, but end() below still runs and keeps what there
      // is.
      if (!page.isDestroyed) this.showFailure(error, request);
    }
    this.end();
  }

  private end(): void {
    const { page } = this;
    // Has to be cleared before the send() below, which would otherwise only remember the question
    // again.
    this.running = null;
    this.said = "";
    page.keep();
    if (page.isDestroyed) return;
    page.transcript.endAnswer();
    page.transcript.setStatus(null);
    page.refresh();
    page.elements.focusAfterAnswer();
    // Sent only if the input is unchanged: "Why?" still standing there goes out, while "Why? And
    // how" waits for the person.
    if (this.next !== null && this.next === page.elements.input.value) void this.send();
    this.next = null;
  }

  private setHistory(history: readonly ChatMessage[], isPartial = false): void {
    // Both fields change together, so a new history never keeps the partial mark of the old one.
    // Leaving out `isPartial` means that the last answer is whole.
    Object.assign(this.page.conversation, { history, isPartial });
  }

  private showStatus(status: EngineStatus): void {
    const { transcript } = this.page;
    if (status.type === "loading") {
      // A progress of 0.426 shows as 43%. From 1 on, the percentage gives way to the text about
      // reading, and a queue position of 0 leaves the status as it was.
      const percent = Math.round(status.progress * 100);
      transcript.setStatus(status.progress >= 1 ? "Reading your message…" : `Loading the on-device model… ${percent}%`);
    } else if (status.position > 0) transcript.setStatus("Waiting for the on-device model…");
  }

  private showFailure(error: unknown, request: AssistantTurnRequest): void {
    const { transcript } = this.page;
    transcript.endAnswer();
    transcript.setStatus(null);
    // A stop is the person's own wish, so it gets a plain note with no retry. The other kinds
    // follow from the most specific to the unexpected, and only failures of the provider go on to
    // offer the on-device model.
    if (isAbortError(error)) {
      transcript.addNote("Stopped.");
      return;
    }
    if (error instanceof TurnLimitError || error instanceof CutAnswerError) {
      transcript.addNote(error.message);
      return;
    }
    if (error instanceof EmptyAnswerError) {
      transcript.addError(error.message, this.retryButton());
      return;
    }
    if (!(error instanceof AiProviderError)) {
      console.error("[ai] agent loop failed:", error);
      transcript.addError(`Unexpected error: ${messageOf(error)}`, this.retryButton());
      return;
    }
    const { message, canRetry, isMissingKey } = describeProviderFailure(error);
    const settings = createButton({ label: "Check the key", small: true, onClick: () => this.page.showAiSettings() });
    transcript.addError(message, isMissingKey && settings, canRetry && this.retryButton());
    this.offerOnDeviceModel(request);
  }

  /** Tells of a question that had no answer when the window closed, or only the beginning of one. */
  offerUnanswered(): void {
    const { conversation, transcript } = this.page;
    if (conversation.isPartial) transcript.addNote("This answer was cut short.", this.retryButton());
    else if (conversation.history.at(-1)?.role === "user") {
      transcript.addNote("This has no answer yet.", this.retryButton());
    }
  }

  /** Asks the last question once more, so that nobody has to type it again. The model of that moment answers. */
  private retryButton(): HTMLElement {
    const button = createButton({
      label: "Try again",
      small: true,
      onClick: () => {
        const { conversation } = this.page;
        if (this.running) return;
        // Planned first: if nobody can answer, the line with the button stays and the partial
        // answer isn't dropped.
        const planned = this.planTurn(lastQuestion(conversation.history));
        if (!planned) return;
        button.closest(".ai-line")?.remove();
        this.dropPartialAnswer();
        void this.runPlanned(planned.plan, planned.apiKey);
      },
    });
    // Remembered so that start() can remove it when the conversation goes on in another way.
    this.retry = button;
    return button;
  }

  /** The answer that broke off makes room for the whole one. */
  private dropPartialAnswer(): void {
    const { conversation } = this.page;
    // Without this check a whole answer would be cut off. The partial one is the last message, so
    // a question with half an answer becomes the question alone.
    if (!conversation.isPartial) return;
    this.setHistory(conversation.history.slice(0, -1));
    this.page.showHistory();
  }

  private offerOnDeviceModel({ kind, webOnly, provider }: AssistantTurnRequest): void {
    const { page } = this;
    const models = getAiProvider(LOCAL_PROVIDER_ID)?.models ?? [];
    if (kind === "local" || webOnly || models.length === 0) return;
    const { modelChoice } = onDevicePreferences;
    // Falls back to the first model if the preferred one isn't in the list. The list can't be
    // empty here, as that case has returned above.
    const offered = models.find(({ id }) => id === modelChoice) ?? models[0]!;
    const label = getAiProvider(provider)?.label ?? provider;
    const line = page.transcript.addNote(
      `${label} can't answer now. A model on this device can, without looking into your vault. `,
      createButton({
        label: "Use on-device model",
        small: true,
        onClick: () => {
          // The offer stays on the page while other turns may start, so both conditions are asked
          // at the click and not when the line is made.
          if (this.running || page.isDestroyed) return;
          line.remove();
          this.dropPartialAnswer();
          void this.run(buildOnDeviceTurnRequest(offered.id, page.conversation.context, page.data));
        },
      }),
      createButton({ label: "Not now", kind: "quiet", small: true, onClick: () => line.remove() }),
    );
    line.setAttribute("role", "group");
  }
}

/** What the person asked last. Between it and the end there may be calls of tools. */
function lastQuestion(history: readonly ChatMessage[]): string {
  // Messages of the model count as empty here, and so do user messages without text, so the search
  // from the end passes over them. A history without any question gives an empty string.
  const said = history.map((message) => (message.role === "user" ? blocksText(contentBlocks(message)) : ""));
  return said.findLast((text) => text !== "") ?? "";
}
