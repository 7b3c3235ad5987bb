/*
 * Shows a floating panel with examples of the search language, opened and closed from a button.
 * The panel is built from SECTIONS, placed by the surrounding dialog or else by the button, and
 * can be dragged by its header. One panel at most is open, held in a module variable, and opening
 * another closes it first. An abort signal ties the key and drag listeners to the panel, so they
 * end when it closes.
 */
import { buildElement } from "../../kit/build-element";
import "./syntax-help.css";

type Example = readonly [query: string, meaning: string];

/** The search language by example. */
const SECTIONS: readonly (readonly [heading: string, examples: readonly Example[]])[] = [
  [
    "Words",
    [
      ["garden plan", "both words, anywhere"],
      ['"garden plan"', "exactly these words together"],
      ["garden OR balcony", "one of them"],
      ["garden -winter", "without the second"],
      ["(rose OR tulip) spring", "parentheses group"],
      ["title:plan", "only in titles"],
    ],
  ],
  [
    "Where and what",
    [
      ["type:task", "tasks; also note, event, pdf, png …"],
      ["tag:work", "notes with a tag"],
      ["mention:anna", "notes that mention @anna"],
      ['path:"House/Garden"', "directly in a folder"],
      ["path:^House", "in every folder whose path begins so"],
      ["status:todo priority:high", "fields of tasks"],
      ["has:due", "notes that have a value there"],
      ["linkedfrom:this", "what the note with this search links to"],
    ],
  ],
  [
    "Dates and numbers",
    [
      ["due:today", "also tomorrow, thisweek, last30d …"],
      ["due:<today+7d", "due within the next week, or overdue"],
      ["type:journal date:last7d", "journal entries of the last days"],
      ["created:2024-05", "in May 2024"],
      ["created:2024-01..2024-03", "from January to March"],
      ["occurs:thisweek", "events that touch this week"],
      ["Budget:>100", "a property of your own; also 50..100"],
      ['"Source url":~example', "names with blanks or colons stand in quotes"],
    ],
  ],
  [
    "More",
    [
      ["title:~plan", "contains; ^ begins with, $ ends with"],
      ["where:\"prop('start') > prop('due')\"", "a formula that must be true"],
      ["sort:modified", "also created, start, end, title"],
    ],
  ],
];

interface OpenHelp {
  readonly trigger: HTMLElement;
  readonly popover: HTMLElement;
  close(): void;
}

let open: OpenHelp | null = null;

/** Opens the help on the search language beside a button, or closes it again. Gives what closes it, or null. */
export function toggleSearchSyntaxHelp(trigger: HTMLElement): (() => void) | null {
  // Kept aside because close resets the shared variable, while the next check still needs the old
  // trigger.
  const before = open;
  before?.close();
  // A second press on the same button only closes. If that button has left the document, a new
  // panel is opened all the same.
  if (before?.trigger === trigger && document.contains(trigger)) return null;

  const listeners = new AbortController();
  const close = () => {
    listeners.abort();
    popover.remove();
    // The caller may hold on to an old close function. The comparison keeps it from clearing the
    // entry of a newer panel.
    if (open?.popover === popover) open = null;
  };
  const header = buildElement(
    "div",
    { class: "search-help-header", "data-drag-handle": true },
    buildElement("h2", { text: "Search" }),
    buildElement("button", {
      type: "button",
      class: "search-help-close",
      "aria-label": "Close help",
      title: "Close",
      text: "×",
      onClick: close,
    }),
  );
  const popover = buildElement(
    "div",
    { class: "kit-raised quimbel-search-help-popover", role: "dialog", "aria-label": "Search syntax help" },
    header,
    buildElement(
      "div",
      { class: "search-help-body" },
      SECTIONS.map(([heading, examples]) => [
        buildElement("h3", { text: heading }),
        buildElement(
          "dl",
          null,
          examples.map(([query, meaning]) => [
            buildElement("dt", { text: query }),
            buildElement("dd", { text: meaning }),
          ]),
        ),
      ]),
    ),
  );
  // The same id on button and panel ties the two together. Padding keeps its length fixed when the
  // random number has few digits: 0.5 is "0.i" in base 36 and gives "hi0000000".
  const id = `h${Math.random().toString(36).slice(2, 10).padEnd(8, "0")}`;
  trigger.dataset["helpTriggerId"] = id;
  popover.dataset["trigger"] = id;
  // The panel must be in the document to be measured, but shouldn't flash up at the wrong place
  // before it is moved.
  popover.style.visibility = "hidden";
  document.body.append(popover);
  placeHelp(popover, trigger);
  popover.style.visibility = "";
  dragBy(header, popover, listeners.signal);
  // Before the dialog behind it hears the key, which stays open.
  window.addEventListener(
    "keydown",
    (event) => {
      // Other keys pass through untouched.
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      close();
    },
    { capture: true, signal: listeners.signal },
  );
  open = { trigger, popover, close };
  return close;
}

/**
 * Sizes in pixels: the distance to the window's edge, the distance to the dialog, the greatest
 * width beside a dialog, and the least room that is accepted beside it and above or below it.
 */
const MARGIN = 8;
const GAP = 12;
const WIDTH = 460;
const MIN_ROOM_BESIDE = 320;
const MIN_ROOM_ABOVE = 120;

/** The high bound wins when the two cross. */
function clamp(value: number, low: number, high: number): number {
  // With a low bound of 8 and a high bound of -20, a value of 50 gives -20.
  return Math.min(Math.max(value, low), high);
}

function placeHelp(popover: HTMLElement, trigger: HTMLElement): void {
  const dialog = trigger.closest('[data-quimbel-dialog="true"]')?.getBoundingClientRect();
  // A dialog without a size gives nothing to stand beside, so the button is used then, as it is
  // when the dialog leaves no room.
  if (dialog && dialog.width > 0 && dialog.height > 0 && placeByDialog(popover, dialog)) return;
  const { left, top, bottom } = trigger.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = popover;
  const under = bottom + 6;
  const above = top - 6 - height;
  const fits = under + height <= window.innerHeight - MARGIN;
  // Under the button, else above it, else as low as the window allows. With the button from 470 to
  // 500 in a window 600 high, a panel of 300 would end at 806 below, so it goes to 470 - 6 - 300 =
  // 164.
  const y = fits ? under : above >= MARGIN ? above : Math.max(MARGIN, window.innerHeight - height - MARGIN);
  moveTo(popover, Math.max(MARGIN, Math.min(left, window.innerWidth - width - MARGIN)), y);
}

/** Beside the dialog, else below or above it. False where there is no room at all. */
function placeByDialog(popover: HTMLElement, dialog: DOMRect): boolean {
  const { innerWidth, innerHeight } = window;
  const right = innerWidth - dialog.right - GAP - MARGIN;
  const left = dialog.left - GAP - MARGIN;
  const beside = Math.max(right, left);
  // In a window 1400 wide with the dialog from 400 to 1000, both sides offer 380 pixels. That is
  // enough, the right side wins the tie, and the panel becomes 380 wide at 1012.
  if (beside >= MIN_ROOM_BESIDE) {
    const width = Math.min(WIDTH, beside);
    popover.style.width = popover.style.maxWidth = `${width}px`;
    const x = right >= left ? dialog.right + GAP : dialog.left - GAP - width;
    // Read after the width is set, since the text wraps differently in a narrower panel.
    const lowest = Math.max(MARGIN, innerHeight - popover.offsetHeight - MARGIN);
    moveTo(popover, clamp(x, MARGIN, innerWidth - width - MARGIN), clamp(dialog.top, MARGIN, lowest));
    return true;
  }
  const below = innerHeight - dialog.bottom - GAP - MARGIN;
  const above = dialog.top - GAP - MARGIN;
  const room = Math.max(below, above);
  // Leaves before any style is changed, so placeHelp starts from an unaltered panel.
  if (room < MIN_ROOM_ABOVE) return false;
  // Limits the height before it is measured below. Otherwise a long panel above the dialog would
  // be placed by its full height.
  popover.style.maxHeight = `${room}px`;
  const { offsetWidth: width, offsetHeight: height } = popover;
  const x = clamp(dialog.left + (dialog.width - width) / 2, MARGIN, innerWidth - width - MARGIN);
  const y = below >= above ? dialog.bottom + GAP : dialog.top - GAP - height;
  moveTo(popover, x, clamp(y, MARGIN, innerHeight - height - MARGIN));
  return true;
}

function moveTo(popover: HTMLElement, left: number, top: number): void {
  popover.style.left = `${left}px`;
  popover.style.top = `${top}px`;
}

function dragBy(handle: HTMLElement, popover: HTMLElement, signal: AbortSignal): void {
  handle.addEventListener(
    "pointerdown",
    (down) => {
      // A press on the close button must stay a click. Capturing the pointer would take it away
      // from the button.
      if ((down.target as Element).closest("button")) return;
      down.preventDefault();
      // Each move is reckoned from this starting place, so rounding and clamping don't add up. A
      // panel at 100, gripped at 300 and pulled to 340, goes to 140.
      const { left, top } = popover.getBoundingClientRect();
      // Keeps the moves coming to the handle when the pointer runs ahead of it.
      handle.setPointerCapture?.(down.pointerId);
      handle.toggleAttribute("data-dragging", true);
      const drag = new AbortController();
      // The listeners of a drag end with the release or with the closing of the panel, whichever
      // comes first.
      const options = { signal: AbortSignal.any([drag.signal, signal]) };
      const follow = (move: PointerEvent) => {
        const x = clampInside(left + move.clientX - down.clientX, window.innerWidth - popover.offsetWidth);
        moveTo(popover, x, clampInside(top + move.clientY - down.clientY, window.innerHeight - popover.offsetHeight));
      };
      const end = () => {
        handle.toggleAttribute("data-dragging", false);
        drag.abort();
      };
      handle.addEventListener("pointermove", follow, options);
      handle.addEventListener("pointerup", end, options);
      handle.addEventListener("pointercancel", end, options);
    },
    { signal },
  );
}

function clampInside(value: number, room: number): number {
  // The low bound wins here, unlike in clamp: a panel larger than the window stays at the margin,
  // so its header remains within reach. With 540 pixels of room the value lies between 8 and 532.
  return Math.min(Math.max(value, MARGIN), Math.max(MARGIN, room - MARGIN));
}
