import { dateOfDayKey, dayKeyOf, dayNumberOf, isDayKey } from "../../../../shared/day-keys";
import { announce } from "../../../kit/announce";
import { buildElement } from "../../../kit/build-element";
import type { PropertyFieldSpec } from "../../../note/properties/field-spec";
import { formatDatePattern, localDateTimeText } from "../../../records/search/date-display";
import { readTypedDate, typedDatePattern } from "../../../records/search/typed-dates";
import { getSettings } from "../../../vault/settings/settings";
import { type DateField, editorServices } from "../../kit/services";
import "./date-input.css";

export interface DateInputOptions {
  /** A day such as "2027-03-06", or "2027-03-06T17:30" with `hasTime`, where a day takes all of it; "" for none. */
  readonly value?: string;
  readonly hasTime?: boolean;
  readonly isRequired?: boolean;
  /** The format of its property. That of the settings unless given. */
  readonly format?: Pick<PropertyFieldSpec, "dateFormat" | "dateCustomFormat">;
  /** What stands in the field while nobody is in it, such as "Tomorrow". The date as one types it unless given. */
  readonly describe?: () => string;
  /** Hears of each other date as soon as it is understood, also while it is typed. */
  readonly onInput?: (value: string) => void;
  /** Hears of a date once it counts: it was typed and the field left, or picked. */
  readonly onTake?: (value: string) => void;
  /** Hears why a date can't count, and null once nothing is wrong any more. */
  readonly onProblem?: (problem: string | null) => void;
  /** What follows when a day was picked. It counts unless given. */
  readonly onPick?: () => void;
  readonly attributes?: Readonly<Record<string, unknown>>;
}

/**
 * The field for a date, with or without a time. One types it as the application shows it, as the window's language writes
 * it, or as ISO, and reads below which day was understood. A press opens the month. What can't be read stays.
 *
 * The browser's own field takes the 6 of "6 Mar 2027" for the month, drops the letters, and lets nobody paste.
 */
export class DateInput implements DateField {
  readonly element: HTMLInputElement;
  /** The date that counts. */
  private date: string;
  /** What the field shows of it. Any other text was typed since, or picked. */
  private shown = "";
  /** The date that was understood last. */
  private told: string;
  private readonly reading = buildElement("div", { class: "date-reading kit-raised", popover: "manual" });

  constructor(private readonly options: DateInputOptions) {
    this.date = options.value ?? "";
    this.told = this.date;
    this.element = buildElement("input", {
      type: "text",
      class: "kit-input",
      role: "combobox",
      "aria-haspopup": "dialog",
      "aria-expanded": "false",
      "aria-keyshortcuts": "Alt+ArrowDown",
      spellcheck: "false",
      ...options.attributes,
      onInput: () => this.hear(),
      onKeydown: (event) => this.takeKey(event),
      onFocus: () => this.enter(),
      onBlur: (event) => this.leave(event),
      // The first press chooses the date as a whole, so that the next one typed takes its place.
      onMousedown: (event) => event.button !== 0 || this.hasFocus() || event.preventDefault(),
      onClick: () => {
        this.element.focus();
        this.showMonth();
      },
    });
    this.element.classList.add("date-input");
    this.show();
  }

  /** The date as it is understood now. What can't be read is given as it was typed, which is no date. */
  get value(): string {
    const read = this.read();
    return "value" in read ? read.value : this.element.value.trim();
  }

  set value(value: string) {
    this.date = value;
    this.told = value;
    this.setProblem(null);
    this.show();
  }

  /** The date is another one elsewhere. What is being typed stays; taken back, it shows this one. */
  follow(value: string): void {
    if (this.isChanged && this.hasFocus()) this.date = value;
    else this.value = value;
  }

  get isChanged(): boolean {
    return this.element.value !== this.shown;
  }

  get day(): string {
    const day = this.value.slice(0, 10);
    return isDayKey(day) ? day : "";
  }

  /** Which date was understood, in words that can't mean another one, or how to write one. */
  get understood(): string {
    const read = this.read();
    if ("problem" in read) return read.problem;
    const [day = "", time] = read.value.split("T");
    const date = dateOfDayKey(day);
    return date ? [formatDatePattern(date, "dddd, D MMMM YYYY"), time].filter(Boolean).join(", ") : "No date";
  }

  pick(day: string): void {
    const read = this.read();
    const [before, held] = ("value" in read ? read.value : this.date).split("T");
    // What takes the whole day goes on to do so.
    const time = held ?? (before === "" && localDateTimeText(new Date()).slice(11));
    this.put(day && this.options.hasTime ? [day, time].filter(Boolean).join("T") : day);
    if (this.options.onPick) this.options.onPick();
    else this.finish();
  }

  /**
   * Has what was typed count, and leaves it under the hands of whoever types on. False where it can't be read: then it stays,
   * and the field says why.
   */
  take(): boolean {
    const read = this.read();
    if ("problem" in read) {
      this.setProblem(read.problem);
      if (this.hasFocus()) this.showReading();
      return false;
    }
    const isNew = this.isChanged;
    this.date = read.value;
    this.setProblem(null);
    if (isNew) this.options.onTake?.(read.value);
    return true;
  }

  /** The same for whoever is done with the date: it is shown as it was understood. */
  finish(): boolean {
    if (!this.take()) return false;
    this.revert();
    return true;
  }

  /** For dialogs that would close and drop a date: leads to one that can't be read. */
  reportValidity(): boolean {
    const isValid = this.take();
    if (!isValid) this.element.focus();
    return isValid;
  }

  /** Whether somebody has gone on to something else than the month of this field, or another window. */
  isLeft({ relatedTarget }: FocusEvent): boolean {
    if (this.hasFocus()) return false;
    const surface = relatedTarget instanceof Element ? relatedTarget.closest(".kit-popover") : null;
    return surface === null || surface.contains(this.element);
  }

  /** Shows the date that counts once more, in the words of today, unless somebody is typing. */
  draw(): void {
    if (!this.isChanged) this.show();
  }

  /** Shows the date that counts in place of what was typed. */
  revert(): void {
    this.value = this.date;
    this.hideReading();
    if (this.hasFocus()) this.element.select();
  }

  private show(): void {
    const { describe } = this.options;
    const isTyped = this.date !== "" && (this.hasFocus() || !describe);
    this.element.value = isTyped ? this.textOf(this.date) : (describe?.() ?? "");
    // Without the line breaks that a field drops.
    this.shown = this.element.value;
  }

  private hasFocus(): boolean {
    return document.activeElement === this.element;
  }

  private get pattern(): string {
    const { dateFormat, dateCustomFormat } = this.options.format ?? {};
    return typedDatePattern(getSettings().general, dateFormat, dateCustomFormat);
  }

  private textOf(value: string): string {
    const [day = "", time] = value.split("T");
    const date = dateOfDayKey(day);
    return date ? [formatDatePattern(date, this.pattern), time].filter(Boolean).join(" ") : value;
  }

  private read(): { readonly value: string } | { readonly problem: string } {
    const { hasTime, isRequired } = this.options;
    const text = this.isChanged ? this.element.value : this.date;
    if (text.trim() === "") return isRequired ? { problem: "Enter a date." } : { value: "" };
    if (!this.isChanged) return { value: this.date };
    const read = readTypedDate(text, this.pattern);
    if ("problem" in read || !hasTime) return "problem" in read ? read : { value: read.day };
    const time = read.time || this.date.split("T")[1];
    // An hour that clocks skip is the next one.
    if (time) return { value: localDateTimeText(new Date(`${read.day}T${time}`)) };
    return this.date === "" ? { problem: "Write the time, too, as in 17:30." } : { value: read.day };
  }

  /** Another text than the person typed, which doesn't count yet. */
  private put(value: string): void {
    this.element.value = this.textOf(value);
    this.element.dispatchEvent(new Event("input", { bubbles: true }));
  }

  private hear(): void {
    this.setProblem(null);
    this.showReading();
    const read = this.read();
    if ("problem" in read || read.value === this.told) return;
    this.told = read.value;
    announce(this.understood);
    this.options.onInput?.(read.value);
  }

  private enter(): void {
    if (this.isChanged) this.showReading();
    else {
      this.show();
      this.element.select();
    }
  }

  private leave(event: FocusEvent): void {
    if (this.isLeft(event)) this.finish();
    // Who looks a date up somewhere has time to finish it.
    else if ("value" in this.read()) this.take();
    this.hideReading();
  }

  private takeKey(event: KeyboardEvent): void {
    const { key, altKey, ctrlKey, metaKey, shiftKey, isComposing } = event;
    if (isComposing || ctrlKey || metaKey || shiftKey) return;
    if (key === "F4" || (altKey && key === "ArrowDown")) this.showMonth(true);
    else if (!altKey && (key === "ArrowUp" || key === "ArrowDown")) this.step(key === "ArrowUp" ? 1 : -1);
    else return;
    event.preventDefault();
  }

  /** A day later or earlier; where the caret is in the time, an hour or a minute. */
  private step(direction: 1 | -1): void {
    const { element } = this;
    const read = this.read();
    if ("problem" in read) return;
    const [day = "", time = ""] = (read.value || localDateTimeText(new Date())).split("T");
    const [caret, fromEnd] = [element.selectionStart ?? 0, element.value.length - (element.selectionStart ?? 0)];
    const isInTime = this.options.hasTime && time !== "" && caret > 0 && fromEnd <= 5;
    const turn = (part: string, count: number) => String((Number(part) + direction + count) % count).padStart(2, "0");
    const [hour = "", minute = ""] = time.split(":");
    const next = isInTime
      ? `${day}T${fromEnd > 2 ? `${turn(hour, 24)}:${minute}` : `${hour}:${turn(minute, 60)}`}`
      : [dayKeyOf(dayNumberOf(day)! + direction), this.options.hasTime && time].filter(Boolean).join("T");
    this.put(next);
    if (isInTime) element.setSelectionRange(element.value.length - fromEnd, element.value.length - fromEnd);
    else element.select();
  }

  showMonth(byKeyboard = false): void {
    void editorServices()
      .showMonth?.(this, { byKeyboard })
      .then(() => this.showReading());
  }

  private setProblem(problem: string | null): void {
    const wasWrong = this.element.getAttribute("aria-invalid") === "true";
    if (problem === null) this.element.removeAttribute("aria-invalid");
    else this.element.setAttribute("aria-invalid", "true");
    this.reading.classList.toggle("date-reading--problem", problem !== null);
    if (problem !== null || wasWrong) this.options.onProblem?.(problem);
    if (problem !== null) announce(problem);
  }

  private showReading(): void {
    // An open month says it itself.
    const isNeeded = this.isChanged && this.element.getAttribute("aria-expanded") !== "true";
    if (!isNeeded) this.hideReading();
    else {
      this.reading.textContent = this.understood;
      if (this.reading.isConnected) return;
      // It goes with the field, whoever takes that away.
      this.element.after(this.reading);
      this.reading.showPopover?.();
    }
  }

  private hideReading(): void {
    this.reading.remove();
  }
}
