/*
 * Builds the elements of the assistant's page once and then only updates them. What the person
 * does goes out through the gestures, and what the page looks like comes in through show, which
 * takes the whole state each time. Apart from the DOM itself, it remembers only which welcome is
 * on display, so callers can call show as often as they like.
 */
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createEmptyState, createIconButton, createSelect } from "../../ui/kit/controls";
import { createIcon } from "../../ui/kit/icons";
import { SECOND_PRESS } from "../../ui/kit/second-press";
import type { ModelSelection } from "../../ui/records/ai/providers";
import type { ApprovalMode } from "./approval/policy";
import type { ContextLabel } from "./context/context-chip";
import { ModelPicker } from "./model-picker";

export interface PageGestures {
  send(): void;
  stop(): void;
  chooseModel(selection: ModelSelection): void;
  chooseApproval(mode: ApprovalMode): void;
  openContext(): void;
  startNew(): void;
  save(): void;
  showActions(): void;
  addKey(): void;
}

export interface ShownState {
  readonly context: ContextLabel;
  readonly warning: string;
  readonly selection: ModelSelection;
  readonly approvalMode: ApprovalMode;
  readonly asksForChanges: boolean;
  /**
   * Brings up the note about the device and, unless webOnly is set too, a placeholder that doesn't
   * speak of a context.
   */
  readonly chatOnly: boolean;
  readonly webOnly: boolean;
  readonly isRunning: boolean;
  readonly canAnswer: boolean;
  /** The model on this device that was chosen has been deleted or turned off. */
  readonly isModelGone: boolean;
  readonly isEmpty: boolean;
  readonly hasHistory: boolean;
}

export interface PageElements {
  readonly element: HTMLElement;
  readonly scroller: HTMLElement;
  /** Holds the conversation. */
  readonly column: HTMLElement;
  readonly input: HTMLTextAreaElement;
  readonly chip: HTMLElement;
  show(state: ShownState): void;
  setInput(text: string): void;
  setSaved(isSaved: boolean): void;
  /** Gives the input the focus, unless the person went on elsewhere meanwhile. */
  focusAfterAnswer(): void;
}

const APPROVAL_MODES: readonly (readonly [ApprovalMode, string])[] = [
  ["every-time", "Ask before every change"],
  ["same-note", "Ask once for each note"],
  ["session", "Ask once in this conversation"],
];

/** The page as it looks. It knows nothing of conversations. */
export function createPageElements(gestures: PageGestures): PageElements {
  const chip = buildElement("button", {
    type: "button",
    class: "ai-context",
    "aria-haspopup": "dialog",
    onClick: gestures.openContext,
  });
  const warning = buildElement("span", { class: "ai-context-warning" });
  const startNew = createIconButton({ label: "New conversation", icon: "add", onClick: gestures.startNew });
  const actions = createIconButton({
    label: "What the assistant changed",
    icon: "history",
    onClick: gestures.showActions,
  });
  const save = createButton({ label: "Save", kind: "quiet", small: true, onClick: gestures.save });
  const header = buildElement(
    "header",
    { class: "ai-header" },
    chip,
    warning,
    buildElement("span", { class: "ai-space" }),
    save,
    actions,
    startNew,
  );

  const welcome = buildElement("div", { class: "ai-welcome" });
  const column = buildElement("div", { class: "ai-column" });
  const scroller = buildElement("div", { class: "ai-scroller" }, welcome, column);

  const input = buildElement("textarea", {
    class: "ai-input",
    rows: 1,
    "aria-label": "Message",
    // Wrapped in a function because resize is declared further down: naming it directly here would
    // throw while the page is built.
    onInput: () => resize(),
    onKeydown: (event) => {
      // Shift+Enter stays a line break, and an Enter that confirms the text of an input method
      // mustn't send a half-written message.
      if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
      event.preventDefault();
      gestures.send();
    },
  });
  const resize = () => {
    // The height has to be let go first. An element's scrollHeight is never less than its own
    // visible height, so without this the input would grow with its text but not shrink again.
    input.style.height = "auto";
    input.style.height = `${input.scrollHeight}px`;
  };
  const models = new ModelPicker(gestures.chooseModel);
  const deviceNote = buildElement("span", { class: "ai-device-note", role: "status" });
  const approval = createSelect({
    choices: APPROVAL_MODES,
    label: "Approval of changes",
    // The cast holds because the values on offer come from APPROVAL_MODES.
    onChoose: (mode) => gestures.chooseApproval(mode as ApprovalMode),
    attributes: { class: "kit-input ai-approval" },
  });
  const send = createIconButton({ label: "Send", icon: "arrow-up", shortcut: "Enter", onClick: gestures.send });
  send.classList.add("ai-send");
  // It comes where "Send" was.
  const stop = createButton({
    label: "Stop",
    small: true,
    onClick: gestures.stop,
    attributes: { [SECOND_PRESS]: "none" },
  });
  const composer = buildElement(
    "div",
    { class: "ai-composer" },
    buildElement(
      "div",
      { class: "ai-composer-box" },
      input,
      buildElement(
        "div",
        { class: "ai-composer-foot" },
        models.element,
        deviceNote,
        approval,
        buildElement("span", { class: "ai-space" }),
        stop,
        send,
      ),
    ),
  );
  const element = buildElement("div", { class: "ai-page" }, header, scroller, composer);

  // Remembered so that the welcome is rebuilt only when its kind changes. Otherwise each show
  // would replace the "Add a key" button, and with it the focus that may rest on it.
  let welcomeKind: keyof typeof WELCOMES | null = null;
  const showWelcome = (state: ShownState) => {
    welcome.hidden = !state.isEmpty;
    // Being able to answer is asked first: with webOnly set and canAnswer false, the page shows
    // "no-key" and not "web".
    const kind = state.canAnswer ? (state.webOnly ? "web" : "vault") : "no-key";
    if (kind === welcomeKind) return;
    welcomeKind = kind;
    welcome.replaceChildren(
      createEmptyState({
        icon: "ai",
        ...WELCOMES[kind],
        ...(kind === "no-key" && {
          actions: createButton({ label: "Add a key", kind: "primary", onClick: gestures.addKey }),
        }),
      }),
    );
  };

  return {
    element,
    scroller,
    column,
    input,
    chip,
    show(state) {
      const { context, isRunning } = state;
      chip.replaceChildren(
        createIcon(context.icon),
        buildElement("span", { class: "ai-context-label", text: context.label }),
        createIcon("chevron-down", 14),
      );
      chip.dataset.look = context.look;
      // While an answer is running, the context, the model and "New conversation" are locked. The
      // approval mode isn't, as it depends on asksForChanges alone.
      (chip as HTMLButtonElement).disabled = isRunning;
      warning.textContent = state.warning;
      models.show(state.selection);
      models.element.disabled = isRunning;
      deviceNote.hidden = !state.chatOnly;
      // Written even while the note is hidden, so a model that is gone is announced only where
      // chatOnly is set as well.
      deviceNote.textContent = state.isModelGone ? "Its on-device model is gone. Choose one." : "Runs on this device";
      approval.hidden = !state.asksForChanges;
      approval.disabled = !state.asksForChanges;
      approval.value = state.approvalMode;
      startNew.disabled = isRunning;
      save.hidden = !state.hasHistory;
      // Both buttons stay in the DOM and exactly one of them is visible, so the handlers needn't
      // be attached again.
      send.hidden = isRunning;
      stop.hidden = !isRunning;
      input.placeholder = state.webOnly
        ? "Ask the web…"
        : state.chatOnly
          ? "Write a message…"
          : "Ask about the context…";
      showWelcome(state);
    },
    setInput(text) {
      input.value = text;
      // Setting a value from code fires no input event, so the height must be adjusted by hand,
      // for example when the text is emptied after sending.
      resize();
    },
    setSaved(isSaved) {
      // Changes the text in the button's first span and leaves the button itself, so its handler
      // and focus stay. Without a span in there this would throw.
      save.querySelector("span")!.textContent = isSaved ? "Saved" : "Save";
    },
    focusAfterAnswer() {
      const { activeElement } = document;
      // No active element, or the body, means that nothing else holds the focus. An element of the
      // page itself may lose it to the input, one outside may not. preventScroll leaves the
      // reader's place in the conversation as it is.
      if (!activeElement || activeElement === document.body || element.contains(activeElement)) {
        input.focus({ preventScroll: true });
      }
    },
  };
}

/**
 * May stand below its use, because showWelcome reads it only when it is called, after the module
 * has been evaluated.
 */
const WELCOMES = {
  vault: {
    title: "Ask about your notes",
    text: "Answers name the notes they rest on. You see every change before it happens, and can take it back.",
  },
  web: {
    title: "Ask the web",
    text: "Nothing of your vault is read. What is worth keeping can be saved as a new note.",
  },
  "no-key": {
    title: "Choose who answers",
    text: "The assistant needs a key for a provider of language models. It stays on your devices.",
  },
} as const;
