/*
 * Builds the cook mode section once and then redraws parts of it on request. The elements are
 * fields that live as long as the screen; the draw methods change their content and keep no
 * recipe, so the caller has to draw again after a change. Input goes the other way: a press calls
 * one of the ports and changes nothing here by itself. Step numbers are zero-based in the data and
 * the ports, and one is added just for display. Timers, alerts, pins and the step are drawn
 * independently of each other.
 */
import { Pause, Timer } from "lucide";
import { buildElement, type ElementChild } from "../../../ui/kit/build-element";
import { createIcon } from "../../../ui/kit/icons";
import { headingPlainText } from "../../../ui/note/text/heading-plain-text";
import { formatQuantity } from "../../../ui/records/meals/quantities";
import type { RecipeView, RecipeViewLine } from "../../../ui/vault/meals/contracts/recipe-view";
import { splitIngredientAmount, stepIngredients } from "./cook-ingredients";
import { clockText, type StepTimer, type StepTimerStatus } from "./step-timer";
import "./cook-mode.css";

/** A timer that ended while another step was shown. */
export interface TimerAlert {
  readonly id: string;
  /**
   * Zero-based, like the index of drawStep: step 2 is announced as “Step 3” and handed to goTo as
   * 2.
   */
  readonly step: number;
  readonly label: string;
}

export interface PinnedRecipe {
  readonly id: string;
  readonly title: string;
}

export interface CookScreenPorts {
  exit(): void;
  /** Moves some steps on, or back. */
  move(by: number): void;
  /**
   * Takes the zero-based index, not the number on the button.
   */
  goTo(step: number): void;
  showRecipe(id: string): void;
  unpin(id: string): void;
  pinAnother(): void;
  /**
   * Receives the timer itself, whatever its status. What a press does to it is decided by the
   * receiver; the button shows the matching word from VERBS.
   */
  pressTimer(timer: StepTimer): void;
}

/**
 * The Record type makes a new timer status fail to compile until it has a word here. The words
 * also go into the accessible name in lower case.
 */
const VERBS: Readonly<Record<StepTimerStatus, string>> = {
  idle: "Start",
  running: "Pause",
  paused: "Resume",
  done: "Done",
};

/** What the cook sees: one step in large type, with what it needs beside it. */
export class CookScreen {
  readonly root: HTMLElement;
  private readonly pins = buildElement("div", {
    class: "cook-mode-pins",
    role: "tablist",
    "aria-label": "Pinned recipes",
  });
  private readonly wake = buildElement(
    "span",
    { class: "cook-mode-wake", hidden: true },
    createIcon("theme-light", 14),
    "Screen stays awake",
  );
  private readonly summary = buildElement("span", { class: "cook-mode-summary" });
  /**
   * A live region, as is the step text: writing to it may be announced, so both are written
   * through drawText, which compares first.
   */
  private readonly kicker = buildElement("p", { class: "cook-mode-kicker", "aria-live": "polite" });
  private readonly text = buildElement("p", { class: "cook-mode-text", "aria-live": "polite" });
  /**
   * Deliberately no live region: the times in it keep changing and would be read out over and
   * over.
   */
  private readonly timers = buildElement("div", { class: "cook-mode-timers", hidden: true });
  /**
   * Assertive, as a timer that ended shouldn't wait until other speech is finished.
   */
  private readonly alerts = buildElement("div", { class: "cook-mode-alerts", "aria-live": "assertive", hidden: true });
  private readonly side = buildElement("aside", { class: "cook-mode-side", "aria-label": "Ingredients" });
  /**
   * Hidden from assistive technology, because the kicker already tells the place as “Step 2 of 5”.
   */
  private readonly dots = buildElement("div", { class: "cook-mode-dots", "aria-hidden": "true" });
  private readonly previous: HTMLButtonElement;
  private readonly next: HTMLButtonElement;
  /**
   * Kept as a field since drawText scrolls it, and its parent, back to the top.
   */
  private readonly main: HTMLElement;
  /** The buttons of the shown timers. They stay while their times change, so that none loses the focus. */
  private timerButtons: ReadonlyMap<StepTimer, HTMLElement> = new Map();

  constructor(private readonly ports: CookScreenPorts) {
    // The sign decides on which side the arrow stands: -1 puts it before the label, 1 after it.
    const step = (label: string, by: number) =>
      buildElement(
        "button",
        { type: "button", class: "kit-button kit-button--secondary cook-mode-step", onClick: () => ports.move(by) },
        by < 0 && createIcon("arrow-left", 20),
        label,
        by > 0 && createIcon("arrow-right", 20),
      );
    this.previous = step("Previous", -1);
    this.next = step("Next", 1);
    this.main = buildElement("div", { class: "cook-mode-main" }, this.kicker, this.text, this.timers, this.alerts);
    // With tabindex -1 a script can focus the section, while the Tab key passes it by.
    this.root = buildElement(
      "section",
      { class: "cook-mode", tabindex: "-1", role: "region", "aria-label": "Cook mode" },
      buildElement(
        "div",
        { class: "cook-mode-top" },
        buildElement(
          "button",
          {
            type: "button",
            class: "kit-button kit-button--secondary cook-mode-done",
            "aria-label": "Exit cook mode",
            onClick: () => ports.exit(),
          },
          createIcon("close"),
          "Done",
        ),
        this.pins,
        this.wake,
        this.summary,
      ),
      buildElement("div", { class: "cook-mode-body" }, this.main, this.side),
      buildElement("div", { class: "cook-mode-nav" }, this.previous, this.dots, this.next),
    );
  }

  /**
   * Builds the tabs anew on every call. The current recipe gets no unpin button, so another one
   * has to be shown before it can be unpinned. The number beside a title is its position from 1
   * on; it is shown and announced here, but no key is handled in this class.
   */
  drawPins(pins: readonly PinnedRecipe[], current: string, mayAdd: boolean): void {
    const { ports } = this;
    const tabs = pins.map(({ id, title }, index) => {
      const isCurrent = id === current;
      return buildElement(
        "span",
        { class: "cook-mode-pin-place" },
        buildElement(
          "button",
          {
            type: "button",
            class: "cook-mode-pin",
            role: "tab",
            "aria-selected": String(isCurrent),
            "aria-keyshortcuts": index + 1,
            "data-tooltip": `${title} (${index + 1})`,
            onClick: () => ports.showRecipe(id),
          },
          createIcon("pin", 14),
          buildElement("span", { class: "cook-mode-pin-title", text: title }),
          buildElement("span", { class: "kit-keys", "aria-hidden": "true", text: index + 1 }),
        ),
        !isCurrent &&
          buildElement(
            "button",
            {
              type: "button",
              class: "cook-mode-unpin",
              "aria-label": `Unpin ${title}`,
              onClick: () => ports.unpin(id),
            },
            createIcon("close", 12),
          ),
      );
    });
    const add = buildElement("button", {
      type: "button",
      class: "cook-mode-pin-add",
      "aria-label": "Pin another recipe",
      "data-tooltip": "Pin another recipe",
      text: "+",
      onClick: () => ports.pinAnother(),
    });
    // Without room for another pin the “+” is left out rather than disabled.
    this.pins.replaceChildren(...tabs, ...(mayAdd ? [add] : []));
  }

  drawWake(isHeld: boolean): void {
    this.wake.hidden = !isHeld;
  }

  /** A recipe that is loading, or can't be shown. */
  drawWithoutView(error: string | null): void {
    // Empties what belonged to the former recipe, so that its ingredients don't stand beside the
    // message. Timers and alerts are left as they are.
    this.summary.textContent = "";
    this.side.replaceChildren();
    this.drawText(error === null ? "Loading…" : "Recipe unavailable", error ?? "");
    // With no steps both buttons are disabled (0 <= 0, and 0 >= -1) and there are no dots.
    this.drawNavigation(0, 0);
  }

  drawStep(view: RecipeView, index: number): void {
    const { steps, targetServings, yieldUnit, unitSystem } = view;
    // Undefined when the recipe has no steps or the index is past the end. The title and a notice
    // then take the place of the step, while the ingredients are still drawn.
    const step = steps[index];
    const units = unitSystem === "metric" ? "Metric" : "Imperial";
    // Missing parts drop out together with their separator: 4 servings in metric give “4 servings
    // · Metric”, and no target servings give just “Metric”.
    this.summary.textContent = [targetServings && `${targetServings} ${yieldUnit ?? "servings"}`, units]
      .filter(Boolean)
      .join(" · ");
    const place = [`Step ${index + 1} of ${steps.length}`, step?.group].filter(Boolean).join(" · ");
    this.drawText(step ? place : view.title, step ? headingPlainText(step.text) : "This recipe has no Method section.");
    this.drawIngredients(view, index);
    this.drawNavigation(index, steps.length);
  }

  drawTimers(timers: readonly StepTimer[]): void {
    // Same number and each one known by identity means the same timers, so the buttons can stay. A
    // timer object that was created anew counts as another timer, even with an equal label.
    const isShown = timers.length === this.timerButtons.size && timers.every((timer) => this.timerButtons.has(timer));
    if (!isShown) {
      const button = (timer: StepTimer) =>
        buildElement("button", {
          type: "button",
          class: "cook-mode-timer",
          onClick: () => this.ports.pressTimer(timer),
        });
      this.timerButtons = new Map(timers.map((timer) => [timer, button(timer)]));
      this.timers.replaceChildren(...this.timerButtons.values());
    }
    this.timers.hidden = timers.length === 0;
    // Runs on every call, also when the buttons stayed. This makes repeated calls the way to keep
    // the times current; drawTimer skips a button whose name is unchanged.
    for (const [timer, button] of this.timerButtons) drawTimer(timer, button);
  }

  drawAlerts(alerts: readonly TimerAlert[]): void {
    this.alerts.hidden = alerts.length === 0;
    this.alerts.replaceChildren(
      ...alerts.map(({ step, label }) =>
        buildElement(
          "p",
          { class: "cook-mode-alert" },
          buildElement("span", { text: `Step ${step + 1} timer finished (${label}).` }),
          buildElement("button", {
            type: "button",
            class: "kit-button kit-button--secondary",
            text: `Go to step ${step + 1}`,
            onClick: () => this.ports.goTo(step),
          }),
        ),
      ),
    );
  }

  private drawText(kicker: string, text: string): void {
    // Only a change is read out.
    if (this.kicker.textContent !== kicker) this.kicker.textContent = kicker;
    // An unchanged text also keeps its scroll position, so a redraw after a change of units
    // doesn't throw the reader back to the top.
    if (this.text.textContent === text) return;
    this.text.textContent = text;
    // 220 characters still have the normal size; from 221 on the class is set. The constant stands
    // below the class, which works because this runs after the module has been evaluated.
    this.text.classList.toggle("is-long", text.length > LONG_STEP);
    // In a low window it scrolls together with the ingredients.
    for (const place of [this.main, this.main.parentElement]) place?.scrollTo(0, 0);
  }

  /**
   * For index 2 of 5 steps there are two done dots, a current one and two plain ones, and both
   * buttons work. At index 4 the next button is disabled, as 4 >= 4.
   */
  private drawNavigation(index: number, count: number): void {
    this.previous.disabled = index <= 0;
    this.next.disabled = index >= count - 1;
    this.dots.replaceChildren(
      ...Array.from({ length: count }, (_, dot) =>
        buildElement("span", { class: dot < index ? "is-done" : dot === index ? "is-current" : null }),
      ),
    );
  }

  private drawIngredients(view: RecipeView, step: number): void {
    // An empty list for this step is replaced by the text in `none`, whereas an empty list of what
    // comes next loses its heading too.
    const { now, next, none } = stepIngredients(view, step);
    const title = (text: string, kind = "") => buildElement("h3", { class: `cook-mode-side-title${kind}`, text });
    this.side.replaceChildren(
      title("In this step"),
      ...(now.length > 0
        ? now.map((line) => createIngredient(line, false))
        : [buildElement("p", { class: "cook-mode-side-none", text: none })]),
      ...(next.length > 0
        ? [title("Coming up", " cook-mode-side-title--next"), ...next.map((line) => createIngredient(line, true))]
        : []),
    );
  }
}

/** A longer text is set smaller, so that it can be seen as a whole. */
const LONG_STEP = 220;

function drawTimer(timer: StepTimer, button: HTMLElement): void {
  const { status, label } = timer;
  // Before the start the label stands in for the clock, so the button tells how the timer is
  // called rather than what remains.
  const time = status === "idle" ? label : clockText(timer.remaining());
  const verb = VERBS[status];
  const name = `${label} timer: ${status === "idle" ? "start" : `${time}, ${verb.toLowerCase()}`}`;
  // The name holds the label, the time and the verb, thus everything that is drawn. If it is the
  // same, nothing else can differ. Anything new that the button shows has to go into the name as
  // well, or it won't be redrawn.
  if (button.getAttribute("aria-label") === name) return;
  // Idle and paused share the play icon, since a press sets both going. A finished timer has none.
  const sign: ElementChild =
    status === "done" ? null : status === "running" ? createIcon(Pause, 18) : createIcon("play", 18);
  button.dataset["status"] = status;
  button.setAttribute("aria-label", name);
  button.replaceChildren(
    createIcon(Timer, 20),
    buildElement("span", { class: "cook-mode-timer-time", text: time }),
    buildElement("span", { text: ` · ${verb}` }),
    ...(sign ? [sign as Node] : []),
  );
}

function createIngredient(shown: RecipeViewLine, isNext: boolean): HTMLElement {
  const { amount, rest } = splitIngredientAmount(shown);
  const { line, scaled } = shown;
  // A line without an amount gets a dash, which keeps the column filled. The former amount is
  // added just when the line was scaled and has a quantity to compare with.
  return buildElement(
    "p",
    { class: `cook-mode-ing${isNext ? " is-dim" : ""}` },
    buildElement("strong", { text: amount || "—" }),
    buildElement(
      "span",
      {},
      rest,
      scaled &&
        line.quantity &&
        buildElement("span", { class: "cook-mode-ing-was", text: `was ${formatQuantity(line.quantity, line.unit)}` }),
    ),
  );
}
