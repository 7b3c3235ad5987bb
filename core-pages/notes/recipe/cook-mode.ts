/*
 * Covers a pane with a screen that leads through recipes step by step. `enable` builds the screen,
 * makes the pane's other content inert and shows the first recipe. Keys and the screen's buttons
 * then change the state of the recipe in front, and `draw` shows the result; views and finished
 * timers arrive later and draw what they affect. Each recipe keeps its own step and timers while
 * the mode is open. `disable` drops all of that except the pins, and the mode can be enabled again
 * until `destroy`.
 */
import { messageOf } from "../../../shared/error-message";
import { commandKey } from "../../../ui/kit/command-key";
import { rememberFocus } from "../../../ui/kit/focus-place";
import { showToast } from "../../../ui/kit/toast";
import type { RecipeView } from "../../../ui/vault/meals/contracts/recipe-view";
import type { PinStore } from "./cook-pins";
import { CookScreen, type TimerAlert } from "./cook-screen";
import { ScreenLock, type WakeLockService } from "./screen-lock";
import { createStepTimer, type StepTimer, type StepTimerClock } from "./step-timer";
import { createTimerBeeper, type TimerBeeper } from "./timer-beeper";

export interface CookModeOptions {
  /** Takes the screen. */
  readonly paneEl: HTMLElement;
  readonly noteId: string;
  readonly getView: (recipeId: string) => Promise<RecipeView>;
  readonly onExit?: () => void;
  readonly pins: PinStore;
  /** What a recipe is called; null when it isn't known. */
  readonly titleOf: (recipeId: string) => string | null;
  /** Asks for a further recipe to pin. */
  readonly pickRecipe: (pinned: readonly string[]) => Promise<string | null>;
  readonly wakeLock?: WakeLockService | undefined;
  readonly beeper?: TimerBeeper;
  readonly timerSoundEnabled: () => boolean;
  readonly timerOptions?: StepTimerClock;
}

interface CookRecipeState {
  /**
   * Null while the view is loading and after it has failed; `error` tells the two apart.
   */
  view: RecipeView | null;
  /**
   * Counted from 0. Until the view is there it may lie beyond the last step.
   */
  step: number;
  error: string | null;
  /** By step, from the first time that it is shown. */
  readonly timers: Map<number, readonly StepTimer[]>;
}

export function createCookMode(options: CookModeOptions): CookMode {
  return new CookMode(options);
}

/** Leads through one recipe, or several at once, a step at a time. Timers run on while other steps are shown. */
export class CookMode {
  private screen: CookScreen | null = null;
  private isDestroyed = false;
  /**
   * The recipe in front. Its entry in `states` is what the keys and buttons act on.
   */
  private current: string;
  private pins: readonly string[];
  private states = new Map<string, CookRecipeState>();
  /**
   * Timers that ended while their step was out of sight, kept across changes of recipe.
   */
  private alerts: readonly TimerAlert[] = [];
  /** Counts the loads of views. Those before the last one are dropped. */
  private loads = 0;
  private restoreFocus = () => {};
  /** What lies below the screen, out of the keyboard's reach. */
  private covered: readonly Element[] = [];
  private readonly beeper: TimerBeeper;
  private readonly lock: ScreenLock;

  constructor(private readonly options: CookModeOptions) {
    const { noteId, pins, beeper, wakeLock = navigator.wakeLock } = options;
    this.current = noteId;
    this.pins = pins.read();
    this.beeper = beeper ?? createTimerBeeper();
    // The lock may report after the screen has closed; `screen` is null then and nothing is drawn.
    this.lock = new ScreenLock(wakeLock, document, () => this.screen?.drawWake(this.lock.isHeld));
  }

  /** The screen's root while it is shown. */
  get el(): HTMLElement | null {
    return this.screen?.root ?? null;
  }

  isActive(): boolean {
    return this.screen !== null;
  }

  getPins(): string[] {
    // A copy, so that callers can't change the list.
    return [...this.pins];
  }

  getStep(): number {
    return this.state.step;
  }

  enable(): void {
    if (this.screen || this.isDestroyed) return;
    // Must come before the pane is made inert and the root is focused, as both move the focus away
    // from the place to remember.
    this.restoreFocus = rememberFocus();
    this.screen = new CookScreen({
      exit: () => this.disable(),
      move: (by) => this.goTo(this.state.step + by),
      goTo: (step) => this.goTo(step),
      showRecipe: (id) => this.showRecipe(id),
      unpin: (id) => this.unpin(id),
      pinAnother: () => void this.pinAnother(),
      pressTimer: (timer) => this.pressTimer(timer),
    });
    const { root } = this.screen;
    root.addEventListener("keydown", (event) => this.pressKey(event));
    const { paneEl } = this.options;
    // Children that are inert already are left out, otherwise `disable` would free what somebody
    // else had locked. The root is appended only afterwards and stays usable.
    this.covered = [...paneEl.children].filter((child) => !child.hasAttribute("inert"));
    for (const child of this.covered) child.toggleAttribute("inert", true);
    paneEl.append(root);
    this.lock.start();
    this.showRecipe(this.options.noteId);
    root.focus({ preventScroll: true });
  }

  disable(): void {
    const { screen } = this;
    if (!screen) return;
    // Cleared first, so that reports arriving during the shutdown find no screen to draw on.
    this.screen = null;
    this.lock.stop();
    const timers = [...this.states.values()].flatMap((state) => [...state.timers.values()].flat());
    // Counted before the timers are destroyed, while their status still tells which were running.
    const running = timers.filter(({ status }) => status === "running").length;
    for (const timer of timers) timer.destroy();
    // Nobody should wait for a bell that won't ring.
    if (running > 0)
      showToast({ message: running === 1 ? "The timer was stopped." : `${running} timers were stopped.` });
    this.states = new Map();
    this.alerts = [];
    this.current = this.options.noteId;
    // Makes the loads still under way outdated, since they belong to the states just dropped.
    this.loads += 1;
    screen.root.remove();
    // Comes before the focus is given back, because an inert element can't take it.
    for (const child of this.covered) child.toggleAttribute("inert", false);
    this.restoreFocus();
    this.options.onExit?.();
  }

  destroy(): void {
    // Closes an open screen first, which also calls `onExit`.
    this.disable();
    this.isDestroyed = true;
    this.beeper.destroy();
  }

  /** Brings a recipe to the front, and pins it. */
  showRecipe(recipeId: string): void {
    if (this.isDestroyed || !recipeId) return;
    this.current = recipeId;
    this.pins = this.options.pins.add(this.pins, recipeId);
    // A loaded view is used again until the mode closes. One that failed, or whose load was
    // overtaken, is requested anew when its recipe is next shown.
    if (!this.state.view) void this.load(recipeId);
    this.draw();
  }

  goTo(step: number): void {
    const { state, current } = this;
    // Keys that come before the recipe count too: it is drawn at a step that it has.
    const last = state.view ? state.view.steps.length - 1 : step;
    // With three steps `last` is 2, so going to 3 stays at 2 and going to -1 stays at 0. A recipe
    // without steps has a `last` of -1, and the outer `max` still gives 0.
    state.step = Math.max(0, Math.min(last, step));
    this.dismissAlert(current, state.step);
    this.draw();
  }

  private get state(): CookRecipeState {
    return this.stateOf(this.current);
  }

  /**
   * Creates the state on first use, so callers needn't check whether a recipe has been shown
   * before.
   */
  private stateOf(recipeId: string): CookRecipeState {
    const known = this.states.get(recipeId);
    if (known) return known;
    const state: CookRecipeState = { view: null, step: 0, error: null, timers: new Map() };
    this.states.set(recipeId, state);
    return state;
  }

  private async load(recipeId: string): Promise<void> {
    // If B is requested while A loads, the count goes from 1 to 2 and A's answer no longer
    // matches.
    const load = ++this.loads;
    const state = this.stateOf(recipeId);
    state.error = null;
    try {
      const view = await this.options.getView(recipeId);
      if (load !== this.loads) return;
      state.view = view;
    } catch (error) {
      // An outdated failure is dropped like an outdated view.
      if (load !== this.loads) return;
      state.error = messageOf(error);
    }
    if (this.current === recipeId) this.draw();
  }

  // Drawing

  private draw(): void {
    const { screen, state } = this;
    if (!screen) return;
    // Asked before anything is redrawn, because an element that is replaced loses the focus.
    const hadFocus = screen.root.contains(document.activeElement);
    this.drawPins();
    screen.drawWake(this.lock.isHeld);
    const { view, error } = state;
    if (view) {
      // Fits in the keys pressed during loading: index 4 in a recipe of two steps becomes 1.
      state.step = Math.min(Math.max(0, view.steps.length - 1), state.step);
      screen.drawStep(view, state.step);
    } else screen.drawWithoutView(error);
    this.drawTimers();
    this.drawAlerts();
    // The button that was pressed may be gone or of no more use, and the keys go on.
    if (hadFocus && !screen.root.querySelector(":focus:enabled")) screen.root.focus({ preventScroll: true });
  }

  private drawPins(): void {
    // The loaded view helps out when the title isn't known otherwise, and a plain word when there
    // is no view either.
    const titleOf = (id: string) => this.options.titleOf(id) ?? this.states.get(id)?.view?.title ?? "Recipe";
    const pins = this.pins.map((id) => ({ id, title: titleOf(id) }));
    this.screen?.drawPins(pins, this.current, this.pins.length < this.options.pins.most);
  }

  private drawTimers(): void {
    this.screen?.drawTimers(this.timersOf(this.current, this.state.step));
  }

  private drawAlerts(): void {
    const { current, state, alerts } = this;
    // An alert of another recipe stays in the list and appears once that recipe is in front at a
    // different step.
    this.screen?.drawAlerts(state.view ? alerts.filter(({ id, step }) => id === current && step !== state.step) : []);
  }

  // Timers

  private timersOf(recipeId: string, step: number): readonly StepTimer[] {
    const state = this.stateOf(recipeId);
    const durations = state.view?.steps[step]?.timers;
    // Without a view nothing is stored, so the timers can still be created when it has arrived.
    if (!durations) return [];
    const known = state.timers.get(step);
    // The same timers have to come back, or a running one would be lost on each return to its
    // step.
    if (known) return known;
    // A function, as the recipe and step in front may have changed by the time a timer reports.
    const isShown = () => recipeId === this.current && step === state.step;
    const timers = durations.map(({ seconds, label }) =>
      createStepTimer({
        ...this.options.timerOptions,
        seconds,
        label,
        onChange: () => {
          if (isShown()) this.drawTimers();
        },
        onDone: () => {
          if (this.options.timerSoundEnabled()) this.beeper.beep();
          // The sound plays either way; an alert is only needed when the timer itself is out of
          // sight.
          if (isShown()) return;
          this.alerts = [...this.alerts, { id: recipeId, step, label }];
          this.drawAlerts();
        },
      }),
    );
    state.timers.set(step, timers);
    return timers;
  }

  private pressTimer(timer: StepTimer): void {
    // Browsers tend to allow sound only after an action of the user, so `prime` is called during
    // the press and not when the timer ends.
    if (timer.status !== "running") this.beeper.prime();
    // Read before `toggle`, which changes the status.
    const wasDone = timer.status === "done";
    timer.toggle();
    if (wasDone) this.dismissAlert(this.current, this.state.step);
    this.drawTimers();
    this.drawAlerts();
  }

  /** The cook has seen it. */
  private dismissAlert(recipeId: string, shownStep: number): void {
    const seen = this.alerts.find(({ id, step }) => id === recipeId && step === shownStep);
    this.alerts = this.alerts.filter((alert) => alert !== seen);
  }

  // Pins

  private unpin(recipeId: string): void {
    this.pins = this.options.pins.remove(this.pins, recipeId);
    this.drawPins();
    // The button that was pressed goes away with its pin, and without the focus on the root the
    // keys would no longer arrive.
    this.screen?.root.focus({ preventScroll: true });
  }

  private async pinAnother(): Promise<void> {
    const chosen = await this.options.pickRecipe(this.pins);
    // The mode may have been closed while the question was open.
    if (chosen && this.screen) this.showRecipe(chosen);
  }

  // Keys

  private pressKey(event: KeyboardEvent): void {
    const target = event.target as HTMLElement;
    // Combinations with these keys are left to the browser and the rest of the app.
    if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    if (target.matches('input, textarea, [contenteditable="true"]')) return;
    // Space on a button presses that button and doesn't also move to the next step.
    if (event.key === " " && target.closest("button")) return;
    const act = this.actionOf(event.key.length === 1 ? commandKey(event) : event.key);
    if (!act) return;
    // Only for keys that have an action: arrows and space don't scroll, and handlers further out
    // don't see them.
    event.preventDefault();
    event.stopPropagation();
    act();
  }

  private actionOf(key: string): (() => void) | null {
    const { step } = this.state;
    if (key === "Escape") return () => this.disable();
    if (["ArrowRight", "ArrowDown", "j", " "].includes(key)) return () => this.goTo(step + 1);
    if (["ArrowLeft", "ArrowUp", "k"].includes(key)) return () => this.goTo(step - 1);
    // The key reaches only the first timer of a step; any others are pressed on the screen.
    const [timer] = key === "t" ? this.timersOf(this.current, step) : [];
    if (timer) return () => this.pressTimer(timer);
    // "1" stands for index 0. A number without a pin gives no action, and the key passes through.
    const pin = ["1", "2", "3"].includes(key) ? this.pins[Number(key) - 1] : undefined;
    return pin === undefined ? null : () => this.showRecipe(pin);
  }
}
