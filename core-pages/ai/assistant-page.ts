import { messageOf } from "../../shared/error-message";
import { jsonEqual } from "../../shared/json/values";
import type { AssistantContext, AssistantData, ContextScope } from "../../ui/ai/assistant/contracts";
import {
  ConversationStore,
  readScope,
  shortenOldConversations,
  withheldConversation,
} from "../../ui/ai/assistant/conversation-store";
import {
  getAiDefaultMode,
  onApiKeysChange,
  onModelSelectionChange,
  type ResolvedModel,
  readChosenModel,
  rememberAiWebOnly,
  resolveSelectedModel,
  saveModelSelection,
  startApiKeys,
} from "../../ui/ai/selected-model";
import { askBeforeLeaving } from "../../ui/editor/kit/ask-before-leaving";
import { followLinks } from "../../ui/editor/kit/interactions/follow-links";
import { installPreviewInteractions } from "../../ui/editor/kit/interactions/preview-interactions";
import { createButton } from "../../ui/kit/controls";
import { showTitleDialog } from "../../ui/kit/dialogs";
import type { PopoverHandle } from "../../ui/kit/popover";
import { showToast } from "../../ui/kit/toast";
import { TypingPause } from "../../ui/kit/typing-pause";
import { whileTyping } from "../../ui/kit/while-typing";
import { followOpenDocument } from "../../ui/note-session/open-documents";
import type { TextStore } from "../../ui/platform/device-texts";
import { LOCAL_PROVIDER_ID, type ModelSelection } from "../../ui/records/ai/providers";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { openFromPage, pageViewOptions } from "../../ui/shell/page-host";
import { OwnerShares } from "../../ui/sync/share/owner-shares";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { VaultChange } from "../../ui/vault/index/changes";
import { keyedChangesOf } from "../../ui/vault/index/file-changes";
import { becameWithheld } from "../../ui/vault/index/withheld";
import { activeVaultKey } from "../../ui/vault/startup/page-vault";
import { ActionPanel } from "./actions/action-panel";
import { type ApprovalMode, RememberedApprovals } from "./approval/policy";
import { type ContextView, contextWarning, describeContext, tabTitle } from "./context/context-chip";
import { openContextPicker } from "./context/context-picker";
import { resolveAssistantContext } from "./context/resolve-context";
import { createHiddenNoteLookup, createVaultAssistantData, distinctTitle } from "./context/vault-data";
import { type Conversation, changeMode, NO_CONTEXT, newConversation, proposedTitle } from "./conversation/conversation";
import { describeCopy, exportAssistantConversationMarkdown } from "./conversation/markdown";
import { createPluginDevelopment } from "./live/plugin-development";
import type { LiveCustomizationService } from "./live/service";
import { modelLabel } from "./model-picker";
import { createPageElements, type PageElements } from "./page-elements";
import { ASSISTANT_TOOLS } from "./tools/tool-sets";
import { AnswerRendering } from "./transcript/answer-rendering";
import { Transcript } from "./transcript/transcript";
import { TurnRunner } from "./turn/turn-runner";

/** What the page says of the attached note. */
const SHOWN_KEYS: readonly string[] = ["title", "private", "locked"];

/** Conversations that some page shows: two pages would write over each other's words. */
const shown = new Set<string>();
/** Pages that were left while a model answered. They go on, and wait to be shown again. */
const left = new Map<string, AssistantPage>();
/** Questions that were typed and not sent yet, in tabs that are closed. */
const drafts = new Map<string, string>();
/** Conversations that a new one took the place of. The way back in their tab leads to them. */
const replaced = new Map<string, Conversation>();

/** `kept` has the conversations of this device. */
export function openAssistantPage(
  container: HTMLElement,
  ctx: PageContext,
  vault: VaultDataLayer,
  kept: TextStore,
): AssistantPage {
  const params = ctx.initialParams ?? {};
  const conversations = new ConversationStore(kept, activeVaultKey());
  const id = wantedConversation(params, conversations);
  shortenOldConversations(kept, (each) => each === id || shown.has(each));
  const found = id === null ? undefined : left.get(id);
  if (id !== null) left.delete(id);
  const waiting = found?.isOf(vault) ? found : undefined;
  if (!waiting) found?.destroy();
  const page = waiting ?? new AssistantPage(ctx, vault, conversations);
  page.show(container, ctx);
  page.begin(params);
  if (!waiting) page.ask(params);
  return page;
}

/** The one that a tab names, or else the last one about the same thing. */
function wantedConversation({ scope, conversationId }: PageParams, store: ConversationStore): string | null {
  return typeof conversationId === "string" && conversationId !== ""
    ? conversationId
    : store.currentId(readScope(scope));
}

/** One conversation with a model, which may look into the vault and, if asked, change it. */
export class AssistantPage {
  readonly approvals = new RememberedApprovals();
  readonly typing = new TypingPause();
  readonly data: AssistantData;
  readonly pluginDevelopment: LiveCustomizationService;
  readonly transcript: Transcript;
  readonly rendering: AnswerRendering;
  conversation: Conversation;
  isDestroyed = false;
  readonly elements: PageElements;
  private readonly turns: TurnRunner;
  /**
   * The provider's model that answers wherever the conversation isn't held with one on this device. Null until one was
   * chosen or has answered.
   */
  private cloudSelection = readChosenModel();
  private savedSelection = this.cloudSelection;
  private approvalMode: ApprovalMode = "every-time";
  private picker: PopoverHandle | null = null;
  private contextLoads = 0;
  /** As of the last question. What others write there must not reach the rest of the vault through the model. */
  private sharedFolders: readonly string[] = [];
  /** The person was told that the device keeps no more of this conversation. */
  private toldTooLong = false;
  private readonly actions: ActionPanel;
  private readonly endings: (() => void)[];
  private stopListening = () => {};

  constructor(
    private ctx: PageContext,
    private readonly vault: VaultDataLayer,
    private readonly conversations: ConversationStore,
  ) {
    this.data = createVaultAssistantData(vault, () => this.sharedFolders);
    this.pluginDevelopment = createPluginDevelopment(vault);
    this.rendering = new AnswerRendering(vault, pageViewOptions(ctx));
    this.elements = createPageElements({
      send: () => void this.turns.send(),
      stop: () => this.turns.stop(),
      chooseModel: (selection) => this.chooseModel(selection),
      chooseApproval: (mode) => {
        this.approvalMode = mode;
      },
      openContext: () => this.openPicker(),
      startNew: () => this.startNew(),
      save: () => void this.save(),
      showActions: () => this.actions.toggle(),
      addKey: () => this.showAiSettings(),
    });
    const { element, scroller, column } = this.elements;
    this.transcript = new Transcript(
      scroller,
      (name) => ASSISTANT_TOOLS.find((tool) => tool.name === name)?.isWrite === true,
      (noteId) => distinctTitle(vault, noteId),
    );
    this.actions = new ActionPanel(vault, () => this.focus());
    column.append(this.transcript.element);
    element.append(this.actions.element);
    this.turns = new TurnRunner(this);
    this.conversation = this.openConversation(ctx.initialParams ?? {});
    this.endings = [
      onApiKeysChange(() => this.refresh()),
      onModelSelectionChange(() => {
        // An answer that has begun goes on with its own.
        this.cloudSelection = this.savedSelection = readChosenModel() ?? this.cloudSelection;
        this.refresh();
      }),
      installPreviewInteractions(column, { vault }),
      this.followAnswers(column),
      askBeforeLeaving(this.transcript.element, "The assistant"),
      this.followNotes(),
      () => this.typing.dispose(),
      whileTyping(this.elements.input, () => this.keepDraft()),
      followOpenDocument(
        async () => {
          this.keepDraft();
          if (this.isRunning) this.store();
        },
        () => true,
      ),
    ];
    void startApiKeys().then(() => this.refresh());
    this.showConversation();
  }

  show(container: HTMLElement, ctx: PageContext): void {
    this.ctx = ctx;
    container.replaceChildren(this.elements.element);
    this.stopListening = ctx.onNavigate((params) => this.receive(params));
    // Each tab finds its own conversation after a restart.
    const { scope, id } = this.conversation;
    ctx.keepNav?.({ scope, conversationId: id });
    this.elements.setInput(this.elements.input.value);
    this.transcript.scrollToEnd();
    this.refresh();
  }

  /** The tab shows something else. An answer that is being written is written to its end. */
  leave(): void {
    this.stopListening();
    this.picker?.close();
    this.elements.element.remove();
    if (this.isRunning) left.set(this.conversation.id, this);
    else this.destroy();
  }

  /** Whether the page works on this vault. */
  isOf(vault: VaultDataLayer): boolean {
    return vault === this.vault;
  }

  get isRunning(): boolean {
    return this.turns.isRunning;
  }

  /** The model that was chosen. One on this device may have been deleted since. */
  get selection(): ModelSelection {
    const { onDeviceModel } = this.conversation;
    if (onDeviceModel !== null) return { provider: LOCAL_PROVIDER_ID, model: onDeviceModel };
    if (this.cloudSelection) return this.cloudSelection;
    const { provider, model } = resolveSelectedModel();
    return { provider, model };
  }

  /** The on-device model answers, without tools. */
  get isChatOnly(): boolean {
    return this.selection.provider === LOCAL_PROVIDER_ID;
  }

  getApprovalMode(): ApprovalMode {
    return this.approvalMode;
  }

  get answerRendering() {
    return this.conversation.webOnly || this.isChatOnly ? this.rendering.plain : this.rendering.vault;
  }

  focus(): void {
    this.elements.input.focus({ preventScroll: true });
  }

  destroy(): void {
    this.isDestroyed = true;
    this.turns.stop();
    for (const end of this.endings) end();
    this.leaveConversation();
    this.rendering.destroy();
  }

  /** Another one may take its place. The question that was begun here waits for this one. */
  private leaveConversation(): void {
    const { id } = this.conversation;
    drafts.set(id, this.elements.input.value);
    this.keepDraft();
    shown.delete(id);
  }

  /** Keeps the conversation on this device. */
  store(): boolean {
    this.withholdHidden();
    const { conversation } = this;
    const { unfinished } = this.turns;
    const history = [...conversation.history, ...unfinished];
    const isPartial = conversation.isPartial || unfinished.length > 0;
    return this.conversations.save(conversation.id, { ...conversation, history, isPartial });
  }

  /** What was read of a note before it became private or locked is neither sent once more nor kept. */
  withholdHidden(): void {
    const { conversation } = this;
    const findHidden = createHiddenNoteLookup(this.vault);
    const isHidden = (noteId: string) => findHidden(noteId) !== null;
    const [history, inactiveHistory] = withheldConversation(conversation, isHidden);
    const isSame = history === conversation.history;
    Object.assign(conversation, { history, inactiveHistory });
    if (!isSame && !this.isRunning && !this.isDestroyed) this.showHistory();
  }

  /** A note that becomes private or locked is gone from the page at once. The attached one is called what it is now. */
  private followNotes(): () => void {
    return this.vault.onVaultChange((event) => {
      if (becameWithheld(event).length > 0) this.store();
      const { scope } = this.conversation;
      const isShown = ({ id, changedKeys }: VaultChange) =>
        scope.type === "file" && id === scope.fileId && (changedKeys?.some((key) => SHOWN_KEYS.includes(key)) ?? true);
      if (keyedChangesOf(event).some(isShown)) this.refresh();
    });
  }

  /** What the page says of the attached note, which is read again with the next question. */
  private get shownContext(): AssistantContext {
    const { scope, context, webOnly } = this.conversation;
    if (webOnly || scope.type !== "file" || context === NO_CONTEXT || context.missing) return context;
    const file = this.vault.getFile(scope.fileId);
    if (!file) return { items: [], missing: true };
    const { title } = file;
    if (!this.vault.mayRead(file, "assistant")) return { title, items: [], private: true };
    const { private: _, ...rest } = context;
    return { ...rest, title };
  }

  /** Where it only knows the web, the assistant has no context that would tell. */
  private get isAboutHidden(): boolean {
    const { scope } = this.conversation;
    return scope.type === "file" && createHiddenNoteLookup(this.vault)(scope.fileId) !== null;
  }

  /** The question that isn't sent yet outlasts the window. One about a private or locked note may hold its words. */
  private keepDraft(): void {
    const { id, scope, context } = this.conversation;
    const mayBePrivate = this.isAboutHidden || (scope.type === "file" && context === NO_CONTEXT);
    this.conversations.saveDraft(id, mayBePrivate ? "" : this.elements.input.value);
  }

  /** The same, and tells the person, once, when it no longer fits. */
  keep(): void {
    const { scope, history, id } = this.conversation;
    this.keepDraft();
    if (history.length > 0) this.conversations.setCurrent(scope, id);
    if (this.store() || this.toldTooLong) return;
    this.toldTooLong = true;
    this.transcript.addError(
      "This conversation has grown too long to be kept on this device. Save it as a note, or its end is gone after a restart.",
      createButton({ label: "Save", small: true, onClick: () => void this.save() }),
    );
  }

  /** Brings all that says what the assistant is and knows up to date. */
  refresh(): void {
    if (this.isDestroyed) return;
    const { conversation, isRunning, elements } = this;
    const { scope, webOnly } = conversation;
    const context = this.shownContext;
    const view: ContextView = { scope, context, webOnly, chatOnly: this.isChatOnly };
    this.ctx.setTitle(tabTitle(view));
    this.ctx.setContext({ docId: null });
    const answering = resolveSelectedModel({ selection: this.selection });
    const canAnswer = answering.apiKey !== null || answering.provider === LOCAL_PROVIDER_ID;
    if (canAnswer) this.turns.forgetMissingKey();
    elements.show({
      context: describeContext(view),
      warning: webOnly ? "" : contextWarning(context),
      selection: this.selection,
      approvalMode: this.approvalMode,
      asksForChanges: !webOnly && !this.isChatOnly,
      chatOnly: this.isChatOnly,
      webOnly,
      isRunning,
      canAnswer,
      isModelGone: this.isChatOnly && answering.model === "",
      isEmpty: this.transcript.isEmpty,
      hasHistory: conversation.history.length > 0,
    });
  }

  /** The model that answers next. Who has never chosen stays with the one that has answered. */
  resolveModel(): ResolvedModel {
    const resolved = resolveSelectedModel({ selection: this.selection });
    const { provider, model, apiKey } = resolved;
    if (apiKey) {
      this.cloudSelection = { provider, model };
      if (!jsonEqual(this.cloudSelection, this.savedSelection)) {
        this.savedSelection = this.cloudSelection;
        saveModelSelection(this.cloudSelection);
      }
      this.refresh();
    }
    return resolved;
  }

  /** Reads the attached note anew. What comes after a later change of the scope is dropped. */
  async loadContext(): Promise<void> {
    const load = ++this.contextLoads;
    const { conversation } = this;
    const scope: ContextScope = conversation.webOnly ? { type: "none" } : conversation.scope;
    let context = NO_CONTEXT;
    try {
      // Until they are known, others may read and write everywhere: the model doesn't get the note, and has to ask more.
      this.sharedFolders = [""];
      this.sharedFolders = await new OwnerShares(this.vault).folders();
      context = await resolveAssistantContext(scope, { ...this.data, findHidden: createHiddenNoteLookup(this.vault) });
    } catch (error) {
      console.warn("[ai] resolveContext failed:", error);
      context = { items: [], missing: true };
    }
    if (this.isDestroyed || load !== this.contextLoads) return;
    conversation.context = context;
    // The model gets the note's text with each question, so what it writes was made from that.
    for (const { id, content } of context.items) conversation.lastRead.bodies.set(id, content);
    // Whether the question may be kept depends on the note.
    this.keepDraft();
    this.refresh();
  }

  async setContextScope(webOnly: boolean, scope = this.conversation.scope, keepsPicker = false): Promise<void> {
    if (this.isRunning) return;
    const { conversation } = this;
    const modeChanged = webOnly !== conversation.webOnly;
    Object.assign(conversation, { webOnly, scope });
    if (modeChanged) {
      changeMode(conversation);
      this.approvals.clear();
      this.showHistory();
      this.elements.setSaved(false);
      this.transcript.addNote(
        webOnly
          ? "Web only: vault reads are off. New notes and recipes save directly. This mode has a separate conversation."
          : "Vault access restored. Your previous conversation is available again.",
      );
    }
    rememberAiWebOnly(webOnly);
    if (!keepsPicker) this.picker?.close();
    const loaded = this.loadContext();
    this.keep();
    this.conversations.setCurrent(scope, conversation.id);
    await loaded;
  }

  showHistory(): void {
    this.transcript.show(this.conversation.history, this.answerRendering);
    this.refresh();
  }

  showAiSettings(): void {
    const params = { section: "ai", setting: `api-key-${this.selection.provider}` };
    // Beside the conversation, which goes on when the key is there.
    if (this.ctx.openInNewTab) this.ctx.openInNewTab("settings", params);
    else this.ctx.navigate("settings", params);
  }

  private chooseModel(selection: ModelSelection): void {
    const { provider, model } = selection;
    const isOnDevice = provider === LOCAL_PROVIDER_ID;
    this.conversation.onDeviceModel = isOnDevice ? model : null;
    if (!isOnDevice) this.cloudSelection = this.savedSelection = selection;
    saveModelSelection(selection);
    this.keep();
    this.transcript.addNote(`Model changed to ${modelLabel(selection)}.`);
    if (!isOnDevice && !resolveSelectedModel({ selection }).apiKey) this.turns.tellOfMissingKey(provider);
    this.refresh();
  }

  private openPicker(): void {
    if (this.isRunning || this.picker) return;
    const { scope, webOnly, id } = this.conversation;
    this.picker = openContextPicker({
      vault: this.vault,
      anchor: this.elements.chip,
      name: `ai-scope-${id}`,
      scope,
      webOnly,
      chatOnly: this.isChatOnly,
      setScope: (wanted, next, keepsPicker) => void this.setContextScope(wanted, next, keepsPicker),
      chooseFile: (fileId) => void this.chooseFile(fileId),
      onClose: () => {
        this.picker = null;
      },
    });
  }

  private async chooseFile(fileId: string): Promise<void> {
    if (this.conversation.webOnly || this.isRunning) return;
    if (fileId === "") return this.setContextScope(false, { type: "none" });
    await this.setContextScope(false, { type: "file", fileId });
    const { scope, context } = this.conversation;
    if (scope.type !== "file" || scope.fileId !== fileId) return;
    this.transcript.addNote(`Context changed to file: ${context.title || "Untitled"}.`);
  }

  private openConversation(params: PageParams, before?: Conversation): Conversation {
    const scope = readScope(params.scope);
    const known = wantedConversation(params, this.conversations);
    const id = known !== null && !shown.has(known) ? known : null;
    const stored = id === null ? null : (this.conversations.read(id) ?? replaced.get(id));
    const conversation = newConversation(scope, getAiDefaultMode() === "web-only", id ?? undefined);
    // What a tab is asked next goes to the model that it shows.
    conversation.onDeviceModel = before?.onDeviceModel ?? null;
    shown.add(conversation.id);
    // A second tab has nothing to go on with before something was said in it.
    if (known === null || stored) this.conversations.setCurrent(scope, conversation.id);
    if (!stored) return conversation;
    conversation.lastRead = { ...conversation.lastRead, isIncomplete: true };
    // A tab that names the note it is about wins over what was attached when the conversation was kept.
    return Object.assign(conversation, stored, params.conversationId !== conversation.id && { scope });
  }

  private showConversation(): void {
    this.toldTooLong = false;
    const { id } = this.conversation;
    if (replaced.delete(id)) this.keep();
    const kept = this.conversations.takeDraft(id);
    this.elements.setInput(drafts.get(id) ?? kept);
    this.showHistory();
    this.turns.offerUnanswered();
    this.transcript.scrollToEnd();
    void this.loadContext();
  }

  private receive(params: PageParams): void {
    const { conversationId, question } = params;
    const isOther = typeof conversationId === "string" && conversationId !== this.conversation.id;
    if (isOther && this.isRunning) {
      showToast({ message: "The assistant is still answering. Ask again when it is done." });
      return;
    }
    if (isOther) {
      this.leaveConversation();
      this.approvals.clear();
      this.conversation = this.openConversation(params, this.conversation);
      this.showConversation();
    }
    this.begin(params);
    if (question) this.ask(params);
    // The assistant was called for a note, and this tab was once opened for it.
    const scope = readScope(params.scope);
    if (params.type === "navigate" && !jsonEqual(scope, this.conversation.scope)) {
      void this.setContextScope(this.conversation.webOnly, scope);
    }
  }

  /** Puts in the words with which the person goes on, unless they have begun something themselves. */
  begin({ draft }: PageParams): void {
    if (typeof draft === "string" && this.elements.input.value === "") this.elements.setInput(draft);
  }

  /** Asks what the page was opened with, once. */
  ask({ question }: PageParams): void {
    const asked = typeof question === "string" ? question.trim() : "";
    if (asked === "" || this.conversation.history.length > 0 || !this.conversations.takeQuestion(this.conversation.id))
      return;
    this.elements.setInput(asked);
    void Promise.all([startApiKeys().catch(() => {}), this.loadContext()]).then(() => {
      if (!this.isAboutHidden) return this.turns.send();
      // One press in a private note must not send its words away.
      this.transcript.addNote(
        "This text is from a private note, so it wasn't sent yet. Send it if the model may read it.",
      );
      this.refresh();
      return this.focus();
    });
  }

  private startNew(): void {
    if (this.isRunning) return;
    const before = this.conversation;
    const webOnly = getAiDefaultMode() === "web-only";
    const modeChanged = webOnly !== before.webOnly;
    this.conversations.remove(before.id);
    shown.delete(before.id);
    const { scope, context, onDeviceModel } = before;
    this.conversation = { ...newConversation(scope, webOnly), context, onDeviceModel };
    this.startWith(this.conversation);
    if (modeChanged) void this.loadContext();
    const hadWords = before.history.length > 0 || before.inactiveHistory.length > 0;
    if (hadWords) replaced.set(before.id, before);
    const bringBack = createButton({
      label: "Go back to the last one",
      kind: "quiet",
      small: true,
      onClick: () => {
        if (this.isRunning) return;
        shown.delete(this.conversation.id);
        this.conversation = before;
        this.startWith(before);
        void this.loadContext();
      },
    });
    this.transcript.addNote("New conversation started.", hadWords && bringBack);
    this.refresh();
    this.focus();
  }

  private startWith({ id, scope }: Conversation): void {
    this.toldTooLong = false;
    shown.add(id);
    this.conversations.setCurrent(scope, id);
    this.ctx.pushNav?.({ scope, conversationId: id });
    this.approvals.clear();
    this.elements.setSaved(false);
    this.keep();
    this.showHistory();
  }

  private async save(): Promise<void> {
    this.withholdHidden();
    const { conversation } = this;
    const { history, scope, webOnly, id, inactiveHistory } = conversation;
    if (history.length === 0) return;
    const title = await showTitleDialog({
      heading: "Save conversation",
      subtitle: describeCopy(history),
      initialValue: proposedTitle(history),
      submitText: "Save",
    });
    if (title === null) return;
    try {
      const fields = { title, tags: ["conversation"], conversationId: id };
      const body = exportAssistantConversationMarkdown(history, webOnly ? undefined : scope);
      const noteId = await this.vault.create("note", fields, body);
      // An answer that came while the person chose a title, or is still coming, isn't in the note.
      const isWhole = conversation === this.conversation && conversation.history === history && !this.isRunning;
      this.keep();
      this.elements.setSaved(isWhole);
      // What is said from now on isn't in the note either.
      this.toldTooLong = false;
      this.transcript.addNote(`Saved conversation as “${title}”.`);
      this.ctx.openInNewTab?.("notes", { noteId });
      // The note is the copy that stays.
      if (inactiveHistory.length === 0 && isWhole) this.conversations.remove(id);
    } catch (error) {
      this.transcript.addError(`Could not save conversation: ${messageOf(error)}`);
    }
  }

  /** Opens what an answer links to beside the conversation, not in its place. */
  private followAnswers(column: HTMLElement): () => void {
    const open = (id: string) => void openFromPage(this.ctx, { kind: "meta", id }, { newPane: true });
    return followLinks(column, { vault: this.vault, openNote: open, openCanvas: open, openDrawing: open });
  }
}
